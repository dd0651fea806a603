/*
 * Static entry points to the process-wide profiler, for code that registers categories, sections,
 * descriptions and alternate names without having a profiler module. Apart from
 * generateAlternateName, which builds a name itself, the functions pass straight on to
 * QvProfilerImpl and share its state.
 */
#include "monitoring/QvProfiler.h"

#include "extensions/QvExtension.h"
#include "monitoring/QvProfilerImpl.h"
#include "objects/QvObject.h"

namespace QvSim {

bool QvProfiler::registerCategory(std::string const& name)
{
    return QvProfilerImpl::instance().registerCategory(name);
}

bool QvProfiler::isRegistered(std::string const& name)
{
    return QvProfilerImpl::instance().isRegistered(name);
}

std::vector<std::string> QvProfiler::getRegisteredCategories()
{
    return QvProfilerImpl::instance().getRegisteredCategories();
}

QvProfilingSectionInfo* QvProfiler::registerSection(
    std::string const& name, std::string const& category, std::string const& description)
{
    // Returns the existing description if category and name are already registered, so repeated
    // calls are harmless.
    return QvProfilerImpl::instance().registerSection(name, category, description);
}

QvProfilingSectionInfo* QvProfiler::getSectionInfo(std::string const& name, std::string const& category)
{
    return QvProfilerImpl::instance().getSectionInfo(name, category);
}

std::set<QvProfilingSectionInfo const*> QvProfiler::getSectionsInformation()
{
    return QvProfilerImpl::instance().getSectionsInformation();
}

bool QvProfiler::registerValueDescription(
    QvProfilingSectionInfo const* info, std::string const& valueName, std::string const& description)
{
    return QvProfilerImpl::instance().registerValueDescription(info, valueName, description);
}

bool QvProfiler::registerTimestampDescription(
    QvProfilingSectionInfo const* info, std::string const& timestampName, std::string const& description)
{
    return QvProfilerImpl::instance().registerTimestampDescription(info, timestampName, description);
}

QvProfilingSectionInfoAlternate const* QvProfiler::registerAlternateName(
    QvProfilingSectionInfo const* info, std::string const& name)
{
    // The result stays valid until it is passed to unregisterAlternateName with the same info.
    return QvProfilerImpl::instance().registerAlternateName(info, name);
}

void QvProfiler::unregisterAlternateName(
    QvProfilingSectionInfo const* info, QvProfilingSectionInfoAlternate const* alternate)
{
    QvProfilerImpl::instance().unregisterAlternateName(info, alternate);
}

std::string QvProfiler::generateAlternateName(QvExtension* extension)
{
    if (!extension) {
        // registerAlternateName refuses an empty name, so a null extension ends up without an
        // alternate.
        return {};
    }
    QvFactoryKey const& key = extension->getCreationKey();
    // Gives category.type.owner.name: an extension "Left" of type "Camera" in category "Sensors",
    // owned by "Cab", becomes "Sensors.Camera.Cab.Left". Without an owner that part is left out,
    // dot included.
    std::string name = key.category + "." + key.type + ".";
    if (QvObject const* const owner = extension->getOwner()) {
        name += owner->getName() + ".";
    }
    return name + extension->getName();
}

void QvProfiler::enableCollector(std::string const& name, bool enable)
{
    // The false marks a local request, which is sent on to the other processes.
    QvProfilerImpl::instance().enableCollector(name, enable, false);
}

} // namespace QvSim
