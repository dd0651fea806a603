/*
 * Reads and writes a field's value in a type the caller chooses. For text, numbers and truth
 * values, visit() finds the typed field and the overloads of textOf(), realOf(), integerOf() and
 * booleanOf() convert what it holds. The readers for vectors, colours, transforms and the like
 * convert nothing and fall back to a fixed value when the field has another type. getValue() and
 * setValue() go through a temporary field and copyValue() instead, so the conversions here do not
 * apply to them.
 */
#include "NumberConversion.h"
#include "Qv/QvEulerAngles.h"
#include "QvData/MatrixElements.h"
#include "QvData/Proxy.h"
#include "QvData/ValueTypeList.h"
#include "QvMath/Scalar.h"
#include "extensions/QvExtension.h"

#include <charconv>
#include <cmath>
#include <concepts>
#include <sstream>

// The current value of any field as one of a few common types, for readers that do not know the field's own.

namespace QvData {

namespace {

using Vector2 = QvMath::Vector2T<double>;
using Vector3 = QvMath::Vector3T<double>;
using Vector4 = QvMath::Vector4T<double>;
using Quaternion = QvMath::QuaternionT<double>;
using Matrix = QvMath::Matrix44T<double>;

using NumberTypes = ValueTypeList<int, short, unsigned int, unsigned short, bool, double>;
using NumberAndTextTypes = NumberTypes::With<std::string>;

/// What the function makes of the field's value; an empty result for a field that holds none of the types.
template <class Values, class Result, class Function>
Result convert(FieldBase const& field, Function const& function)
{
    // Value-initialised, so a field of some other type gives 0, false or an empty text.
    Result result{};
    Values::visit(field, [&](auto const& typed) { result = function(typed.getValue()); });
    return result;
}

// Gives the field's value if its type is exactly T, and otherwise `other` as it was passed in.
template <class T>
T valueOr(FieldBase const& field, T other)
{
    ValueTypeList<T>::visit(field, [&](Field<T> const& typed) { other = typed.getValue(); });
    return other;
}

// With 17 significant digits a double can be read back unchanged, at the price that 0.1 becomes
// "0.10000000000000001". to_chars() ignores the locale, and 32 characters are enough for the
// longest result at that precision.
std::string textOfNumber(double number, int precision = 17)
{
    char text[32];
    const auto result = std::to_chars(text, text + sizeof text, number, std::chars_format::general, precision);
    return {text, result.ptr};
}

template <class... Numbers>
std::string textOfVector(int precision, double first, Numbers... others)
{
    // The first number stands apart so that spaces come only between numbers: 1, 2 and 3 give "[1
    // 2 3]".
    std::string text = "[" + textOfNumber(first, precision);
    ((text += " " + textOfNumber(others, precision)), ...);
    return text + "]";
}

template <std::integral Integer>
std::string textOf(Integer value)
{
    return std::to_string(value);
}

// Being no template, this is preferred to the one for integers, which would write 1 or 0.
std::string textOf(bool value)
{
    return value ? "true" : "false";
}

std::string textOf(double value)
{
    return textOfNumber(value);
}

std::string textOf(Vector2 const& v)
{
    return textOfVector(17, v[0], v[1]);
}

std::string textOf(Vector3 const& v)
{
    return textOfVector(17, v[0], v[1], v[2]);
}

std::string textOf(Vector4 const& v)
{
    return textOfVector(17, v[0], v[1], v[2], v[3]);
}

std::string textOf(Qv::QvColor const& c)
{
    // Seven digits keep the text short: 0.1 stays "0.1".
    return textOfVector(7, c.r, c.g, c.b, c.a);
}

std::string textOf(std::string const& text)
{
    return text;
}

std::string textOf(Qv::QvString<512> const& name)
{
    return name.c_str();
}

std::string textOf(Qv::QvEnum const& value)
{
    return value.toString();
}

// Writes the translation and then the Euler angles, as in "[[x y z][a b c]]". Scaling has no place
// of its own in this text.
std::string textOf(Qv::QvTransform const& transform)
{
    double const* const m = elementsOf(transform);
    const double rows[4][4] = {
        {m[0], m[1], m[2], m[3]}, {m[4], m[5], m[6], m[7]}, {m[8], m[9], m[10], m[11]}, {m[12], m[13], m[14], m[15]}};
    Qv::QvEulerAngles angles;
    angles.fromMatrix44(rows, static_cast<Qv::QvEulerAngles::eEulerOrder>(Qv::QvEulerAngles::defaultEulerOrder));
    double const* const angle = angles.getAngles();
    return "[" + textOfVector(17, m[12], m[13], m[14]) + textOfVector(17, angle[0], angle[1], angle[2]) + "]";
}

std::string textOf(Quaternion const& quaternion)
{
    Vector3 axis(0, 0, 0);
    double angle = 0;
    quaternion.toAxisAngle(&axis, &angle);
    // Axis first and angle second, in the form "[[x y z] angle]".
    return "[" + textOf(axis) + " " + textOf(angle) + "]";
}

std::string textOf(Matrix const& matrix)
{
    double const* const m = elementsOf(matrix);
    std::string text = "[";
    // Each round writes four elements that lie next to each other in memory, starting at 0, 4, 8
    // and 12.
    for (int column = 0; column < 16; column += 4)
        text += textOfVector(17, m[column], m[column + 1], m[column + 2], m[column + 3]);
    return text + "]";
}

std::string textOf(QvSim::QvExtension* extension)
{
    if (!extension)
        return "null ptr";
    return extension->getName() + " - " + extension->getContentID().toString() + " - " +
           extension->getCreationKey().toString();
}

// Without this overload the pointer would convert to bool and appear as "true" or "false".
std::string textOf(Qv::QvMaterial*)
{
    return {};
}

std::string textOfProxy(Proxy const& proxy)
{
    std::string text = "Field Proxy, links(" + std::to_string(proxy.getLinks().size()) + ") : ";
    // Each link is followed by ", ", the last one included.
    for (Link const& link : proxy.getLinks())
        text += link.toString() + ", ";
    return text;
}

/// The number at the start of a text, whatever follows it; 0 when there is none.
template <class Number>
Number numberOf(std::string const& text)
{
    std::istringstream stream(text);
    // The classic locale fixes "." as the decimal point, whatever the program has set. "12abc"
    // gives 12, and reading "1.5" as an int gives 1.
    stream.imbue(std::locale::classic());
    Number number = 0;
    stream >> number;
    return number;
}

double realOf(double value)
{
    return value;
}

double realOf(std::string const& text)
{
    return numberOf<double>(text);
}

template <std::integral Integer>
int integerOf(Integer value)
{
    return static_cast<int>(value);
}

int integerOf(double value)
{
    // NaN has no integer value, and casting it would be undefined behaviour.
    if (std::isnan(value))
        return 0;
    // The limit is 2147483648.0 for a 32-bit int, formed as a double because negating the smallest
    // int would overflow. 3e9 therefore gives 2147483647, while 2147483647.5 lies below the limit
    // and is truncated.
    return value > 0 && value >= -static_cast<double>(std::numeric_limits<int>::min()) ? std::numeric_limits<int>::max()
                                                                                       : truncate<int>(value);
}

int integerOf(std::string const& text)
{
    return numberOf<int>(text);
}

int integerOf(Qv::QvEnum const& value)
{
    return value.getValue();
}

template <std::integral Integer>
bool booleanOf(Integer value)
{
    return value != 0;
}

bool booleanOf(double value)
{
    // Numbers within epsilon of zero are false. The test is negated because comparisons with NaN
    // fail, so NaN comes out as true.
    return !(std::abs(value) <= Qv::QV_SMALL_REAL<double>::epsilon);
}

bool booleanOf(std::string const& text)
{
    // Only the length counts: "0" and "false" are true as well.
    return !text.empty();
}

} // namespace

std::string FieldBase::toString() const
{
    switch (getType()) {
    case Types::kPartType:
    case Types::kAssemblyType:
    case Types::kAttachmentType:
    case Types::kAttachmentPointType:
    case Types::kConstraintType:
    case Types::kMechanismType:
    case Types::kSimulatorModuleType:
        // These types all hold a pointer to an extension, and an empty field gives "null ptr".
        return textOf(toExtension());
    case Types::kProxyType: {
        Proxy const* const proxy = dynamic_cast<Proxy const*>(this);
        return proxy ? textOfProxy(*proxy) : std::string();
    }
    default:
        return convert<FieldValueTypes, std::string>(*this, [](auto const& value) { return textOf(value); });
    }
}

double FieldBase::toReal() const
{
    return convert<NumberAndTextTypes, double>(*this, [](auto const& value) { return realOf(value); });
}

int FieldBase::toInteger() const
{
    // Enumerations are added to the list here but not in toReal() or toBoolean(), which give 0 and
    // false for them.
    return convert<NumberAndTextTypes::With<Qv::QvEnum>, int>(
        *this, [](auto const& value) { return integerOf(value); });
}

bool FieldBase::toBoolean() const
{
    return convert<NumberAndTextTypes, bool>(*this, [](auto const& value) { return booleanOf(value); });
}

Vector2 FieldBase::toVector2() const
{
    return valueOr(*this, Vector2(0, 0));
}

Vector3 FieldBase::toVector3() const
{
    return valueOr(*this, Vector3(0, 0, 0));
}

Vector4 FieldBase::toVector4() const
{
    return valueOr(*this, Vector4(0, 0, 0, 0));
}

Qv::QvColor FieldBase::toColor() const
{
    // A field that holds no colour reads as opaque white.
    return valueOr(*this, Qv::QvColor(1, 1, 1, 1));
}

Qv::QvTransform FieldBase::toTransform() const
{
    return valueOr(*this, Qv::QvTransform::kIdentity);
}

Quaternion FieldBase::toQuaternion() const
{
    return valueOr(*this, Quaternion());
}

Matrix FieldBase::toMatrix44() const
{
    return valueOr(*this, Matrix());
}

Qv::QvEnum FieldBase::toEnum() const
{
    return valueOr(*this, Qv::QvEnum());
}

// Null means either that the field holds no extension pointer or that the pointer it holds is
// null.
QvSim::QvExtension* FieldBase::toExtension() const
{
    auto const* const field = dynamic_cast<Field<QvSim::QvExtension*> const*>(this);
    return field ? field->getValue() : nullptr;
}

template <ReadableValue T>
T FieldBase::getValue() const
{
    // Most readers ask for the field's own type: no field is made for them.
    if (getType() == ValueTraits<T>::kDataType) {
        T value;
        // `value` may be uninitialised until now, so this relies on getRawValue() filling it
        // whenever the types agree.
        getRawValue(&value);
        return value;
    }
    static const Qv::QvID id("GetValue");
    // Without a parent the temporary field joins no container, so filling it tells no one else's
    // observers.
    Field<T> converted(id, nullptr);
    converted.setPhysicalDimension(getPhysicalDimension());
    // The result is not looked at: if the value cannot be converted, the caller gets what a new
    // Field<T> holds.
    converted.copyValue(*this);
    return converted.getValue();
}

template <WritableValue T>
bool FieldBase::setValue(T const& value)
{
    // The same type needs no temporary field. Otherwise copyValue() converts, and false tells that
    // it could not.
    if (getType() == ValueTraits<T>::kDataType)
        return setRawValue(&value);
    static const Qv::QvID id("SetValue");
    Field<T> source(id, value, nullptr);
    source.setPhysicalDimension(getPhysicalDimension());
    return copyValue(source);
}

bool FieldBase::setValue(char const* text)
{
    // The text must not be null, since a std::string is built from it.
    return setValue(std::string(text));
}

// The templates are defined in this source file, so other files can link only to the types listed
// here. A new type for getValue() needs a line of its own.
template int FieldBase::getValue<int>() const;
template unsigned int FieldBase::getValue<unsigned int>() const;
template bool FieldBase::getValue<bool>() const;
template double FieldBase::getValue<double>() const;
template std::string FieldBase::getValue<std::string>() const;
template Qv::QvString<512> FieldBase::getValue<Qv::QvString<512>>() const;

// This list differs from the one above: transforms and vectors can be set this way, but are read
// by toTransform(), toVector2() and the like.
template bool FieldBase::setValue<bool>(bool const&);
template bool FieldBase::setValue<int>(int const&);
template bool FieldBase::setValue<short>(short const&);
template bool FieldBase::setValue<unsigned int>(unsigned int const&);
template bool FieldBase::setValue<unsigned short>(unsigned short const&);
template bool FieldBase::setValue<double>(double const&);
template bool FieldBase::setValue<std::string>(std::string const&);
template bool FieldBase::setValue<Qv::QvTransform>(Qv::QvTransform const&);
template bool FieldBase::setValue<Vector2>(Vector2 const&);
template bool FieldBase::setValue<Vector3>(Vector3 const&);
template bool FieldBase::setValue<Vector4>(Vector4 const&);

} // namespace QvData
