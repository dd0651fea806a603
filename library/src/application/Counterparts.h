#pragma once

#include "Qv/QvSmartPtr.h"
#include "extensions/QvExtension.h"

#include <unordered_map>

namespace QvSim {

/// Extensions, each with the one that takes its place in a setup.
using Counterparts = std::unordered_map<QvExtension const*, Qv::QvSmartPtr<QvExtension>>;

/// Searches the inputs and parameters of `top` and of all extensions below it for pointers to a key of `counterparts`,
/// and replaces each by the value of that key.
void redirectPointers(QvExtension* top, Counterparts const& counterparts);

} // namespace QvSim
