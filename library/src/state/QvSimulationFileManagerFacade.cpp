#include "state/QvSimulationFileManagerFacade.h"

#include "Qv/AllSteps.h"
#include "Qv/CallsUnderWay.h"
#include "QvPlatform/Log.h"
#include "QvPlatform/Mutex.h"
#include "application/ApplicationContext.h"
#include "application/QvApplication.h"
#include "events/EventListenerList.h"
#include "events/EventManagerInternal.h"
#include "state/QvSimulationFileManagerImpl.h"

#include <algorithm>
#include <functional>
#include <mutex>
#include <set>
#include <utility>

namespace QvSim {

EventId const kObjectLoadedEventID =
    EventManagerInternal::createInternalEventId("QvSimulationFileManager: Object Loaded");
EventId const kObjectUnloadedEventID =
    EventManagerInternal::createInternalEventId("QvSimulationFileManager: Object Unloaded");
EventId const kObjectAboutToLoadID =
    EventManagerInternal::createInternalEventId("QvSimulationFileManager: Object About To Load ID");
EventId const kObjectAboutToUnloadID =
    EventManagerInternal::createInternalEventId("QvSimulationFileManager: Object About To Unload ID");

QvApplication* QvSimulationFileManagerFacade::sApplication = nullptr;

namespace {

using Listener = QvSimulationFileManagerFacade::Listener;
using Listeners = Qv::QvArray<Qv::QvSmartPtr<Listener>>;
using Manager = QvSimulationFileManagerImpl;
/// The hooks that tell a facade's listeners the result of its own request.
using RequestHook = void (Listener::*)(QvUuid const&, std::string const&, Listener::RequestResult);
/// The hooks that tell of all objects and files.
using Hook = void (Listener::*)(std::string const&);

/// Locked while a thread uses sApplication: the application waits for it in _setApplication() before it ends.
QvPlatform::Mutex& applicationMutex()
{
    static auto& mutex = *new QvPlatform::Mutex;
    return mutex;
}

} // namespace

Listener::~Listener() = default;

void Listener::onRequestedObjectLoaded(QvUuid const&, std::string const&, RequestResult) {}

void Listener::onRequestedObjectUnloaded(QvUuid const&, std::string const&, RequestResult) {}

void Listener::onObjectAboutToLoad(std::string const&) {}

void Listener::onObjectLoaded(std::string const&) {}

void Listener::onObjectAboutToUnload(std::string const&) {}

void Listener::onObjectUnloaded(std::string const&) {}

/// The data of a facade. Calls that are under way when the facade is destroyed keep the data alive.
class QvSimulationFileManagerFacade::Private : public std::enable_shared_from_this<Private>
{
public:
    /// Answers a detached context when there is no application.
    ApplicationContext connectToSimulationFileManager();
    void addRequest(QvUuid const& requestId);
    void tellOfMissingApplication(RequestHook hook, QvUuid const& requestId, std::string const& name);

    void addListener(Listener* listener);
    /// Returns when no other thread is in a call to the listener.
    void removeListener(Listener* listener);
    Listeners getListeners();

private:
    /// Calls the function under no lock. Does nothing when the listener has been removed.
    template <class Function>
    void call(Listener* listener, Function const& function);
    void listen(EventManager& events, EventId event, Hook hook, RequestHook requestHook);
    void onEvent(EventData const& data, Hook hook, RequestHook requestHook);
    /// False when the request is not one of this facade, or has been answered.
    bool takeRequest(QvUuid const& requestId);

    /// Guards all of this. Nobody is called while it is held.
    QvPlatform::Mutex m_mutex;
    std::set<QvUuid> m_pendingRequests;
    Listeners m_listeners;
    Qv::CallsUnderWay<Listener> m_calls;
    EventListenerList m_eventListeners;
    /// Of the application whose events the facade listens to.
    std::weak_ptr<ApplicationContextData> m_applicationData;
};

/// A request in the queue of the simulation thread. If it is destroyed before it has run, the application has ended,
/// and the listeners are told kRequestNoApplication.
class QvSimulationFileManagerFacade::Request
{
public:
    Request(std::shared_ptr<Private> const& facade, std::string name, RequestHook hook)
        : m_facade(facade)
        , m_name(std::move(name))
        , m_hook(hook)
    {
    }

    ~Request()
    {
        auto const facade = m_hasArrived ? nullptr : m_facade.lock();
        if (facade) {
            facade->tellOfMissingApplication(m_hook, m_id, m_name);
        }
    }

    Request(Request const&) = delete;
    Request& operator=(Request const&) = delete;

    QvUuid const& getID() const { return m_id; }

    template <class Call>
    void arrive(ApplicationContext const& context, Call const& call)
    {
        if (auto const manager = Manager::getFrom(context)) {
            m_hasArrived = true;
            call(*manager, m_id);
        }
    }

private:
    std::weak_ptr<Private> m_facade;
    QvUuid const m_id;
    std::string const m_name;
    RequestHook m_hook;
    bool m_hasArrived = false;
};

// Events of the file manager

ApplicationContext QvSimulationFileManagerFacade::Private::connectToSimulationFileManager()
{
    // Ends after the unlock, because it waits for callbacks that need the mutex.
    EventListenerList formerListeners;
    std::lock_guard const lock(m_mutex);
    std::lock_guard const applicationLock(applicationMutex());
    if (!sApplication) {
        return {};
    }
    ApplicationContext const context = sApplication->getApplicationContext();
    if (m_applicationData.lock() != context.getData()) {
        m_applicationData = context.getData();
        std::swap(formerListeners, m_eventListeners);
        EventManager& events = *context.getEventManager();
        listen(events, kObjectLoadedEventID, &Listener::onObjectLoaded, &Listener::onRequestedObjectLoaded);
        listen(events, kObjectUnloadedEventID, &Listener::onObjectUnloaded, &Listener::onRequestedObjectUnloaded);
        listen(events, kObjectAboutToLoadID, &Listener::onObjectAboutToLoad, nullptr);
        listen(events, kObjectAboutToUnloadID, &Listener::onObjectAboutToUnload, nullptr);
    }
    return context;
}

void QvSimulationFileManagerFacade::Private::listen(
    EventManager& events, EventId event, Hook hook, RequestHook requestHook)
{
    m_eventListeners << events.registerListener(
        event, [facade = weak_from_this(), hook, requestHook](EventData const& data) {
            if (auto const self = facade.lock()) {
                self->onEvent(data, hook, requestHook);
            }
        });
}

void QvSimulationFileManagerFacade::Private::onEvent(EventData const& data, Hook hook, RequestHook requestHook)
{
    QvUuid requestId = QvUuid::NullUuid();
    std::string text;
    std::int32_t value = 0;
    data >> requestId >> text >> value;
    auto const result = static_cast<Listener::RequestResult>(value);

    bool const isOwn = requestHook && takeRequest(requestId);
    // A listener that throws must not keep the others from hearing the result.
    Qv::AllSteps steps;
    // Both hooks are one call: a listener that unregisters itself in the first one still hears the result.
    auto const tell = [&](Listener& listener) {
        if (result == Listener::kRequestSucceeded) {
            steps.run([&] { (listener.*hook)(text); });
        }
        if (isOwn) {
            steps.run([&] { (listener.*requestHook)(requestId, text, result); });
        }
    };
    for (auto const& listener : getListeners()) {
        call(listener.get(), [&] { tell(*listener); });
    }
    steps.finish();
}

void QvSimulationFileManagerFacade::Private::tellOfMissingApplication(
    RequestHook hook, QvUuid const& requestId, std::string const& name)
{
    takeRequest(requestId);
    for (auto const& listener : getListeners()) {
        try {
            call(listener.get(), [&] { ((*listener).*hook)(requestId, name, Listener::kRequestNoApplication); });
        } catch (...) {
            Qv::LogErrorNoThrow("QvSimulationFileManagerFacade: a listener has thrown an exception.\n");
        }
    }
}

void QvSimulationFileManagerFacade::Private::addRequest(QvUuid const& requestId)
{
    std::lock_guard const lock(m_mutex);
    m_pendingRequests.insert(requestId);
}

bool QvSimulationFileManagerFacade::Private::takeRequest(QvUuid const& requestId)
{
    std::lock_guard const lock(m_mutex);
    return m_pendingRequests.erase(requestId) > 0;
}

void QvSimulationFileManagerFacade::Private::addListener(Listener* listener)
{
    std::lock_guard const lock(m_mutex);
    m_listeners.push_back(listener);
}

void QvSimulationFileManagerFacade::Private::removeListener(Listener* listener)
{
    // The last reference may be here. Then the listener's destructor runs after the unlock.
    Qv::QvSmartPtr<Listener> removed;
    std::unique_lock lock(m_mutex);
    if (auto* const entry = std::find(m_listeners.begin(), m_listeners.end(), listener); entry != m_listeners.end()) {
        removed = *entry;
        m_listeners.erase(entry);
        listener->m_facade = nullptr;
    }
    m_calls.waitForOthers(lock, listener);
}

Listeners QvSimulationFileManagerFacade::Private::getListeners()
{
    std::lock_guard const lock(m_mutex);
    return m_listeners;
}

template <class Function>
void QvSimulationFileManagerFacade::Private::call(Listener* listener, Function const& function)
{
    std::unique_lock lock(m_mutex);
    if (std::find(m_listeners.begin(), m_listeners.end(), listener) != m_listeners.end()) {
        m_calls.call(lock, listener, function);
    }
}

// The facade

QvSimulationFileManagerFacade::QvSimulationFileManagerFacade()
    : m_private(std::make_shared<Private>())
{
    m_private->connectToSimulationFileManager();
}

QvSimulationFileManagerFacade::~QvSimulationFileManagerFacade()
{
    clearListeners();
}

void QvSimulationFileManagerFacade::_setApplication(QvApplication* application)
{
    std::lock_guard const lock(applicationMutex());
    sApplication = application;
}

// Requests

QvUuid QvSimulationFileManagerFacade::loadObject(std::string const& file, std::string const& name)
{
    auto const load = [file, name](Manager& manager, QvUuid const& requestId) {
        manager._requestObjectLoad(file, name, requestId, Manager::Matrix::kIdentity);
    };
    return send(std::make_shared<Request>(m_private, name, &Listener::onRequestedObjectLoaded), load);
}

QvUuid QvSimulationFileManagerFacade::unloadObject(std::string const& name)
{
    auto const unload = [name](Manager& manager, QvUuid const& requestId) {
        manager._requestObjectUnload(name, requestId);
    };
    return send(std::make_shared<Request>(m_private, name, &Listener::onRequestedObjectUnloaded), unload);
}

QvUuid QvSimulationFileManagerFacade::send(
    std::shared_ptr<Request> request, std::function<void(QvSimulationFileManagerImpl&, QvUuid const&)> call)
{
    QvUuid const id = request->getID();
    ApplicationContext const context = m_private->connectToSimulationFileManager();
    if (context.getData()) {
        // Noted first: the result may come before executeLater() has returned.
        m_private->addRequest(id);
        context.executeLater(
            [context, request = std::move(request), call = std::move(call)] { request->arrive(context, call); });
    }
    return id;
}

// Listeners

bool QvSimulationFileManagerFacade::registerListener(Listener* listener)
{
    QvSimulationFileManagerFacade* nobody = nullptr;
    if (!listener || !listener->m_facade.compare_exchange_strong(nobody, this)) {
        return false;
    }
    m_private->addListener(listener);
    return true;
}

void QvSimulationFileManagerFacade::unregisterListener(Listener* listener)
{
    m_private->removeListener(listener);
}

void QvSimulationFileManagerFacade::clearListeners()
{
    for (auto const& listener : getListeners()) {
        m_private->removeListener(listener.get());
    }
}

Qv::QvArray<Qv::QvSmartPtr<QvSimulationFileManagerFacade::Listener>> QvSimulationFileManagerFacade::getListeners() const
{
    return m_private->getListeners();
}

} // namespace QvSim
