#pragma once

#include "extensions/QvFactoryKey.h"

#include <string>

namespace QvSim {

/// The plug-in that provides the key's type; empty when none is known. For types of the library's own table the name in
/// the key does not count: it may be that of an older plug-in.
std::string findPluginName(QvFactoryKey const& key);

} // namespace QvSim
