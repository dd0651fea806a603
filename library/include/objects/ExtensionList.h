#pragma once

#include "Qv/QvArray.h"
#include "extensions/QvExtension.h"

#include <algorithm>
#include <cstdint>
#include <unordered_map>
#include <vector>

namespace QvSim {

/// Extensions in the order of their coming, by plain or by strong pointers. Finds and removes one without a walk over
/// the others: content has a hundred thousand. Removed ones leave gaps, which are closed when the list is looked at.
template <class Pointer>
class ExtensionList
{
public:
    using Array = Qv::QvArray<Pointer>;

    bool empty() const { return m_numbers.empty(); }

    bool contains(QvExtension const* extension) const { return m_numbers.contains(extension); }

    void add(QvExtension* extension)
    {
        m_numbers.emplace(extension, m_nextNumber);
        m_numbersInOrder.push_back(m_nextNumber++);
        m_extensions.emplace_back(extension);
    }

    /// One place of an extension that was added twice.
    void remove(QvExtension const* extension)
    {
        auto const known = m_numbers.find(extension);
        if (known == m_numbers.end()) {
            return;
        }
        m_extensions[positionOf(known->second)] = Pointer();
        m_numbers.erase(known);
        while (!m_extensions.empty() && !m_extensions.back()) {
            m_extensions.pop_back();
            m_numbersInOrder.pop_back();
        }
        if (m_extensions.size() > 2 * m_numbers.size()) {
            closeGaps();
        }
    }

    /// The list must not be empty.
    Pointer const& last() const { return m_extensions.back(); }

    /// Valid until the list changes.
    Array const& get()
    {
        if (m_extensions.size() != m_numbers.size()) {
            closeGaps();
        }
        return m_extensions;
    }

    /// Visits those that are in the list now, except the ones that a visit removes.
    template <class Visit>
    void forEach(Visit const& visit) const
    {
        std::uint64_t const end = m_nextNumber;
        std::size_t position = 0;
        while (position < m_numbersInOrder.size() && m_numbersInOrder[position] < end) {
            std::uint64_t const number = m_numbersInOrder[position];
            if (Pointer const extension = m_extensions[position]) {
                visit(extension);
            }
            // A visit may have closed gaps.
            bool const isInPlace = position < m_numbersInOrder.size() && m_numbersInOrder[position] == number;
            position = isInPlace ? position + 1 : positionOf(number + 1);
        }
    }

private:
    /// The first place at or behind the number's.
    std::size_t positionOf(std::uint64_t number) const
    {
        auto const place = std::lower_bound(m_numbersInOrder.begin(), m_numbersInOrder.end(), number);
        return static_cast<std::size_t>(place - m_numbersInOrder.begin());
    }

    void closeGaps()
    {
        std::size_t kept = 0;
        for (std::size_t i = 0; i < m_extensions.size(); ++i) {
            if (m_extensions[i]) {
                std::swap(m_extensions[kept], m_extensions[i]);
                m_numbersInOrder[kept++] = m_numbersInOrder[i];
            }
        }
        m_extensions.resize(kept);
        m_numbersInOrder.resize(kept);
    }

    Array m_extensions;
    /// Each extension has the number of its coming, whatever its position is by now.
    std::vector<std::uint64_t> m_numbersInOrder;
    std::unordered_multimap<QvExtension const*, std::uint64_t> m_numbers;
    std::uint64_t m_nextNumber = 0;
};

} // namespace QvSim
