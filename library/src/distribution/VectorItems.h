#pragma once

#include "QvData/VectorBase.h"

#include <cstddef>
#include <cstdint>

/// What the codec has to know of the elements of a value vector to take them as a block of bytes.
namespace QvSim::QvSerializationUtils {

/// The size of one element; 0 for types that no vector of plain values holds.
std::size_t itemSizeOf(QvData::Types::DataTypeEnum itemType);

/// Makes bytes from outside fit to be elements: a boolean holds 0 or 1, nothing else.
void cleanItems(QvData::Types::DataTypeEnum itemType, char* data, std::size_t length);

} // namespace QvSim::QvSerializationUtils
