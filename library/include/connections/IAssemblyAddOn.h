#pragma once

namespace QvDynamics {

/// Marks an extension that comes on top of an assembly and is no part of it.
class IAssemblyAddOn
{
public:
    virtual ~IAssemblyAddOn() = default;
};

} // namespace QvDynamics
