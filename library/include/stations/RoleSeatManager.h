#pragma once

#include "Qv/QvID.h"
#include "extensions/QvSmartInterface.h"

#include <vector>

namespace QvSim {

class ISimulatorModule;
class QvRole;
class QvSeat;

/// Which role is played on which seat. The application's context answers it. Any thread may ask; requests take effect
/// on the simulation thread of every process.
class RoleSeatManager
{
public:
    /// True when the request was sent.
    virtual bool applyRole(QvSmartInterface<QvRole> const& role, QvSmartInterface<QvSeat> const& seat) = 0;
    virtual bool applyRole(Qv::QvID const& role, Qv::QvID const& seat) = 0;
    virtual bool clearSeat(QvSmartInterface<QvSeat> const& seat) = 0;
    virtual bool clearSeat(Qv::QvID const& seat) = 0;

    // Empty handles and lists mean that nothing was found.
    virtual std::vector<QvSmartInterface<QvRole>> getRoles() const = 0;
    virtual QvSmartInterface<QvRole> getRole(Qv::QvID const& seat) const = 0;
    virtual QvSmartInterface<QvRole> getRole(QvSmartInterface<QvSeat> const& seat) const = 0;
    virtual QvSmartInterface<QvRole> getRoleById(Qv::QvID const& role) const = 0;
    virtual std::vector<QvSmartInterface<QvSeat>> getSeats() const = 0;
    virtual std::vector<QvSmartInterface<QvSeat>> getSeats(Qv::QvID const& role) const = 0;
    virtual std::vector<QvSmartInterface<QvSeat>> getSeats(QvSmartInterface<QvRole> const& role) const = 0;
    virtual std::vector<QvSmartInterface<QvSeat>> getSeatsByModule(QvSmartInterface<ISimulatorModule> module) const = 0;
    virtual QvSmartInterface<QvSeat> getSeatById(Qv::QvID const& seat) const = 0;

    /// While roles are disabled no seat has one, and all modules of the application are offered the features of roles.
    virtual bool enable(bool enable) = 0;
    virtual bool isEnabled() const = 0;

protected:
    ~RoleSeatManager() = default;
};

} // namespace QvSim
