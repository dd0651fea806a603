#pragma once

#include "distribution/QvSerializationUtils.h"

#include <istream>
#include <ostream>
#include <type_traits>

/// What the writers and readers of binary records have in common.
namespace QvSim::QvSerializationUtils {

/// Deeper trees are no content but an attempt to exhaust the stack.
constexpr int kDeepestNesting = 256;

template <class Value>
void writePlain(std::ostream& stream, Value const& value)
{
    static_assert(std::is_trivially_copyable_v<Value>);
    bufWrite(stream, reinterpret_cast<char const*>(&value), sizeof value);
}

/// The value, or its default when the stream ends before.
template <class Value>
Value readPlain(std::istream& stream)
{
    static_assert(std::is_trivially_copyable_v<Value>);
    Value value{};
    bufRead(stream, reinterpret_cast<char*>(&value), sizeof value);
    return stream.fail() ? Value{} : value;
}

} // namespace QvSim::QvSerializationUtils
