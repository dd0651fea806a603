/*
 * Measures how a straight line lies to points, other lines and spheres. The closestPointFactor
 * methods give a position along the line as a multiple of its direction, and the distanceTo
 * methods turn that factor into a point and measure from there. The closestPointTo methods only
 * pass on the point that distanceTo finds. Output pointers may be null.
 */
#include "QvMath/Line3.h"

#include <cmath>
#include <ostream>

namespace QvMath {

namespace {

constexpr double kSmall = 1e-7;

} // namespace

bool Line3::isParallel(Line3 const& other) const
{
    // The squared length of the cross product grows with both directions' lengths, so a line
    // without a direction counts as parallel to every other.
    return _direction().cross(other._direction()).normSquare() < kSmall;
}

double Line3::closestPointFactor(Vector3T<double> const& point) const
{
    Vector3T<double> const direction = _direction();
    double const square = direction.normSquare();
    // With mP1 at the origin, direction (2, 0, 0) and point (3, 1, 0) this gives 6 / 4 = 1.5
    // directions from mP1. A line of almost no length yields 0, which stands for mP1.
    return square <= kSmall ? 0.0 : direction * (point - mP1) / square;
}

double Line3::closestPointFactor(Line3 const& other) const
{
    Vector3T<double> const direction = _direction();
    Vector3T<double> const otherDirection = other._direction();
    Vector3T<double> const between = mP1 - other.mP1;

    double const otherSquare = otherDirection.normSquare();
    double const product = direction * otherDirection;
    // This equals the squared length of the directions' cross product, so it vanishes for parallel
    // lines, where no single nearest point exists.
    double const denominator = direction.normSquare() * otherSquare - product * product;
    if (std::abs(denominator) <= kSmall) {
        return 0.0;
    }
    return between * (otherDirection * product - direction * otherSquare) / denominator;
}

double Line3::distanceTo(Vector3T<double> const& point, Vector3T<double>* closest) const
{
    Vector3T<double> const nearest = _pointAt(closestPointFactor(point));
    if (closest) {
        *closest = nearest;
    }
    return Vector3T<double>::distance(nearest, point);
}

double Line3::distanceTo(Line3 const& other, Vector3T<double>* closest) const
{
    if (isParallel(other)) {
        // Parallel lines are equally far apart everywhere, so one point of the other line is
        // enough.
        return distanceTo(other.mP1, closest);
    }

    Vector3T<double> const nearest = _pointAt(closestPointFactor(other));
    if (closest) {
        *closest = nearest;
    }
    return Vector3T<double>::distance(nearest, other._pointAt(other.closestPointFactor(*this)));
}

double Line3::distanceTo(Vector3T<double> const& center, double radius, int* status, Vector3T<double>* points) const
{
    Vector3T<double> nearest;
    double const distance = distanceTo(center, &nearest);

    // No point in common, a touch, or two crossings.
    int const count = distance > radius ? 0 : radius - distance < kSmall ? 1 : 2;
    Vector3T<double> halfChord;
    if (count == 2) {
        halfChord = _direction();
        halfChord.normalize();
        // Half the chord by Pythagoras: radius 5 and distance 3 give 4, and the method returns 3 -
        // 5 = -2. The result is negative when the line enters the sphere.
        halfChord *= std::sqrt(radius * radius - distance * distance);
    }

    if (status) {
        *status = count;
    }
    // The array needs room for two points when the count is 2; the first lies ahead along the
    // direction.
    if (points) {
        points[0] = nearest + halfChord;
        if (count == 2) {
            points[1] = nearest - halfChord;
        }
    }
    return distance - radius;
}

Vector3T<double> Line3::closestPointTo(Vector3T<double> const& point) const
{
    Vector3T<double> closest;
    distanceTo(point, &closest);
    return closest;
}

Vector3T<double> Line3::closestPointTo(Line3 const& other) const
{
    Vector3T<double> closest;
    distanceTo(other, &closest);
    return closest;
}

std::ostream& operator<<(std::ostream& stream, Line3 const& line)
{
    auto const write = [&stream](Vector3T<double> const& point) -> std::ostream& {
        return stream << point.x() << ' ' << point.y() << ' ' << point.z();
    };
    stream << "p1:";
    write(line.p1()) << " p2:";
    return write(line.p2());
}

} // namespace QvMath
