#pragma once

#include "extensions/QvFactoryKey.h"

#include <string>

namespace QvSim {

/// The plug-in that provides the key's type; empty when none is known. What the library itself knows of a type goes
/// before the name in the key, which may be older.
std::string findPluginName(QvFactoryKey const& key);

} // namespace QvSim
