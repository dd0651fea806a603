#pragma once

#include "QvMath/Vector3.h"

#include <vector>

/// Samplers that turn control points into a given number of points on a curve. Pure functions for any thread.
///
/// They answer false, and leave the output as it was, with too few control points or fewer samples than control points.
/// As many samples as control points are the control points themselves. Every curve starts and ends exactly at the
/// first and the last one. Bézier and B-spline take two control points or more, Catmull-Rom three.
namespace QvMath {

enum eCurveType : int
{
    eBSpline = 0,
    eBezier = 1,
    eCatmullRomSpline = 2
};

using CurvePoints = std::vector<Vector3T<double>>;

/// Needs two samples at least.
bool CreateLinearInterpolation(
    Vector3T<double> const& a, Vector3T<double> const& b, unsigned samples, CurvePoints& out);

bool CreateBezier(CurvePoints const& controlPoints, unsigned samples, CurvePoints& out);

/// Passes through the control points. Segments get samples by their length; one shorter than a step may get none.
bool CreateCatmullRomSpline(CurvePoints const& controlPoints, unsigned samples, CurvePoints& out);

/// A uniform cubic spline near the control points.
bool CreateBSpline(CurvePoints const& controlPoints, unsigned samples, CurvePoints& out);

/// A type that does not exist gives a Catmull-Rom spline.
bool CreateCurve(eCurveType type, CurvePoints const& controlPoints, unsigned samples, CurvePoints& out);

} // namespace QvMath
