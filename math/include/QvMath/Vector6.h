#pragma once

#include "QvMath/Vector3.h"

#include <iosfwd>

namespace QvMath {

/// Two vectors of three doubles as one of six, such as a force and its torque. A plain value.
class Vector6
{
public:
    Vector6(double d0, double d1, double d2, double d3, double d4, double d5);

    /// Three numbers from each.
    Vector6(double const* first, double const* second);

    void set(Vector3T<double> const& first, Vector3T<double> const& second);

    double dot(Vector6 const& other) const;
    void add(Vector6 const& other);
    void sub(Vector6 const& other);
    void scale(double s);
    double norm() const;

private:
    friend std::ostream& operator<<(std::ostream& stream, Vector6 const& v);

    double m_values[6];
};

/// The six numbers with a blank between them.
std::ostream& operator<<(std::ostream& stream, Vector6 const& v);

} // namespace QvMath
