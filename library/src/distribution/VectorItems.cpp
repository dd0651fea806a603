#include "VectorItems.h"

#include "QvData/ValueTraits.h"

#include <algorithm>

namespace QvSim::QvSerializationUtils {

namespace {

template <class... Items>
std::size_t sizeAmong(QvData::Types::DataTypeEnum itemType)
{
    std::size_t size = 0;
    ((QvData::ValueTraits<Items>::kDataType == itemType ? void(size = sizeof(Items)) : void()), ...);
    return size;
}

} // namespace

std::size_t itemSizeOf(QvData::Types::DataTypeEnum itemType)
{
    using namespace QvMath;
    return sizeAmong<int, unsigned int, short, unsigned short, bool, double, float, Vector2T<double>, Vector3T<double>,
        Vector3T<float>, Vector4T<double>, QuaternionT<double>, QuaternionT<float>, Matrix44T<double>, Matrix44T<float>,
        Qv::QvTransform, Qv::QvColor>(itemType);
}

void cleanItems(QvData::Types::DataTypeEnum itemType, char* data, std::size_t length)
{
    if (itemType == QvData::Types::kBooleanType) {
        std::transform(data, data + length, data, [](char byte) -> char { return byte != 0; });
    }
}

} // namespace QvSim::QvSerializationUtils
