#pragma once

#include "monitoring/UnitSystem.h"

namespace QvSim {

/// The value that the field holds for a displayed one: the way back of UnitSystem::convertTo.
double convertFromDisplayed(
    double value, UnitSystem::ePhysicalDimension dimension, UnitSystem::eType type, UnitSystem::eDimensionHint hint);

} // namespace QvSim
