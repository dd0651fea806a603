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
/// With the object's name, once the object has left the application.
extern EventId const kObjectAboutToUnloadID;

/// The way to the simulation file manager for user interfaces, scripts and whoever else does not run on the simulation
/// thread: any thread may call. Requests are queued for the simulation thread; its listeners hear there how they ended.
///
/// A facade belongs to whoever makes it, and there may be many. It hears of the application that exists when it is made
/// or last asked for something.
class QvSimulationFileManagerFacade
{
public:
    /// Hears of all loads and unloads, whoever asked for them, and of the end of those that its facade asked for.
    /// Called on the simulation thread; it may call the facade back. It belongs to one facade at a time.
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
            /// As a rule told at once, on the thread that made the request.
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
    /// No listener is called any more; what was requested happens all the same.
    ~QvSimulationFileManagerFacade();
    QvSimulationFileManagerFacade(QvSimulationFileManagerFacade const&) = delete;
    QvSimulationFileManagerFacade& operator=(QvSimulationFileManagerFacade const&) = delete;

    // Both answer the id of the request.
    QvUuid loadObject(std::string const& file, std::string const& name);
    QvUuid unloadObject(std::string const& name);

    /// The facade shares the ownership. False for a listener that is registered already, here or elsewhere.
    bool registerListener(Listener* listener);
    /// Waits for a call to the listener that is going on on another thread.
    void unregisterListener(Listener* listener);
    void clearListeners();
    Qv::QvArray<Qv::QvSmartPtr<Listener>> getListeners() const;

    /// The application of the process sets and clears it: whoever reads it on another thread has to know that the
    /// application lives on.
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
