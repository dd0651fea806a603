#pragma once

namespace Qv {

/// The magnitude at and below which a number counts as zero.
template <class T>
struct QV_SMALL_REAL;

/// 1e-14 in single precision: not the double nearest to it.
template <>
struct QV_SMALL_REAL<double>
{
    static constexpr double epsilon = 1e-14f;
};

template <>
struct QV_SMALL_REAL<float>
{
    static constexpr float epsilon = 1e-6f;
};

} // namespace Qv
