#pragma once

/// What files say of Boost.Serialization. The installed version is newer, but has the same layouts: with this number
/// files stay readable for systems with an older Boost.
namespace QvPersistence {

constexpr char const* kBoostSignature = "serialization::archive";
constexpr int kBoostVersion = 14;

} // namespace QvPersistence
