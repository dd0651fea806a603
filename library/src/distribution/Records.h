#pragma once

#include "Qv/ByteReader.h"
#include "Qv/ByteWriter.h"

#include <cstdint>
#include <string>
#include <string_view>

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

} // namespace QvSim::QvSerializationUtils
