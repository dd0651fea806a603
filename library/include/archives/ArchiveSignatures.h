#pragma once

#include <cstdint>

/// What every binary archive begins with.
namespace QvPersistence {

char const* getBinaryArchiveSignature();

/// An older signature, which readers still accept.
char const* getBinaryArchiveSignature_BackwardCompatiblity();

std::uint32_t getBinaryArchiveVersion();

} // namespace QvPersistence
