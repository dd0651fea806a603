#pragma once

/// What files say of the serialization library. The installed one counts further, but its layouts are the same: files
/// stay readable for those who have an earlier one.
namespace QvPersistence {

constexpr char const* kLibrarySignature = "serialization::archive";
constexpr int kLibraryVersion = 14;

} // namespace QvPersistence
