/*
 * Registers the texts of three curve types under their enum's type id, as a side effect of
 * constructing one constant during static initialization.
 */
#include "Qv/QvEnum.h"
#include "QvMath/Curves.h"

namespace {

Qv::QvEnum::Register const sCurveTypes(QvSim::QvEnumTable::EnumType(&typeid(QvMath::eCurveType), "QvMath::eCurveType")
                                           .addValue(QvMath::eBSpline, "B-Spline")
                                           .addValue(QvMath::eBezier, "Bezier")
                                           .addValue(QvMath::eCatmullRomSpline, "Catmull-Rom Spline"));

} // namespace
