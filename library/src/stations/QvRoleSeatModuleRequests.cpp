/*
 * Turns the wish to fill a seat, empty it or switch role handling on or off into an event, and
 * leaves the local state alone until a handler receives that event. The handlers look up the ids
 * and hand the work to change(), where _applyRole and _clearSeat alter m_mapping under m_mutex,
 * call the seat and report the outcome in a further event. Only seats whose record is marked as
 * requested are described again when a process joins or requests cross. Preferred roles skip the
 * request event and get no such mark.
 */
#include "QvPlatform/Log.h"
#include "application/ApplicationContext.h"
#include "application/CrossedRequests.h"
#include "events/EventData.h"
#include "events/EventManager.h"
#include "extensions/QvWeakInterface.h"
#include "stations/QvRoleSeatModule.h"

#include <algorithm>
#include <mutex>

/// How roles come to seats: the requests, the events by which they reach all processes, and what each process does.
namespace QvSim {

namespace {

/// The null id means that the seat is cleared.
QvContentID readRoleID(EventData const& data)
{
    std::uint64_t first = 0;
    std::uint64_t second = 0;
    data >> first >> second;
    return QvContentID::createFromWords(first, second);
}

// Reading moves on through the data, so in an assignment the two role words must be read before
// this.
Qv::QvID readSeatID(EventData const& data)
{
    int seatID = 0;
    data >> seatID;
    return Qv::QvID(seatID);
}

} // namespace

// Requests

bool QvRoleSeatModule::applyRole(Role const& role, Seat const& seat)
{
    return role && seat && applyRole(getIDOf(role), seat->getID());
}

bool QvRoleSeatModule::applyRole(Qv::QvID const& roleID, Qv::QvID const& seatID)
{
    Role const role = getRoleById(roleID);
    Seat const seat = getSeatById(seatID);
    if (role && seat) {
        return sendEvent(kApplyRoleEvent, describeAssignment(role.get(), *seat));
    }
    if (role) {
        Qv::LogWarn("QvRoleSeatModule: Can't apply role %s to unknown seat id %d.\n", roleID.str(), seatID.getValue());
    } else if (seat) {
        Qv::LogWarn("QvRoleSeatModule: Can't apply unknown role id %d to seat %s.\n", roleID.getValue(), seatID.str());
    } else {
        Qv::LogWarn("QvRoleSeatModule: Can't apply unknown role id %d to unknown seat id %d.\n", roleID.getValue(),
            seatID.getValue());
    }
    return false;
}

bool QvRoleSeatModule::clearSeat(Seat const& seat)
{
    return seat && clearSeat(seat->getID());
}

bool QvRoleSeatModule::clearSeat(Qv::QvID const& seatID)
{
    if (!getSeatById(seatID)) {
        Qv::LogWarn("QvRoleSeatModule: Can't clear unknown seat id %d.\n", seatID.getValue());
        return false;
    }
    return sendEvent(kClearSeatEvent, EventData() << seatID.getValue());
}

bool QvRoleSeatModule::enable(bool enable)
{
    return sendEvent(kEnableEvent, EventData() << enable);
}

// Fixes the order that _onApplyRole reads: two words of the role's content id, then the seat id.
// Without a role the words are those of a null id, so the event can also state that a seat is
// empty.
EventData QvRoleSeatModule::describeAssignment(QvRole const* role, QvSeat const& seat)
{
    auto const [first, second] = (role ? role->getProxy()->getContentID() : QvContentID()).getRuntimeIDAsWords();
    return EventData() << first << second << seat.getID().getValue();
}

bool QvRoleSeatModule::sendEvent(EventId event, EventData const& data) const
{
    return getApplicationContext().getEventManager()->sendEvent(event, data);
}

// Events

void QvRoleSeatModule::_onApplyRole(EventData const& data)
{
    QvContentID const roleID = readRoleID(data);
    // Looks only at the roles in the application: the registry may also know a role that another thread is destroying.
    auto const isMeant = [&](Role const& listed) { return listed.getExtension()->getContentID() == roleID; };
    auto const place = std::find_if(m_roles.begin(), m_roles.end(), isMeant);
    Role const role = place != m_roles.end() ? *place : Role();
    Seat const seat = getSeatById(readSeatID(data));
    change([this, isNobody = roleID.isNull(), role, seat] {
        // Nobody on a seat that is already empty goes to _applyRole with a null role, which
        // refuses it: no event is sent, but the seat is still marked below.
        if (isNobody && m_mapping.getRole(seat.get())) {
            _clearSeat(seat);
        } else {
            _applyRole(role, seat);
        }
        // An unknown role is null, just like the role of an empty seat, so the comparison alone
        // would mark an empty seat for a role that this process doesn't know. The mark comes last
        // because _clearSeat, which _applyRole also calls, takes it away.
        if ((role || isNobody) && m_mapping.getRole(seat.get()) == role.get()) {
            setRequested(seat, true);
        }
    });
}

void QvRoleSeatModule::_onClearSeat(EventData const& data)
{
    Seat const seat = getSeatById(readSeatID(data));
    change([this, seat] { clearOnRequest(seat); });
}

void QvRoleSeatModule::_onEnable(EventData const& data)
{
    bool enable = m_enabled;
    data >> enable;
    change([this, enable] {
        if (enable == m_enabled) {
            return;
        }
        // Seats are emptied while m_enabled is still true, since _clearSeat refuses to work
        // afterwards. clearOnRequest marks them, so their emptiness is repeated to a joining
        // process.
        if (!enable) {
            for (Seat const& seat : getSeats()) {
                clearOnRequest(seat);
            }
            _unignoreAllRoles();
        }
        {
            std::lock_guard const lock(m_mutex);
            m_enabled = enable;
        }
        if (enable) {
            _ignoreAllRoles();
        }
    });
}

/// Sends the requested roles again for a process that has joined. That process runs this, too, but knows only the roles
/// that its seats prefer. These must not replace the requested roles in the other processes, so they are not sent.
void QvRoleSeatModule::_onNewNetworkApplicationAdded(EventData const&)
{
    // Later, as the machines with their roles are only now being sent to the process: it would know none of the roles.
    getApplicationContext().executeLater([weakSelf = QvWeakInterface<QvRoleSeatModule>(getProxy())] {
        if (weakSelf) {
            weakSelf->repeatAllRequests();
        }
    });
}

// Disabling goes first, if it applies; then the marked seats follow, emptied ones with a null role
// id. If seat 1 got its role by request, seat 2 was cleared by request and seat 3 holds a
// preferred role, events go out for 1 and 2.
void QvRoleSeatModule::repeatAllRequests()
{
    if (!m_enabled) {
        enable(false);
    }
    for (Seat const& seat : getSeats()) {
        if (isRequested(seat)) {
            sendEvent(kApplyRoleEvent, describeAssignment(m_mapping.getRole(seat.get()), *seat));
        }
    }
}

void QvRoleSeatModule::answerCrossedRequests()
{
    using Statements = std::vector<CrossedRequests::Statement>;
    // Copied into the functions below, because they are stored and run after this method has
    // returned.
    auto const describe = [this](Seat const& seat) {
        return isRequested(seat)
                   ? Statements{{kApplyRoleEvent, describeAssignment(m_mapping.getRole(seat.get()), *seat)}}
                   : Statements();
    };
    m_crossedRequests = std::make_unique<CrossedRequests>(getApplicationContext());
    m_crossedRequests->answer(kApplyRoleEvent, [this, describe](EventData const& data) {
        readRoleID(data);
        return describe(getSeatById(readSeatID(data)));
    });
    m_crossedRequests->answer(
        kClearSeatEvent, [this, describe](EventData const& data) { return describe(getSeatById(readSeatID(data))); });
    m_crossedRequests->answer(kEnableEvent, [this, describe](EventData const&) {
        // The switch comes first: a process that is still disabled would refuse the roles that
        // follow it.
        Statements statements{{kEnableEvent, EventData() << m_enabled}};
        // A role may have been requested at the same moment: some processes have applied it before they were disabled,
        // and others have refused it.
        for (Seat const& seat : getSeats()) {
            auto const assignment = describe(seat);
            statements.insert(statements.end(), assignment.begin(), assignment.end());
        }
        return statements;
    });
}

bool QvRoleSeatModule::isRequested(Seat const& seat)
{
    SeatRecord const* const record = findRecord(seat);
    return record && record->isRequested;
}

// What this process does

bool QvRoleSeatModule::_applyRole(Role const& role, Seat const& seat)
{
    // The role or the seat may have left the application since the request was sent.
    bool const areHere = std::find(m_roles.begin(), m_roles.end(), role) != m_roles.end() &&
                         std::find(m_seats.begin(), m_seats.end(), seat) != m_seats.end();
    // A role already on the seat is left as it is, so a repeated request doesn't take down and
    // rebuild its features.
    if (!m_enabled || !areHere || m_mapping.getRole(seat.get()) == role.get()) {
        return false;
    }
    // Sends its event even for an empty seat: replacing role A by B reports the seat as cleared,
    // then B as applied. It also drops the requested mark, which _onApplyRole sets again.
    _clearSeat(seat);
    {
        std::lock_guard const lock(m_mutex);
        m_mapping.insert(role.get(), seat.get());
    }
    m_calls.run([&] { seat->_applyRole(role.get()); });
    Qv::LogInfo("QvRoleSeatModule: Role %s have been applied on seat %s.\n", role->getID().str(), seat->getID().str());
    sendEvent(kRoleAppliedEvent, describeAssignment(role.get(), *seat));
    return true;
}

// Succeeds on a seat without a role, too, and sends the event; only the mapping and the seat's own
// work are skipped then. False means disabled or a null seat.
bool QvRoleSeatModule::_clearSeat(Seat const& seat)
{
    if (!m_enabled || !seat) {
        return false;
    }
    if (m_mapping.getRole(seat.get())) {
        {
            std::lock_guard const lock(m_mutex);
            m_mapping.clear(seat.get());
        }
        m_calls.run([&] { seat->_clearRole(); });
    }
    setRequested(seat, false);
    Qv::LogInfo("QvRoleSeatModule: Seat %s have been cleared.\n", seat->getID().str());
    sendEvent(kSeatClearedEvent, EventData() << seat->getID().getValue());
    return true;
}

void QvRoleSeatModule::clearOnRequest(Seat const& seat)
{
    if (_clearSeat(seat)) {
        setRequested(seat, true);
    }
}

void QvRoleSeatModule::setRequested(Seat const& seat, bool isRequested)
{
    if (SeatRecord* const record = findRecord(seat)) {
        record->isRequested = isRequested;
        // A request outranks the role remembered in formerRole, so that is forgotten; taking the
        // mark away leaves it.
        if (isRequested) {
            record->formerRole = {};
        }
    }
}

// Doesn't look at the requested mark, so the caller must decide whether a requested state may be
// replaced. With the names A.x and B.y and only B.y present, B.y is applied; once A.x is present,
// the next call replaces it.
void QvRoleSeatModule::_applyPreferredRole(Seat const& seat)
{
    if (!m_enabled || m_roles.empty()) {
        return;
    }
    // Takes copies, so role and label stay valid if applying changes m_roles or the list of names.
    auto const apply = [&](Role const role, std::string const label) {
        if (m_mapping.getRole(seat.get()) != role.get()) {
            Qv::LogInfo("QvRoleSeatModule: ApplyPreferredRole: %s.\n", label.c_str());
            _applyRole(role, seat);
        }
    };
    if (seat->m_applyFirstRole.getValue()) {
        if (!m_mapping.getRole(seat.get())) {
            apply(m_roles.front(), "ApplyFirstRole");
        }
        return;
    }
    for (auto const* const preferred : seat->m_preferredRoles.items()) {
        auto const role = std::find_if(m_roles.begin(), m_roles.end(),
            [&](Role const& listed) { return listed->getPreferredName() == preferred->getValue(); });
        if (role != m_roles.end()) {
            // Returns even if the role is already on the seat; going on would replace it by one of
            // lower priority.
            apply(*role, preferred->getValue());
            return;
        }
    }
}

} // namespace QvSim
