#pragma once

#include "Qv/QvSmartPtr.h"
#include "extensions/QvExtension.h"

#include <unordered_map>
#include <vector>

namespace QvSim {

/// Extensions, each with the one that takes its place in a setup.
using Counterparts = std::unordered_map<QvExtension const*, Qv::QvSmartPtr<QvExtension>>;

/// Searches the inputs and parameters of `top` and of all extensions below it for pointers to a key of `counterparts`,
/// and for links of proxies to its fields. Each then leads to the value of that key.
void redirectPointers(QvExtension* top, Counterparts const& counterparts);

/// Copies whose pointers, links and connections lead to one another as those of the originals do. Null for an original
/// that cannot be copied.
std::vector<Qv::QvSmartPtr<QvExtension>> cloneTogether(std::vector<Qv::QvSmartPtr<QvExtension>> const& originals);

} // namespace QvSim
