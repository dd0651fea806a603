#pragma once

#include "Qv/ByteWriter.h"
#include "QvData/Field.h"
#include "distribution/QvSerializationUtils.h"

#include <string>
#include <vector>

namespace QvSim::QvSerializationUtils {

/// Writes the values of fields as records; see serializeFieldTree(). Use one writer for many records: it needs new
/// memory only for values that are larger than all before them.
class FieldTreeWriter
{
public:
    /// With a map, which the caller owns, vectors are written by their serializers, else item by item.
    FieldTreeWriter(SerializerMap* serializers, bool completeVectors)
        : m_serializers(serializers)
        , m_completeVectors(completeVectors)
    {
    }

    /// False for types that have no record. Vectors of which only changes were sent are appended to the list.
    bool write(QvData::FieldBase const& field, ByteWriter& bytes, std::vector<VectorReference>* segmentedVectors);

private:
    struct Target
    {
        ByteWriter& bytes;
        std::vector<VectorReference>* segmentedVectors;
    };

    bool write(QvData::FieldBase const& field, Target const& target);
    void writeExtension(QvData::Field<QvExtension*> const& field, ByteWriter& bytes);
    void writeContainer(QvData::FieldBase const& container, Target const& target);
    void writeVector(QvData::VectorBase& vector, Target const& target);

    SerializerMap* m_serializers;
    bool m_completeVectors;
    /// The last path that was written.
    std::string m_path;
};

} // namespace QvSim::QvSerializationUtils
