#pragma once

#include "Qv/ByteReader.h"
#include "Qv/ByteWriter.h"
#include "QvData/FieldBase.h"

#include <array>
#include <cstddef>

namespace QvSim::QvSerializationUtils {

/// Writes and reads the values of one type whose records all have the same size. There is one for each such type.
struct FixedRecord
{
    /// Null for types whose records differ in size, and for those without a record.
    static FixedRecord const* of(QvData::Types::DataTypeEnum type)
    {
        return type < kTypes && sAll[type].size != 0 ? &sAll[type] : nullptr;
    }

    std::size_t size = 0;
    /// The field has to be of the type.
    void (*write)(QvData::FieldBase const& field, ByteWriter& bytes) = nullptr;
    /// Into null the record is read and dropped.
    void (*read)(QvData::FieldBase* field, ByteReader& bytes) = nullptr;

    // The same, straight in memory. The record has to be there in full length.
    void (*store)(QvData::FieldBase const& field, char* record) = nullptr;
    void (*load)(QvData::FieldBase& field, char const* record) = nullptr;

private:
    static constexpr std::size_t kTypes = QvData::Types::kMatrix44FloatType + 1;

    static std::array<FixedRecord, kTypes> const sAll;
};

} // namespace QvSim::QvSerializationUtils
