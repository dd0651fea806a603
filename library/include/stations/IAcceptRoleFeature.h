#pragma once

namespace QvSim {

/// Marks one of the application's own modules that every seat offers its content: the features of its role, and
/// devices.
class IAcceptRoleFeature
{
public:
    virtual ~IAcceptRoleFeature() = default;
};

} // namespace QvSim
