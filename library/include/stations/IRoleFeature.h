#pragma once

#include "Qv/QvID.h"

namespace QvSim {

/// Marks the implementations that a role can list. What a role lists is shown to the seats on which it is played, and
/// to nobody else.
class IRoleFeature
{
public:
    static Qv::QvID const kFieldTypeId;

    virtual ~IRoleFeature() = default;
};

} // namespace QvSim
