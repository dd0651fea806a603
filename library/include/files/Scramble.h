#pragma once

#include <iosfwd>

/// The namespace is misspelled, but callers use it.
namespace QvPersistance {

/// Combines the rest of the input with the key, which starts at the byte with the given number and repeats. A second
/// run gives back the first input. This only makes a text unreadable: it does not prove who wrote it.
void Scramble(std::istream& input, std::ostream& output, char const* key, unsigned long keyLength, unsigned long start);

} // namespace QvPersistance
