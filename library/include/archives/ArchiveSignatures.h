#pragma once

#include <cstdint>

/// What every binary archive begins with.
namespace QvPersistence {

char const* getBinaryArchiveSignature();

/// Readers take this signature too.
char const* getBinaryArchiveSignature_BackwardCompatiblity();

std::uint32_t getBinaryArchiveVersion();

} // namespace QvPersistence
