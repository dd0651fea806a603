#pragma once

#include "Qv/ByteReader.h"
#include "Qv/ByteWriter.h"
#include "Qv/PrefetchAhead.h"
#include "QvData/Field.h"

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

/// What the writers and readers of binary records have in common.
namespace QvSim::QvSerializationUtils {

/// Deeper trees are no content but an attempt to exhaust the stack.
constexpr int kDeepestNesting = 256;

/// The length in 64 bits, then the bytes.
inline void writeText(ByteWriter& bytes, std::string_view text)
{
    bytes.put<std::uint64_t>(text.size());
    bytes.write(text.data(), text.size());
}

/// False, and the text empty, when the bytes end before it does.
inline bool readText(ByteReader& bytes, std::string& text)
{
    return bytes.read(text, bytes.get<std::uint64_t>()) && !bytes.hasFailed();
}

/// How many fields ahead fetchAhead() looks. Without it most of the time would go into waiting for the memory.
constexpr std::size_t kFetchAhead = 24;

/// Has the value of the field brought into the processor's cache. Null is fine.
inline void fetchValue(QvData::FieldBase const* field)
{
    __builtin_prefetch(reinterpret_cast<char const*>(field) + sizeof *field);
}

/// For a loop over entries that each point at a field, or at null: has the value of a later entry brought into the
/// processor's cache. `index` is the entry that the loop is at.
template <class Entries>
void fetchValueAhead(Entries const& entries, std::size_t index)
{
    if (index + kFetchAhead < entries.size()) {
        fetchValue(entries[index + kFetchAhead].field);
    }
}

/// Has a child that is needed soon brought into the processor's cache.
inline void fetchAhead(std::vector<QvData::FieldBase*> const& children, std::size_t index)
{
    if (index + kFetchAhead < children.size()) {
        Qv::prefetch(children[index + kFetchAhead], sizeof(QvData::Field<int>));
    }
}

} // namespace QvSim::QvSerializationUtils
