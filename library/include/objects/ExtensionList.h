#pragma once

#include "extensions/QvExtension.h"
#include "objects/NumberedList.h"

#include <cstdint>
#include <unordered_map>

namespace QvSim {

/// Extensions in the order of their coming, each once. Finds and removes one without a walk over the others.
template <class Pointer>
class ExtensionList
{
public:
    bool empty() const { return m_numbers.empty(); }

    bool contains(QvExtension const* extension) const { return m_numbers.contains(extension); }

    void add(QvExtension* extension)
    {
        if (auto const [number, isNew] = m_numbers.try_emplace(extension); isNew) {
            number->second = m_list.add(Pointer(extension));
        }
    }

    /// Returns the pointer that was in the list, or null.
    Pointer take(QvExtension const* extension)
    {
        auto const entry = m_numbers.find(extension);
        if (entry == m_numbers.end()) {
            return Pointer();
        }
        std::uint64_t const number = entry->second;
        m_numbers.erase(entry);
        return m_list.take(number);
    }

    /// The list must not be empty.
    Pointer const& last() const { return m_list.last(); }

    /// Valid until the list changes.
    typename NumberedList<Pointer>::Array const& get() { return m_list.get(); }

private:
    NumberedList<Pointer> m_list;
    std::unordered_map<QvExtension const*, std::uint64_t> m_numbers;
};

} // namespace QvSim
