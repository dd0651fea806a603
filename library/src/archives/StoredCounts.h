#pragma once

#include <string_view>

/// The exceptions from the check that a count fits into the rest of the stream.
namespace QvPersistence {

/// Up to so many elements pass without the check, because elements may take no bytes at all. The memory for so few does
/// no harm if they turn out to be missing.
constexpr unsigned long kFewElements = 1000;

/// Boost also stores the number of buckets of an unordered container, for which no bytes follow. The number is not
/// used: the container makes its buckets as the elements come.
inline bool isBucketCount(char const* name)
{
    return name && name == std::string_view("bucket_count");
}

} // namespace QvPersistence
