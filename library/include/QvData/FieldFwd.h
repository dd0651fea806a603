#pragma once

#include "QvData/DataTypes.h"
#include "QvData/ValueTypes.h"

#include <string>
#include <type_traits>

/// Names of the field classes, without their definitions.
namespace QvData {

class Container;
class ContainerDiff;
class FieldArrayBase;
class FieldBase;
class FieldVisitor;
class Link;
class Proxy;
class VectorBase;

/// Field<T> holds one value. Field<E> of an enumeration and Field<I*> of an extension interface are typed views of a
/// Field<Qv::QvEnum> and a Field<QvSim::QvExtension*>.
template <class T>
class Field;
template <class E>
requires std::is_enum_v<E>
class Field<E>;
template <class I>
requires(!std::is_same_v<I, QvSim::QvExtension> && !std::is_same_v<I, Qv::QvMaterial>) class Field<I*>;
template <>
class Field<Qv::QvString<512>>;

template <class T>
class FieldArray;
template <class T>
class Vector;

/// Old files have fields of 64-bit integers.
template <class T, class U, int D>
class DeprecatedField;
using DeprecatedLongField = DeprecatedField<long, int, Types::kDeprecatedLongType>;
using DeprecatedUnsignedLongField = DeprecatedField<unsigned long, unsigned int, Types::kDeprecatedUnsignedLongType>;

} // namespace QvData
