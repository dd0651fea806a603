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
/// keeps the features of all roles from the application's modules, and hands those of a role to the seats on which it
/// is played; likewise the devices that a seat lists.
///
/// A request goes as an event to all processes, and each carries it out on its own content; CrossedRequests keeps them
/// together when two ask in one moment. One of the application's own modules. Any thread may call the operations of
/// RoleSeatManager; all others belong to the simulation thread, which alone changes anything.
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
        /// A seat that has a role keeps that.
        void insert(QvRole* role, QvSeat* seat);
        void clear(QvSeat* seat);
        /// Null when the seat has none.
        QvRole* getRole(QvSeat const* seat) const;
        /// In the order in which they got the role.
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

    // Devices and modules that come to the application, and leave it. The other modules hear of a new device later.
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
        /// Of its features, and of the names that make up its id.
        Observers observers;
        /// What is kept from the application's modules on account of the role, sorted.
        Features hidden;
    };

    /// The same for a seat.
    struct SeatRecord
    {
        /// Of the devices and the modules that it lists.
        Observers observers;
        /// Somebody asked for the role that is on the seat, or for none. Processes that come later have to be told.
        bool isRequested = false;
        /// Was on the seat by request when it left the application, and gets back there: content leaves also while it
        /// is saved.
        Qv::QvWeakPtr<QvExtension> formerRole;
    };

    /// That of a role in the application is known on any thread, others only on the simulation thread.
    Qv::QvID getIDOf(Role const& role) const;
    void updateRoleID(QvRole const& role);
    void updateModulesOf(QvSeat const& seat);
    void addRole(Role const& role);
    void removeRole(Role const& role);
    void addSeat(Seat const& seat);
    void removeSeat(Seat const& seat);
    /// Null for a seat that has left.
    SeatRecord* findRecord(Seat const& seat);
    /// Carries out one change after the other: what a hook asks for waits until the present one is complete. Only in
    /// here may seats and dispatchers change.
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
    /// Empty when the device is with the application.
    Seat findHolder(Device const& device) const;
    void _ignoreDevice(Device const& device, Seat const& seat);
    void _unignoreDevice(Device const& device, Seat const& seat);

    template <class Call>
    void forEachRoleModule(Call const& call) const;
    void repeatAllRequests();
    void answerCrossedRequests();
    /// Somebody asked for the role that is on the seat, or for none.
    bool isRequested(Seat const& seat);
    /// The data of an event. A null role stands for nobody.
    static EventData describeAssignment(QvRole const* role, QvSeat const& seat);
    bool sendEvent(EventId event, EventData const& data) const;

    /// Held to read from any thread, and to write; never during a call to others.
    mutable QvPlatform::Mutex m_mutex;
    std::vector<Role> m_roles;
    std::vector<Seat> m_seats;
    // Copies for the other threads, which must not look at content that may be changing.
    std::map<QvRole const*, Qv::QvID> m_roleIDs;
    std::map<QvSeat const*, std::vector<QvExtension const*>> m_modulesOfSeats;
    Mapping m_mapping;
    bool m_enabled = true;

    // For the simulation thread only.
    std::map<QvRole const*, RoleRecord> m_records;
    std::map<QvSeat const*, SeatRecord> m_seatRecords;
    Qv::QvSmartPtr<QvContentDispatcher> m_contentDispatcher;
    Qv::QvSmartPtr<ContentListener> m_contentListener;
    EventListenerList m_listeners;
    std::unique_ptr<CrossedRequests> m_crossedRequests;
    std::deque<std::function<void()>> m_changes;
    bool m_isChanging = false;
    /// The calls to others that the present changes make. Whoever fails there keeps no change from its end.
    Qv::AllSteps m_calls;
};

} // namespace QvSim
