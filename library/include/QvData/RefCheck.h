#pragma once

#include "Qv/QvRefCount.h"

namespace QvData {

/// The liveness token of one field, which holds the only strong reference to it: weak pointers to the token tell when
/// the field is gone. See Reference.
class RefCheck final : public Qv::QvRefCount
{
};

} // namespace QvData
