#include "VectorItems.h"

#include "QvData/Vector.h"

#include <algorithm>
#include <string>
#include <type_traits>

namespace QvSim::QvSerializationUtils {

namespace {

using QvData::Types::DataTypeEnum;
using namespace QvMath;

template <class... Items>
struct ItemTypes
{
    /// Calls the function with the type that has the code, if it is one of these.
    template <class Function>
    static void find(DataTypeEnum code, Function const& function)
    {
        ((QvData::ValueTraits<Items>::kDataType == code ? function(std::type_identity<Items>()) : void()), ...);
    }
};

/// Their vectors are blocks of bytes.
using PlainItemTypes = ItemTypes<int, unsigned int, short, unsigned short, bool, double, float, Vector2T<double>,
    Vector3T<double>, Vector3T<float>, Vector4T<double>, QuaternionT<double>, QuaternionT<float>, Matrix44T<double>,
    Matrix44T<float>, Qv::QvTransform, Qv::QvColor>;

} // namespace

std::size_t itemSizeOf(DataTypeEnum itemType)
{
    std::size_t size = 0;
    PlainItemTypes::find(itemType, [&]<class Item>(std::type_identity<Item>) { size = sizeof(Item); });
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
    auto const make = [&]<class Item>(std::type_identity<Item>) { vector = new QvData::Vector<Item>(id, parent); };
    PlainItemTypes::find(itemType, make);
    ItemTypes<std::string>::find(itemType, make);
    if (vector) {
        vector->_setDeletable(true);
    }
    return vector;
}

} // namespace QvSim::QvSerializationUtils
