/*
 * Supplies objects that answer for services the application does not have, so that callers get a
 * usable reference instead of null. Their methods change nothing: they return empty, zero or false
 * results, and many log that the service is absent. The functions at the end hand out one shared
 * object for each service, created on first use. As these objects keep no changing state, all
 * callers can share them.
 */
#include "InvalidServices.h"

#include "QvPlatform/Log.h"
#include "application/RemoteAccessManager.h"
#include "application/RenderingService.h"
#include "application/SimulatorMonitor.h"
#include "events/EventManager.h"
#include "events/QvSimEventID.h"
#include "extensions/ISimulatorModule.h"
#include "modules/KeyFrameList.h"
#include "modules/KeyFrameManager.h"
#include "monitoring/InvalidUnitSystem.h"
#include "monitoring/KinematicRecorder.h"
#include "stations/RoleSeatManager.h"

namespace QvSim {

class InvalidEventManager final : public EventManager
{
public:
    EventListener registerListener(EventId id, Callback) override
    {
        // An error, since the caller would otherwise wait for events that cannot come. The
        // returned EventListener is default-constructed and bound to nothing.
        Qv::LogError("EventManager: the event manager is not in the application, a listener for '%s' cannot be "
                     "registered.\n",
            QvSimEventID::getName(id.getValue()).c_str());
        return EventListener();
    }

    bool sendEvent(EventId id, EventData const&) override
    {
        // Logged only as a trace, because events may be sent often. The result false tells the
        // sender that nothing went out.
        Qv::LogTrace("EventManager: the event manager is not in the application, the event '%s' cannot be sent.\n",
            QvSimEventID::getName(id.getValue()).c_str());
        return false;
    }
};

class InvalidKeyFrameManager final : public QvContent::KeyFrameManager
{
public:
    void registerListener(Listener*) override
    {
        Qv::LogWarn("KeyFrameManager: the key frame manager is not in the application. A listener cannot be "
                    "registered.\n");
    }

    // Silent, because registerListener keeps no listener and there is nothing to remove.
    void unregisterListener(Listener*) override {}

    bool setGlobalPath(std::string const& path) override
    {
        Qv::LogWarn(
            "KeyFrameManager: the key frame manager is not in the application. The path cannot be set to '%s'.\n",
            path.c_str());
        return false;
    }

    std::string getGlobalPath() const override { return {}; }

    Qv::QvSmartPtr<QvContent::KeyFrameList> createKeyFrameList(std::string const& name, bool) const override
    {
        Qv::LogWarn("KeyFrameManager: the key frame manager is not in the application. It cannot create KeyFrameList "
                    "object '%s'.\n",
            name.c_str());
        return {};
    }

    // The callback is dropped without being called, so the caller must not wait for it: not even
    // an error code arrives. The same goes for removeKeyFramesList with a callback.
    void getKeyFramesLists(std::function<void(eErrorCode, std::vector<std::string> const&)>, double) override
    {
        warn();
    }

    void removeKeyFramesList(std::string const&) override { warn(); }

    void removeKeyFramesList(std::string const&, std::function<void(eErrorCode, std::string const&)>, double) override
    {
        warn();
    }

    // The function is not kept, and the returned EventListener is default-constructed.
    EventListener registerKeyFrameRestoredListener(
        std::function<void(QvContent::KeyFrame const&, eErrorCode, std::string const&)>) override
    {
        warn();
        return EventListener();
    }

    bool storeKeyFrameToFile(std::string const&) override
    {
        warn();
        return false;
    }

    eStoredKeyFrameStatus getStoredKeyFrameStatus() const override
    {
        warn();
        return kStoreNone;
    }

    bool restoreKeyFrameFromFile(std::string const&) override
    {
        warn();
        return false;
    }

private:
    static void warn() { Qv::LogWarn("KeyFrameManager: the key frame manager is not in the application.\n"); }
};

// Playback and recording calls only log a warning. The status is const, so it reads the same
// whatever has been called before.
class InvalidKinematicRecorder final : public KinematicRecorder
{
public:
    // Returns a reference, so the status has to be a member and not a temporary. It stays valid
    // because sInvalidKinematicRecorder never destroys the object.
    Status const& getStatus() const override { return m_status; }

    void open(std::string const&) override { warn(); }

    void close() override { warn(); }

    void record() override { warn(); }

    void play() override { warn(); }

    void pause() override { warn(); }

    void setPlaySpeedMultiplier(double) override { warn(); }

    void stop() override { warn(); }

    void setCurrentFrameByIndex(std::uint32_t) override { warn(); }

    void setCurrentFrameByTimestamp(double) override { warn(); }

private:
    static void warn() { Qv::LogWarn("KinematicRecorder: the Kinematic Recorder is not in the application.\n"); }

    Status const m_status{};
};

// Queries answer silently and only the attempt to set the count is logged. As isMaster returns
// false, code reserved for the master, such as the answering in CrossedRequests::listenEvent,
// stays inactive with this monitor.
class InvalidSimulatorMonitor final : public SimulatorMonitor
{
public:
    unsigned long getApplicationCount() override { return 0; }

    void setApplicationCount(unsigned long) override
    {
        Qv::LogError("SimulatorMonitor: Cannot set the application count when not in application.");
    }

    bool areAllApplicationsReady() override { return false; }

    std::string getDataStoreNode() override { return {}; }

    bool isMaster() override { return false; }

    bool isDataStoreNode() override { return false; }

    void registerListener(Listener*) override {}

    void unregisterListener(Listener*) override {}
};

// Each call logs the same warning, the const queries included. Changes report false, and lookups
// give an empty list or an empty interface, which callers have to check before use.
class InvalidRoleSeat final : public RoleSeatManager
{
public:
    using Role = QvSmartInterface<QvRole>;
    using Seat = QvSmartInterface<QvSeat>;

    bool applyRole(Role const&, Seat const&) override { return warn(); }

    bool applyRole(Qv::QvID const&, Qv::QvID const&) override { return warn(); }

    bool clearSeat(Seat const&) override { return warn(); }

    bool clearSeat(Qv::QvID const&) override { return warn(); }

    std::vector<Role> getRoles() const override { return nothing<std::vector<Role>>(); }

    Role getRole(Qv::QvID const&) const override { return nothing<Role>(); }

    Role getRole(Seat const&) const override { return nothing<Role>(); }

    Role getRoleById(Qv::QvID const&) const override { return nothing<Role>(); }

    std::vector<Seat> getSeats() const override { return nothing<std::vector<Seat>>(); }

    std::vector<Seat> getSeats(Qv::QvID const&) const override { return nothing<std::vector<Seat>>(); }

    std::vector<Seat> getSeats(Role const&) const override { return nothing<std::vector<Seat>>(); }

    std::vector<Seat> getSeatsByModule(QvSmartInterface<ISimulatorModule>) const override
    {
        return nothing<std::vector<Seat>>();
    }

    Seat getSeatById(Qv::QvID const&) const override { return nothing<Seat>(); }

    bool enable(bool) override { return warn(); }

    bool isEnabled() const override { return warn(); }

private:
    // Returns false so that the bool methods can log and report failure in a single statement.
    static bool warn()
    {
        Qv::LogWarn("RoleSeat: Roles and Seats are not in the application.\n");
        return false;
    }

    // T appears only in the return type and cannot be deduced, so callers name it. It must be
    // default-constructible: T() is an empty vector for lists and an empty interface for a single
    // role or seat.
    template <class T>
    static T nothing()
    {
        warn();
        return T();
    }
};

// State queries are silent and report a server that is neither running nor enabled, with port 0.
// The setters log a warning and store nothing, so a later query gives the same answers.
class InvalidRemoteAccessManager final : public RemoteAccessManager
{
public:
    bool isServerRunning() override { return false; }

    void enableServer(bool) override { warn(); }

    bool isServerEnabled() override { return false; }

    void setListeningPort(unsigned short) override { warn(); }

    unsigned short getListeningPort() override { return 0; }

private:
    static void warn() { Qv::LogWarn("RemoteAccessManager: there is no application to connect."); }
};

class InvalidRenderingService final : public RenderingService
{
public:
    // The empty result means that no typeface name was replaced.
    std::string overrideDefaultTypefaceName(std::string const&) override
    {
        Qv::LogWarn("RenderingService is not in the application.");
        return {};
    }
};

// The object is created on the first call, and the language makes that happen once even if threads
// call together. It is deliberately not deleted: a static object would be destroyed at exit, while
// destructors of other statics might still use the service. The functions below follow the same
// pattern and should keep it.
EventManager& sInvalidEventManager()
{
    static auto& service = *new InvalidEventManager;
    return service;
}

QvContent::KeyFrameManager& sInvalidKeyFrameManager()
{
    static auto& service = *new InvalidKeyFrameManager;
    return service;
}

KinematicRecorder& sInvalidKinematicRecorder()
{
    static auto& service = *new InvalidKinematicRecorder;
    return service;
}

SimulatorMonitor& sInvalidSimulatorMonitor()
{
    static auto& service = *new InvalidSimulatorMonitor;
    return service;
}

RoleSeatManager& sInvalidRoleSeat()
{
    static auto& service = *new InvalidRoleSeat;
    return service;
}

RemoteAccessManager& sInvalidRemoteAccessManager()
{
    static auto& service = *new InvalidRemoteAccessManager;
    return service;
}

// The class comes from its own header, unlike the others, which are defined above.
UnitSystem& sInvalidUnitSystem()
{
    static auto& service = *new InvalidUnitSystem;
    return service;
}

RenderingService& sInvalidRenderingService()
{
    static auto& service = *new InvalidRenderingService;
    return service;
}

} // namespace QvSim
