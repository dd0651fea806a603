#pragma once

#include "QvMath/Matrix44.h"

#include <algorithm>

namespace Qv {

/// A rigid transform: sixteen doubles column by column, whose last row takes no part in comparisons.
class QvTransform
{
public:
    static QvTransform const kIdentity;

    constexpr QvTransform() = default;

    constexpr QvTransform(QvMath::Matrix44T<double> const& matrix)
        : m_matrix(matrix)
    {
    }

    constexpr operator double*() { return m_matrix; }

    constexpr operator double const*() const { return m_matrix; }

    constexpr bool operator==(QvTransform const& other) const
    {
        double const* const left = m_matrix;
        double const* const right = other.m_matrix;
        return std::equal(left, left + 3, right) && std::equal(left + 4, left + 7, right + 4) &&
               std::equal(left + 8, left + 11, right + 8) && std::equal(left + 12, left + 15, right + 12);
    }

private:
    QvMath::Matrix44T<double> m_matrix;
};

inline constexpr QvTransform QvTransform::kIdentity{};

} // namespace Qv
