#pragma once

#include "Qv/QvSmartPtr.h"
#include "extensions/QvExtension.h"

#include <unordered_map>

namespace QvSim {

/// From extensions to those that stand in their places in a setup.
using Counterparts = std::unordered_map<QvExtension const*, Qv::QvSmartPtr<QvExtension>>;

/// What pointed at one of them from inside the tree points at its counterpart afterwards.
void redirectPointers(QvExtension* top, Counterparts const& counterparts);

} // namespace QvSim
