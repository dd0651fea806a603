/*
 * Finds the C++ type for an element type known only at run time by searching a type list with a
 * generic lambda; without a match the default set before remains. It also keeps one serializer for
 * each vector in a map that holds them as bare, owning pointers.
 */
#include "VectorItems.h"

#include "QvData/ValueTypeList.h"
#include "QvData/Vector.h"
#include "distribution/VectorSerializer.h"

#include <algorithm>
#include <memory>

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
        // A byte of 7 becomes 1; items of other types stay as they are.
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

VectorSerializer& serializerOf(QvData::VectorBase& vector, SerializerMap& serializers)
{
    VectorReference const key(&vector);
    auto entry = serializers.find(key);
    // The entry may belong to a dead vector that had the same address.
    if (entry != serializers.end() && !entry->first) {
        // The map does not delete its serializers, so this comes before the entry is erased.
        delete entry->second;
        serializers.erase(entry);
        entry = serializers.end();
    }
    if (entry == serializers.end()) {
        auto serializer = std::make_unique<VectorSerializer>(&vector);
        entry = serializers.emplace(key, serializer.get()).first;
        // Only now does the map own it; had emplace thrown, the unique_ptr would have deleted it.
        serializer.release();
    }
    return *entry->second;
}

} // namespace QvSim::QvSerializationUtils
