#pragma once

namespace QvDynamics {

/// Marks an extension that is added to an assembly but is no part of it.
class IAssemblyAddOn
{
public:
    virtual ~IAssemblyAddOn() = default;
};

} // namespace QvDynamics
