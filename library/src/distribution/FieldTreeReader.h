#pragma once

#include "Qv/ByteReader.h"
#include "QvData/Field.h"
#include "distribution/QvSerializationUtils.h"

#include <string>

namespace QvData {

} // namespace QvData

namespace QvSim::QvSerializationUtils {

/// Reads the records of a FieldTreeWriter into fields; see deserializeFieldTree(). Use one reader for many records: but
/// for the search for extensions it needs new memory only for values that are larger than all before them.
class FieldTreeReader
{
public:
    /// The caller owns the serializers. Give a map when the vectors were written with serializers, and only then.
    FieldTreeReader(SerializerMap* serializers, bool validOnly)
        : m_serializers(serializers)
        , m_validOnly(validOnly)
    {
    }

    /// False when the record cannot be read: what follows it is lost too. A record that ends early or makes no sense
    /// fails the bytes.
    bool read(QvData::FieldBase& field, QvData::Types::DataTypeEnum type, ByteReader& bytes, FieldFilter const& filter);

private:
    using DataType = QvData::Types::DataTypeEnum;
    struct Source;
    struct ContainerTarget;

    bool readField(QvData::FieldBase& field, DataType type, Source const& source, bool validOnly, bool makeMissing);

    /// Into null the record is read and dropped.
    void readExtension(QvData::Field<QvExtension*>* field, ByteReader& bytes);
    bool readContainer(QvData::FieldBase& field, Source const& source, bool makeMissing);
    bool readChild(ContainerTarget const& target, std::uint32_t index);
    void readArraySize(ContainerTarget const& target);
    bool readIntoNewChild(ContainerTarget const& target, QvData::FieldBase* former, Qv::QvID const& id, DataType type);

    bool readVector(QvData::FieldBase& field, ByteReader& bytes, bool apply, DataType itemType);
    void readTexts(QvData::Vector<std::string>* vector, ByteReader& bytes);
    void readItems(QvData::VectorBase* vector, ByteReader& bytes);

    SerializerMap* m_serializers;
    bool m_validOnly;
    int m_depth = 0;
    /// The last text that was read.
    std::string m_text;
};

} // namespace QvSim::QvSerializationUtils
