/*
 * Takes the place of a unit system where the application has none: calls that would convert, set
 * or listen log a warning, have no other effect and return 0 if they return a value.
 */
#include "monitoring/InvalidUnitSystem.h"

#include "QvPlatform/Log.h"

namespace QvSim {
namespace {

void warn()
{
    Qv::LogWarn("UnitSystem is not in the application.");
}

} // namespace

UnitSystem::eType InvalidUnitSystem::getPreferred() const
{
    warn();
    return kMetric;
}

void InvalidUnitSystem::setPreferred(eType)
{
    warn();
}

double InvalidUnitSystem::convertToPreferred(double, ePhysicalDimension, eDimensionHint) const
{
    warn();
    return 0;
}

double InvalidUnitSystem::convertFromPreferred(double, ePhysicalDimension, eDimensionHint) const
{
    warn();
    return 0;
}

double InvalidUnitSystem::convertFrom(double, ePhysicalDimension, eType, eDimensionHint) const
{
    warn();
    return 0;
}

// Needs no application and so does not warn. The symbol is the metric one for the standard hint,
// whatever hint is passed.
char const* InvalidUnitSystem::getPreferredUnitSymbol(ePhysicalDimension dimension, eDimensionHint) const
{
    return getUnitSymbol(dimension, kMetric, Qv::QvPhysicalDimension::kStandard);
}

void InvalidUnitSystem::registerListener(Listener*)
{
    warn();
}

void InvalidUnitSystem::unregisterListener(Listener*)
{
    warn();
}

} // namespace QvSim
