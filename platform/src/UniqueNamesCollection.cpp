/*
 * Hands out names that occur once, by putting a number behind a name already in use. add() and
 * remove() share the set of used names and, for each base name, the next number and those given
 * back.
 */
#include "QvPlatform/UniqueNamesCollection.h"

#include <charconv>

namespace QvSim::StringUtils {

UniqueNamesCollection::UniqueNamesCollection(int) {}

std::string UniqueNamesCollection::add(std::string const& name)
{
    if (m_names.insert(name).second) {
        return name;
    }
    Numbers& numbers = m_numbers[name];
    for (;;) {
        // The numbered name may be in use too, if somebody added "Truck_2" itself. Then the loop
        // goes on to another number.
        std::size_t const number = numbers.freed.empty() ? numbers.next++ : *numbers.freed.begin();
        numbers.freed.erase(number);
        std::string numbered = name + "_" + std::to_string(number);
        if (m_names.insert(numbered).second) {
            return numbered;
        }
    }
}

void UniqueNamesCollection::remove(std::string const& name)
{
    if (m_names.erase(name) == 0) {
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
    auto const numbers = m_numbers.find(name.substr(0, separator));
    // "Truck_2b" frees nothing, as the number must reach the end. Numbers from next on are left to
    // the counter.
    if (error == std::errc() && parsed == end && numbers != m_numbers.end() && number > 0 &&
        number < numbers->second.next) {
        numbers->second.freed.insert(number);
    }
}

} // namespace QvSim::StringUtils
