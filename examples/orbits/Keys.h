#pragma once

#include "extensions/QvFactoryKey.h"

/// How a host asks for the content of the plug-in ExampleOrbits.
namespace Orbits {

inline QvSim::QvFactoryKey const kBodyKey{
    QvSim::QvUuid("1b7c2a0e-52f0-4a44-9d7e-6f0f5d1c3a01"), "Example", "Body", "ExampleOrbits"};
inline QvSim::QvFactoryKey const kModuleKey{
    QvSim::QvUuid("1b7c2a0e-52f0-4a44-9d7e-6f0f5d1c3a02"), "Example", "Orbits", "ExampleOrbits"};

} // namespace Orbits
