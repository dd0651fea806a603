#pragma once

#include "QvData/ValueTypeList.h"

/// How the values of fields stand in JSON documents.
namespace QvPersistence::JsonForm {

/// Numbers, texts, vectors and transforms are written plainly. A value of another type is the only member, under this
/// name, of an object, so that readers can tell the type.
template <class T>
inline constexpr char const* kFieldTag = nullptr;
template <>
inline constexpr char const* kFieldTag<Qv::QvColor> = "QvColor";
template <>
inline constexpr char const* kFieldTag<QvMath::QuaternionT<double>> = "QvQuaternion";
template <>
inline constexpr char const* kFieldTag<QvMath::Matrix44T<double>> = "Matrix44";
template <>
inline constexpr char const* kFieldTag<Qv::QvEnum> = "QvEnum";
template <>
inline constexpr char const* kFieldTag<Qv::QvString<512>> = "QvFilename";
template <>
inline constexpr char const* kFieldTag<QvSim::QvExtension*> = "QvExtension";
template <>
inline constexpr char const* kFieldTag<Qv::QvMaterial*> = "QvMaterial";

/// The elements of a value vector stand together under this name, and under their tag below it.
inline constexpr char kVector[] = "Vector";

/// Vectors of single-precision values have no form in JSON.
using VectorItemTypes = QvData::ValueTypeList<int, unsigned int, short, unsigned short, bool, double, std::string,
    QvMath::Vector2T<double>, QvMath::Vector3T<double>, QvMath::Vector4T<double>, QvMath::QuaternionT<double>,
    QvMath::Matrix44T<double>, Qv::QvTransform, Qv::QvColor>;

} // namespace QvPersistence::JsonForm
