#pragma once

#include <string_view>

/// What the archives that check counts against the rest of their stream have to let pass.
namespace QvPersistence {

/// Elements may take no bytes at all: of so few, the memory does no harm before the first one that is missing is
/// noticed.
constexpr unsigned long kFewElements = 1000;

/// The library also stores the number of buckets that an unordered container had, which no bytes follow for. It is read
/// over: the container makes its buckets as the elements come.
inline bool isBucketCount(char const* name)
{
    return name && name == std::string_view("bucket_count");
}

} // namespace QvPersistence
