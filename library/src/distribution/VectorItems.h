#pragma once

#include "QvData/VectorBase.h"
#include "distribution/QvSerializationUtils.h"

#include <cstddef>

/// What the codec has to know of the elements of vector fields, whose type it learns from a record.
namespace QvSim::QvSerializationUtils {

/// The size of one element; 0 for types that no vector of plain values holds.
std::size_t itemSizeOf(QvData::Types::DataTypeEnum itemType);

/// Makes bytes from outside fit to be elements: a boolean holds 0 or 1, nothing else.
void cleanItems(QvData::Types::DataTypeEnum itemType, char* data, std::size_t length);

/// A new vector of such elements; null for types that no vector holds.
QvData::VectorBase* makeVector(QvData::Types::DataTypeEnum itemType, Qv::QvID const& id, QvData::Container* parent);

/// The serializer of the vector, made when there is none.
VectorSerializer& serializerOf(QvData::VectorBase& vector, SerializerMap& serializers);

} // namespace QvSim::QvSerializationUtils
