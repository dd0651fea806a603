#include "FuzzTarget.h"
#include "QvPlatform/QvPluginManager.h"
#include "application/ApplicationConfigImplementation.h"
#include "extensions/RegisterType.h"
#include "files/ApplicationConfigSerializer.h"
#include "files/QvResourceManager.h"
#include "stations/QvSeat.h"

#include <cstdlib>
#include <sstream>
#include <stdexcept>

namespace {

using namespace QvSim;

/// As object files the setups are read like all others.
std::vector<std::string> makeSeeds()
{
    registerType<QvObject, ApplicationConfigImplementation>(ApplicationConfig::kFactoryKey);
    registerType<QvExtension, QvSeat>(QvSeat::kFactoryKey);
    return {R"({"Version":[2017,1],"ApplicationConfig":{"Name":"a",
"Parameters":{"IsFreeRunningSimulation":true,"PluginDirectories":[{"QvFilename":"p"}],"LogFile":"l"},
"Modules":[{"UUID":{"Id":"17347254-D522-48B0-965B-CB39693BDB73"},"Parameters":{"Global Key Frame Lists Path":"k"}},
{"Name":"m","Version":1,"Inputs":{"i":1.5},"PrivateData":"YWJj"}],
"Extensions":[{"UUID":{"Id":"2af5f045-d4e6-495a-acba-567a455b6c54"},"Name":"e"}],
"Nodes":[{"Name":"n","Modules":[{"Name":"m"}]}],
"Seats":[{"Name":"s","Modules":["m","n.m"],"ApplyFirstRole":true,"PreferredRoles":["r"]}]}})"};
}

void read(std::string const& input)
{
    std::istringstream stream(input);
    bool const isLoaded = ApplicationConfigSerializer().load(stream, "x");
    QvPluginSystem::QvPluginManager::instance().resetPluginSearchDirs();
    QvResourceManager::resetResourceSearchDirs();
    if (!QvExtensionFactory::getInstances(ApplicationConfig::kFactoryKey).empty()) {
        std::abort();
    }
    if (!isLoaded) {
        throw std::runtime_error("not loaded");
    }
}

FuzzTarget const sFormerSetup("former setup", &makeSeeds, &read);

} // namespace
