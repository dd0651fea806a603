/*
 * Narrows the line calculations to the stretch between two end points by clamping the factor along
 * the line to 0 to 1. Distances to points need one clamped projection. Those between segments need
 * several, and parallel segments take a path of their own.
 */
#include "QvMath/Segment3.h"

#include <algorithm>

namespace QvMath {

double Segment3::closestPointFactor(Segment3 const& other) const
{
    return std::clamp(Line3::closestPointFactor(other), 0.0, 1.0);
}

double Segment3::distanceTo(Vector3T<double> const& point, Vector3T<double>* closest) const
{
    Vector3T<double> const nearest = _nearestTo(point);
    if (closest) {
        *closest = nearest;
    }
    return Vector3T<double>::distance(nearest, point);
}

double Segment3::distanceTo(Segment3 const& other, Vector3T<double>* closest) const
{
    Vector3T<double> nearest;
    double result;
    // Parallel lines have no unique nearest point to start from, so their ends are compared
    // instead.
    if (isParallel(other)) {
        result = _distanceToParallel(other, nearest);
    } else {
        // Where one line's nearest point lies beyond its segment, the other's moves too: look back and forth.
        Vector3T<double> const opposite = other._nearestTo(_pointAt(closestPointFactor(other)));
        // From (0, 0, 0)-(10, 0, 0) to (4, 2, 0)-(8, 6, 0), the lines cross at x = 2. The other
        // segment's nearest point to that is its end (4, 2, 0), so this one moves on to (4, 0, 0),
        // at distance 2.
        nearest = _nearestTo(opposite);
        result = Vector3T<double>::distance(nearest, opposite);
    }
    if (closest) {
        *closest = nearest;
    }
    return result;
}

Vector3T<double> Segment3::closestPointTo(Vector3T<double> const& point) const
{
    return _nearestTo(point);
}

Vector3T<double> Segment3::closestPointTo(Segment3 const& other) const
{
    Vector3T<double> closest;
    distanceTo(other, &closest);
    return closest;
}

Vector3T<double> Segment3::_nearestTo(Vector3T<double> const& point) const
{
    // A segment of almost no length has factor 0 and so yields its first point.
    return _pointAt(std::clamp(closestPointFactor(point), 0.0, 1.0));
}

double Segment3::_distanceToParallel(Segment3 const& other, Vector3T<double>& closest) const
{
    // Between parallel segments the smallest distance is always found at one of the four ends.
    closest = _nearestTo(other.p1());
    double smallest = Vector3T<double>::distance(closest, other.p1());
    auto const offer = [&](Vector3T<double> const& own, Vector3T<double> const& opposite) {
        double const candidate = Vector3T<double>::distance(own, opposite);
        // On a tie the earlier candidate stays.
        if (candidate < smallest) {
            smallest = candidate;
            closest = own;
        }
    };
    offer(_nearestTo(other.p2()), other.p2());
    // For this segment's own ends the search runs the other way, on the other segment; closest
    // still receives the point on this one.
    offer(p1(), other._nearestTo(p1()));
    offer(p2(), other._nearestTo(p2()));
    return smallest;
}

} // namespace QvMath
