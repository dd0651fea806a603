#pragma once

#include "archives/Storable.h"

#include <boost/serialization/binary_object.hpp>

#include <concepts>
#include <cstddef>
#include <string>
#include <type_traits>

namespace QvPersistence {

/// Stores bytes that only a plug-in understands: their number and, when there are any, themselves.
///
/// JSON documents have no form for raw bytes: writing some logs an error, and reading gives zeros.
template <class Archive>
void serializeBytes(Archive& archive, char const* sizeName, char const* name, std::string& bytes)
{
    using boost::serialization::make_nvp;
    if constexpr (std::same_as<Archive, BinaryOutArchive> || std::same_as<Archive, BinaryInArchive>) {
        // Texts have the same form, and are read as their characters arrive.
        archive& make_nvp(name, bytes);
        return;
    }
    constexpr bool isXml = std::same_as<Archive, XmlOutArchive> || std::same_as<Archive, XmlInArchive>;
    using Size = std::conditional_t<isXml, unsigned long, unsigned int>;
    auto size = static_cast<Size>(bytes.size());
    archive& make_nvp(sizeName, size);
    if constexpr (std::same_as<Archive, boost::archive::json_iarchive>) {
        bytes.assign(archive.takeZeros(size), '\0');
        return;
    } else if constexpr (std::same_as<Archive, XmlInArchive>) {
        constexpr std::size_t kBlock = 64;
        archive.checkCount(size / kBlock, kBlock);
        bytes.resize(size);
    }
    if (size > 0) {
        auto data = boost::serialization::make_binary_object(bytes.data(), size);
        archive& make_nvp(name, data);
    }
}

} // namespace QvPersistence
