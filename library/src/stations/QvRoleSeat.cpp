/*
 * Passes static calls on roles and seats to the RoleSeatManager of the current application.
 * Callers use ids or bare pointers, the manager uses smart handles: wrap() turns arguments into
 * handles, and unwrap() or get() turns answers back into pointers. The manager is fetched anew on
 * each call, so nothing is kept between calls.
 */
#include "stations/QvRoleSeat.h"

#include "QvPlatform/Log.h"
#include "application/ApplicationContextStaticHack.h"
#include "extensions/ISimulatorModule.h"
#include "stations/QvRole.h"
#include "stations/QvSeat.h"
#include "stations/RoleSeatManager.h"

namespace QvSim {

namespace {

RoleSeatManager& manager()
{
    ApplicationContext const context = ApplicationContextStaticHack::context;
    if (!context.isInApplication()) {
        Qv::LogError("QvRoleSeat: QvApplication needs to be created before using QvRoleSeat.\n");
    }
    return *context.getRoleSeatManager();
}

template <class T>
QvSmartInterface<T> wrap(T const* implementation)
{
    // The handle is made from a mutable pointer, while callers pass and receive const ones.
    return QvSmartInterface<T>(const_cast<T*>(implementation));
}

template <class T>
Qv::QvArray<T const*> unwrap(std::vector<QvSmartInterface<T>> const& handles)
{
    // Keeps the order, and an empty handle stays in the array as null. The bare pointers keep
    // nothing alive.
    Qv::QvArray<T const*> implementations;
    for (auto const& handle : handles) {
        implementations.push_back(handle.get());
    }
    return implementations;
}

} // namespace

bool QvRoleSeat::applyRole(Qv::QvID const& role, Qv::QvID const& seat)
{
    return manager().applyRole(role, seat);
}

bool QvRoleSeat::applyRole(QvRole const* role, QvSeat const* seat)
{
    return manager().applyRole(wrap(role), wrap(seat));
}

bool QvRoleSeat::clearSeat(Qv::QvID const& seat)
{
    return manager().clearSeat(seat);
}

bool QvRoleSeat::clearSeat(QvSeat const* seat)
{
    return manager().clearSeat(wrap(seat));
}

bool QvRoleSeat::enable(bool enable)
{
    return manager().enable(enable);
}

bool QvRoleSeat::isEnabled()
{
    return manager().isEnabled();
}

QvRole const* QvRoleSeat::getRole(Qv::QvID const& seat)
{
    // The handle ends with this call, so the caller's pointer does not keep the role alive.
    return manager().getRole(seat).get();
}

QvRole const* QvRoleSeat::getRole(QvSeat const* seat)
{
    return manager().getRole(wrap(seat)).get();
}

Qv::QvArray<QvRole const*> QvRoleSeat::getRoles()
{
    return unwrap(manager().getRoles());
}

Qv::QvArray<QvSeat const*> QvRoleSeat::getSeats()
{
    return unwrap(manager().getSeats());
}

Qv::QvArray<QvSeat const*> QvRoleSeat::getSeats(Qv::QvID const& role)
{
    return unwrap(manager().getSeats(role));
}

Qv::QvArray<QvSeat const*> QvRoleSeat::getSeats(QvRole const* role)
{
    return unwrap(manager().getSeats(wrap(role)));
}

Qv::QvArray<QvSeat const*> QvRoleSeat::getSeats(ISimulatorModule const* module)
{
    return unwrap(manager().getSeatsByModule(wrap(module)));
}

} // namespace QvSim
