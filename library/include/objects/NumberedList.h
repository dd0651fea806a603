#pragma once

#include "Qv/QvArray.h"

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <utility>
#include <vector>

namespace QvSim {

/// Pointers in the order of their coming. One is taken out by the number that it came with, without a walk over the
/// others: content has a hundred thousand extensions. That leaves a gap, which is closed when the list is looked at.
template <class Pointer>
class NumberedList
{
public:
    using Array = Qv::QvArray<Pointer>;

    /// Numbers rise from 1.
    std::uint64_t add(Pointer pointer)
    {
        m_pointers.push_back(std::move(pointer));
        m_numbers.push_back(++m_lastNumber);
        ++m_count;
        return m_lastNumber;
    }

    /// The number must be in the list.
    Pointer take(std::uint64_t number)
    {
        Pointer const taken = std::exchange(m_pointers[positionOf(number)], Pointer());
        --m_count;
        while (!m_pointers.empty() && !m_pointers.back()) {
            m_pointers.pop_back();
            m_numbers.pop_back();
        }
        if (m_pointers.size() > 2 * m_count) {
            closeGaps();
        }
        return taken;
    }

    /// The list must not be empty.
    Pointer const& last() const { return m_pointers.back(); }

    /// Valid until the list changes.
    Array const& get()
    {
        if (m_pointers.size() != m_count) {
            closeGaps();
        }
        return m_pointers;
    }

private:
    std::size_t positionOf(std::uint64_t number) const
    {
        // The position if no gap before the pointer was closed; else the pointer stands further in front.
        std::size_t const farthest = std::min<std::uint64_t>(number - m_numbers.front(), m_numbers.size() - 1);
        if (m_numbers[farthest] == number) {
            return farthest;
        }
        auto const place = std::lower_bound(m_numbers.begin(), m_numbers.begin() + farthest, number);
        return static_cast<std::size_t>(place - m_numbers.begin());
    }

    void closeGaps()
    {
        std::size_t kept = 0;
        for (std::size_t i = 0; i < m_pointers.size(); ++i) {
            if (m_pointers[i]) {
                std::swap(m_pointers[kept], m_pointers[i]);
                m_numbers[kept++] = m_numbers[i];
            }
        }
        m_pointers.resize(kept);
        m_numbers.resize(kept);
    }

    Array m_pointers;
    /// The number of the pointer at the same position.
    std::vector<std::uint64_t> m_numbers;
    std::size_t m_count = 0;
    std::uint64_t m_lastNumber = 0;
};

} // namespace QvSim
