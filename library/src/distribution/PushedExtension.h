#pragma once

#include "Qv/QvSmartPtr.h"
#include "QvData/DataTypes.h"
#include "extensions/QvFactoryKey.h"

#include <array>
#include <cstdint>
#include <functional>
#include <string>
#include <utility>
#include <vector>

namespace QvData {

class Container;

} // namespace QvData

namespace QvSim {

class ByteReader;
class ByteWriter;
class QvExtension;

/// The raw content ids of an extension and of its owner, by which other processes know them.
struct PushedIDs
{
    using RawID = std::pair<std::uint64_t, std::uint64_t>;

    static PushedIDs of(QvExtension const& extension);
    /// Every payload that tells of an extension begins with its ids.
    static PushedIDs from(std::vector<std::uint8_t> const& payload);
    void write(ByteWriter& bytes) const;
    void read(ByteReader& bytes);

    RawID extension;
    /// Null when the application itself holds the extension.
    RawID owner;
};

/// A field that was added to a container at run time, or to one below it.
struct DynamicField
{
    /// In the order of the tree.
    static std::vector<DynamicField> of(QvData::Container& container);
    /// Adds the fields that are missing and removes those that are not among them.
    static void synchronize(QvData::Container& container, std::vector<DynamicField> const& fields);

    bool operator==(DynamicField const&) const = default;

    std::string name;
    std::string parentPath;
    QvData::Types::DataTypeEnum type = QvData::Types::kInvalidType;
};

/// An extension with all that is below it, on its way to another process. The payload names every extension of the tree
/// first and then, in the same order, holds what each one contains.
struct PushedExtension
{
    /// The payload does not say which extensions are objects.
    using IsObject = std::function<bool(PushedExtension const&)>;

    static PushedExtension describe(QvExtension& extension);
    void write(ByteWriter& bytes) const;
    /// False when the payload is no such tree. Makes nothing from it.
    bool read(std::vector<std::uint8_t> const& payload, IsObject const& askIsObject);

    PushedIDs ids;
    std::string name;
    QvFactoryKey key;
    /// Of the inputs, the outputs and the parameters.
    std::array<std::vector<DynamicField>, 3> dynamicFields;
    bool isObject = false;
    std::vector<PushedExtension> children;
    std::string definitionFileName;
    std::string fieldValues;
    std::string implementationData;
    /// The extension that was found or made from this here; null when it cannot be made.
    Qv::QvSmartPtr<QvExtension> extension;

private:
    void writeHeader(ByteWriter& bytes) const;
    void writeContent(ByteWriter& bytes) const;
    bool readHeader(ByteReader& bytes, IsObject const& askIsObject, int depth);
    bool readContent(ByteReader& bytes);
};

} // namespace QvSim
