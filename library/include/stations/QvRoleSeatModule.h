#pragma once

#include "Qv/AllSteps.h"
#include "Qv/QvArray.h"
#include "Qv/QvSmartPtr.h"
#include "Qv/QvWeakPtr.h"
#include "QvData/DelegateConnection.h"
#include "QvPlatform/Mutex.h"
#include "events/EventId.h"
#include "events/EventListenerList.h"
#include "extensions/IApplicationInternal.h"
#include "extensions/ISimulatorModule.h"
#include "extensions/QvFactoryKey.h"
#include "stations/IDevice.h"
#include "stations/QvRole.h"
#include "stations/QvSeat.h"
#include "stations/RoleSeatManager.h"

#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <vector>

namespace QvSim {

class CrossedRequests;
class EventData;
class QvContentDispatcher;

/// Knows the roles and the seats of the application and decides which content the modules of each seat are offered. It
/// hides the features of all roles from the application's modules, and gives the features of a role to the seats that
/// have the role. It treats the devices that a seat lists in the same way.
///
/// A request goes as an event to all processes, and each carries it out on its own content; CrossedRequests makes them
/// agree again after two requests at the same moment. One of the application's own modules. Any thread may call the
/// operations of RoleSeatManager; all other operations belong to the simulation thread, which alone changes anything.
class QvRoleSeatModule : public ISimulatorModule, public IApplicationInternal, public RoleSeatManager
{
public:
    using Role = QvSmartInterface<QvRole>;
    using Seat = QvSmartInterface<QvSeat>;
    using Device = QvSmartInterface<IDevice>;

    /// Who plays what: each seat one role at most, a role on any number of seats.
    class Mapping
    {
    public:
        /// Does nothing for a seat that has a role.
        void insert(QvRole* role, QvSeat* seat);
        void clear(QvSeat* seat);
        /// Null when the seat has none.
        QvRole* getRole(QvSeat const* seat) const;
        /// The seats in the order in which they got the role.
        Qv::QvArray<QvSeat*> getSeats(QvRole const* role) const;

    private:
        struct Entry
        {
            QvSeat* seat;
            QvRole* role;
        };

        std::vector<Entry> m_entries;
    };

    static QvFactoryKey const kInternalFactoryKey;

    // The requests, and what each process announces when it has carried one out.
    static EventId const kApplyRoleEvent;
    static EventId const kRoleAppliedEvent;
    static EventId const kClearSeatEvent;
    static EventId const kSeatClearedEvent;
    static EventId const kEnableEvent;

    static QvSmartInterface<QvRoleSeatModule> create();

    explicit QvRoleSeatModule(QvSimulatorModule* proxy);
    ~QvRoleSeatModule() override;

    void onAddToApplication(QvApplication* application) override;
    void onRemoveFromApplication(QvApplication* application) override;
    void onExtensionAdded(QvExtension* extension) override;
    void onExtensionRemoved(QvExtension* extension) override;

    bool applyRole(Role const& role, Seat const& seat) override;
    bool applyRole(Qv::QvID const& role, Qv::QvID const& seat) override;
    bool clearSeat(Seat const& seat) override;
    bool clearSeat(Qv::QvID const& seat) override;
    std::vector<Role> getRoles() const override;
    Role getRole(Qv::QvID const& seat) const override;
    Role getRole(Seat const& seat) const override;
    Role getRoleById(Qv::QvID const& role) const override;
    std::vector<Seat> getSeats() const override;
    std::vector<Seat> getSeats(Qv::QvID const& role) const override;
    std::vector<Seat> getSeats(Role const& role) const override;
    std::vector<Seat> getSeatsByModule(QvSmartInterface<ISimulatorModule> module) const override;
    Seat getSeatById(Qv::QvID const& seat) const override;
    bool enable(bool enable) override;
    bool isEnabled() const override;

    // Called when devices and modules come to the application or leave it. The other modules hear of a new device after
    // this one, so that a seat can take it first.
    void onDeviceAdded(Device const& device);
    void onDeviceRemoved(Device const& device);
    void onModuleAdded(QvSmartInterface<ISimulatorModule> const& module);
    void onModuleRemoved(QvSmartInterface<ISimulatorModule> const& module);

    void _onApplyRole(EventData const& data);
    void _onClearSeat(EventData const& data);
    void _onEnable(EventData const& data);
    void _onNewNetworkApplicationAdded(EventData const& data);

private:
    using Features = QvRole::Features;
    using Observers = std::vector<QvData::DelegateConnection>;
    class ContentListener;

    /// What the module keeps for a role that is in the application.
    struct RoleRecord
    {
        /// Observers of the role's list of features, and of the names that make up its id.
        Observers observers;
        /// The features that are hidden from the application's modules because of the role, sorted.
        Features hidden;
    };

    /// What the module keeps for a seat that is in the application.
    struct SeatRecord
    {
        /// Observers of the lists of devices and of modules.
        Observers observers;
        /// An operator has asked for the present role of the seat, or has cleared the seat. Processes that join later
        /// have to be told; a preferred role they apply themselves.
        bool isRequested = false;
        /// A requested role that has left the application while it was on the seat. It gets the seat back when it
        /// returns: content also leaves for a moment while it is saved.
        Qv::QvWeakPtr<QvExtension> formerRole;
    };

    /// The null id for a role that is not in the application, unless the simulation thread asks.
    Qv::QvID getIDOf(Role const& role) const;
    void updateRoleID(QvRole const& role);
    void updateModulesOf(QvSeat const& seat);
    void addRole(Role const& role);
    void removeRole(Role const& role);
    void addRefusedRole();
    void addSeat(Seat const& seat);
    void removeSeat(Seat const& seat);
    /// Null for a seat that has left the application.
    SeatRecord* findRecord(Seat const& seat);
    /// Carries out one change after the other: a change that a plug-in asks for during another one waits until that is
    /// complete. Seats and dispatchers may only be changed by steps that run in here.
    void change(std::function<void()> step);

    bool _applyRole(Role const& role, Seat const& seat);
    bool _clearSeat(Seat const& seat);
    void clearOnRequest(Seat const& seat);
    void setRequested(Seat const& seat, bool isRequested);
    void _applyPreferredRole(Seat const& seat);
    void _updateRoleExtensions(Role const& role);
    void showFeatures(Features const& features);
    void onFeatureAdded(QvExtension* feature);
    void onFeatureRemoved(QvExtension* feature);
    void _ignoreAllRoles();
    void _unignoreAllRoles();
    void giveToSeat(Device const& device);
    void takeListedDevices(Seat const& seat);
    void takeBack(Device const& device, Seat const& seat);
    void updateDevices(Seat const& seat);
    /// The seat that has taken the device; empty when the application's modules have it.
    Seat findHolder(Device const& device) const;
    void _ignoreDevice(Device const& device, Seat const& seat);
    void _unignoreDevice(Device const& device, Seat const& seat);

    template <class Call>
    void forEachRoleModule(Call const& call) const;
    void repeatAllRequests();
    void answerCrossedRequests();
    /// See SeatRecord.
    bool isRequested(Seat const& seat);
    /// The data of the event that applies the role to the seat. A null role clears the seat.
    static EventData describeAssignment(QvRole const* role, QvSeat const& seat);
    bool sendEvent(EventId event, EventData const& data) const;

    /// Guards the members up to m_enabled: only the simulation thread changes them, under this mutex. No plug-in code
    /// is called under it.
    mutable QvPlatform::Mutex m_mutex;
    std::vector<Role> m_roles;
    std::vector<Seat> m_seats;
    // Copies for other threads, which must not read the roles and seats themselves, as these may be changing.
    std::map<QvRole const*, Qv::QvID> m_roleIDs;
    std::map<QvSeat const*, std::vector<QvExtension const*>> m_modulesOfSeats;
    Mapping m_mapping;
    bool m_enabled = true;

    // For the simulation thread only.
    std::map<QvRole const*, RoleRecord> m_records;
    /// Roles of the application whose id another one has. They follow when that one leaves.
    std::vector<Role> m_refusedRoles;
    std::map<QvSeat const*, SeatRecord> m_seatRecords;
    Qv::QvSmartPtr<QvContentDispatcher> m_contentDispatcher;
    Qv::QvSmartPtr<ContentListener> m_contentListener;
    EventListenerList m_listeners;
    std::unique_ptr<CrossedRequests> m_crossedRequests;
    std::deque<std::function<void()>> m_changes;
    bool m_isChanging = false;
    /// Runs the calls to plug-ins that the present changes make. When a call throws, the changes are completed before
    /// the exception goes on.
    Qv::AllSteps m_calls;
};

} // namespace QvSim
