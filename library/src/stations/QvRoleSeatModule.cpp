/*
 * Lists the roles and seats of the application, hides the features of roles and the devices of
 * seats from its modules, and hands them to the seats instead. The lists themselves change at
 * once, under m_mutex, so that queries on other threads can copy them. What follows from a change
 * goes through change(), which queues steps and runs them one after another, as ignoring or
 * applying an extension may cause further changes. Observers on roles and seats capture the
 * module, and end in removeRole(), removeSeat() or the destructor.
 */
#include "stations/QvRoleSeatModule.h"

#include "EndObservers.h"
#include "Qv/AllSteps.h"
#include "Qv/FlagGuard.h"
#include "QvPlatform/Log.h"
#include "QvPlatform/QvThread.h"
#include "application/CreateInternal.h"
#include "application/CrossedRequests.h"
#include "application/QvApplication.h"
#include "events/EventData.h"
#include "events/EventManagerInternal.h"
#include "extensions/QvInputOutputContainer.h"
#include "objects/QvContentDispatcher.h"
#include "objects/QvContentRegistry.h"
#include "stations/IAcceptRoleFeature.h"

#include <algorithm>
#include <iterator>
#include <mutex>
#include <utility>

namespace QvSim {

QvFactoryKey const QvRoleSeatModule::kInternalFactoryKey{
    QvUuid("ea065054-b13f-48ff-b6c1-ddc53538b62e"), "Simulation", "RoleSeatModule", ""};

EventId const QvRoleSeatModule::kApplyRoleEvent =
    EventManagerInternal::createInternalEventId("Roles and Seats: Apply Role");
EventId const QvRoleSeatModule::kRoleAppliedEvent =
    EventManagerInternal::createInternalEventId("Roles and Seats: Role Applied");
EventId const QvRoleSeatModule::kClearSeatEvent =
    EventManagerInternal::createInternalEventId("Roles and Seats: Clear Seat");
EventId const QvRoleSeatModule::kSeatClearedEvent =
    EventManagerInternal::createInternalEventId("Roles and Seats: Seat Cleared");
EventId const QvRoleSeatModule::kEnableEvent = EventManagerInternal::createInternalEventId("Roles and Seats: Enable");

namespace {

template <class T>
bool contains(std::vector<QvSmartInterface<T>> const& list, QvSmartInterface<T> const& entry)
{
    return std::find(list.begin(), list.end(), entry) != list.end();
}

/// The features of the first list that the second one lacks. Both lists are sorted.
QvRole::Features difference(QvRole::Features const& features, QvRole::Features const& others)
{
    QvRole::Features result;
    // {A, B, C} without {B} gives {A, C}. With unsorted lists the result would be arbitrary.
    std::set_difference(features.begin(), features.end(), others.begin(), others.end(), std::back_inserter(result));
    return result;
}

} // namespace

/// Tells the module of features and devices that come and go, also of those that are hidden from all modules.
class QvRoleSeatModule::ContentListener : public QvContentDispatcher::Listener
{
public:
    explicit ContentListener(QvRoleSeatModule& module)
        : m_module(module)
    {
    }

    void onExtensionAdded(QvExtension* extension) override
    {
        // Without records no listed role can have the feature, which spares the lookup.
        if (!m_module.m_records.empty() && implementationAs<IRoleFeature>(extension)) {
            m_module.onFeatureAdded(extension);
        }
        if (implementationAs<IDevice>(extension)) {
            m_module.onDeviceAdded(extension);
        }
    }

    void onExtensionRemoved(QvExtension* extension) override
    {
        if (!m_module.m_records.empty() && implementationAs<IRoleFeature>(extension)) {
            m_module.onFeatureRemoved(extension);
        }
        if (implementationAs<IDevice>(extension)) {
            m_module.onDeviceRemoved(extension);
        }
    }

private:
    QvRoleSeatModule& m_module;
};

// Who plays what

void QvRoleSeatModule::Mapping::insert(QvRole* role, QvSeat* seat)
{
    // A seat that has a role keeps it: clear() has to come first before another role can be
    // entered.
    if (!getRole(seat)) {
        m_entries.push_back({seat, role});
    }
}

void QvRoleSeatModule::Mapping::clear(QvSeat* seat)
{
    std::erase_if(m_entries, [&](Entry const& entry) { return entry.seat == seat; });
}

QvRole* QvRoleSeatModule::Mapping::getRole(QvSeat const* seat) const
{
    auto const entry =
        std::find_if(m_entries.begin(), m_entries.end(), [&](Entry const& entry) { return entry.seat == seat; });
    return entry != m_entries.end() ? entry->role : nullptr;
}

Qv::QvArray<QvSeat*> QvRoleSeatModule::Mapping::getSeats(QvRole const* role) const
{
    Qv::QvArray<QvSeat*> seats;
    for (Entry const& entry : m_entries) {
        if (entry.role == role) {
            seats.push_back(entry.seat);
        }
    }
    return seats;
}

// Module

QvSmartInterface<QvRoleSeatModule> QvRoleSeatModule::create()
{
    return createInternal<QvRoleSeatModule>();
}

QvRoleSeatModule::QvRoleSeatModule(QvSimulatorModule* proxy)
    : ISimulatorModule(proxy, 0)
{
}

QvRoleSeatModule::~QvRoleSeatModule()
{
    for (auto& [role, record] : m_records) {
        endObservers(record.observers);
    }
    for (auto& [seat, record] : m_seatRecords) {
        endObservers(record.observers);
    }
}

void QvRoleSeatModule::onAddToApplication(QvApplication* application)
{
    EventManager& events = *application->getApplicationContext().getEventManager();
    m_listeners << events.registerListener(kApplyRoleEvent, this, &QvRoleSeatModule::_onApplyRole)
                << events.registerListener(kClearSeatEvent, this, &QvRoleSeatModule::_onClearSeat)
                << events.registerListener(kEnableEvent, this, &QvRoleSeatModule::_onEnable)
                << events.registerListener(QvApplication::kNewNetworkApplicationAddedEvent, this,
                       &QvRoleSeatModule::_onNewNetworkApplicationAdded);
    answerCrossedRequests();
    // Needed before the step below, since _updateRoleExtensions() does nothing without the
    // dispatcher. Roles that are listed by then get their features hidden only now.
    m_contentDispatcher = application->getContentDispatcher();
    m_contentListener = new ContentListener(*this);
    m_contentDispatcher->registerListener(m_contentListener.get());
    change([this] { _ignoreAllRoles(); });
}

void QvRoleSeatModule::onRemoveFromApplication(QvApplication*)
{
    // Shows the features again while the dispatcher is still set. The reverse order would leave
    // them hidden.
    change([this] { _unignoreAllRoles(); });
    m_contentDispatcher->unregisterListener(m_contentListener.get());
    m_contentListener = nullptr;
    m_contentDispatcher = nullptr;
    m_crossedRequests = nullptr;
    m_listeners.unregister();
}

void QvRoleSeatModule::change(std::function<void()> step)
{
    // A step may run after its caller has returned, so steps capture by value. If step A calls
    // change() with B and C, both calls return at once, and B and C run after A, in this order.
    m_changes.push_back(std::move(step));
    if (m_isChanging) {
        return;
    }
    Qv::FlagGuard const changing(m_isChanging);
    while (!m_changes.empty()) {
        auto const next = std::move(m_changes.front());
        m_changes.pop_front();
        m_calls.run(next);
    }
    // The member is fresh before finish() is called. However that ends, the next change starts
    // without the calls of this one.
    std::exchange(m_calls, {}).finish();
}

// Content that comes and goes. The lists of roles and seats change at once, also while a change of seats is under way.

void QvRoleSeatModule::onExtensionAdded(QvExtension* extension)
{
    if (getModuleProxy()->hasManagedExtension(extension)) {
        return;
    }
    if (Role const role = extension) {
        addRole(role);
    } else if (Seat const seat = extension) {
        addSeat(seat);
    }
}

void QvRoleSeatModule::onExtensionRemoved(QvExtension* extension)
{
    if (Role const role = extension) {
        removeRole(role);
    } else if (Seat const seat = extension) {
        removeSeat(seat);
    }
}

void QvRoleSeatModule::updateRoleID(QvRole const& role)
{
    // Computed before the lock, which then covers only the copy that other threads read.
    Qv::QvID const id = role.getID();
    std::lock_guard const lock(m_mutex);
    m_roleIDs[&role] = id;
}

void QvRoleSeatModule::updateModulesOf(QvSeat const& seat)
{
    std::vector<QvExtension const*> modules;
    for (auto const* const item : seat.m_modules.getArray().items()) {
        modules.push_back(item->getValue());
    }
    std::lock_guard const lock(m_mutex);
    m_modulesOfSeats[&seat] = std::move(modules);
}

void QvRoleSeatModule::addRole(Role const& role)
{
    Qv::QvID const id = role->getID();
    // A second role with the same ID waits in m_refusedRoles until removeRole() makes room. It
    // gets no record and no observers.
    if (getRoleById(id)) {
        Qv::LogWarn("QvRoleSeatModule: Already contains a role named %s.\n", id.str());
        m_refusedRoles.push_back(role);
        return;
    }
    {
        // Both change under one lock: getRoleById() uses at() for the listed roles and would throw
        // for one without an ID.
        std::lock_guard const lock(m_mutex);
        m_roles.push_back(role);
        m_roleIDs[role.get()] = id;
    }
    _addManagedExtension(role.getExtension());
    // Captures the bare pointer, because a handle in the role's own observer would keep the role
    // alive. The queued step takes a handle, since the role may be removed before it runs.
    auto const update = [this, listed = role.get()](QvData::FieldBase const&) {
        change([this, role = Role(listed)] { _updateRoleExtensions(role); });
    };
    Observers& observers = m_records[role.get()].observers;
    observers.push_back(role->m_extensions.getArray().addObserver(update));
    // The ID is made of these names, so a new name for any of them renews the copy.
    for (QvExtension const* const named : role->_getNamedInID()) {
        observers.push_back(named->getFieldsContainer()->getNameField().addObserver(
            [this, listed = role.get()](QvData::FieldBase const&) { updateRoleID(*listed); }));
    }
    change([this, role] {
        _updateRoleExtensions(role);
        for (Seat const& seat : getSeats()) {
            _applyPreferredRole(seat);
            SeatRecord const* const record = findRecord(seat);
            // The seat had this role on request until the role was removed. It gets the role back,
            // again as a requested one.
            if (record && record->formerRole.get() == role.getExtension()) {
                _applyRole(role, seat);
                setRequested(seat, true);
            }
        }
    });
}

void QvRoleSeatModule::removeRole(Role const& role)
{
    auto const record = m_records.find(role.get());
    if (record == m_records.end()) {
        // No record means that the role was refused. It must not come up again in
        // addRefusedRole().
        std::erase(m_refusedRoles, role);
        return;
    }
    endObservers(record->second.observers);
    // Saved before the record is erased, as the step below still needs the features to show them
    // again.
    Features const hidden = std::move(record->second.hidden);
    m_records.erase(record);
    {
        std::lock_guard const lock(m_mutex);
        std::erase(m_roles, role);
        m_roleIDs.erase(role.get());
    }
    _removeManagedExtension(role.getExtension());
    Qv::AllSteps steps;
    steps.run([&] {
        change([this, role, hidden] {
            // The role is out of m_roles by now, but m_mapping still knows its seats.
            auto const seats = getSeats(role);
            for (Seat const& seat : seats) {
                // Only a requested role is remembered: _applyPreferredRole() finds a preferred one again.
                SeatRecord const* const former = findRecord(seat);
                // Read before the seat is cleared. Afterwards the record is looked up again,
                // because it may be gone together with the seat.
                bool const isRequested = former && former->isRequested;
                _clearSeat(seat);
                if (SeatRecord* const record = isRequested ? findRecord(seat) : nullptr) {
                    record->formerRole = role.getExtension();
                }
            }
            // A second pass, so that no seat gets a new role while another still has the removed
            // one.
            for (Seat const& seat : seats) {
                _applyPreferredRole(seat);
            }
            // Last, so that the application gets the features back only after the seats have let
            // them go.
            showFeatures(hidden);
        });
    });
    steps.run([&] { addRefusedRole(); });
    steps.finish();
}

void QvRoleSeatModule::addRefusedRole()
{
    // Asks the refused roles for their current ID, as no copy of it is kept. Only the first
    // fitting one follows: of two that wait for "Hall.Driver", the second goes on waiting.
    auto const next = std::find_if(m_refusedRoles.begin(), m_refusedRoles.end(),
        [this](Role const& refused) { return !getRoleById(refused->getID()); });
    if (next != m_refusedRoles.end()) {
        Role const successor = *next;
        m_refusedRoles.erase(next);
        addRole(successor);
    }
}

void QvRoleSeatModule::addSeat(Seat const& seat)
{
    Qv::QvID const id = seat->getID();
    // Unlike a role, a second seat with the same ID is not kept for later.
    if (getSeatById(id)) {
        Qv::LogWarn("QvRoleSeatModule: Already contains a seat named %s.\n", id.str());
        return;
    }
    {
        std::lock_guard const lock(m_mutex);
        m_seats.push_back(seat);
        // Makes an empty entry under the same lock, as getSeatsByModule() uses at() for each
        // listed seat. updateModulesOf() fills it.
        m_modulesOfSeats[seat.get()];
    }
    _addManagedExtension(seat.getExtension());
    auto const update = [this, listed = seat.get()](
                            QvData::FieldBase const&) { change([this, seat = Seat(listed)] { updateDevices(seat); }); };
    Observers& observers = m_seatRecords[seat.get()].observers;
    observers.push_back(seat->m_devices.getArray().addObserver(update));
    observers.push_back(seat->m_modules.getArray().addObserver(
        [this, listed = seat.get()](QvData::FieldBase const&) { updateModulesOf(*listed); }));
    updateModulesOf(*seat);
    change([this, seat] {
        // Modules come first, so that they are registered when the role's features and the devices
        // arrive.
        forEachRoleModule(
            [&](auto const& module) { m_calls.run([&] { seat->getContentDispatcher()->registerModule(module); }); });
        _applyPreferredRole(seat);
        takeListedDevices(seat);
    });
}

void QvRoleSeatModule::removeSeat(Seat const& seat)
{
    auto const record = m_seatRecords.find(seat.get());
    if (record == m_seatRecords.end()) {
        return;
    }
    endObservers(record->second.observers);
    m_seatRecords.erase(record);
    {
        std::lock_guard const lock(m_mutex);
        std::erase(m_seats, seat);
        m_modulesOfSeats.erase(seat.get());
    }
    _removeManagedExtension(seat.getExtension());
    change([this, seat] {
        _clearSeat(seat);
        // The seat is out of m_seats by now, so giveToSeat() can pick only another one.
        for (Device const& device : seat->_getTakenDevices()) {
            takeBack(device, seat);
        }
        forEachRoleModule(
            [&](auto const& module) { m_calls.run([&] { seat->getContentDispatcher()->unRegisterModule(module); }); });
    });
}

QvRoleSeatModule::SeatRecord* QvRoleSeatModule::findRecord(Seat const& seat)
{
    // Null for a seat without a record. The pointer is good only until removeSeat() erases the
    // record, so do not keep it across calls that may remove seats.
    auto const record = m_seatRecords.find(seat.get());
    return record != m_seatRecords.end() ? &record->second : nullptr;
}

void QvRoleSeatModule::onModuleAdded(QvSmartInterface<ISimulatorModule> const& module)
{
    for (Seat const& seat : getSeatsByModule(module)) {
        seat->_onUpdateModules();
    }
}

void QvRoleSeatModule::onModuleRemoved(QvSmartInterface<ISimulatorModule> const& module)
{
    for (Seat const& seat : getSeats()) {
        seat->_onRemoveModule(module);
    }
}

template <class Call>
void QvRoleSeatModule::forEachRoleModule(Call const& call) const
{
    // A copy, so that the calls may add or remove internals during the loop.
    auto const internals = getApplication()->getInternals();
    for (auto const& internal : internals) {
        QvSmartInterface<ISimulatorModule> const module = internal;
        if (module && implementationAs<IAcceptRoleFeature>(module.getExtension())) {
            call(module);
        }
    }
}

// Devices of seats

void QvRoleSeatModule::onDeviceAdded(Device const& device)
{
    change([this, device] { giveToSeat(device); });
}

void QvRoleSeatModule::onDeviceRemoved(Device const& device)
{
    change([this, device] {
        // Looked up when the step runs: steps queued earlier may have moved the device.
        if (Seat const seat = findHolder(device)) {
            _unignoreDevice(device, seat);
        }
    });
}

/// Gives the device to the first seat that lists it, unless a seat has it already.
void QvRoleSeatModule::giveToSeat(Device const& device)
{
    auto const lists = [&](Seat const& seat) { return seat->isDeviceExclusive(device); };
    auto const seat = std::find_if(m_seats.begin(), m_seats.end(), lists);
    // The handle is copied, because the calls may change m_seats and so invalidate the iterator.
    // While a seat holds the device, no other one gets it.
    if (seat != m_seats.end() && !findHolder(device)) {
        _ignoreDevice(device, Seat(*seat));
    }
}

void QvRoleSeatModule::takeListedDevices(Seat const& seat)
{
    // By index and with the size read anew, as the list may change while devices are given away. A
    // device outside the application waits for onDeviceAdded().
    for (std::size_t i = 0; i < seat->m_devices.size(); ++i) {
        Device const device(seat->m_devices.get(i));
        if (device && device.getExtension()->getApplicationContext().isInApplication()) {
            giveToSeat(device);
        }
    }
}

/// Takes the device from the seat and gives it to the next one that lists it.
void QvRoleSeatModule::takeBack(Device const& device, Seat const& seat)
{
    // Has to come first: giveToSeat() does nothing while a seat holds the device.
    _unignoreDevice(device, seat);
    giveToSeat(device);
}

/// Follows a change of the list of devices.
void QvRoleSeatModule::updateDevices(Seat const& seat)
{
    // The seat may have been removed while this step was waiting.
    if (!contains(m_seats, seat)) {
        return;
    }
    // If the list goes from {A, B} to {B, C}, A is taken back and offered to the other seats, B
    // stays, and takeListedDevices() adds C.
    for (Device const& device : seat->_getTakenDevices()) {
        if (!seat->isDeviceExclusive(device)) {
            takeBack(device, seat);
        }
    }
    takeListedDevices(seat);
}

QvRoleSeatModule::Seat QvRoleSeatModule::findHolder(Device const& device) const
{
    auto const holds = [&](Seat const& seat) { return seat->_hasExtension(device.getExtension()); };
    auto const seat = std::find_if(m_seats.begin(), m_seats.end(), holds);
    return seat != m_seats.end() ? *seat : Seat();
}

void QvRoleSeatModule::_ignoreDevice(Device const& device, Seat const& seat)
{
    // Hidden from the application before the seat gets it. _unignoreDevice() goes the other way
    // round, so that the two do not have the device at the same time.
    m_calls.run([&] { m_contentDispatcher->ignoreExtension(device.getExtension(), false); });
    m_calls.run([&] { seat->_applyDevice(device); });
}

void QvRoleSeatModule::_unignoreDevice(Device const& device, Seat const& seat)
{
    m_calls.run([&] { seat->_clearDevice(device); });
    m_calls.run([&] { m_contentDispatcher->unignoreExtension(device.getExtension()); });
}

// Features of roles

void QvRoleSeatModule::_updateRoleExtensions(Role const& role)
{
    auto const record = m_records.find(role.get());
    // Does nothing while roles are disabled or the module is in no application. The record then
    // keeps what it has.
    if (record == m_records.end() || !m_enabled || !m_contentDispatcher) {
        return;
    }
    Features features = role->_getFeaturesForSeats();
    // Sorted for difference(), and so that a mere change of order in the list counts as equal and
    // does not disturb the seats.
    std::sort(features.begin(), features.end());
    Features const hidden = record->second.hidden;
    if (std::equal(features.begin(), features.end(), hidden.begin(), hidden.end())) {
        return;
    }
    // Stored before the calls below: they may remove the role and its record, and the iterator
    // would be invalid.
    record->second.hidden = features;
    auto const seats = getSeats(role);
    // Seats let go of the role before its features change, and get it anew at the end. With {A, B}
    // hidden and {B, C} wanted, C is ignored, A is shown again, and B stays hidden throughout.
    for (Seat const& seat : seats) {
        m_calls.run([&] { seat->_clearRole(); });
    }
    for (auto const& feature : difference(features, hidden)) {
        m_calls.run([&] { m_contentDispatcher->ignoreExtension(feature.get(), false); });
    }
    showFeatures(difference(hidden, features));
    for (Seat const& seat : seats) {
        m_calls.run([&] { seat->_applyRole(role.get()); });
    }
}

void QvRoleSeatModule::showFeatures(Features const& features)
{
    for (auto const& feature : features) {
        // Tested for each feature, as a queued step may run after onRemoveFromApplication() has
        // dropped the dispatcher.
        if (m_contentDispatcher) {
            m_calls.run([&] { m_contentDispatcher->unignoreExtension(feature.get()); });
        }
    }
}

/// A listed feature that comes back to the application has to be hidden again.
void QvRoleSeatModule::onFeatureAdded(QvExtension* feature)
{
    for (Role const& role : getRoles()) {
        auto const listed = role->getAll();
        if (std::find(listed.begin(), listed.end(), feature) != listed.end()) {
            change([this, role] { _updateRoleExtensions(role); });
        }
    }
}

/// The role goes on listing a feature that leaves with its machine. But the record and the seats must not keep the
/// feature alive: the machine could not be loaded again while a former part of it lives.
void QvRoleSeatModule::onFeatureRemoved(QvExtension* feature)
{
    // The strong pointer keeps the feature until the step has run, which may be later.
    change([this, feature = Qv::QvSmartPtr<QvExtension>(feature)] {
        for (Role const& role : getRoles()) {
            auto const record = m_records.find(role.get());
            if (record == m_records.end()) {
                continue;
            }
            // Before the calls to the seats' modules, which may remove the role, and its record with it.
            bool const wasHidden = record->second.hidden.eraseAll(feature) > 0;
            for (Seat const& seat : getSeats(role)) {
                m_calls.run([&] { seat->_removeFeature(feature); });
            }
            // Shown only if this role had hidden it, and only after the seats have let it go.
            if (wasHidden) {
                showFeatures({feature});
            }
        }
    });
}

void QvRoleSeatModule::_ignoreAllRoles()
{
    for (Role const& role : getRoles()) {
        _updateRoleExtensions(role);
    }
}

void QvRoleSeatModule::_unignoreAllRoles()
{
    for (Role const& role : getRoles()) {
        auto const record = m_records.find(role.get());
        if (record != m_records.end()) {
            // The record is emptied first, so a later _updateRoleExtensions() finds nothing hidden
            // and ignores the features again.
            showFeatures(std::exchange(record->second.hidden, {}));
        }
    }
}

// Queries

std::vector<QvRoleSeatModule::Role> QvRoleSeatModule::getRoles() const
{
    std::lock_guard const lock(m_mutex);
    return m_roles;
}

Qv::QvID QvRoleSeatModule::getIDOf(Role const& role) const
{
    std::unique_lock lock(m_mutex);
    auto const id = m_roleIDs.find(role.get());
    if (id != m_roleIDs.end()) {
        return id->second;
    }
    // The lock ends before getID(), which reads names from the content itself. So a role without a
    // copied ID is asked only on the simulation thread; other threads get an empty ID.
    lock.unlock();
    bool const isOnSimulationThread = getApplicationContext().getSimulationThreadID() == Qv::QvThreadGetID();
    return isOnSimulationThread ? role->getID() : Qv::QvID();
}

QvRoleSeatModule::Role QvRoleSeatModule::getRole(Qv::QvID const& seat) const
{
    return getRole(getSeatById(seat));
}

QvRoleSeatModule::Role QvRoleSeatModule::getRole(Seat const& seat) const
{
    std::lock_guard const lock(m_mutex);
    return Role(m_mapping.getRole(seat.get()));
}

QvRoleSeatModule::Role QvRoleSeatModule::getRoleById(Qv::QvID const& role) const
{
    std::lock_guard const lock(m_mutex);
    // Compares the copied IDs, so no role is read here and other threads may ask.
    auto const entry = std::find_if(
        m_roles.begin(), m_roles.end(), [&](Role const& listed) { return m_roleIDs.at(listed.get()) == role; });
    return entry != m_roles.end() ? *entry : Role();
}

std::vector<QvRoleSeatModule::Seat> QvRoleSeatModule::getSeats() const
{
    std::lock_guard const lock(m_mutex);
    return m_seats;
}

std::vector<QvRoleSeatModule::Seat> QvRoleSeatModule::getSeats(Qv::QvID const& role) const
{
    return getSeats(getRoleById(role));
}

std::vector<QvRoleSeatModule::Seat> QvRoleSeatModule::getSeats(Role const& role) const
{
    std::lock_guard const lock(m_mutex);
    auto const seats = m_mapping.getSeats(role.get());
    return {seats.begin(), seats.end()};
}

std::vector<QvRoleSeatModule::Seat> QvRoleSeatModule::getSeatsByModule(QvSmartInterface<ISimulatorModule> module) const
{
    std::lock_guard const lock(m_mutex);
    std::vector<Seat> seats;
    std::copy_if(m_seats.begin(), m_seats.end(), std::back_inserter(seats), [&](Seat const& seat) {
        auto const& modules = m_modulesOfSeats.at(seat.get());
        // Without the test, an empty handle would match null elements in the list of a seat.
        return module && std::find(modules.begin(), modules.end(), module.getExtension()) != modules.end();
    });
    return seats;
}

QvRoleSeatModule::Seat QvRoleSeatModule::getSeatById(Qv::QvID const& seat) const
{
    std::lock_guard const lock(m_mutex);
    auto const entry =
        std::find_if(m_seats.begin(), m_seats.end(), [&](Seat const& listed) { return listed->getID() == seat; });
    return entry != m_seats.end() ? *entry : Seat();
}

bool QvRoleSeatModule::isEnabled() const
{
    std::lock_guard const lock(m_mutex);
    return m_enabled;
}

} // namespace QvSim
