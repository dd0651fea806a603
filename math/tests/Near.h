#pragma once

#include "QvMath/Matrix44.h"
#include "QvMath/Vector3.h"

#include <gtest/gtest.h>

#include <cmath>

/// Whether two points agree in every coordinate within a tolerance.
template <class T>
testing::AssertionResult isNear(
    QvMath::Vector3T<T> const& actual, QvMath::Vector3T<T> const& expected, double tolerance)
{
    for (unsigned long i = 0; i < 3; ++i) {
        if (!(std::abs(static_cast<double>(actual[i]) - static_cast<double>(expected[i])) <= tolerance)) {
            return testing::AssertionFailure()
                   << "(" << actual.x() << " " << actual.y() << " " << actual.z() << ") instead of (" << expected.x()
                   << " " << expected.y() << " " << expected.z() << ")";
        }
    }
    return testing::AssertionSuccess();
}

/// Whether two matrices agree in every element within a tolerance.
template <class T>
testing::AssertionResult isNear(
    QvMath::Matrix44T<T> const& actual, QvMath::Matrix44T<T> const& expected, double tolerance)
{
    for (unsigned long row = 0; row < 4; ++row) {
        for (unsigned long column = 0; column < 4; ++column) {
            double const difference = static_cast<double>(actual(row, column)) - expected(row, column);
            if (!(std::abs(difference) <= tolerance)) {
                return testing::AssertionFailure() << "row " << row << ", column " << column << ": "
                                                   << actual(row, column) << " instead of " << expected(row, column);
            }
        }
    }
    return testing::AssertionSuccess();
}

/// What results of the two precisions may differ from exact values near 1.
template <class T>
inline constexpr double kTolerance = sizeof(T) == sizeof(float) ? 2e-6 : 1e-14;
