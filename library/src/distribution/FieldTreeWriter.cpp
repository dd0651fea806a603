/*
 * Turns field values into records of bytes. Types with records of one size go through the table of
 * FixedRecord, while texts, extension pointers, containers and vectors get their layouts here. A
 * container sends each child through the same choice again, so one target with the bytes and the
 * vector list travels down the whole tree. The outermost record does not say its type: the caller
 * has to pass that on.
 */
#include "FieldTreeWriter.h"

#include "FixedRecord.h"
#include "QvData/ExtensionField.h"
#include "QvData/FilenameField.h"
#include "QvData/MaterialField.h"
#include "QvData/Vector.h"
#include "Records.h"
#include "VectorItems.h"
#include "distribution/VectorSerializer.h"
#include "objects/QvContentPath.h"
#include "objects/QvObject.h"

#include <array>

namespace QvSim::QvSerializationUtils {

using namespace QvData;

namespace {

/// The field keeps the id of its extension, also when that is missing here. For the answer of a value function it has
/// no id.
std::array<std::uint64_t, 2> rawIDOf(Field<QvExtension*> const& field, QvExtension const* extension)
{
    // A value function may answer null. Two zero words stand for that, and FrameReader reads them
    // as no extension.
    if (field.hasValueFunction() && !extension) {
        return {};
    }
    QvContentID const& id = field.hasValueFunction() ? extension->getContentID() : field.getContentId();
    auto const [first, second] = id.getRawIDAsWords();
    return {first, second};
}

} // namespace

bool FieldTreeWriter::write(FieldBase const& field, ByteWriter& bytes, std::vector<VectorReference>* segmentedVectors)
{
    return write(field, Target{bytes, segmentedVectors});
}

bool FieldTreeWriter::write(FieldBase const& field, Target const& target)
{
    ByteWriter& bytes = target.bytes;
    Types::DataTypeEnum const type = field.getType();
    // Asked first, so the switch only sees types whose records vary in size or that have none.
    if (FixedRecord const* const record = FixedRecord::of(type)) {
        record->write(field, bytes);
        return true;
    }
    switch (type) {
    case Types::kStringType:
        writeText(bytes, static_cast<Field<std::string> const&>(field).getValue());
        return true;
    case Types::kFilenameType:
        writeText(bytes, static_cast<Field<Qv::QvString<512>> const&>(field).getValue().c_str());
        return true;
    case Types::kMaterialType:
        writeText(bytes, static_cast<Field<Qv::QvMaterial*> const&>(field).getStoredMaterialName());
        return true;
    case Types::kContainerType:
        writeContainer(field, target);
        return true;
    case Types::kVectorType:
        // Reading the memory and keeping account of what was sent changes no element.
        writeVector(const_cast<VectorBase&>(static_cast<VectorBase const&>(field)), target);
        return true;
    // Extension pointers are told by a test and not by a single code, so they cannot be a case.
    // For other types nothing has been written yet.
    default:
        if (Types::isExtensionPointer(type)) {
            writeExtension(static_cast<Field<QvExtension*> const&>(field), bytes);
            return true;
        }
        return false;
    }
}

void FieldTreeWriter::writeExtension(Field<QvExtension*> const& field, ByteWriter& bytes)
{
    QvExtension const* const extension = field.getValue();
    QvContentPath::_write(m_path, extension, rootOf(field.getOwnerExtension()));
    // FrameReader skips the path by its 64-bit length to compare the ids: after a path of 10 bytes
    // the id starts at byte 18.
    writeText(bytes, m_path);
    bytes.put(rawIDOf(field, extension));
}

void FieldTreeWriter::writeContainer(FieldBase const& container, Target const& target)
{
    auto const& children = container.getChildren();
    // An empty container is just this count. Two children with records of 8 bytes take 4 + 2 * (8
    // + 8) = 36 bytes.
    target.bytes.put(static_cast<std::uint32_t>(children.size()));
    for (FieldBase const* const child : children) {
        target.bytes.put(std::array<std::int32_t, 2>{child->getType(), child->getID().getValue()});
        write(*child, target);
    }
}

void FieldTreeWriter::writeVector(VectorBase& vector, Target const& target)
{
    ByteWriter& bytes = target.bytes;
    // The item type leads, so that FrameReader can turn down a vector of other items before
    // reading them.
    bytes.put(static_cast<std::uint32_t>(vector.getDataType()));
    // Texts go one by one even with a map: the memory of a std::string holds pointers that mean
    // nothing in another process.
    if (vector.getDataType() == Types::kStringType) {
        auto const& texts = static_cast<Vector<std::string> const&>(vector).getElements();
        bytes.put(static_cast<std::uint32_t>(texts.size()));
        for (std::string const& text : texts) {
            writeText(bytes, text);
        }
    } else if (!m_serializers) {
        std::uint32_t const size = static_cast<std::uint32_t>(vector.getRawMemorySize());
        bytes.put(std::array{static_cast<std::uint32_t>(vector.size()), size});
        bytes.write(vector.getRawMemory(), size);
    } else {
        bool const complete = m_completeVectors || !vector.isIncrementalDataTransferEnabled();
        bool const wentWhole = serializerOf(vector, *m_serializers).serialize(bytes, complete);
        // Without a list, vectors that went in part are not noted.
        if (!wentWhole && target.segmentedVectors) {
            target.segmentedVectors->emplace_back(&vector);
        }
    }
}

} // namespace QvSim::QvSerializationUtils
