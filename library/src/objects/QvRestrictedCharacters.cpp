#include "objects/QvRestrictedCharacters.h"

#include "QvPlatform/Log.h"

namespace QvSim {

namespace {

constexpr char kRestrictedCharacters[] = "\\:*?\"/<>|";

}

bool hasRestrictedCharacters(std::string const& name)
{
    return name.find_first_of(kRestrictedCharacters) != std::string::npos;
}

std::string getRestrictedCharacters()
{
    return kRestrictedCharacters;
}

std::string replaceRestrictedCharacters(std::string const& name, char replacement)
{
    std::size_t position = name.find_first_of(kRestrictedCharacters);
    if (position == std::string::npos) {
        return name;
    }

    std::string result = name;
    std::string report;
    for (; position != std::string::npos; position = name.find_first_of(kRestrictedCharacters, position + 1)) {
        result[position] = replacement;
        report += std::string("Replaced invalid character '") + name[position] + "' with '" + replacement + "'. ";
    }
    report += "Complete name was: " + name + " New name is: " + result + ".\n";
    Qv::LogTrace("%s", report.c_str());
    return result;
}

} // namespace QvSim
