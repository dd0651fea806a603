#pragma once

#include "QvMath/Line3.h"

namespace QvMath {

/// The part of a line between its two points, in double. A plain value. Closest points lie on the segment.
class Segment3 : public Line3
{
public:
    using Line3::Line3;

    /// The factor for a point is that of the whole line, and may lie outside 0 to 1.
    double closestPointFactor(Vector3T<double> const& point) const { return Line3::closestPointFactor(point); }

    /// The factor towards the other segment's whole line, kept in 0 to 1.
    double closestPointFactor(Segment3 const& other) const;

    double distanceTo(Vector3T<double> const& point, Vector3T<double>* closest) const;
    double distanceTo(Segment3 const& other, Vector3T<double>* closest) const;

    Vector3T<double> closestPointTo(Vector3T<double> const& point) const;
    Vector3T<double> closestPointTo(Segment3 const& other) const;

private:
    Vector3T<double> _nearestTo(Vector3T<double> const& point) const;
    double _distanceToParallel(Segment3 const& other, Vector3T<double>& closest) const;
};

} // namespace QvMath
