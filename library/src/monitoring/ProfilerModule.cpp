/*
 * Forwards the profiling calls of an application to the one profiler of the process, so all
 * instances of the module share its settings and recorded data. Within an update,
 * updateProfilingSettings puts changed settings into effect and decides whether to record, and
 * notifyDataCollected hands finished sections to the collectors. The module also switches
 * extensions off and on: deactivateExtension merely sends an event with the content ID, and
 * listeners that live from onAddToApplication to onRemoveFromApplication carry it out through the
 * content dispatcher.
 */
#include "monitoring/ProfilerModule.h"

#include "application/ApplicationContext.h"
#include "application/CreateInternal.h"
#include "application/QvApplication.h"
#include "events/EventManager.h"
#include "extensions/ImplementationAs.h"
#include "extensions/TypeUuids.h"
#include "monitoring/QvProfiler.h"
#include "monitoring/QvProfilerImpl.h"
#include "monitoring/QvScopedProfilingSection.h"
#include "objects/QvContentDispatcher.h"
#include "objects/QvContentReference.h"
#include "objects/QvObject.h"

#include <algorithm>
#include <iterator>

namespace QvSim {
namespace {

// Registering at file scope works before main, because the profiler is made on first use and its
// constructor already registers the "Application" category.
QvProfilingSectionInfo const* const sUpdateSection = QvProfiler::registerSection(
    "ApplicationUpdate.Update Profiler Settings", "Application", "Processing profiler settings");
QvProfilingSectionInfo const* const sNotifySection = QvProfiler::registerSection(
    "ApplicationUpdate.Notify Data Collectors", "Application", "Sending data to all profiler data collectors");

// The local static gives sender and listener the same id, created on first use.
EventId deactivateEvent()
{
    static EventId const id = EventManager::createEventId("Profiler Module.Deactivate Extension");
    return id;
}

EventId activateEvent()
{
    static EventId const id = EventManager::createEventId("Profiler Module.Activate Extension");
    return id;
}

/// Configurations, roles and seats hold a simulator together: none of them can be switched off.
bool isIndispensable(QvExtension const& extension)
{
    static QvUuid const types[] = {
        QvUuid(TypeUuids::kConfiguration),
        QvUuid(TypeUuids::kRole),
        QvUuid(TypeUuids::kSeat),
    };
    return std::find(std::begin(types), std::end(types), extension.getCreationKey().uuid) != std::end(types);
}

Qv::QvSmartPtr<QvExtension> readExtension(EventData const& data, bool evenIfIgnored)
{
    // The event carries an id and not a pointer, so the extension is looked up when the event
    // arrives, and the listeners skip one that is not found.
    QvContentID id;
    data >> id;
    QvContentReference reference;
    // Has to be set before the id is assigned, since it governs how the reference is resolved.
    reference.enableStrongReference(evenIfIgnored);
    reference = id;
    return reference.getExtension();
}

} // namespace

QvFactoryKey const ProfilerModule::kInternalFactoryKey(
    QvUuid("905E01EE-2B7B-4FE9-8399-D4BFC1F4AE3C"), "Application", "ProfilerModule", "");

QvSmartInterface<ProfilerModule> ProfilerModule::create()
{
    return createInternal<ProfilerModule>();
}

ProfilerModule::ProfilerModule(QvSimulatorModule* proxy)
    : ISimulatorModule(proxy, 0)
{
}

ProfilerModule::~ProfilerModule() = default;

void ProfilerModule::onAddToApplication(QvApplication* application)
{
    EventManager* const events = application->getApplicationContext().getEventManager();
    // The lambdas keep the plain application pointer, so they must be unregistered before the
    // application goes away.
    m_listeners << events->registerListener(deactivateEvent(), [application](EventData const& data) {
        if (auto const extension = readExtension(data, false)) {
            application->getContentDispatcher()->ignoreExtension(extension.get(), false);
        }
    });
    // Passes true because the extension to bring back is, by its nature, one that is being
    // ignored.
    m_listeners << events->registerListener(activateEvent(), [application](EventData const& data) {
        if (auto const extension = readExtension(data, true)) {
            application->getContentDispatcher()->unignoreExtension(extension.get());
        }
    });
}

void ProfilerModule::onRemoveFromApplication(QvApplication*)
{
    // Listeners go first, so that no event reaches the application any more while the profiler is
    // reset.
    m_listeners.unregister();
    reset();
}

void ProfilerModule::onExtensionAdded(QvExtension* extension)
{
    QvProfilerImpl::instance().add(extension);
}

void ProfilerModule::onExtensionRemoved(QvExtension* extension)
{
    QvProfilerImpl::instance().remove(extension);
}

void ProfilerModule::addValue(std::string_view name, double value)
{
    // The value goes to the innermost open section of the calling thread and is dropped if there
    // is none.
    QvProfilerImpl::instance().addValue(name, value);
}

void ProfilerModule::addTimestamp(std::string_view name)
{
    QvProfilerImpl::instance().addTimestamp(name);
}

void ProfilerModule::enableProfiling(bool enable)
{
    QvProfilerImpl::instance().enableProfiling(enable);
}

bool ProfilerModule::isProfilingEnabled() const
{
    return QvProfilerImpl::instance().isProfilingEnabled();
}

void ProfilerModule::setPeriod(std::uint32_t period)
{
    QvProfilerImpl::instance().setPeriod(period);
}

std::uint32_t ProfilerModule::getPeriod() const
{
    return QvProfilerImpl::instance().getPeriod();
}

void ProfilerModule::enableFiltering(bool enable)
{
    QvProfilerImpl::instance().enableFiltering(enable);
}

bool ProfilerModule::isFilteringEnabled() const
{
    return QvProfilerImpl::instance().isFilteringEnabled();
}

void ProfilerModule::enableCategory(bool enable, std::string const& name)
{
    QvProfilerImpl::instance().enableCategory(enable, name);
}

void ProfilerModule::enableAllCategories(bool enable)
{
    QvProfilerImpl::instance().enableAllCategories(enable);
}

bool ProfilerModule::isCategoryEnabled(std::string const& name) const
{
    return QvProfilerImpl::instance().isCategoryEnabled(name);
}

std::map<std::string, bool> ProfilerModule::getCategoriesStatuses() const
{
    return QvProfilerImpl::instance().getCategoriesStatuses();
}

void ProfilerModule::enableCollector(std::string const& name, bool enable)
{
    // The last argument is false for a switch that starts here, so it is also sent to the other
    // processes.
    QvProfilerImpl::instance().enableCollector(name, enable, false);
}

std::uint32_t ProfilerModule::getCurrentUpdateNumber() const
{
    return QvProfilerImpl::instance().getCurrentUpdateNumber();
}

void ProfilerModule::deactivateExtension(QvExtension* extension, bool activate)
{
    // With activate true this does the opposite of its name and brings the extension back. It does
    // not ask canDeactivateExtension, so callers do that first. Null is ignored.
    if (extension) {
        EventData data;
        data << extension->getContentID();
        getApplicationContext().getEventManager()->sendEvent(activate ? activateEvent() : deactivateEvent(), data);
    }
}

bool ProfilerModule::canDeactivateExtension(QvExtension* extension, bool activate) const
{
    if (!extension || !getApplication()) {
        return false;
    }
    QvContentDispatcher const& dispatcher = *getApplication()->getContentDispatcher();
    bool const isDeactivated = dispatcher.getIgnoreCount(extension) != 0;
    // Activating only makes sense for an extension whose ignore count is above 0; the exclusions
    // below concern switching off alone.
    if (activate) {
        return isDeactivated;
    }
    if (isDeactivated || isIndispensable(*extension) || implementationAs<ISimulatorModule>(extension) ||
        implementationAs<IApplicationInternal>(extension)) {
        return false;
    }
    // An extension under an ignored owner cannot be switched off separately, however many levels
    // up that owner is.
    for (QvObject* owner = extension->getOwner(); owner; owner = owner->getOwner()) {
        if (dispatcher.getIgnoreCount(owner) != 0) {
            return false;
        }
    }
    return true;
}

QvProfilingSection* ProfilerModule::beginSection(
    QvProfilingSectionInfo const* info, QvProfilingSectionInfoAlternate const* alternate, void* tag)
{
    // Null means that nothing is recorded: profiling is off, the category is filtered out or not
    // registered, or info is null.
    return QvProfilerImpl::instance().beginSection(info, alternate, tag);
}

void ProfilerModule::endCurrentSection()
{
    QvProfilerImpl::instance().endCurrentSection();
}

std::uint64_t ProfilerModule::getCurrentCategory()
{
    return QvProfilerImpl::instance().getCurrentCategory();
}

void ProfilerModule::setCurrentCategory(std::uint64_t id)
{
    QvProfilerImpl::instance().setCurrentCategory(id);
}

void ProfilerModule::setDirty()
{
    // Makes the next update take over the pending settings and check again whether a collector is
    // enabled.
    QvProfilerImpl::instance().setDirty();
}

void ProfilerModule::updateProfilingSettings()
{
    // Begins before the settings change, so it belongs to the measurement already running. An
    // update that turns recording on therefore has no such section, and one that turns it off
    // loses it.
    QvScopedProfilingSection const section(this, sUpdateSection);
    QvProfilerImpl::instance().updateProfilingSettings();
}

void ProfilerModule::notifyDataCollected()
{
    // Still open while the finished sections are handed over, so the collectors see this one in a
    // later delivery.
    QvScopedProfilingSection const section(this, sNotifySection);
    QvProfilerImpl::instance().notifyDataCollected();
}

void ProfilerModule::reset()
{
    QvProfilerImpl::instance().reset();
}

} // namespace QvSim
