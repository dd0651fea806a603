#include "objects/QvVersioningRegistry.h"

#include "QvPlatform/Log.h"
#include "extensions/QvExtension.h"

#include <algorithm>
#include <vector>

namespace QvSim {

namespace {

int recordedVersion(QvExtension* extension, std::string const& name)
{
    if (!extension) {
        return 0;
    }
    auto const& versions = extension->getInterfaceVersions();
    auto const version = versions.find(name);
    return version == versions.end() ? 0 : version->second;
}

} // namespace

QvVersioningRegistry& QvVersioningRegistry::instance()
{
    static auto& registry = *new QvVersioningRegistry;
    return registry;
}

void QvVersioningRegistry::_register(std::string const& name, InterfaceInfo const& info)
{
    // Interfaces are registered by static initialisers: nothing may be thrown.
    if (!instance().m_interfaces.emplace(name, info).second) {
        Qv::LogErrorNoThrow("QvVersioningRegistry: %s class already registered!\n", name.c_str());
    }
}

void QvVersioningRegistry::unregisterInterface(std::string const& name)
{
    instance().m_interfaces.erase(name);
}

QvVersioningRegistry::Versions QvVersioningRegistry::getVersions(QvExtension* extension)
{
    Versions versions;
    for (auto const& [name, info] : instance().m_interfaces) {
        if (info.isImplementing(extension)) {
            versions.emplace_hint(versions.end(), name, info.version);
        }
    }
    return versions;
}

void QvVersioningRegistry::onLoadingExtension(QvExtension* extension, QvData::Container& container, Versions const&)
{
    for (auto const& [name, version] : getVersions(extension)) {
        instance()._upgrade(name, extension, container);
    }
}

QvVersioningRegistry::Fields QvVersioningRegistry::restoreConnection(
    QvExtension* source, std::string const& sourcePath, QvExtension* sink, std::string const& sinkPath)
{
    std::vector<std::string> names;
    for (QvExtension* end : {source, sink}) {
        for (auto const& [name, version] : getVersions(end)) {
            names.push_back(name);
        }
    }
    std::sort(names.begin(), names.end());

    Fields fields = {nullptr, nullptr};
    for (std::string const& name : names) {
        Fields const found = instance()._findFields(name, source, sourcePath, sink, sinkPath);
        if (!fields.first) {
            fields.first = found.first;
        }
        if (!fields.second) {
            fields.second = found.second;
        }
        if (fields.first && fields.second) {
            break;
        }
    }
    return fields;
}

void QvVersioningRegistry::_upgrade(std::string const& name, QvExtension* extension, QvData::Container& container) const
{
    int const previous = recordedVersion(extension, name);
    auto const entry = m_interfaces.find(name);
    if (entry != m_interfaces.end() && previous < entry->second.version) {
        entry->second.handler->onLoadingPreviousVersion(extension, container, previous);
    }
}

QvVersioningRegistry::Fields QvVersioningRegistry::_findFields(std::string const& name, QvExtension* source,
    std::string const& sourcePath, QvExtension* sink, std::string const& sinkPath) const
{
    int const sourceVersion = recordedVersion(source, name);
    int const sinkVersion = recordedVersion(sink, name);
    auto const entry = m_interfaces.find(name);
    if (entry == m_interfaces.end() ||
        (sourceVersion >= entry->second.version && sinkVersion >= entry->second.version)) {
        return {nullptr, nullptr};
    }
    return entry->second.handler->restoreConnection(source, sourcePath, sourceVersion, sink, sinkPath, sinkVersion);
}

} // namespace QvSim
