#include "FieldTreeWriter.h"

#include "FixedRecord.h"
#include "QvData/ValueTypeList.h"
#include "QvData/Vector.h"
#include "Records.h"
#include "VectorItems.h"
#include "distribution/VectorSerializer.h"
#include "objects/QvContentPath.h"
#include "objects/QvObject.h"

#include <array>

namespace QvSim::QvSerializationUtils {

using namespace QvData;

bool FieldTreeWriter::write(FieldBase const& field, ByteWriter& bytes, std::vector<VectorReference>* segmentedVectors)
{
    return write(field, Target{bytes, segmentedVectors});
}

bool FieldTreeWriter::write(FieldBase const& field, Target const& target)
{
    if (FieldValueTypes::visit(field, [&](auto const& typed) { writeValue(typed, target.bytes); })) {
        return true;
    }
    Types::DataTypeEnum const type = field.getType();
    if (type == Types::kContainerType) {
        writeContainer(field, target);
    } else if (type == Types::kVectorType) {
        // Reading the memory and keeping account of what was sent changes no element.
        writeVector(const_cast<VectorBase&>(static_cast<VectorBase const&>(field)), target);
    } else if (Types::isExtensionPointer(type)) {
        writeValue(static_cast<Field<QvExtension*> const&>(field), target.bytes);
    } else {
        return false;
    }
    return true;
}

template <class T>
void FieldTreeWriter::writeValue(Field<T> const& field, ByteWriter& bytes)
{
    bytes.put(FixedRecord<T>::pack(field.getValue()));
}

void FieldTreeWriter::writeValue(Field<Qv::QvEnum> const& field, ByteWriter& bytes)
{
    bytes.put<std::int32_t>(field.getValue().getValue());
}

void FieldTreeWriter::writeValue(Field<std::string> const& field, ByteWriter& bytes)
{
    writeText(bytes, field.getValue());
}

void FieldTreeWriter::writeValue(Field<Qv::QvString<512>> const& field, ByteWriter& bytes)
{
    writeText(bytes, field.getValue().c_str());
}

void FieldTreeWriter::writeValue(Field<Qv::QvMaterial*> const& field, ByteWriter& bytes)
{
    char const* const name = field.getMaterialName();
    writeText(bytes, name ? name : "");
}

void FieldTreeWriter::writeValue(Field<QvExtension*> const& field, ByteWriter& bytes)
{
    QvContentPath::_write(m_path, field.getValue(), rootOf(field.getOwnerExtension()));
    writeText(bytes, m_path);
    auto const [first, second] = field.getContentId().getRawIDAsWords();
    bytes.put(std::array<std::uint64_t, 2>{first, second});
}

void FieldTreeWriter::writeContainer(FieldBase const& container, Target const& target)
{
    auto const& children = container.getChildren();
    target.bytes.put(static_cast<std::uint32_t>(children.size()));
    for (FieldBase const* child : children) {
        target.bytes.put(std::array<std::int32_t, 2>{child->getType(), child->getID().getValue()});
        write(*child, target);
    }
}

void FieldTreeWriter::writeVector(VectorBase& vector, Target const& target)
{
    ByteWriter& bytes = target.bytes;
    bytes.put(static_cast<std::uint32_t>(vector.getDataType()));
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
        if (!wentWhole && target.segmentedVectors) {
            target.segmentedVectors->emplace_back(&vector);
        }
    }
}

} // namespace QvSim::QvSerializationUtils
