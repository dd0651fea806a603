#pragma once

#include <string>

namespace QvPersistence {

/// Stores a file name relative to the file that is written, and reads it back as a full path. An absolute name that
/// leads nowhere stays as it was stored.
template <class Archive>
void serializeFilename(Archive& archive, std::string& path, char const* name);

} // namespace QvPersistence
