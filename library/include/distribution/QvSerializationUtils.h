#pragma once

#include "QvData/DataTypes.h"
#include "QvData/Reference.h"
#include "QvData/VectorBase.h"

#include <cstdint>
#include <exception>
#include <functional>
#include <iosfwd>
#include <map>
#include <string>
#include <type_traits>
#include <vector>

namespace QvSim {

class ByteReader;
class ByteWriter;
class QvExtension;
class QvObject;

/// The top object above an extension, or the extension itself when it is one; null when there is none.
QvObject* rootOf(QvExtension* extension);

/// The values of fields and field trees as compact binary records: for the frames of the distributed simulation, pushed
/// extensions and captured states. A record carries no names; the reader has to know its type. Numbers stand in the
/// machine's own byte order.
///
/// The bytes may come from other processes: lengths and counts are checked against what follows, and a record that ends
/// early fails the stream and changes nothing. Failures show in the state of the stream alone. No locks: the caller's
/// thread owns the fields, normally the simulation thread.
namespace QvSerializationUtils {

class VectorSerializer;

/// An implausible number of elements was read.
class SuspiciousData : public std::exception
{
public:
    ~SuspiciousData() override;
    char const* what() const noexcept override;
};

using VectorReference = QvData::Reference<QvData::VectorBase const>;

/// One serializer for each vector. The codec makes them, the owner of the map deletes them.
using SerializerMap = std::map<VectorReference, VectorSerializer*>;

/// Asked for every field that the reader meets: whether it takes the value that was read.
using FieldFilter = std::function<bool(QvData::FieldBase& field, QvData::Types::DataTypeEnum type)>;

void bufWrite(std::ostream& stream, char const* data, long count);
void bufRead(std::istream& stream, char* data, long count);

/// The length in 64 bits, then the bytes.
void writeString(std::ostream& stream, std::string const& text);
/// The empty text when the stream ends before the text does.
void readString(std::istream& stream, std::string& text);

/// Reads a count and as many plain values; throws SuspiciousData, the vector unchanged, when they are more than
/// 102,400.
template <class V>
void readVectorPODS(std::istream& stream, V& values)
{
    static_assert(std::is_trivially_copyable_v<typename V::value_type>);
    std::uint64_t count = 0;
    bufRead(stream, reinterpret_cast<char*>(&count), sizeof count);
    if (count > 102400) {
        throw SuspiciousData();
    }
    values.resize(count);
    if (count != 0) {
        bufRead(stream, reinterpret_cast<char*>(values.data()), count * sizeof(typename V::value_type));
    }
}

/// The version of the records. Store it with each record, and hand it to the reader.
int getVersion();

/// The extension's content path below the root; an empty text for null.
void serializeExtensionReference(std::ostream& stream, QvExtension* extension, QvObject* root);
QvExtension* deserializeExtensionReference(std::istream& stream, QvObject* root);

/// Writes the field's value, for a container those of all fields below it. False for types that have no record.
///
/// Vectors go out through their serializers when a map is given. Unless `completeVectors` is set, a serializer may send
/// changes only; such vectors are appended to the list. The reader must then use a map too.
bool serializeFieldTree(QvData::FieldBase const& field, std::ostream& stream,
    std::vector<VectorReference>* segmentedVectors, SerializerMap* serializers, bool completeVectors);
bool serializeFieldTree(QvData::FieldBase const& field, ByteWriter& bytes,
    std::vector<VectorReference>* segmentedVectors, SerializerMap* serializers, bool completeVectors);

/// Reads a record of that type and sets the field to it, as its own setValue does. A record that the filter refuses or
/// that does not fit the field is read and dropped. With `validOnly` the filter is not asked about values whose field
/// is missing here. False when the record cannot be read: what follows it in the stream is lost too.
bool deserializeFieldTree(QvData::FieldBase& field, QvData::Types::DataTypeEnum type, std::istream& stream, int version,
    SerializerMap* serializers, FieldFilter const& filter, bool validOnly);
bool deserializeFieldTree(QvData::FieldBase& field, QvData::Types::DataTypeEnum type, ByteReader& bytes, int version,
    SerializerMap* serializers, FieldFilter const& filter, bool validOnly);

} // namespace QvSerializationUtils
} // namespace QvSim
