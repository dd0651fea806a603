#pragma once

#include "Qv/QvArray.h"

#include <vector>

namespace QvPersistence {

/// The sequences that are a plain array in JSON, without class information of their own. An array that is read takes
/// the length of the stored one and reads into the elements that it has.
template <class T>
inline constexpr bool isJsonArray = false;
template <class T>
inline constexpr bool isJsonArray<Qv::QvArray<T>> = true;
template <class T>
inline constexpr bool isJsonArray<std::vector<T>> = true;

} // namespace QvPersistence
