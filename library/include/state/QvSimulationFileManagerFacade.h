#pragma once

#include "Qv/QvArray.h"
#include "Qv/QvRefCount.h"
#include "Qv/QvSmartPtr.h"
#include "QvPlatform/QvUuid.h"
#include "events/EventId.h"

#include <atomic>
#include <functional>
#include <memory>
#include <string>

namespace QvSim {

class QvApplication;
class QvSimulationFileManagerImpl;

// Sent by the simulation file manager, on its own process only. The payload is the id of the request, a text and a
// Listener::RequestResult.

/// With the object's name, when a load has ended.
extern EventId const kObjectLoadedEventID;
/// With the object's name, when an unload has ended.
extern EventId const kObjectUnloadedEventID;
/// With the file's path.
extern EventId const kObjectAboutToLoadID;
/// With the object's name, when the object has already left the application. Only during the walk over the modules does
/// this event come before the object leaves.
extern EventId const kObjectAboutToUnloadID;

/// Access to the simulation file manager for user interfaces, scripts and other code outside the simulation thread: any
/// thread may call. Requests are queued for the simulation thread, where the listeners are told how they ended.
///
/// The caller owns the facade, and there may be many. A facade listens to the application that existed when it was made
/// or got its last request.
class QvSimulationFileManagerFacade
{
public:
    /// Is told of all loads and unloads, and of the results of its facade's own requests. Called on the simulation
    /// thread; may call the facade. A listener can be registered with one facade at a time.
    class Listener : public Qv::QvRefCount
    {
    public:
        enum RequestResult
        {
            kRequestSucceeded = 0,
            /// There is a loaded object of the requested name.
            kRequestAlreadyLoaded = 1,
            /// The file cannot be read or holds no object.
            kRequestFailed = 2,
            /// Load: there can be no instance of the object. Unload: no loaded object has the name.
            kRequestObjectUnavailable = 3,
            /// Mostly reported at once, on the thread that made the request.
            kRequestNoApplication = 4
        };

        ~Listener() override = 0;

        virtual void onRequestedObjectLoaded(QvUuid const& requestId, std::string const& name, RequestResult result);
        virtual void onRequestedObjectUnloaded(QvUuid const& requestId, std::string const& name, RequestResult result);
        virtual void onObjectAboutToLoad(std::string const& file);
        virtual void onObjectLoaded(std::string const& name);
        virtual void onObjectAboutToUnload(std::string const& name);
        virtual void onObjectUnloaded(std::string const& name);

    private:
        friend class QvSimulationFileManagerFacade;

        std::atomic<QvSimulationFileManagerFacade*> m_facade = nullptr;
    };

    QvSimulationFileManagerFacade();
    /// Requests that were made are still carried out, but no listener is called any more.
    ~QvSimulationFileManagerFacade();
    QvSimulationFileManagerFacade(QvSimulationFileManagerFacade const&) = delete;
    QvSimulationFileManagerFacade& operator=(QvSimulationFileManagerFacade const&) = delete;

    // Both answer the id of the request.
    QvUuid loadObject(std::string const& file, std::string const& name);
    QvUuid unloadObject(std::string const& name);

    /// The facade shares the ownership. False for a listener that is registered already, here or elsewhere.
    bool registerListener(Listener* listener);
    /// Waits while another thread is in a call to the listener.
    void unregisterListener(Listener* listener);
    void clearListeners();
    Qv::QvArray<Qv::QvSmartPtr<Listener>> getListeners() const;

    /// Set and cleared by the application of the process. Other threads may only read it while they know that the
    /// application lives.
    static QvApplication* sApplication;
    static void _setApplication(QvApplication* application);

private:
    class Private;
    class Request;

    QvUuid send(
        std::shared_ptr<Request> request, std::function<void(QvSimulationFileManagerImpl&, QvUuid const&)> call);

    std::shared_ptr<Private> m_private;
};

} // namespace QvSim
