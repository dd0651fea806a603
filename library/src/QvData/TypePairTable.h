#pragma once

#include "QvData/DataTypes.h"

#include <array>

namespace QvData {

/// An entry for pairs of data types, found by two array accesses. Built by the compiler.
template <class Entry>
class TypePairTable
{
public:
    constexpr void set(Types::DataTypeEnum source, Types::DataTypeEnum sink, Entry entry)
    {
        m_entries[source][sink] = entry;
    }

    /// An empty entry for pairs that have none, and for codes that no value has (that of the invalid field is 255).
    constexpr Entry find(Types::DataTypeEnum source, Types::DataTypeEnum sink) const
    {
        return source < kTypes && sink < kTypes ? m_entries[source][sink] : Entry{};
    }

private:
    static constexpr std::size_t kTypes = Types::kMatrix44FloatType + 1;

    std::array<std::array<Entry, kTypes>, kTypes> m_entries{};
};

} // namespace QvData
