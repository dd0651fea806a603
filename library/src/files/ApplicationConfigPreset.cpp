/*
 * Finds setup files in a resource folder located relative to the program, hands out their names
 * without the ending, and merges the file of a chosen name into the caller's setup.
 */
#include "files/ApplicationConfigPreset.h"

#include "QvPlatform/Directory.h"
#include "QvPlatform/Filesystem.h"
#include "files/ApplicationConfigSerializer.h"

namespace QvSim {

namespace {

constexpr char kEnding[] = ".qvc";

QvPlatform::Directory getFolder()
{
    QvPlatform::Directory const program(QvPlatform::Directory::kProgram);
    // Nothing is put between the two parts, so the first must end in a slash: "/app/bin/" gives
    // "/app/bin/../resources/configPresets".
    return QvPlatform::Directory(program.toUniversalPath() + "../resources/configPresets");
}

} // namespace

std::vector<std::string> ApplicationConfigPreset::getAvailablePresets()
{
    std::vector<std::string> names;
    for (QvPlatform::File const& file : QvPlatform::Filesystem::glob(getFolder(), std::string("*") + kEnding, false)) {
        names.push_back(file.getBaseName());
    }
    return names;
}

bool ApplicationConfigPreset::applyPreset(std::string const& name, QvSmartInterface<ApplicationConfig> setup)
{
    if (!setup || !QvPlatform::Filesystem::isPlainName(name)) {
        return false;
    }
    QvPlatform::File const file = getFolder().file(name + kEnding);
    ApplicationConfigSerializer serializer;
    if (!file.exists() || !serializer.load(file.toUniversalPath())) {
        return false;
    }
    // Reached only after a successful load, so a preset that fails leaves the caller's setup as it
    // was.
    setup->merge(serializer.getApplicationConfig());
    return true;
}

} // namespace QvSim
