#pragma once

#include "Qv/QvArray.h"

#include <map>
#include <string>
#include <typeinfo>
#include <utility>

namespace Qv {

/// The name of a type as messages and sorted tables show it.
char const* getTypeName(std::type_info const& type);

} // namespace Qv

namespace QvSim {

/// The registry of enumerations that users see and files hold: each pairs its values with display texts. Filled while
/// the library and its plug-ins load and emptied when they go; there is no lock, so nobody may use it meanwhile.
class QvEnumTable
{
public:
    /// One enumeration. Neither values nor texts are checked for duplicates: look-ups find the first.
    class EnumType
    {
    public:
        /// Describes nothing and takes no values.
        EnumType() = default;

        /// The type name is the one that files use, such as "QvMath::eCurveType".
        EnumType(std::type_info const* type, std::string typeName)
            : m_type(type)
            , m_typeName(std::move(typeName))
        {
        }

        /// A value of another type is refused with a debug message.
        template <class T>
        EnumType& addValue(T value, std::string const& text)
        {
            if (takesValuesOf(typeid(T))) {
                addValueImpl(static_cast<int>(value), text);
            }
            return *this;
        }

        void addValueImpl(int value, std::string const& text);

        /// The empty text when the value is unknown.
        std::string const& getStringFromValue(int value) const;

        /// Whether the text is known, and its value or -1.
        std::pair<bool, int> getValueFromString(std::string const& text) const;

        bool hasValue(int value) const;

        void clearValues();

        bool isValid() const { return m_type != nullptr; }

        Qv::QvArray<int> const& getValues() const { return m_values; }

        Qv::QvArray<std::string> const& getTexts() const { return m_texts; }

        std::type_info const* getType() const { return m_type; }

        std::string const& getTypeName() const { return m_typeName; }

    private:
        bool takesValuesOf(std::type_info const& type) const;

        Qv::QvArray<int> m_values;
        Qv::QvArray<std::string> m_texts;
        std::type_info const* m_type = nullptr;
        std::string m_typeName;
    };

    /// By type name; null comes first.
    struct TypeOfObjectSorting
    {
        bool operator()(std::type_info const* left, std::type_info const* right) const;
    };

    /// False when the type or the type name is taken; then nothing changes.
    bool registerEnumeration(EnumType const& enumeration);
    void unregisterEnumeration(EnumType const& enumeration);

    /// An invalid description when there is none.
    EnumType const& getEnumeration(std::type_info const* type) const;
    EnumType const& getEnumeration(std::string const& typeName) const;

    bool isTypeEnum(std::type_info const* type) const;

private:
    std::map<std::type_info const*, EnumType, TypeOfObjectSorting> m_enumerations;
};

} // namespace QvSim
