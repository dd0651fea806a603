#pragma once

#include "Qv/QvArray.h"
#include "Qv/QvID.h"

namespace QvSim {

class ISimulatorModule;
class QvRole;
class QvSeat;

/// Roles and seats for code that holds no application context: the operations of the application's RoleSeatManager. The
/// pointers stay good as long as the content owns what they point to. Any thread may call.
class QvRoleSeat
{
public:
    QvRoleSeat() = delete;

    // True when the request was sent.
    static bool applyRole(Qv::QvID const& role, Qv::QvID const& seat);
    static bool applyRole(QvRole const* role, QvSeat const* seat);
    static bool clearSeat(Qv::QvID const& seat);
    static bool clearSeat(QvSeat const* seat);
    static bool enable(bool enable);
    static bool isEnabled();

    /// Null when the seat has none.
    static QvRole const* getRole(Qv::QvID const& seat);
    static QvRole const* getRole(QvSeat const* seat);
    static Qv::QvArray<QvRole const*> getRoles();
    static Qv::QvArray<QvSeat const*> getSeats();
    /// The seats that have the role.
    static Qv::QvArray<QvSeat const*> getSeats(Qv::QvID const& role);
    static Qv::QvArray<QvSeat const*> getSeats(QvRole const* role);
    /// The seats that list the module.
    static Qv::QvArray<QvSeat const*> getSeats(ISimulatorModule const* module);
};

} // namespace QvSim
