#pragma once

#include <cstddef>
#include <utility>

namespace QvData {

/// The range of a number: a value outside is moved to the nearer bound. NaN stays.
template <class T>
struct ValidRange
{
    T minimum{};
    T maximum{};
    bool enabled = false;

    bool isInRange(T value) const { return !enabled || (minimum <= value && value <= maximum); }

    /// False, and nothing set, when the bounds are the wrong way round.
    bool set(T const& lower, T const& upper)
    {
        if (lower > upper) {
            return false;
        }
        minimum = lower;
        maximum = upper;
        enabled = true;
        return true;
    }

    /// Answers whether it changed the value.
    bool _boundToLimit(T& value) const
    {
        if (!enabled) {
            return false;
        }
        if (minimum > value) {
            value = minimum;
            return true;
        }
        if (value > maximum) {
            value = maximum;
            return true;
        }
        return false;
    }
};

/// The range of a value with several components, each bounded on its own.
template <class T>
struct ValidRangeMultiple
{
    T minimum{};
    T maximum{};
    std::size_t count = 0;
    bool enabled = false;

    /// Orders the bounds of each component; always true.
    bool set(T const& first, T const& second)
    {
        T lower = first;
        T upper = second;
        for (std::size_t i = 0; i < count; ++i) {
            if (!(upper[i] > lower[i])) {
                std::swap(lower[i], upper[i]);
            }
        }
        minimum = lower;
        maximum = upper;
        enabled = true;
        return true;
    }

    bool _boundToLimit(T& value) const
    {
        bool changed = false;
        for (std::size_t i = 0; enabled && i < count; ++i) {
            if (minimum[i] > value[i]) {
                value[i] = minimum[i];
                changed = true;
            } else if (value[i] > maximum[i]) {
                value[i] = maximum[i];
                changed = true;
            }
        }
        return changed;
    }
};

/// For types without an order.
struct NoRange
{
};

} // namespace QvData
