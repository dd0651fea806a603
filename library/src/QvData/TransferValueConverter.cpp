/*
 * Decides whether one field's value can go into another of a different kind, and carries it over.
 * Single values go through a table of conversions, keyed by the type codes of source and sink and
 * built at compile time. Field arrays are handled before the table, since their elements are
 * exchanged with vectors and transforms as plain numbers. A proxy stands for its data type in
 * CanConvert and for its first linked field in TransferValueConverter.
 */
#include "QvData/TransferValueConverter.h"

#include "NumberConversion.h"
#include "QvData/FieldArray.h"
#include "QvData/MatrixElements.h"
#include "QvData/NotificationScope.h"
#include "QvData/Proxy.h"
#include "QvData/ValueTypeList.h"
#include "QvData/VectorBase.h"
#include "QvMath/Transformation.h"
#include "TypePairTable.h"

#include <algorithm>
#include <optional>
#include <typeinfo>

namespace QvData {

namespace {

using Vector2 = QvMath::Vector2T<double>;
using Vector3 = QvMath::Vector3T<double>;
using Vector4 = QvMath::Vector4T<double>;
using Matrix = QvMath::Matrix44T<double>;
using Transform = Qv::QvTransform;
using Filename = Qv::QvString<512>;

// A null convert means that the pair has no conversion. Where check is null, the two type codes
// alone decide.
struct Conversion
{
    bool (*convert)(FieldBase const& source, FieldBase& sink) = nullptr;
    /// What CanConvert asks besides; null when nothing.
    bool (*check)(FieldBase const& source, FieldBase const& sink) = nullptr;
};

using ConverterTable = TypePairTable<Conversion>;

// A field's class follows from its type code, except for pointers to extensions: no cast to those here.

template <class T>
T const& valueOf(FieldBase const& field)
{
    // The cast is unchecked, so T must be the type that belongs to the field's code; the table's
    // key sees to that.
    return static_cast<Field<T> const&>(field).getValue();
}

template <class T>
void setValue(FieldBase& field, T const& value)
{
    static_cast<Field<T>&>(field).setValue(value);
}

/// Enters a conversion of one value into another.
template <class Source, class Sink, class Convert>
constexpr void add(ConverterTable& table, Convert)
{
    // Convert is a lambda without captures, so it can be created anew inside the entry. That lets
    // the entry be a plain function pointer, and the argument serves just to deduce the type.
    table.set(
        ValueTraits<Source>::kDataType, ValueTraits<Sink>::kDataType, {[](FieldBase const& source, FieldBase& sink) {
            setValue<Sink>(sink, Convert()(valueOf<Source>(source)));
            return true;
        }});
}

/// Enters a conversion into enumerations: the sink keeps its enum type, so the value is set on a copy. A value that the
/// type does not know leaves the copy as it was.
template <class Source, class Set>
constexpr void addToEnum(ConverterTable& table, Set)
{
    table.set(ValueTraits<Source>::kDataType, Types::kEnumerationType, {[](FieldBase const& source, FieldBase& sink) {
        Qv::QvEnum value = valueOf<Qv::QvEnum>(sink);
        Set()(value, valueOf<Source>(source));
        // The copy is set even if it did not change, so an unknown text still ends in a successful
        // conversion with the old value.
        setValue(sink, value);
        return true;
    }});
}

template <class Source, class... Sinks>
constexpr void addNumbersFrom(ConverterTable& table)
{
    const auto addSink = [&]<class Sink>(Sink) {
        // Equal types get no entry; CanConvert accepts them before it asks the table. Between the
        // others, a double 2.9 becomes the int 2, and an int -1 becomes the unsigned short 65535.
        // Any double but zero becomes true, without the threshold that transfer functions use.
        if constexpr (!std::is_same_v<Source, Sink>)
            add<Source, Sink>(table, [](Source value) { return convertNumber<Sink>(value); });
    };
    (addSink(Sinks()), ...);
}

template <class... Numbers>
constexpr void addNumbers(ConverterTable& table)
{
    (addNumbersFrom<Numbers, Numbers...>(table), ...);
}

template <class... Integers>
constexpr void addIntegersWithEnumAndText(ConverterTable& table)
{
    (add<Qv::QvEnum, Integers>(
         table, [](Qv::QvEnum const& value) { return convertNumber<Integers>(value.getValue()); }),
        ...);
    (addToEnum<Integers>(table, [](Qv::QvEnum& sink, Integers value) { sink.setValue(static_cast<int>(value)); }), ...);
    (add<Integers, std::string>(table, [](Integers value) { return std::to_string(value); }), ...);
}

// Between a vector and a matrix the vector's physical dimension names the part of the matrix that it stands for.

bool isPartOfMatrix(FieldBase const& vector)
{
    // Other dimensions do not tell which part of the matrix is meant, so such vectors do not
    // convert.
    const auto dimension = vector.getPhysicalDimension();
    return dimension == Qv::QvPhysicalDimension::kLength || dimension == Qv::QvPhysicalDimension::kAngle ||
           dimension == Qv::QvPhysicalDimension::kScale;
}

bool vectorIntoMatrix(FieldBase const& source, FieldBase& sink)
{
    using namespace QvMath::Transformation;
    const Vector3 vector = valueOf<Vector3>(source);
    // A vector describes just one part, so the sink's present matrix goes into the calculation as
    // the starting point.
    const Matrix matrix = valueOf<Matrix>(sink);
    // The vector is the source here, so its dimension decides; in vectorFromMatrix it is the
    // sink's.
    switch (source.getPhysicalDimension()) {
    case Qv::QvPhysicalDimension::kLength:
        setValue(sink, translateToT<double>(matrix, vector));
        return true;
    case Qv::QvPhysicalDimension::kAngle:
        setValue(sink, rotateToT<double>(matrix, vector));
        return true;
    case Qv::QvPhysicalDimension::kScale:
        setValue(sink, scaleToT<double>(matrix, vector));
        return true;
    default:
        return false;
    }
}

bool vectorFromMatrix(FieldBase const& source, FieldBase& sink)
{
    using namespace QvMath::Transformation;
    const Matrix matrix = valueOf<Matrix>(source);
    switch (sink.getPhysicalDimension()) {
    case Qv::QvPhysicalDimension::kLength:
        setValue(sink, getTranslationT<double>(matrix));
        return true;
    case Qv::QvPhysicalDimension::kAngle:
        setValue(sink, getRotationT<double>(matrix, true));
        return true;
    case Qv::QvPhysicalDimension::kScale:
        setValue(sink, getScaleT<double>(matrix));
        return true;
    // The same dimensions are refused as in isPartOfMatrix; keep the two switches and that test in
    // step.
    default:
        return false;
    }
}

constexpr ConverterTable buildConverterTable()
{
    using Qv::QvColor;
    using Qv::QvEnum;

    ConverterTable table;
    addNumbers<int, short, unsigned int, unsigned short, bool, double>(table);
    // Integers become text and enumerations, but no entry turns text back into a number.
    addIntegersWithEnumAndText<int, short, unsigned int, unsigned short>(table);
    // The bool is entered by hand because the integer helper above would also add text and the way
    // back into an enumeration.
    add<QvEnum, bool>(table, [](QvEnum const& value) { return value.getValue() != 0; });
    add<QvEnum, std::string>(table, [](QvEnum const& value) { return value.toString(); });
    addToEnum<std::string>(table, [](QvEnum& sink, std::string const& text) { sink.fromString(text); });
    add<std::string, Filename>(table, [](std::string const& text) { return Filename(text); });
    add<Filename, std::string>(table, [](Filename const& name) { return std::string(name.c_str()); });

    // Missing components are filled in: (1, 2) becomes (1, 2, 0), and (1, 2, 3) becomes (1, 2, 3,
    // 0) as a Vector4 but gets alpha 1 as a colour. Surplus ones are dropped, as alpha is on the
    // way from a colour to a Vector3.
    add<Vector2, Vector3>(table, [](Vector2 const& v) { return Vector3(v[0], v[1], 0); });
    add<Vector3, Vector2>(table, [](Vector3 const& v) { return Vector2(v[0], v[1]); });
    add<Vector3, Vector4>(table, [](Vector3 const& v) { return Vector4(v[0], v[1], v[2], 0); });
    add<Vector3, QvColor>(table, [](Vector3 const& v) { return QvColor(v[0], v[1], v[2], 1); });
    add<Vector4, QvColor>(table, [](Vector4 const& v) { return QvColor(v[0], v[1], v[2], v[3]); });
    add<QvColor, Vector3>(table, [](QvColor const& c) { return Vector3(c.r, c.g, c.b); });
    add<QvColor, Vector4>(table, [](QvColor const& c) { return Vector4(c.r, c.g, c.b, c.a); });

    add<Transform, Matrix>(table, [](Transform const& transform) { return Matrix(elementsOf(transform)); });
    add<Matrix, Transform>(table, [](Matrix const& matrix) { return Transform(matrix); });
    // The type codes do not settle this pair, so the check looks at the vector's dimension. The
    // vector is the source here and the sink in the next entry.
    table.set(Types::kVector3Type, Types::kMatrix44Type,
        {vectorIntoMatrix, [](FieldBase const& vector, FieldBase const&) { return isPartOfMatrix(vector); }});
    table.set(Types::kMatrix44Type, Types::kVector3Type,
        {vectorFromMatrix, [](FieldBase const&, FieldBase const& vector) { return isPartOfMatrix(vector); }});
    return table;
}

// Being constant-initialized, the table is ready before any constructor of a static object could
// convert a field.
constinit const ConverterTable converterTable = buildConverterTable();

ConverterTable const& GetConverterTable()
{
    return converterTable;
}

FieldArrayBase const* asFieldArray(FieldBase const& field)
{
    // The type code spares most fields the dynamic_cast; a container that is no field array still
    // gives null.
    return field.getType() == Types::kContainerType ? dynamic_cast<FieldArrayBase const*>(&field) : nullptr;
}

/// Null also for a pointer to an extension that a damaged file gave the code of a proxy.
Proxy const* asProxy(FieldBase const& field)
{
    return field.getType() == Types::kProxyType ? dynamic_cast<Proxy const*>(&field) : nullptr;
}

Types::DataTypeEnum proxiedType(FieldBase const& field)
{
    Proxy const* proxy = asProxy(field);
    // An untyped proxy answers kUnknownType here.
    return proxy ? proxy->getProxyDataType() : field.getType();
}

FieldBase const* firstLinkedField(FieldBase const& field)
{
    if (Proxy const* proxy = asProxy(field)) {
        for (Link const& link : proxy->getLinks()) {
            // Links that have not found their field are passed over, so the order of the links
            // decides which value is read.
            if (FieldBase const* linked = link.getField())
                return linked;
        }
    }
    return nullptr;
}

/// The values that convert from and into field arrays of as many numbers.
using ArrayLikeTypes = ValueTypeList<Vector2, Vector3, Vector4, Transform>;

// Counts a type's doubles by its size, so the listed types must consist of doubles and nothing
// else: a Vector3 gives 3. A type added to the list must not hold more than Transform, or
// numbersOf would write past the end of Numbers.
template <class T>
constexpr std::size_t kNumbersOf = sizeof(T) / sizeof(double);

/// Room for the numbers of any of these types.
using Numbers = std::array<double, kNumbersOf<Transform>>;

/// 0 for types that do not convert from and into arrays.
std::size_t arraySizeOf(Types::DataTypeEnum type)
{
    std::size_t size = 0;
    // The callback runs for the matching type, so the size stays 0 for a type outside the list.
    ArrayLikeTypes::find(type, [&]<class T>(std::type_identity<T>) { size = kNumbersOf<T>; });
    return size;
}

template <class Number>
FieldArray<Field<Number>>* asArrayOf(FieldBase const& field)
{
    using Array = FieldArray<Field<Number>>;
    // The exact class is compared, so a class derived from the array does not match. The
    // const_cast serves valueIntoArray, whose sink is not const; readArray keeps the pointer
    // const.
    return typeid(field) == typeid(Array) ? const_cast<Array*>(static_cast<Array const*>(&field)) : nullptr;
}

Numbers numbersOf(FieldBase const& field)
{
    Numbers numbers{};
    ArrayLikeTypes::visit(field, [&]<class T>(Field<T> const& typed) {
        T const& value = typed.getValue();
        // Copies the value's doubles as they lie in memory; the places behind them stay 0.
        std::copy_n(reinterpret_cast<double const*>(&value), kNumbersOf<T>, numbers.begin());
    });
    return numbers;
}

template <class Number>
bool fillArray(FieldArray<Field<Number>>& array, Numbers const& numbers, std::size_t count)
{
    // Observers may shrink the array or destroy it.
    NotificationScope const scope(&array);
    // The range of the array's size may refuse it.
    if (!array.resize(count) && scope.goesOn())
        return false;
    // Each setValue may run observers, so the scope is asked before the array is touched and the
    // size is read again. If the array is gone or shorter, the rest is dropped and the result is
    // still true.
    for (std::size_t i = 0; scope.goesOn() && i < count && i < array.size(); ++i)
        array[i].setValue(convertNumber<Number>(numbers[i]));
    return true;
}

bool valueIntoArray(FieldBase const& source, FieldBase& sink)
{
    const std::size_t count = arraySizeOf(source.getType());
    if (count == 0)
        return false;
    // The numbers are copied first, so observers that change the source while the array fills do
    // not mix old and new values.
    const Numbers numbers = numbersOf(source);
    if (auto* array = asArrayOf<double>(sink))
        return fillArray(*array, numbers, count);
    if (auto* array = asArrayOf<int>(sink))
        return fillArray(*array, numbers, count);
    // Transforms go into arrays of double or int but not of unsigned int; valueFromArray draws the
    // same line.
    auto* array = source.getType() == Types::kTransformType ? nullptr : asArrayOf<unsigned int>(sink);
    return array && fillArray(*array, numbers, count);
}

template <class Number>
std::optional<Numbers> readArray(FieldBase const& source, std::size_t count)
{
    auto const* array = asArrayOf<Number>(source);
    // The size must match exactly: a Vector3 takes an array of 3 numbers, and one of 2 or 4 gives
    // no result.
    if (!array || array->size() != count)
        return {};
    Numbers numbers{};
    for (std::size_t i = 0; i < count; ++i)
        numbers[i] = array->at(i).getValue();
    return numbers;
}

bool valueFromArray(FieldBase const& source, FieldBase& sink)
{
    const Types::DataTypeEnum type = sink.getType();
    const std::size_t count = arraySizeOf(type);
    if (count == 0)
        return false;
    // The array has one number type, so at most one of these reads can succeed and their order
    // does not affect the value.
    std::optional<Numbers> numbers = readArray<double>(source, count);
    if (!numbers)
        numbers = readArray<int>(source, count);
    if (!numbers && type != Types::kTransformType)
        numbers = readArray<unsigned int>(source, count);
    if (!numbers)
        return false;

    return ArrayLikeTypes::visit(sink, [&]<class T>(Field<T>& typed) {
        // A transform is built by way of a matrix, as in the table's entry from Matrix to
        // Transform.
        if constexpr (std::is_same_v<T, Transform>)
            typed.setValue(Transform(Matrix(numbers->data())));
        else
            typed.setValue(T(numbers->data()));
    });
}

} // namespace

bool CanConvert(FieldBase const& source, FieldBase const& sink)
{
    if (!source.isValid() || !sink.isValid())
        return false;
    // Must come before the comparison of types below, which would accept two vector items.
    if (source.getType() == Types::kVectorItemType || sink.getType() == Types::kVectorItemType)
        return false;
    // Here the kinds of the fields decide. The array's number type and size are looked at during
    // the transfer, which can still return false.
    if (asFieldArray(source))
        return arraySizeOf(sink.getType()) != 0 || asFieldArray(sink);
    if (asFieldArray(sink))
        return arraySizeOf(source.getType()) != 0;
    // Two vectors have the same type code whatever they hold, so their element types are compared
    // before the general test can accept them.
    if (source.getType() == Types::kVectorType && sink.getType() == Types::kVectorType)
        return static_cast<VectorBase const&>(source).getDataType() ==
               static_cast<VectorBase const&>(sink).getDataType();

    const Types::DataTypeEnum sourceType = proxiedType(source), sinkType = proxiedType(sink);
    if (sourceType == sinkType)
        return true;
    const Conversion conversion = GetConverterTable().find(sourceType, sinkType);
    // The check gets the fields themselves, so a proxy is asked for its own physical dimension,
    // not for that of a linked field.
    return conversion.convert && (!conversion.check || conversion.check(source, sink));
}

bool CanConvert(FieldBase const& field, Types::DataTypeEnum type)
{
    if (!field.isValid() || type == Types::kUnknownType || type == Types::kInvalidType)
        return false;
    if (field.getType() == Types::kVectorItemType || type == Types::kVectorItemType)
        return false;
    if (asFieldArray(field))
        return arraySizeOf(type) != 0;
    // There is no sink to ask, so the entry's check is left out: a Vector3 field converts to the
    // matrix type here whatever its dimension. A proxy is taken by its own type code too, not by
    // the type it stands for.
    return field.getType() == type || GetConverterTable().find(field.getType(), type).convert;
}

bool TransferValueConverter(FieldBase const& source, FieldBase& sink)
{
    // The table has no entries for proxies, so the linked field's value goes through copyValue of
    // the sink. A proxy without a linked field gives false and leaves the sink alone.
    if (source.getType() == Types::kProxyType) {
        FieldBase const* linked = firstLinkedField(source);
        return linked && sink.copyValue(*linked);
    }
    // An array as source is handled first, so the sink must then be a vector or transform;
    // anything else is refused in valueFromArray.
    if (asFieldArray(source))
        return valueFromArray(source, sink);
    if (asFieldArray(sink))
        return valueIntoArray(source, sink);
    const Conversion conversion = GetConverterTable().find(source.getType(), sink.getType());
    // The entry's check is not asked again; the matrix conversions return false themselves when
    // the dimension does not fit.
    return conversion.convert && conversion.convert(source, sink);
}

} // namespace QvData
