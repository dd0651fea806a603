/*
 * Implements a vector of six doubles, handled as two triples when it is filled and as one flat
 * array in the arithmetic.
 */
#include "QvMath/Vector6.h"

#include <cmath>
#include <numeric>
#include <ostream>

namespace QvMath {

Vector6::Vector6(double d0, double d1, double d2, double d3, double d4, double d5)
    : m_values{d0, d1, d2, d3, d4, d5}
{
}

// Both pointers have to lead to at least three readable values.
Vector6::Vector6(double const* first, double const* second)
    : Vector6(first[0], first[1], first[2], second[0], second[1], second[2])
{
}

void Vector6::set(Vector3T<double> const& first, Vector3T<double> const& second)
{
    *this = Vector6(first, second);
}

double Vector6::dot(Vector6 const& other) const
{
    // The start value has to be 0.0: the sum takes its type, and a plain 0 would cut each step to
    // an int.
    return std::inner_product(m_values, m_values + 6, other.m_values, 0.0);
}

void Vector6::add(Vector6 const& other)
{
    for (int i = 0; i < 6; ++i) {
        m_values[i] += other.m_values[i];
    }
}

void Vector6::sub(Vector6 const& other)
{
    for (int i = 0; i < 6; ++i) {
        m_values[i] -= other.m_values[i];
    }
}

void Vector6::scale(double s)
{
    for (double& value : m_values) {
        value *= s;
    }
}

double Vector6::norm() const
{
    return std::sqrt(dot(*this));
}

std::ostream& operator<<(std::ostream& stream, Vector6 const& v)
{
    stream << v.m_values[0];
    // Starting at 1 puts blanks between the values only.
    for (int i = 1; i < 6; ++i) {
        stream << " " << v.m_values[i];
    }
    return stream;
}

} // namespace QvMath
