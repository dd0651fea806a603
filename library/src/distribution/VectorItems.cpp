#include "VectorItems.h"

#include "QvData/ValueTypeList.h"
#include "QvData/Vector.h"

#include <algorithm>

namespace QvSim::QvSerializationUtils {

using QvData::Types::DataTypeEnum;

std::size_t itemSizeOf(DataTypeEnum itemType)
{
    std::size_t size = 0;
    QvData::PlainItemTypes::find(itemType, [&]<class Item>(std::type_identity<Item>) { size = sizeof(Item); });
    return size;
}

void cleanItems(DataTypeEnum itemType, char* data, std::size_t length)
{
    if (itemType == QvData::Types::kBooleanType) {
        std::transform(data, data + length, data, [](char byte) -> char { return byte != 0; });
    }
}

QvData::VectorBase* makeVector(DataTypeEnum itemType, Qv::QvID const& id, QvData::Container* parent)
{
    QvData::VectorBase* vector = nullptr;
    QvData::VectorItemTypes::find(
        itemType, [&]<class Item>(std::type_identity<Item>) { vector = new QvData::Vector<Item>(id, parent); });
    if (vector) {
        vector->_setDeletable(true);
    }
    return vector;
}

} // namespace QvSim::QvSerializationUtils
