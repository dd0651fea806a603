/*
 * Holds an enum value as number, text and type name, and binds it to a registered enumeration as
 * soon as that is known. Accessors and setters run _validate() first, which looks the type name up
 * in one table shared by the process and sets m_type on success. Until then a value keeps what it
 * was given; once bound, setValue() and fromString() refuse what the enumeration does not list.
 * Register objects add an enumeration to the table and take it out again when destroyed.
 */
#include "Qv/QvEnum.h"

#include "QvPlatform/Log.h"

#include <tuple>

namespace Qv {

using QvSim::QvEnumTable;

QvEnumTable& QvEnum::_getTable()
{
    // Never destroyed, so that Register objects that end at process exit still find the table.
    static auto& table = *new QvEnumTable;
    return table;
}

bool QvEnum::isTypeEnum(std::type_info const* type)
{
    return _getTable().isTypeEnum(type);
}

QvEnumTable::EnumType const& QvEnum::getEnumeration(std::type_info const* type)
{
    return _getTable().getEnumeration(type);
}

QvEnumTable::EnumType const& QvEnum::getEnumeration(std::string const& typeName)
{
    return _getTable().getEnumeration(typeName);
}

QvEnumTable::EnumType const& QvEnum::_registerEnumeration(std::type_info const* type, std::string const& typeName)
{
    _getTable().registerEnumeration(QvEnumTable::EnumType(type, typeName));
    // A refused registration gives the earlier entry of this type, or the invalid enumeration if
    // only the name was taken.
    return getEnumeration(type);
}

void QvEnum::_unregisterEnumeration(std::type_info const* type)
{
    _getTable().unregisterEnumeration(QvEnumTable::EnumType(type, {}));
}

/// Binds the value to the registered enumeration of its type name. A known text gives the number, else a known number
/// gives the text; a value of which neither is known stays unbound, so that it is saved as it was read.
void QvEnum::_validate() const
{
    if (m_type) {
        return;
    }
    QvEnumTable::EnumType const& registered = getEnumeration(m_typeName);
    if (!registered.isValid()) {
        return;
    }
    if (!m_text.empty()) {
        // The text wins over a differing number: with B registered as 1, text B and number 0
        // become 1.
        if (auto const [known, value] = registered.getValueFromString(m_text); known) {
            m_value = value;
            m_type = registered.getType();
            return;
        }
    }
    if (registered.hasValue(m_value)) {
        m_text = registered.getStringFromValue(m_value);
        m_type = registered.getType();
    } else if (m_text.empty()) {
        // There is no text to lose, so even an unknown number binds.
        m_type = registered.getType();
    }
}

std::type_info const* QvEnum::getType() const
{
    _validate();
    return m_type;
}

int QvEnum::getValue() const
{
    _validate();
    return m_value;
}

// Threads may read one bound value together: the two functions below look up what is missing instead of storing it.

std::string const& QvEnum::getTypeString() const
{
    _validate();
    return m_type && m_typeName.empty() ? enumeration().getTypeName() : m_typeName;
}

std::string const& QvEnum::toString() const
{
    _validate();
    return m_type && m_text.empty() ? enumeration().getStringFromValue(m_value) : m_text;
}

bool QvEnum::fromString(std::string const& text)
{
    _validate();
    if (!m_type) {
        return false;
    }
    auto const [known, value] = enumeration().getValueFromString(text);
    if (!known) {
        LogWarn("QvEnum:: Cannot find value %s in enumeration %s.\n", text.c_str(), Qv::getTypeName(*m_type));
        return false;
    }
    m_value = value;
    m_text = text;
    return true;
}

void QvEnum::setValue(int value)
{
    _validate();
    if (!m_type) {
        LogWarn(
            "QvEnum::setValue can not work on type %s that is not registered in the reflection.\n", m_typeName.c_str());
        // The old text has to go: _validate() would prefer it to the new number once the
        // enumeration is registered.
        m_value = value;
        m_text.clear();
        return;
    }
    std::string const& text = enumeration().getStringFromValue(value);
    // getStringFromValue() reports an unknown number by an empty text.
    if (text.empty()) {
        LogWarn("QvEnum: %d is not a valid enum value for %s.\n", value, Qv::getTypeName(*m_type));
        return;
    }
    m_value = value;
    m_text = text;
}

QvEnum& QvEnum::operator=(QvEnum const& other)
{
    if (this == &other) {
        return *this;
    }
    _validate();
    other._validate();
    if (m_type && other.m_type && *m_type != *other.m_type) {
        LogWarn(
            "QvEnum: Cannot assign a %s to a %s variable.", Qv::getTypeName(*other.m_type), Qv::getTypeName(*m_type));
        return *this;
    }
    if (!m_type) {
        m_type = other.m_type;
        m_typeName = other.m_typeName;
    } else if (!other.m_type) {
        // Stored while m_type is still set, because getTypeString() may need it to look the name
        // up. The final _validate() then tries to bind the incoming number and text to this
        // variable's own enumeration.
        m_typeName = getTypeString();
        m_type = nullptr;
    }
    m_value = other.m_value;
    m_text = other.m_text;
    _validate();
    return *this;
}

// Compares both sides as they stand, without binding them: a bound value never equals an unbound
// one.
bool operator==(QvEnum const& left, QvEnum const& right)
{
    if (left.m_type && right.m_type) {
        return *left.m_type == *right.m_type && left.m_value == right.m_value;
    }
    return !left.m_type && !right.m_type &&
           std::tie(left.m_value, left.m_text, left.m_typeName) ==
               std::tie(right.m_value, right.m_text, right.m_typeName);
}

QvEnum::Register::Register(QvEnumTable::EnumType const& enumeration)
    : m_enumeration(enumeration)
{
    if (_getTable().registerEnumeration(m_enumeration)) {
        return;
    }
    auto const nameOf = [](std::type_info const* type) { return type ? Qv::getTypeName(*type) : "Null type"; };
    // The type itself may be registered under another name; then its own name is the one to show.
    QvEnumTable::EnumType const& holder = getEnumeration(enumeration.getTypeName());
    // This runs while a library loads: an exception would end the process.
    LogErrorNoThrow("QvEnum: Trying to register enum %s but the type id %s is already taken by %s.",
        nameOf(enumeration.getType()), enumeration.getTypeName().c_str(),
        nameOf(holder.isValid() ? holder.getType() : enumeration.getType()));
    // Makes the destructor do nothing: it erases by type and could remove the entry of the earlier
    // holder.
    m_enumeration = QvEnumTable::EnumType();
}

QvEnum::Register::~Register()
{
    if (m_enumeration.isValid()) {
        _getTable().unregisterEnumeration(m_enumeration);
    }
}

} // namespace Qv
