#pragma once

#include "monitoring/UnitSystem.h"

namespace QvSim {

/// Stands in where an application has no unit system: warns and does nothing.
class InvalidUnitSystem : public UnitSystem
{
public:
    eType getPreferred() const override;
    void setPreferred(eType type) override;
    double convertToPreferred(double value, ePhysicalDimension dimension, eDimensionHint hint) const override;
    double convertFromPreferred(double value, ePhysicalDimension dimension, eDimensionHint hint) const override;
    double convertFrom(double value, ePhysicalDimension dimension, eType type, eDimensionHint hint) const override;
    /// The metric symbol of the dimension's standard unit.
    char const* getPreferredUnitSymbol(ePhysicalDimension dimension, eDimensionHint hint) const override;
    void registerListener(Listener* listener) override;
    void unregisterListener(Listener* listener) override;
};

} // namespace QvSim
