#pragma once

#include "Qv/QvArray.h"

#include <array>
#include <cstddef>
#include <deque>
#include <forward_list>
#include <list>
#include <map>
#include <set>
#include <type_traits>
#include <unordered_map>
#include <unordered_set>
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

// The types below are written as JSON arrays, too. Boost's own form gives every element the same name, and a JSON
// object would keep only the last of them.

/// Sequences of a fixed length. Elements that are not stored stay as they are.
template <class T>
inline constexpr bool isJsonFixedArray = false;
template <class T, std::size_t N>
inline constexpr bool isJsonFixedArray<std::array<T, N>> = true;
template <class T, std::size_t N>
inline constexpr bool isJsonFixedArray<T[N]> = !std::is_same_v<std::remove_const_t<T>, char>;

/// Collections that lose all their elements before the stored ones are read.
template <class T>
inline constexpr bool isJsonCollection = false;
template <class... T>
inline constexpr bool isJsonCollection<std::list<T...>> = true;
template <class... T>
inline constexpr bool isJsonCollection<std::forward_list<T...>> = true;
template <class... T>
inline constexpr bool isJsonCollection<std::deque<T...>> = true;
template <class... T>
inline constexpr bool isJsonCollection<std::set<T...>> = true;
template <class... T>
inline constexpr bool isJsonCollection<std::multiset<T...>> = true;
template <class... T>
inline constexpr bool isJsonCollection<std::map<T...>> = true;
template <class... T>
inline constexpr bool isJsonCollection<std::multimap<T...>> = true;
template <class... T>
inline constexpr bool isJsonCollection<std::unordered_set<T...>> = true;
template <class... T>
inline constexpr bool isJsonCollection<std::unordered_multiset<T...>> = true;
template <class... T>
inline constexpr bool isJsonCollection<std::unordered_map<T...>> = true;
template <class... T>
inline constexpr bool isJsonCollection<std::unordered_multimap<T...>> = true;

template <class T>
inline constexpr bool isWrittenAsJsonArray = isJsonArray<T> || isJsonFixedArray<T> || isJsonCollection<T>;

} // namespace QvPersistence
