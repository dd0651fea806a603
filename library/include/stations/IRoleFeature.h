#pragma once

#include "Qv/QvID.h"

namespace QvSim {

/// Marks the implementations that a role can list. An extension that a role lists is offered to the modules of the
/// seats that have the role, and to no other module.
class IRoleFeature
{
public:
    static Qv::QvID const kFieldTypeId;

    virtual ~IRoleFeature() = default;
};

} // namespace QvSim
