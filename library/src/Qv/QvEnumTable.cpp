/*
 * Maps types to enumerations, each a list of numbers and their texts, and answers lookups by type,
 * type name, number or text. Lookups that return a reference yield a shared empty text or an
 * invalid enumeration when nothing is found, which the caller has to test for. A type and a type
 * name can each be registered only once. The table takes no lock itself.
 */
#include "Qv/QvEnumTable.h"

#include "QvPlatform/Log.h"
#include "QvPlatform/QvAssert.h"

#include <algorithm>
#include <cstring>

namespace Qv {

char const* getTypeName(std::type_info const& type)
{
    // A leading star marks types that are compared by address.
    char const* const name = type.name();
    return *name == '*' ? name + 1 : name;
}

} // namespace Qv

namespace QvSim {
namespace {

std::string const& noText()
{
    static auto const& text = *new std::string;
    return text;
}

QvEnumTable::EnumType const& noEnumeration()
{
    static auto const& enumeration = *new QvEnumTable::EnumType;
    return enumeration;
}

} // namespace

bool QvEnumTable::EnumType::takesValuesOf(std::type_info const& type) const
{
    Qv::QvAssertImplementation(
        "library/include/Qv/QvEnumTable", 99, m_type != nullptr, "Cannot add value to invalid enumeration type.\n", 0);
    // Tested again after the assertion, because the comparison below dereferences m_type.
    if (!m_type) {
        return false;
    }
    if (type != *m_type) {
        Qv::LogDebug("Unable to add value of type %s to enumeration of type %s\n", Qv::getTypeName(type),
            Qv::getTypeName(*m_type));
        return false;
    }
    return true;
}

void QvEnumTable::EnumType::addValueImpl(int value, std::string const& text)
{
    if (m_type) {
        // Both lists grow together, as one index links number and text. Repeats are kept and the
        // first match wins: after (1, A) and (1, B), the number 1 gives A, while B still gives 1.
        m_values.push_back(value);
        m_texts.push_back(text);
    }
}

bool QvEnumTable::EnumType::hasValue(int value) const
{
    return std::find(m_values.begin(), m_values.end(), value) != m_values.end();
}

std::string const& QvEnumTable::EnumType::getStringFromValue(int value) const
{
    auto const found = std::find(m_values.begin(), m_values.end(), value);
    return found != m_values.end() ? m_texts[found - m_values.begin()] : noText();
}

std::pair<bool, int> QvEnumTable::EnumType::getValueFromString(std::string const& text) const
{
    auto const found = std::find(m_texts.begin(), m_texts.end(), text);
    if (found != m_texts.end()) {
        return {true, m_values[found - m_texts.begin()]};
    }
    Qv::LogTrace(
        "QvReflection: invalid value '%s' for %s.\n", text.c_str(), m_type ? Qv::getTypeName(*m_type) : "Null type");
    // -1 may also be a registered number; only the flag tells failure.
    return {false, -1};
}

void QvEnumTable::EnumType::clearValues()
{
    m_values.clear();
    m_texts.clear();
}

// Orders by name, not address, so two type_info objects with the same name count as one type. Null
// comes before the rest.
bool QvEnumTable::TypeOfObjectSorting::operator()(std::type_info const* left, std::type_info const* right) const
{
    if (left == right || !left || !right) {
        return !left && right;
    }
    return std::strcmp(Qv::getTypeName(*left), Qv::getTypeName(*right)) < 0;
}

bool QvEnumTable::registerEnumeration(EnumType const& enumeration)
{
    // Entries are keyed by type, so a taken name shows only by a search through them;
    // try_emplace() then refuses a taken type.
    for (auto const& [type, registered] : m_enumerations) {
        if (registered.getTypeName() == enumeration.getTypeName()) {
            return false;
        }
    }
    return m_enumerations.try_emplace(enumeration.getType(), enumeration).second;
}

void QvEnumTable::unregisterEnumeration(EnumType const& enumeration)
{
    m_enumerations.erase(enumeration.getType());
}

QvEnumTable::EnumType const& QvEnumTable::getEnumeration(std::type_info const* type) const
{
    auto const found = m_enumerations.find(type);
    return found != m_enumerations.end() ? found->second : noEnumeration();
}

QvEnumTable::EnumType const& QvEnumTable::getEnumeration(std::string const& typeName) const
{
    for (auto const& [type, registered] : m_enumerations) {
        if (registered.getTypeName() == typeName) {
            return registered;
        }
    }
    return noEnumeration();
}

bool QvEnumTable::isTypeEnum(std::type_info const* type) const
{
    return m_enumerations.contains(type);
}

} // namespace QvSim
