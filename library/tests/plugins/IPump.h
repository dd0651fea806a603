#pragma once

#include "extensions/QvFactoryKey.h"

/// What the test plug-ins know of each other: neither links the other one.
namespace TestPlugins {

inline QvSim::QvFactoryKey const kPumpKey{
    QvSim::QvUuid("0a4c62a1-0d4b-4e54-8f3c-5b3a1e1f7a11"), "Test", "Pump", "TestPumps"};
inline QvSim::QvFactoryKey const kPlantKey{
    QvSim::QvUuid("0a4c62a1-0d4b-4e54-8f3c-5b3a1e1f7a12"), "Test", "Plant", "TestPlants"};

/// Implemented in one plug-in, called by the other and by the test program.
class IPump
{
public:
    virtual ~IPump() = default;
    /// Data that no field holds.
    virtual int getWear() const = 0;
    virtual void setWear(int wear) = 0;
};

} // namespace TestPlugins
