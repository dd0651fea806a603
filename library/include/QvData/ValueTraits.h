/*
 * Answers, at compile time, what generic code for fields, arrays and vectors asks about a value
 * type. The primary template is only declared, so using a type without a specialization fails to
 * compile. The specializations here inherit the common answers from PlainValue and hide those that
 * differ; the members are static, so name lookup decides and no object or virtual call is
 * involved. ValueTypeList goes the opposite way, from a run-time code to a type, by comparing the
 * code with kDataType.
 */
#pragma once

#include "Qv/QvColor.h"
#include "Qv/QvEnum.h"
#include "Qv/QvString.h"
#include "Qv/QvTransform.h"
#include "QvData/DataTypes.h"
#include "QvData/ValidRange.h"
#include "QvMath/Matrix44.h"
#include "QvMath/Quaternion.h"
#include "QvMath/Vector2.h"
#include "QvMath/Vector3.h"
#include "QvMath/Vector4.h"

#include <string>

namespace QvData {

/// What fields, field arrays, value vectors, observers, conversions and archives need to know of a value type:
///  - kDataType: the code of a field that holds one;
///  - defaultValue(): the value of a new or reset field and of a new vector element;
///  - isEqual(): exact equality, which decides whether setting a value is a change;
///  - Range: the kind of valid range of its fields;
///  - kFieldName, kFieldArrayName, kVectorName: the names under which files store the classes; null where there is no
///    such class. They follow no rule and never change.
/// Stored, Cached, Read, make(), read(), holds() and store() say how a field keeps the value and the last result of its
/// value function; most types are kept as they are.
template <class T>
struct ValueTraits;

class FieldBase;

/// The parts that most value types share.
template <class T, Types::DataTypeEnum Code, class RangeOfT = NoRange>
struct PlainValue
{
    // Must be unique within a ValueTypeList: find() stops at the first match, and visit() then
    // casts the field to the Field<T> of that type. If two types shared a code, a field of the
    // later one would be cast to the wrong class.
    static constexpr Types::DataTypeEnum kDataType = Code;
    using Range = RangeOfT;
    using Stored = T;
    using Cached = T;
    using Read = T const&;

    // Value-initialises: numbers start at 0, bool at false, strings empty. Types that need another
    // start, such as the identity for matrices, hide this function.
    static T defaultValue() { return T(); }

    // For float and double, 0.0 equals -0.0, but NaN differs even from itself, so setting NaN over
    // NaN counts as a change.
    static bool isEqual(T const& left, T const& right) { return left == right; }

    // The field is ignored because a plain copy needs no owner; a stored form such as ValuePointer
    // is constructed with one.
    static T make(FieldBase&, T const& value) { return value; }

    // Returns the stored object itself, so the reference shows later store() calls and must not
    // outlive that object.
    static T const& read(T const& stored) { return stored; }

    // Goes through ValueTraits<T> so that an isEqual() hidden by a specialization counts here too.
    // That specialization is still incomplete while this base is instantiated; it works because
    // the body is instantiated only on use.
    static bool holds(T const& stored, T const& value) { return ValueTraits<T>::isEqual(stored, value); }

    // Assigns without comparing or limiting: callers ask holds() first to skip an unchanged value,
    // and apply any range beforehand.
    static void store(T& stored, T const& value) { stored = value; }
};

// Once enabled, the bounds are inclusive: with 0 to 10, 12 becomes 10, -3 becomes 0, and 10 stays.
template <>
struct ValueTraits<int> : PlainValue<int, Types::kIntegerType, ValidRange<int>>
{
    static constexpr char const* kFieldName = "QvData::Field_int_";
    static constexpr char const* kFieldArrayName = "QvData_FieldArray_int";
    static constexpr char const* kVectorName = "QvData_Vector_int";
};

template <>
struct ValueTraits<unsigned int> : PlainValue<unsigned int, Types::kUnsignedIntegerType, ValidRange<unsigned int>>
{
    static constexpr char const* kFieldName = "QvData::Field_unsigned int_";
    static constexpr char const* kFieldArrayName = "QvData_FieldArray_unsigned int";
    static constexpr char const* kVectorName = "QvData_Vector_unsigned int";
};

template <>
struct ValueTraits<short> : PlainValue<short, Types::kShortType, ValidRange<short>>
{
    static constexpr char const* kFieldName = "QvData::Field_short_";
    static constexpr char const* kFieldArrayName = "QvData_FieldArray_short";
    static constexpr char const* kVectorName = "QvData_Vector_short";
};

template <>
struct ValueTraits<unsigned short> : PlainValue<unsigned short, Types::kUnsignedShortType, ValidRange<unsigned short>>
{
    static constexpr char const* kFieldName = "QvData::Field_unsigned short_";
    static constexpr char const* kFieldArrayName = "QvData_FieldArray_unsigned short";
    static constexpr char const* kVectorName = "QvData_Vector_unsigned short";
};

// false orders below true: a range from true to true turns false into true, and set(true, false)
// is refused.
template <>
struct ValueTraits<bool> : PlainValue<bool, Types::kBooleanType, ValidRange<bool>>
{
    static constexpr char const* kFieldName = "QvData::Field_bool_";
    static constexpr char const* kFieldArrayName = "QvData_FieldArray_bool";
    static constexpr char const* kVectorName = "QvData_Vector_bool";
};

template <>
struct ValueTraits<double> : PlainValue<double, Types::kDoubleType, ValidRange<double>>
{
    static constexpr char const* kFieldName = "QvData::Field_Qv::QvReal_";
    static constexpr char const* kFieldArrayName = "QvData_FieldArray_Qv::QvReal";
    static constexpr char const* kVectorName = "QvData_Vector_Qv::QvReal";
};

// NoRange has no members, so generic code must tell it apart at compile time before it calls
// _boundToLimit().
template <>
struct ValueTraits<std::string> : PlainValue<std::string, Types::kStringType>
{
    static constexpr char const* kFieldName = "QvData::Field_std::string_";
    static constexpr char const* kFieldArrayName = "QvData_FieldArray_std::string";
    static constexpr char const* kVectorName = "QvData_Vector_std::string";
};

template <>
struct ValueTraits<Qv::QvString<512>> : PlainValue<Qv::QvString<512>, Types::kFilenameType>
{
    static constexpr char const* kFieldName = "QvData::Field_QvFilename";
    static constexpr char const* kFieldArrayName = "QvData_FieldArray_Qv::QvFilename";
    // Test for null before making a std::string of this name: constructing one from a null pointer
    // is undefined.
    static constexpr char const* kVectorName = nullptr;
};

template <>
struct ValueTraits<Qv::QvEnum> : PlainValue<Qv::QvEnum, Types::kEnumerationType>
{
    // Has neither the trailing underscore of the int name nor the Qv:: of the array name below; a
    // tidied spelling would no longer match stored names.
    static constexpr char const* kFieldName = "QvData::Field_QvEnum";
    static constexpr char const* kFieldArrayName = "QvData_FieldArray_Qv::QvEnum";
    static constexpr char const* kVectorName = nullptr;
};

template <>
struct ValueTraits<Qv::QvColor> : PlainValue<Qv::QvColor, Types::kColorType>
{
    static constexpr char const* kFieldName = "QvData::Field_Qv::QvColor_";
    static constexpr char const* kFieldArrayName = "QvData_FieldArray_Qv::QvColor";
    static constexpr char const* kVectorName = "QvData_Vector_Qv::QvColor";
};

/// The last row of a transform takes no part in its equality.
template <>
struct ValueTraits<Qv::QvTransform> : PlainValue<Qv::QvTransform, Types::kTransformType>
{
    static constexpr char const* kFieldName = "QvData::Field_Qv::QvTransform_";
    static constexpr char const* kFieldArrayName = "QvData_FieldArray_Qv::QvTransform";
    static constexpr char const* kVectorName = "QvData_Vector_Qv::QvTransform";

    static Qv::QvTransform defaultValue() { return Qv::QvTransform::kIdentity; }
};

// Bounds are ordered per component: with a count of 2, set((0, 5), (10, -5)) keeps minimum (0, -5)
// and maximum (10, 5), and (12, -7) then becomes (10, -5).
template <>
struct ValueTraits<QvMath::Vector2T<double>>
    : PlainValue<QvMath::Vector2T<double>, Types::kVector2Type, ValidRangeMultiple<QvMath::Vector2T<double>>>
{
    // ValidRangeMultiple keeps its own run-time count, which starts at 0; until it is raised to
    // this number, no component is ordered or bounded.
    static constexpr std::size_t kComponents = 2;
    static constexpr char const* kFieldName = "QvData::Field_Qv::QvVector2_";
    static constexpr char const* kFieldArrayName = "QvData_FieldArray_Qv::QvVector2";
    static constexpr char const* kVectorName = "QvData_Vector_Qv::QvVector2";

    static QvMath::Vector2T<double> defaultValue() { return QvMath::Vector2T<double>(0, 0); }
};

template <>
struct ValueTraits<QvMath::Vector3T<double>>
    : PlainValue<QvMath::Vector3T<double>, Types::kVector3Type, ValidRangeMultiple<QvMath::Vector3T<double>>>
{
    static constexpr std::size_t kComponents = 3;
    static constexpr char const* kFieldName = "QvData::Field_Qv::QvVector3_";
    static constexpr char const* kFieldArrayName = "QvData_FieldArray_Qv::QvVector3";
    static constexpr char const* kVectorName = "QvData_Vector_Qv::QvVector3";

    static QvMath::Vector3T<double> defaultValue() { return QvMath::Vector3T<double>(0, 0, 0); }
};

template <>
struct ValueTraits<QvMath::Vector4T<double>>
    : PlainValue<QvMath::Vector4T<double>, Types::kVector4Type, ValidRangeMultiple<QvMath::Vector4T<double>>>
{
    static constexpr std::size_t kComponents = 4;
    static constexpr char const* kFieldName = "QvData::Field_QvMath::QvVector4_";
    static constexpr char const* kFieldArrayName = "QvData_FieldArray_QvMath::QvVector4";
    static constexpr char const* kVectorName = "QvData_Vector_QvMath::QvVector4";

    static QvMath::Vector4T<double> defaultValue() { return QvMath::Vector4T<double>(0, 0, 0, 0); }
};

template <>
struct ValueTraits<QvMath::QuaternionT<double>>
    : PlainValue<QvMath::QuaternionT<double>, Types::kQuaternionType, ValidRangeMultiple<QvMath::QuaternionT<double>>>
{
    static constexpr std::size_t kComponents = 4;
    static constexpr char const* kFieldName = "QvData::Field_Qv::QvQuaternion_";
    static constexpr char const* kFieldArrayName = "QvData_FieldArray_Qv::QvQuaternion";
    static constexpr char const* kVectorName = "QvData_Vector_Qv::QvQuaternion";

    // Not zeros as for the vectors: a quaternion of length 0 cannot be normalised to a rotation,
    // while this one has length 1.
    static QvMath::QuaternionT<double> defaultValue() { return QvMath::QuaternionT<double>(1, 0, 0, 0); }
};

template <>
struct ValueTraits<QvMath::Matrix44T<double>> : PlainValue<QvMath::Matrix44T<double>, Types::kMatrix44Type>
{
    static constexpr char const* kFieldName = "QvData::Field_QvMath::Matrix44_";
    static constexpr char const* kFieldArrayName = "QvData_FieldArray_QvMath::Matrix44";
    static constexpr char const* kVectorName = "QvData_Vector_QvMath::Matrix44";

    static QvMath::Matrix44T<double> defaultValue() { return QvMath::Matrix44T<double>::kIdentity; }
};

// Elements of value vectors only.

template <>
struct ValueTraits<float> : PlainValue<float, Types::kFloatType>
{
    // The field and array names are absent here, not null, so a template that asks for them with
    // such an element type fails to compile.
    static constexpr char const* kVectorName = "QvData_Vector_float";
};

template <>
struct ValueTraits<QvMath::Vector3T<float>> : PlainValue<QvMath::Vector3T<float>, Types::kVector3FloatType>
{
    static constexpr char const* kVectorName = "QvData_Vector_QvMath::Vector3f";

    static QvMath::Vector3T<float> defaultValue() { return QvMath::Vector3T<float>(0, 0, 0); }
};

template <>
struct ValueTraits<QvMath::QuaternionT<float>> : PlainValue<QvMath::QuaternionT<float>, Types::kQuaternionFloatType>
{
    static constexpr char const* kVectorName = "QvData_Vector_QvMath::Quaternionf";

    // Keep this equal to the double version, so that a new element means the same in either
    // precision.
    static QvMath::QuaternionT<float> defaultValue() { return QvMath::QuaternionT<float>(1, 0, 0, 0); }
};

template <>
struct ValueTraits<QvMath::Matrix44T<float>> : PlainValue<QvMath::Matrix44T<float>, Types::kMatrix44FloatType>
{
    static constexpr char const* kVectorName = "QvData_Vector_QvMath::Matrix44f";

    static QvMath::Matrix44T<float> defaultValue() { return QvMath::Matrix44T<float>::kIdentity; }
};

} // namespace QvData
