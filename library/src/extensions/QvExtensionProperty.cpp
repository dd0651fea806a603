/*
 * Stores named integer or text values for factory keys in one list for the whole process. Setting
 * overwrites the entry with the same key and name, so that a pair occurs once, and reading falls
 * back to the caller's default. Two further queries treat the integers as bit masks to select
 * keys. Searches are linear and take no lock.
 */
#include "extensions/QvExtensionProperty.h"

namespace QvSim {

namespace {

using Property = QvExtensionProperty::_Property;

// The result points into the shared list, so it is used at once and not kept.
Property* findProperty(QvFactoryKey const& key, std::string const& name)
{
    for (Property& property : QvExtensionProperty::_getProperties()) {
        if (property.key == key && property.name == name) {
            return &property;
        }
    }
    return nullptr;
}

// True if an entry was replaced, false if one was added. The kind is replaced as well, so an
// integer property can become a text one.
bool setProperty(Property const& value)
{
    if (Property* property = findProperty(value.key, value.name)) {
        property->kind = value.kind;
        property->integerValue = value.integerValue;
        property->textValue = value.textValue;
        return true;
    }
    auto& properties = QvExtensionProperty::_getProperties();
    properties.insert(properties.end(), value);
    return false;
}

} // namespace

std::int32_t QvExtensionProperty::getFactoryProperty(
    QvFactoryKey const& key, std::string const& name, std::int32_t defaultValue)
{
    Property const* property = findProperty(key, name);
    // A property of the other kind counts as missing.
    return property && property->kind == kIntegerProperty ? property->integerValue : defaultValue;
}

std::string QvExtensionProperty::getFactoryProperty(
    QvFactoryKey const& key, std::string const& name, std::string const& defaultValue)
{
    Property const* property = findProperty(key, name);
    return property && property->kind == kTextProperty ? property->textValue : defaultValue;
}

bool QvExtensionProperty::setFactoryProperty(QvFactoryKey const& key, std::string const& name, std::int32_t value)
{
    return setProperty({key, name, kIntegerProperty, value, ""});
}

bool QvExtensionProperty::setFactoryProperty(QvFactoryKey const& key, std::string const& name, std::string const& value)
{
    // The integer of a text property is 0, so no mask matches it.
    return setProperty({key, name, kTextProperty, 0, value});
}

// One common bit is enough: a value of 6 is found with mask 2, but not with mask 1.
Qv::QvArray<QvFactoryKey> QvExtensionProperty::getFactories(std::string const& name, std::int32_t mask)
{
    Qv::QvArray<QvFactoryKey> keys;
    for (Property const& property : _getProperties()) {
        if (property.name == name && (property.integerValue & mask) != 0) {
            keys.insert(keys.end(), property.key);
        }
    }
    return keys;
}

// Drops only keys whose property has no bit of the mask, such as value 4 with mask 3. Keys without
// the property stay, whereas getFactories() leaves them out.
Qv::QvArray<QvFactoryKey> QvExtensionProperty::filterFactories(
    Qv::QvArray<QvFactoryKey> const& keys, std::string const& name, std::int32_t mask)
{
    Qv::QvArray<QvFactoryKey> result = keys;
    for (Property const& property : _getProperties()) {
        if (property.name == name && (property.integerValue & mask) == 0) {
            result.eraseOnce(property.key);
        }
    }
    return result;
}

Qv::QvArray<QvExtensionProperty::_Property>& QvExtensionProperty::_getProperties()
{
    // Made on first use and never destroyed, so it can be used during static initialisation and
    // destruction.
    static auto& properties = *new Qv::QvArray<_Property>;
    return properties;
}

} // namespace QvSim
