#include "NumberConversion.h"
#include "Qv/QvEulerAngles.h"
#include "QvData/ExtensionField.h"
#include "QvData/Field.h"
#include "QvData/FilenameField.h"
#include "QvData/MatrixElements.h"
#include "QvData/Proxy.h"
#include "QvMath/Scalar.h"
#include "extensions/QvExtension.h"

#include <charconv>
#include <cmath>
#include <sstream>

// The current value of any field as one of a few common types, for readers that do not know the field's own.

namespace QvData {

namespace {

using Vector2 = QvMath::Vector2T<double>;
using Vector3 = QvMath::Vector3T<double>;
using Vector4 = QvMath::Vector4T<double>;
using Quaternion = QvMath::QuaternionT<double>;
using Matrix = QvMath::Matrix44T<double>;

template <class T>
Field<T> const& typed(FieldBase const& field)
{
    return static_cast<Field<T> const&>(field);
}

template <class T>
T valueOr(FieldBase const& field, T const& other)
{
    return field.getType() == ValueTraits<T>::kDataType ? T(typed<T>(field).getValue()) : other;
}

std::string textOf(double number, int precision = 17)
{
    char text[32];
    const auto result = std::to_chars(text, text + sizeof text, number, std::chars_format::general, precision);
    return {text, result.ptr};
}

template <class... Numbers>
std::string textOfVector(int precision, double first, Numbers... others)
{
    std::string text = "[" + textOf(first, precision);
    ((text += " " + textOf(others, precision)), ...);
    return text + "]";
}

std::string textOfTransform(Qv::QvTransform const& transform)
{
    double const* const m = elementsOf(transform);
    const double rows[4][4] = {
        {m[0], m[1], m[2], m[3]}, {m[4], m[5], m[6], m[7]}, {m[8], m[9], m[10], m[11]}, {m[12], m[13], m[14], m[15]}};
    Qv::QvEulerAngles angles;
    angles.fromMatrix44(rows, static_cast<Qv::QvEulerAngles::eEulerOrder>(Qv::QvEulerAngles::defaultEulerOrder));
    double const* const angle = angles.getAngles();
    return "[" + textOfVector(17, m[12], m[13], m[14]) + textOfVector(17, angle[0], angle[1], angle[2]) + "]";
}

std::string textOfQuaternion(Quaternion const& quaternion)
{
    Vector3 axis(0, 0, 0);
    double angle = 0;
    quaternion.toAxisAngle(&axis, &angle);
    return "[" + textOfVector(17, axis[0], axis[1], axis[2]) + " " + textOf(angle) + "]";
}

std::string textOfMatrix(Matrix const& matrix)
{
    double const* const m = elementsOf(matrix);
    std::string text = "[";
    for (int column = 0; column < 16; column += 4)
        text += textOfVector(17, m[column], m[column + 1], m[column + 2], m[column + 3]);
    return text + "]";
}

std::string textOfExtension(QvSim::QvExtension* extension)
{
    if (!extension)
        return "null ptr";
    return extension->getName() + " - " + extension->getContentID().toString() + " - " +
           extension->getCreationKey().toString();
}

std::string textOfProxy(Proxy const& proxy)
{
    std::string text = "Field Proxy, links(" + std::to_string(proxy.getLinks().size()) + ") : ";
    for (Link const& link : proxy.getLinks())
        text += link.toString() + ", ";
    return text;
}

/// The number at the start of a text, whatever follows it; 0 when there is none.
template <class Number>
Number numberOf(std::string const& text)
{
    std::istringstream stream(text);
    stream.imbue(std::locale::classic());
    Number number = 0;
    stream >> number;
    return number;
}

int saturate(double value)
{
    if (std::isnan(value))
        return 0;
    return value > 0 && value >= -static_cast<double>(std::numeric_limits<int>::min()) ? std::numeric_limits<int>::max()
                                                                                       : truncate<int>(value);
}

} // namespace

std::string FieldBase::toString() const
{
    switch (getType()) {
    case Types::kIntegerType:
        return std::to_string(typed<int>(*this).getValue());
    case Types::kShortType:
        return std::to_string(typed<short>(*this).getValue());
    case Types::kUnsignedIntegerType:
        return std::to_string(typed<unsigned int>(*this).getValue());
    case Types::kUnsignedShortType:
        return std::to_string(typed<unsigned short>(*this).getValue());
    case Types::kBooleanType:
        return typed<bool>(*this).getValue() ? "true" : "false";
    case Types::kDoubleType:
        return textOf(typed<double>(*this).getValue());
    case Types::kVector2Type: {
        Vector2 const& v = typed<Vector2>(*this).getValue();
        return textOfVector(17, v[0], v[1]);
    }
    case Types::kVector3Type: {
        Vector3 const& v = typed<Vector3>(*this).getValue();
        return textOfVector(17, v[0], v[1], v[2]);
    }
    case Types::kVector4Type: {
        Vector4 const& v = typed<Vector4>(*this).getValue();
        return textOfVector(17, v[0], v[1], v[2], v[3]);
    }
    case Types::kColorType: {
        Qv::QvColor const& c = typed<Qv::QvColor>(*this).getValue();
        return textOfVector(7, c.r, c.g, c.b, c.a);
    }
    case Types::kStringType:
        return typed<std::string>(*this).getValue();
    case Types::kFilenameType:
        return typed<Qv::QvString<512>>(*this).getValue().c_str();
    case Types::kEnumerationType:
        return typed<Qv::QvEnum>(*this).getValue().toString();
    case Types::kTransformType:
        return textOfTransform(typed<Qv::QvTransform>(*this).getValue());
    case Types::kQuaternionType:
        return textOfQuaternion(typed<Quaternion>(*this).getValue());
    case Types::kMatrix44Type:
        return textOfMatrix(typed<Matrix>(*this).getValue());
    case Types::kExtensionType:
    case Types::kPartType:
    case Types::kAssemblyType:
    case Types::kAttachmentType:
    case Types::kAttachmentPointType:
    case Types::kConstraintType:
    case Types::kMechanismType:
    case Types::kSimulatorModuleType:
        return textOfExtension(toExtension());
    case Types::kProxyType: {
        Proxy const* const proxy = dynamic_cast<Proxy const*>(this);
        return proxy ? textOfProxy(*proxy) : std::string();
    }
    default:
        return {};
    }
}

double FieldBase::toReal() const
{
    switch (getType()) {
    case Types::kIntegerType:
        return typed<int>(*this).getValue();
    case Types::kDoubleType:
        return typed<double>(*this).getValue();
    case Types::kUnsignedIntegerType:
        return typed<unsigned int>(*this).getValue();
    case Types::kShortType:
        return typed<short>(*this).getValue();
    case Types::kUnsignedShortType:
        return typed<unsigned short>(*this).getValue();
    case Types::kBooleanType:
        return typed<bool>(*this).getValue();
    case Types::kStringType:
        return numberOf<double>(typed<std::string>(*this).getValue());
    default:
        return 0;
    }
}

int FieldBase::toInteger() const
{
    switch (getType()) {
    case Types::kIntegerType:
        return typed<int>(*this).getValue();
    case Types::kBooleanType:
        return typed<bool>(*this).getValue();
    case Types::kDoubleType:
        return saturate(typed<double>(*this).getValue());
    case Types::kStringType:
        return numberOf<int>(typed<std::string>(*this).getValue());
    case Types::kUnsignedIntegerType:
        return static_cast<int>(typed<unsigned int>(*this).getValue());
    case Types::kShortType:
        return typed<short>(*this).getValue();
    case Types::kUnsignedShortType:
        return typed<unsigned short>(*this).getValue();
    case Types::kEnumerationType:
        return typed<Qv::QvEnum>(*this).getValue().getValue();
    default:
        return 0;
    }
}

bool FieldBase::toBoolean() const
{
    switch (getType()) {
    case Types::kIntegerType:
        return typed<int>(*this).getValue() != 0;
    case Types::kUnsignedIntegerType:
        return typed<unsigned int>(*this).getValue() != 0;
    case Types::kShortType:
        return typed<short>(*this).getValue() != 0;
    case Types::kUnsignedShortType:
        return typed<unsigned short>(*this).getValue() != 0;
    case Types::kBooleanType:
        return typed<bool>(*this).getValue();
    case Types::kDoubleType:
        return !(std::abs(typed<double>(*this).getValue()) <= Qv::QV_SMALL_REAL<double>::epsilon);
    case Types::kStringType:
        return !typed<std::string>(*this).getValue().empty();
    default:
        return false;
    }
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

QvSim::QvExtension* FieldBase::toExtension() const
{
    auto const* const field = dynamic_cast<Field<QvSim::QvExtension*> const*>(this);
    return field ? field->getValue() : nullptr;
}

template <class T>
T FieldBase::getValue() const
{
    // Most readers ask for the field's own type: no field is made for them.
    if (getType() == ValueTraits<T>::kDataType) {
        T value;
        getRawValue(&value);
        return value;
    }
    static const Qv::QvID id("GetValue");
    Field<T> converted(id, nullptr);
    converted.setPhysicalDimension(getPhysicalDimension());
    converted.copyValue(*this);
    return converted.getValue();
}

template <class T>
bool FieldBase::setValue(T const& value)
{
    if (getType() == ValueTraits<T>::kDataType)
        return setRawValue(&value);
    static const Qv::QvID id("SetValue");
    Field<T> source(id, value, nullptr);
    source.setPhysicalDimension(getPhysicalDimension());
    return copyValue(source);
}

template int FieldBase::getValue<int>() const;
template unsigned int FieldBase::getValue<unsigned int>() const;
template bool FieldBase::getValue<bool>() const;
template double FieldBase::getValue<double>() const;
template std::string FieldBase::getValue<std::string>() const;
template Qv::QvString<512> FieldBase::getValue<Qv::QvString<512>>() const;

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
