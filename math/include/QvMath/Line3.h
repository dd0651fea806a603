#pragma once

#include "QvMath/Vector3.h"

#include <iosfwd>

namespace QvMath {

/// The endless line through two points, in double. A plain value.
///
/// A factor t names the point (1 - t)·p1 + t·p2 of the line. Pointers for further results may be null.
class Line3
{
public:
    /// Both points at the origin.
    Line3() = default;

    Line3(Vector3T<double> const& p1, Vector3T<double> const& p2)
        : mP1(p1)
        , mP2(p2)
    {
    }

    Vector3T<double> const& p1() const { return mP1; }

    Vector3T<double> const& p2() const { return mP2; }

    /// Whether the points differ.
    bool isValid() const { return mP1 != mP2; }

    /// The directions are taken with their lengths: very short ones count as parallel.
    bool isParallel(Line3 const& other) const;

    /// The factor of the point nearest to a point or to another line.
    double closestPointFactor(Vector3T<double> const& point) const;
    double closestPointFactor(Line3 const& other) const;

    double distanceTo(Vector3T<double> const& point, Vector3T<double>* closest) const;
    double distanceTo(Line3 const& other, Vector3T<double>* closest) const;

    /// Cuts a sphere and answers the distance from its surface, negative when the line passes through. The status is
    /// the number of common points; they go to the two points, the one towards p2 first. Without any, points[0] is the
    /// point of the line nearest to the sphere.
    double distanceTo(Vector3T<double> const& center, double radius, int* status, Vector3T<double>* points) const;

    Vector3T<double> closestPointTo(Vector3T<double> const& point) const;
    Vector3T<double> closestPointTo(Line3 const& other) const;

protected:
    Vector3T<double> _direction() const { return mP2 - mP1; }

    Vector3T<double> _pointAt(double factor) const { return mP1 * (1.0 - factor) + mP2 * factor; }

private:
    Vector3T<double> mP1;
    Vector3T<double> mP2;
};

std::ostream& operator<<(std::ostream& stream, Line3 const& line);

} // namespace QvMath
