#pragma once

#include "extensions/QvFactoryKey.h"

namespace TestPlugins {

/// A device with the outputs "Axis" (a number), "Shift" (a button) and "Light" (a colour) and the input "Force".
inline QvSim::QvFactoryKey const kJoystickKey{
    QvSim::QvUuid("0a4c62a1-0d4b-4e54-8f3c-5b3a1e1f7a21"), "Test", "Joystick", "TestDevices"};

} // namespace TestPlugins
