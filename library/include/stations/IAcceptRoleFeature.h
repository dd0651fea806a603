#pragma once

namespace QvSim {

/// Marks a module that is offered the features of the roles on the seats.
class IAcceptRoleFeature
{
public:
    virtual ~IAcceptRoleFeature() = default;
};

} // namespace QvSim
