/*
 * Keeps track of the extensions that concern the application as a whole and passes application
 * events on to them. An extension comes in through onExtensionAdded(), which counts how often it
 * has been offered and sorts it by the interfaces it implements: listener, sequence, application
 * extension, content loader or network configuration. onExtensionRemoved() undoes this when the
 * last offer ends. Mode changes, pauses and errors go through notifyListeners(), while the update
 * hooks go through callApplicationExtensions(); both turn an exception into a report by onError(),
 * which tells the listeners in turn. Mode requests and application sequences are handed to the
 * mode manager, which is updated before the hooks of each onPreUpdate().
 */
#include "application/ApplicationModule.h"

#include "Qv/DepthGuard.h"
#include "Qv/ForEachRemaining.h"
#include "QvPlatform/Log.h"
#include "application/ApplicationContext.h"
#include "application/ApplicationModeManager.h"
#include "application/CreateInternal.h"
#include "distribution/NetworkConfiguration.h"
#include "extensions/CallPlugin.h"
#include "extensions/IApplicationSequence.h"
#include "extensions/IAutoManaged.h"
#include "extensions/QvWeakInterface.h"
#include "extensions/TypeUuids.h"
#include "monitoring/IProfilingDataCollector.h"
#include "monitoring/SystemProcessesMonitor.h"
#include "training/ContentLoader.h"
#include "training/Equipment.h"
#include "training/Scene.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <limits>

namespace QvSim {

QvFactoryKey const ApplicationModule::kInternalFactoryKey{
    QvUuid("478846C8-915E-4689-9BD6-A03F0DD70664"), "Application", "Module", ""};

namespace {

constexpr std::int32_t kFirst = std::numeric_limits<std::int32_t>::min();
constexpr std::int32_t kLast = std::numeric_limits<std::int32_t>::max();

// Size of the buffer with its terminating zero, so a report has at most 511 characters and
// vsnprintf() cuts off the rest.
constexpr std::size_t kLongestReport = 512;

/// How deep reports may be nested. A listener that throws on every report would otherwise be told of its own failure
/// without end.
constexpr int kDeepestReport = 1;

/// Content that no other module takes care of.
std::vector<QvFactoryKey> makeManagedKeys()
{
    // isAlwaysManaged() compares only the uuid of these keys; the texts beside it play no part in
    // the decision.
    return {
        QvContent::Scene::kFactoryKey,
        {QvUuid(TypeUuids::kMechanism), "Dynamics", "Mechanism", "QvDynamicsPlugin"},
        SystemProcessesMonitor::kInternalFactoryKey,
        QvContent::Equipment::kFactoryKey,
        QvContent::SubEquipmentType::kFactoryKey,
        QvContent::SubEquipment::kFactoryKey,
        QvContent::ExerciseList::kFactoryKey,
        QvContent::Exercise::kFactoryKey,
    };
}

// Goes by the creation key and not by the interface. The same key stands in makeManagedKeys(), so
// the monitor always counts as managed and the code below that depends on isManaged is reached for
// it.
bool isSystemProcessesMonitor(QvExtension const& extension)
{
    return extension.getCreationKey().uuid == SystemProcessesMonitor::kInternalFactoryKey.uuid;
}

} // namespace

QvSmartInterface<ApplicationModule> ApplicationModule::create()
{
    return createInternal<ApplicationModule>();
}

ApplicationModule::ApplicationModule(QvSimulatorModule* proxy)
    : ISimulatorModule(proxy, kFirst, kFirst, kLast, 0)
    , m_modeManager(std::make_unique<ApplicationModeManager>())
    , m_managedKeys(makeManagedKeys())
{
}

ApplicationModule::~ApplicationModule() = default;

void ApplicationModule::onAddToApplication(QvApplication* application)
{
    m_modeManager->onAddToApplication(application);
}

void ApplicationModule::onRemoveFromApplication(QvApplication* application)
{
    m_modeManager->onRemoveFromApplication(application);
}

bool ApplicationModule::requestApplicationModeChange(eApplicationMode mode)
{
    return m_modeManager->requestApplicationModeChange(mode);
}

// The mode manager goes first, so the extensions' hooks already find whatever its update has
// changed. The mode in the parameter is not used.
void ApplicationModule::onPreUpdate(eApplicationMode)
{
    m_modeManager->update();
    callApplicationExtensions("onPreUpdate", &IApplicationExtension::onPreUpdate);
}

void ApplicationModule::onPostUpdate(eApplicationMode)
{
    callApplicationExtensions("onPostUpdate", &IApplicationExtension::onPostUpdate);
}

// Calls one hook on each application extension. An exception ends only the hook that threw it: it
// is reported with the names of the extension and the hook, and the loop goes on. Extensions added
// by a hook are not in the copy and get their first call in the next pass.
void ApplicationModule::callApplicationExtensions(char const* hookName, void (IApplicationExtension::*hook)())
{
    // A copy, because a hook may add and remove application extensions. It is a member, so that its memory is used
    // again.
    m_calledExtensions = m_applicationExtensions;
    for (auto const& extension : m_calledExtensions) {
        // An earlier hook of this pass may have removed this extension. onExtensionRemoved() has
        // then set its application to null, so it is skipped although the copy still holds it.
        if (extension->getApplication() != getApplication()) {
            continue;
        }
        callPlugin([&] { (*extension.*hook)(); },
            [&](char const* exceptionText) {
                char const* const name = extension.getExtension()->getName().c_str();
                // The text is null when what was thrown carries no message.
                if (exceptionText) {
                    onError("QvApplication: fatal error in '%s' %s() [%s]\n", name, hookName, exceptionText);
                } else {
                    onError("QvApplication: unhandled exception in '%s' %s()\n", name, hookName);
                }
            });
    }
    // Drops the references of the copy. Otherwise an extension removed in the meantime would be
    // kept alive until the next pass.
    m_calledExtensions.clear();
}

// Calls each listener in turn and reports a std::exception without stopping the others. Anything
// else that is thrown passes through to the caller, which is why
// ApplicationObject::setApplicationModeImmediately() has a handler of its own.
template <class Call>
void ApplicationModule::notifyListeners(char const* operation, Call const& call)
{
    Qv::forEachRemaining(m_listeners, [&](AppListener const& entry) {
        QvExtension const* const extension = entry.handle.getExtension();
        try {
            // A listener that is not an extension has no active state and is called in any case;
            // an extension is left out while it is inactive.
            if (!extension || extension->isActive()) {
                call(*entry.listener);
            }
        } catch (std::exception const& error) {
            if (extension) {
                onError("QvApplication: caught exception while calling IApplicationListener::%s() on %s: %s\n",
                    operation, extension->getName().c_str(), error.what());
            } else {
                onError("QvApplication: caught exception while calling IApplicationListener::%s(): %s\n", operation,
                    error.what());
            }
        }
    });
}

// ApplicationObject calls this after the modules have been told but before it stores the new mode,
// so a listener that asks for the current mode still gets the previous one. It has to rely on the
// arguments.
void ApplicationModule::notifyOnApplicationModeChangeToListeners(eApplicationMode previous, eApplicationMode next)
{
    notifyListeners("onApplicationModeChange",
        [&](IApplicationListener& listener) { listener.onApplicationModeChange(previous, next); });
}

void ApplicationModule::onSimulationPauseChanged(bool paused)
{
    notifyListeners(
        "onSimulationPauseChanged", [&](IApplicationListener& listener) { listener.onSimulationPauseChanged(paused); });
}

// Raises the report depth while the listeners are told, so that a report caused by one of them can
// be recognised as nested. The limit itself is not tested here but in the formatting overload.
void ApplicationModule::onError(std::string const& text)
{
    Qv::DepthGuard const deeper(m_errorReportDepth);
    notifyListeners("onError", [&](IApplicationListener& listener) { listener.onError(text); });
}

// Formats the report, logs it and then passes it on to the listeners unless reports are nested too
// deeply. The log gets it in either case.
void ApplicationModule::onError(char const* format, ...)
{
    char text[kLongestReport];
    va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    // The text goes in as an argument and not as the format, because names and exception texts may
    // contain percent signs.
    Qv::LogWarn("%s", text);
    // Example with a listener that throws on each report: the first report finds depth 0 and is
    // passed on at depth 1. The failure is reported at depth 1, which is still allowed, and is
    // passed on at depth 2. The next failure finds depth 2 and is only logged, which ends the
    // chain.
    if (m_errorReportDepth <= kDeepestReport) {
        onError(std::string(text));
    }
}

void ApplicationModule::registerListener(IApplicationListener* listener)
{
    if (listener) {
        addListener({QvSmartInterface<IApplicationListener>(listener), listener});
    }
}

// The entry to look for has an empty handle, so the comparison of AppListener must go by the
// listener pointer alone.
void ApplicationModule::unregisterListener(IApplicationListener* listener)
{
    m_listeners.eraseOnce({{}, listener});
}

// Returns false if the listener is already known. It has one entry however often it is registered,
// so it gets each event once and a single unregisterListener() ends that.
bool ApplicationModule::addListener(AppListener const& entry)
{
    if (std::find(m_listeners.begin(), m_listeners.end(), entry) != m_listeners.end()) {
        return false;
    }
    m_listeners.push_back(entry);
    return true;
}

// Asked when an extension is added and again when it is removed. Both answers must agree for the
// same extension, or adding and removing managed extensions would get out of balance.
bool ApplicationModule::isAlwaysManaged(QvExtension const& extension) const
{
    return implementationAs<IAutoManaged>(&extension) ||
           std::any_of(m_managedKeys.begin(), m_managedKeys.end(),
               [&](QvFactoryKey const& key) { return key.uuid == extension.getCreationKey().uuid; }) ||
           implementationAs<IProfilingDataCollector>(&extension) || implementationAs<IApplicationInternal>(&extension);
}

// The filter in front of onExtensionAdded(). A kind of extension that is to be handled there must
// be named here too, otherwise it is turned away before its branch is reached.
bool ApplicationModule::isConcerned(QvExtension const& extension) const
{
    return isAlwaysManaged(extension) || implementationAs<QvContent::ContentLoader>(&extension) ||
           implementationAs<IApplicationListener>(&extension) || implementationAs<IApplicationExtension>(&extension) ||
           implementationAs<NetworkConfiguration>(&extension);
}

// Does the full setup on the first offer only. The branches are not exclusive: one extension may
// be a listener, an application extension and a content loader at the same time, and isManaged
// collects whether one of them wants it managed.
void ApplicationModule::onExtensionAdded(QvExtension* extension)
{
    if (!extension || !isConcerned(*extension)) {
        return;
    }
    if (m_offers[extension]++ > 0) {
        // Managed once more, because the end of each offer takes one away: the extension stays active until the last
        // one.
        if (getModuleProxy()->hasManagedExtension(extension)) {
            _addManagedExtension(extension);
        }
        return;
    }
    bool isManaged = isAlwaysManaged(*extension);
    if (auto* const listener = implementationAs<IApplicationListener>(extension)) {
        listener->_setApplication(getApplication());
        bool const isNew = addListener({QvSmartInterface<IApplicationListener>(extension), listener});
        // Only a new entry subscribes its sequence, so a listener that was already registered does
        // not get subscribed here.
        if (isNew && implementationAs<IApplicationSequence>(extension)) {
            m_modeManager->addApplicationSequenceSubscriber(QvSmartInterface<IApplicationSequence>(extension));
            isManaged = true;
        }
    }
    if (auto* const applicationExtension = implementationAs<IApplicationExtension>(extension)) {
        applicationExtension->_setApplication(getApplication());
        m_applicationExtensions.emplace_back(extension);
        isManaged = true;
    }

    // Loading is put off until the functions handed to executeLater() are called. The weak handle
    // does not keep the loader alive until then, and the test skips one that has gone in the
    // meantime.
    if (implementationAs<QvContent::ContentLoader>(extension)) {
        QvWeakInterface<QvContent::ContentLoader> const loader(extension);
        getApplicationContext().executeLater([loader] {
            if (loader) {
                loader->loadContent();
            }
        });
        isManaged = true;
    }

    if (isManaged) {
        _addManagedExtension(extension);
        if (isSystemProcessesMonitor(*extension)) {
            m_modeManager->setSystemProcessesMonitor(QvSmartInterface<SystemProcessesMonitor>(extension));
        }
    }
    // A network configuration is managed in there, which is why it does not set isManaged above.
    _addExtension(extension);
}

// Takes back one offer. An extension without an entry was never accepted or has already been
// removed completely, and nothing happens.
void ApplicationModule::onExtensionRemoved(QvExtension* extension)
{
    auto const offers = m_offers.find(extension);
    if (offers == m_offers.end()) {
        return;
    }
    // With two offers the first removal brings the count to 1 and gives back one management; the
    // second brings it to 0 and goes on to the teardown below.
    if (--offers->second > 0) {
        _removeManagedExtension(extension);
        return;
    }
    m_offers.erase(offers);
    // The lists may hold the last references.
    Qv::QvSmartPtr<QvExtension> const removed(extension);
    _removeExtension(extension);

    bool isManaged = isAlwaysManaged(*extension);
    if (auto* const listener = implementationAs<IApplicationListener>(extension)) {
        m_listeners.eraseOnce({{}, listener});
        if (implementationAs<IApplicationSequence>(extension)) {
            m_modeManager->removeApplicationSequenceSubscriber(QvSmartInterface<IApplicationSequence>(extension));
            isManaged = true;
        }
        // Comes after the listener has left the list, so no event reaches it without an
        // application.
        listener->_setApplication(nullptr);
    }
    if (auto* const loader = implementationAs<QvContent::ContentLoader>(extension)) {
        loader->unloadContent();
        isManaged = true;
    }
    QvSmartInterface<IApplicationExtension> const applicationExtension(extension);
    if (isManaged || applicationExtension) {
        _removeManagedExtension(extension);
        if (isSystemProcessesMonitor(*extension)) {
            m_modeManager->setSystemProcessesMonitor({});
        }
    }
    if (applicationExtension) {
        m_applicationExtensions.eraseOnce(applicationExtension);
        applicationExtension->_setApplication(nullptr);
    }
}

// Makes a network configuration the current one, in place of an earlier one, and initializes it.
// Other extensions are ignored.
void ApplicationModule::_addExtension(QvExtension* extension)
{
    auto* const network = implementationAs<NetworkConfiguration>(extension);
    if (!network) {
        return;
    }
    _addManagedExtension(extension);
    m_networkConfiguration = extension;
    // Reset before the call, so that the flag stays false if initialize() throws.
    m_networkInitialized = false;
    callPlugin([&] { m_networkInitialized = network->initialize(); },
        [&](char const*) {
            onError(
                "QvApplication::add Exception thrown by extension %s in initialize.\n", extension->getName().c_str());
        });
}

void ApplicationModule::_removeExtension(QvExtension* extension)
{
    auto* const network = implementationAs<NetworkConfiguration>(extension);
    if (!network) {
        return;
    }
    // A newer configuration may have replaced this one: its network goes on.
    if (network == m_networkConfiguration.get()) {
        m_networkInitialized = false;
        m_networkConfiguration = {};
    }
    // Also done for a configuration that has been replaced, because _addExtension() initialized
    // that one too.
    callPlugin([&] { network->disableNetwork(); },
        [&](char const*) {
            onError("QvApplication::remove Exception thrown by extension %s in disableNetwork.\n",
                extension->getName().c_str());
        });
    _removeManagedExtension(extension);
}

} // namespace QvSim
