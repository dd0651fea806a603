#pragma once

namespace QvDynamics {

/// Marks an extension that comes on top of a mechanism and is no part of it.
class IMechanismAddOn
{
public:
    virtual ~IMechanismAddOn() = default;
};

} // namespace QvDynamics
