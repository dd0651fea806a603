#pragma once

#include "Qv/QvPhysicalDimension.h"

#include <cstdint>
#include <string>

namespace QvSim {

/// In which units the simulation shows its values, and the conversions into them and back. Fields hold the units that
/// the metric system shows for the hint kStandard, but angles in radians. ApplicationContext gives access to it.
///
/// Any thread may call. The simulation thread calls the listeners, but for the first call: see registerListener().
class UnitSystem
{
public:
    using ePhysicalDimension = Qv::QvPhysicalDimension::ePhysicalDimension;
    using eDimensionHint = Qv::QvPhysicalDimension::eDimensionHint;

    /// The numbers cross processes and stand in files.
    enum eType : std::int32_t
    {
        kMetric = 0,
        kUSCustomary = 1
    };

    class Listener
    {
    public:
        virtual ~Listener() = default;

        virtual void onPreferredUnitSystemChanged(eType type) = 0;
    };

    virtual eType getPreferred() const = 0;
    /// Takes effect on all processes, in one of the next frames.
    virtual void setPreferred(eType type) = 0;
    virtual double convertToPreferred(double value, ePhysicalDimension dimension, eDimensionHint hint) const = 0;
    virtual double convertFromPreferred(double value, ePhysicalDimension dimension, eDimensionHint hint) const = 0;
    virtual double convertFrom(double value, ePhysicalDimension dimension, eType type, eDimensionHint hint) const = 0;
    /// In ISO 8859-1.
    virtual char const* getPreferredUnitSymbol(ePhysicalDimension dimension, eDimensionHint hint) const = 0;
    /// Tells the listener the present preference at once. Listeners are not owned.
    virtual void registerListener(Listener* listener) = 0;
    virtual void unregisterListener(Listener* listener) = 0;
    virtual ~UnitSystem() = 0;

    static double convertTo(double value, ePhysicalDimension dimension, eType type, eDimensionHint hint);
    static char const* getUnitSymbol(ePhysicalDimension dimension, eType type, eDimensionHint hint);
    static ePhysicalDimension getPhysicalDimensionFromString(std::string const& name);
    static std::string getStringFromPhysicalDimension(ePhysicalDimension dimension);
};

inline UnitSystem::~UnitSystem() = default;

} // namespace QvSim
