#pragma once

#include "Qv/QvEnumTable.h"

#include <cstdint>
#include <string>
#include <typeinfo>
#include <utility>

namespace Qv {

/// A value of any registered enumeration, which it knows at run time.
///
/// A value that was read from a file is unbound: it has a type name, a text and a number. The first use binds it to the
/// registered enumeration of that name; a known text then wins over the number. An unbound value must not be read by
/// two threads at once.
class QvEnum
{
public:
    class Register;

    /// Unbound, without a type name.
    QvEnum() = default;

    QvEnum(std::type_info const* type, int value)
        : m_value(value)
        , m_type(type)
    {
    }

    QvEnum(QvEnum const&) = default;
    QvEnum(QvEnum&&) = default;
    ~QvEnum() = default;

    /// A bound value keeps its type: it takes values of the same type and unbound ones that can be bound to it, and
    /// refuses others with a warning.
    QvEnum& operator=(QvEnum const& other);

    std::type_info const* getType() const;
    std::string const& getTypeString() const;
    int getValue() const;

    operator int() const { return getValue(); }

    /// The number and the text as they are, without binding.
    std::pair<int, std::string> getRawValues() const { return {m_value, m_text}; }

    std::string const& toString() const;

    /// False, and no change, when the text is unknown.
    bool fromString(std::string const& text);

    /// A bound value keeps its old number when the new one is unknown.
    void setValue(int value);

    /// Compares as they are, without binding: a bound value never equals an unbound one.
    friend bool operator==(QvEnum const& left, QvEnum const& right);

    /// The one registry of the process.
    static QvSim::QvEnumTable& _getTable();
    static bool isTypeEnum(std::type_info const* type);
    static QvSim::QvEnumTable::EnumType const& getEnumeration(std::type_info const* type);
    static QvSim::QvEnumTable::EnumType const& getEnumeration(std::string const& typeName);

    /// Registers an enumeration without values unless the type is registered; answers what is registered then.
    static QvSim::QvEnumTable::EnumType const& _registerEnumeration(
        std::type_info const* type, std::string const& typeName);
    static void _unregisterEnumeration(std::type_info const* type);

    template <class Archive>
    void serialize(Archive& archive, unsigned int version);

private:
    void _validate() const;

    QvSim::QvEnumTable::EnumType const& enumeration() const { return getEnumeration(m_type); }

    // Binding is part of reading.
    mutable std::int32_t m_value = 0;
    mutable std::type_info const* m_type = nullptr;
    mutable std::string m_text;
    mutable std::string m_typeName;
};

/// Registers an enumeration for as long as it lives: a static one describes it from the load of its library on.
class QvEnum::Register
{
public:
    /// When the type or its name is taken, the error is logged and this object stands for nothing.
    explicit Register(QvSim::QvEnumTable::EnumType const& enumeration);
    Register(Register const&) = delete;
    Register& operator=(Register const&) = delete;
    ~Register();

private:
    QvSim::QvEnumTable::EnumType m_enumeration;
};

} // namespace Qv
