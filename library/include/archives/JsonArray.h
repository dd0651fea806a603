#pragma once

#include "Qv/QvArray.h"

#include <array>
#include <cstddef>
#include <deque>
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

// The rest are arrays, too. The library's own form would give every element the same name, of which a JSON object keeps
// the last one only.

/// Of a fixed length. Elements that are not stored stay as they are.
template <class T>
inline constexpr bool isJsonFixedArray = false;
template <class T, std::size_t N>
inline constexpr bool isJsonFixedArray<std::array<T, N>> = true;
template <class T, std::size_t N>
inline constexpr bool isJsonFixedArray<T[N]> = !std::is_same_v<std::remove_const_t<T>, char>;

/// What is read takes the place of all elements.
template <class T>
inline constexpr bool isJsonCollection = false;
template <class... T>
inline constexpr bool isJsonCollection<std::list<T...>> = true;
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
