#pragma once

namespace QvData {

/// The sixteen numbers of a matrix or a transform, column by column: neither holds anything else.
template <class T>
double* elementsOf(T& matrix)
{
    static_assert(sizeof(T) == 16 * sizeof(double));
    return reinterpret_cast<double*>(&matrix);
}

template <class T>
double const* elementsOf(T const& matrix)
{
    static_assert(sizeof(T) == 16 * sizeof(double));
    return reinterpret_cast<double const*>(&matrix);
}

} // namespace QvData
