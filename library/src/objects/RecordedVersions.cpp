/*
 * Gathers the version numbers of an extension and its interfaces, and converts them to a line of
 * text and back. The text is the implementation version followed by ';name=version' per interface:
 * version 3 with interface A at 2 gives '3;A=2'.
 */
#include "objects/RecordedVersions.h"

#include "extensions/IExtension.h"
#include "extensions/QvExtension.h"
#include "objects/QvVersioningRegistry.h"

#include <cstdlib>
#include <sstream>

namespace QvSim {

RecordedVersions RecordedVersions::of(QvExtension& extension)
{
    // Without an implementation there is no IExtension to ask, so the extension supplies the
    // numbers itself.
    if (!extension.hasImplementation()) {
        return {static_cast<std::int32_t>(extension.getImplementationVersion()), extension.getInterfaceVersions()};
    }
    return {extension.getIExtension()->getInterfaceVersion(), QvVersioningRegistry::getVersions(&extension)};
}

RecordedVersions RecordedVersions::fromText(std::string const& text)
{
    RecordedVersions versions;
    std::istringstream stream(text);
    std::string item;
    if (std::getline(stream, item, ';')) {
        versions.implementation = std::atoi(item.c_str());
    }
    while (std::getline(stream, item, ';')) {
        // The last '=' separates, so 'a=b=4' gives version 4 to 'a=b'. Items without '=' are
        // skipped.
        std::size_t const end = item.rfind('=');
        if (end != std::string::npos) {
            versions.interfaces[item.substr(0, end)] = std::atoi(item.c_str() + end + 1);
        }
    }
    return versions;
}

std::string RecordedVersions::toText() const
{
    std::string text = std::to_string(implementation);
    for (auto const& [name, version] : interfaces) {
        text += ';' + name + '=' + std::to_string(version);
    }
    return text;
}

} // namespace QvSim
