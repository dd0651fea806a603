/*
 * Writes text, extension references and field trees to byte streams and reads them back. The
 * stream overloads wrap the stream in a ByteWriter or ByteReader and pass the work on, so streams
 * and byte buffers share one path; the walk through a tree is left to FieldTreeWriter and
 * FieldTreeReader. Reads have to follow the order of the writes, since the text functions store a
 * length and bytes but no mark of what comes next.
 */
#include "distribution/QvSerializationUtils.h"

#include "FieldTreeReader.h"
#include "FieldTreeWriter.h"
#include "FieldWarning.h"
#include "Records.h"
#include "extensions/QvExtension.h"
#include "objects/QvContentPath.h"
#include "objects/QvObject.h"

namespace QvSim {

// Starts at the object the extension itself is, or else at its owner, and climbs until an object
// has no owner. The result is null for a null extension and for one that has neither.
QvObject* rootOf(QvExtension* extension)
{
    if (!extension) {
        return nullptr;
    }
    QvObject* object = extension->toObject();
    if (!object) {
        object = extension->getOwner();
    }
    while (object && object->getOwner()) {
        object = object->getOwner();
    }
    return object;
}

namespace QvSerializationUtils {

SuspiciousData::~SuspiciousData() = default;

char const* SuspiciousData::what() const noexcept
{
    return "Serialization handled suspicious data.";
}

void bufWrite(std::ostream& stream, char const* data, long count)
{
    ByteWriter(stream).write(data, static_cast<std::size_t>(count));
}

void bufRead(std::istream& stream, char* data, long count)
{
    ByteReader(stream).read(data, static_cast<std::size_t>(count));
}

int getVersion()
{
    return 0;
}

void writeString(std::ostream& stream, std::string const& text)
{
    ByteWriter bytes(stream);
    writeText(bytes, text);
}

void readString(std::istream& stream, std::string& text)
{
    ByteReader bytes(stream);
    readText(bytes, text);
}

void serializeExtensionReference(std::ostream& stream, QvExtension* extension, QvObject* root)
{
    // The extension travels as a path built against root, not as an address. The reader resolves
    // that path against its own root, so both sides have to pass corresponding objects.
    writeString(stream, QvContentPath(extension, root).getPath());
}

QvExtension* deserializeExtensionReference(std::istream& stream, QvObject* root)
{
    std::string path;
    readString(stream, path);
    return QvContentPath(path, root).getExtension();
}

bool serializeFieldTree(QvData::FieldBase const& field, std::ostream& stream,
    std::vector<VectorReference>* segmentedVectors, SerializerMap* serializers, bool completeVectors)
{
    ByteWriter bytes(stream);
    return serializeFieldTree(field, bytes, segmentedVectors, serializers, completeVectors);
}

bool serializeFieldTree(QvData::FieldBase const& field, ByteWriter& bytes,
    std::vector<VectorReference>* segmentedVectors, SerializerMap* serializers, bool completeVectors)
{
    return FieldTreeWriter(serializers, completeVectors).write(field, bytes, segmentedVectors);
}

bool deserializeFieldTree(QvData::FieldBase& field, QvData::Types::DataTypeEnum type, std::istream& stream, int version,
    SerializerMap* serializers, FieldFilter const& filter, bool validOnly)
{
    ByteReader bytes(stream);
    return deserializeFieldTree(field, type, bytes, version, serializers, filter, validOnly);
}

bool deserializeFieldTree(QvData::FieldBase& field, QvData::Types::DataTypeEnum type, ByteReader& bytes, int version,
    SerializerMap* serializers, FieldFilter const& filter, bool validOnly)
{
    // Data newer than getVersion() is refused before a byte is consumed. With the current 0,
    // version 1 is logged and gives false, while version 0 goes on to the reader.
    if (getVersion() < version) {
        static FieldWarning tooNew(
            "QvSerializationUtils: Field ", " cannot be read with this version of QuorinToolkit.\n");
        tooNew.log(field);
        return false;
    }
    return FieldTreeReader(serializers, validOnly).read(field, type, bytes, filter);
}

} // namespace QvSerializationUtils
} // namespace QvSim
