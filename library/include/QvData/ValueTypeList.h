#pragma once

#include "QvData/ExtensionField.h"
#include "QvData/Field.h"
#include "QvData/FilenameField.h"
#include "QvData/MaterialField.h"

#include <string>
#include <type_traits>
#include <typeinfo>

namespace QvData {

/// Finds the value type that a data type stands for, so that what is done for every type is written once, as a
/// template, and not as a switch. For source files: it pulls in all classes of fields. Any thread may call it.
///
///     FieldValueTypes::visit(field, [&]<class T>(Field<T> const& typed) { write(typed.getValue()); });
template <class... Values>
struct ValueTypeList
{
    template <class... Others>
    using With = ValueTypeList<Values..., Others...>;

    /// Calls the function with the std::type_identity of the type that has the code; false when none of these has it.
    template <class Function>
    static constexpr bool find(Types::DataTypeEnum code, Function const& function)
    {
        return ((ValueTraits<Values>::kDataType == code && (function(std::type_identity<Values>()), true)) || ...);
    }

    /// The same for a type known at run time.
    template <class Function>
    static bool find(std::type_info const& type, Function const& function)
    {
        return ((typeid(Values) == type && (function(std::type_identity<Values>()), true)) || ...);
    }

    /// Calls the function with the field as the Field<T> that its code says.
    template <class AnyField, class Function>
    static bool visit(AnyField& field, Function const& function)
    {
        return find(field.getType(), [&]<class Value>(std::type_identity<Value>) {
            using Typed = std::conditional_t<std::is_const_v<AnyField>, Field<Value> const, Field<Value>>;
            function(static_cast<Typed&>(field));
        });
    }
};

/// What a Field<T> holds. Pointers to extensions may also carry the code of an interface, which is not found here: see
/// Types::isExtensionPointer().
using FieldValueTypes =
    ValueTypeList<int, unsigned int, short, unsigned short, bool, QvMath::QuaternionT<double>, double,
        QvMath::Vector2T<double>, QvMath::Vector3T<double>, Qv::QvColor, Qv::QvTransform, std::string, Qv::QvMaterial*,
        Qv::QvEnum, Qv::QvString<512>, QvSim::QvExtension*, QvMath::Matrix44T<double>, QvMath::Vector4T<double>>;

/// The elements of value vectors that are plain memory.
using PlainItemTypes =
    ValueTypeList<int, unsigned int, short, unsigned short, bool, double, float, QvMath::Vector2T<double>,
        QvMath::Vector3T<double>, QvMath::Vector3T<float>, QvMath::Vector4T<double>, QvMath::QuaternionT<double>,
        QvMath::QuaternionT<float>, QvMath::Matrix44T<double>, QvMath::Matrix44T<float>, Qv::QvTransform, Qv::QvColor>;

/// The elements of all value vectors.
using VectorItemTypes = PlainItemTypes::With<std::string>;

} // namespace QvData
