#include "QvPlatform/UniqueNamesCollection.h"

#include <charconv>

namespace QvSim::StringUtils {

UniqueNamesCollection::UniqueNamesCollection(int) {}

std::string UniqueNamesCollection::add(std::string const& name)
{
    if (mNames.insert(name).second) {
        return name;
    }
    Numbers& numbers = mNumbers[name];
    for (;;) {
        std::size_t const number = numbers.freed.empty() ? numbers.next++ : *numbers.freed.begin();
        numbers.freed.erase(number);
        std::string numbered = name + "_" + std::to_string(number);
        if (mNames.insert(numbered).second) {
            return numbered;
        }
    }
}

void UniqueNamesCollection::remove(std::string const& name)
{
    if (mNames.erase(name) == 0) {
        return;
    }
    // "Truck_2" is the free number 2 of "Truck" from now on.
    std::size_t const separator = name.rfind('_');
    if (separator == std::string::npos) {
        return;
    }
    std::size_t number = 0;
    char const* const end = name.data() + name.size();
    auto const [parsed, error] = std::from_chars(name.data() + separator + 1, end, number);
    auto const numbers = mNumbers.find(name.substr(0, separator));
    if (error == std::errc() && parsed == end && numbers != mNumbers.end() && number > 0 &&
        number < numbers->second.next) {
        numbers->second.freed.insert(number);
    }
}

} // namespace QvSim::StringUtils
