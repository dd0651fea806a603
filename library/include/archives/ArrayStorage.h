#pragma once

#include "Qv/QvArray.h"
#include "archives/QvArchive.h"

#include <boost/serialization/array_wrapper.hpp>
#include <boost/serialization/collection_size_type.hpp>
#include <boost/serialization/item_version_type.hpp>
#include <boost/serialization/nvp.hpp>
#include <boost/serialization/version.hpp>

#include <algorithm>
#include <concepts>
#include <cstddef>
#include <string>
#include <type_traits>
#include <vector>

namespace QvPersistence {

/// The bytes that an element takes in a file at least: 1 for classes without a specialisation. Some archives store
/// numbers in 4 bytes.
template <class T>
constexpr std::size_t leastStoredSize()
{
    if constexpr (std::is_arithmetic_v<T>) {
        return std::min<std::size_t>(sizeof(T), 4);
    } else if constexpr (std::is_pointer_v<T>) {
        return 2;
    } else if constexpr (std::is_same_v<T, std::string>) {
        return sizeof(unsigned long);
    } else {
        return 1;
    }
}

/// True for numbers that binary archives store as they lie in memory, so that a whole array is read or written at once.
template <class Archive, class T, class = void>
constexpr bool isStoredAsBlock = false;
template <class Archive, class T>
constexpr bool isStoredAsBlock<Archive, T, std::void_t<typename Archive::use_array_optimization>> =
    std::is_floating_point_v<T> || std::is_same_v<T, int> || std::is_same_v<T, short> ||
    std::is_same_v<T, unsigned short>;

/// Reads the elements that a file has announced.
template <class Archive, class Array>
void loadElements(Archive& archive, Array& array, std::size_t count)
{
    constexpr std::size_t leastSize = leastStoredSize<typename Array::value_type>();
    archive.checkCount(count, leastSize);
    array.resize(count);
    if constexpr (isStoredAsBlock<Archive, typename Array::value_type>) {
        auto elements = boost::serialization::make_array(array.data(), count);
        archive.load_array(elements, 0);
        return;
    }
    // Every element needs its own bytes. Without this sum, arrays inside one another could each announce the rest of
    // the file and take many times its size in memory.
    unsigned long& announced = archive.getAnnouncedBytes();
    announced += count * leastSize;
    for (auto& element : array) {
        announced -= leastSize;
        archive >> boost::serialization::make_nvp("item", element);
    }
}

} // namespace QvPersistence

namespace boost::serialization {

/// Binary and XML archives hold an array as its size and then its elements. An array that is read keeps the elements
/// that it has and reads into them; pointers among them are replaced, not deleted. For JSON see JsonArray.h.
template <class Archive, class T>
void serialize(Archive& archive, Qv::QvArray<T>& array, unsigned int)
{
    unsigned long size = array.size();
    archive& make_nvp("size", size);
    if constexpr (Archive::is_loading::value) {
        QvPersistence::loadElements(archive, array, size);
    } else if constexpr (QvPersistence::isStoredAsBlock<Archive, T>) {
        archive.save_array(make_array(array.begin(), array.size()), 0);
    } else {
        for (T& element : array) {
            archive& make_nvp("item", element);
        }
    }
}

/// Vectors in Boost's format. Replaces Boost's reader, which takes memory for any count that a damaged file announces.
/// Vectors of numbers have another format: include Boost's header where they are stored.
template <std::derived_from<QvPersistence::QvArchive> Archive, class T>
requires(!std::is_arithmetic_v<T>) void serialize(Archive& archive, std::vector<T>& vector, unsigned int)
{
    collection_size_type count(vector.size());
    item_version_type itemVersion(version<T>::value);
    archive& make_nvp("count", count);
    archive& make_nvp("item_version", itemVersion);
    if constexpr (Archive::is_loading::value) {
        QvPersistence::loadElements(archive, vector, count);
    } else {
        for (T& element : vector) {
            archive& make_nvp("item", element);
        }
    }
}

} // namespace boost::serialization
