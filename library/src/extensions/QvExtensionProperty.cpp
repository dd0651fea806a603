#include "extensions/QvExtensionProperty.h"

namespace QvSim {

namespace {

using Property = QvExtensionProperty::_Property;

Property* findProperty(const QvFactoryKey& key, const std::string& name)
{
    for (Property& property : QvExtensionProperty::_getProperties())
        if (property.key == key && property.name == name)
            return &property;
    return nullptr;
}

bool setProperty(const Property& value)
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
    const QvFactoryKey& key, const std::string& name, std::int32_t defaultValue)
{
    const Property* property = findProperty(key, name);
    return property && property->kind == kIntegerProperty ? property->integerValue : defaultValue;
}

std::string QvExtensionProperty::getFactoryProperty(
    const QvFactoryKey& key, const std::string& name, const std::string& defaultValue)
{
    const Property* property = findProperty(key, name);
    return property && property->kind == kTextProperty ? property->textValue : defaultValue;
}

bool QvExtensionProperty::setFactoryProperty(const QvFactoryKey& key, const std::string& name, std::int32_t value)
{
    return setProperty({key, name, kIntegerProperty, value, ""});
}

bool QvExtensionProperty::setFactoryProperty(const QvFactoryKey& key, const std::string& name, const std::string& value)
{
    return setProperty({key, name, kTextProperty, 0, value});
}

Qv::QvArray<QvFactoryKey> QvExtensionProperty::getFactories(const std::string& name, std::int32_t mask)
{
    Qv::QvArray<QvFactoryKey> keys;
    for (const Property& property : _getProperties())
        if (property.name == name && (property.integerValue & mask) != 0)
            keys.insert(keys.end(), property.key);
    return keys;
}

Qv::QvArray<QvFactoryKey> QvExtensionProperty::filterFactories(
    const Qv::QvArray<QvFactoryKey>& keys, const std::string& name, std::int32_t mask)
{
    Qv::QvArray<QvFactoryKey> result = keys;
    for (const Property& property : _getProperties())
        if (property.name == name && (property.integerValue & mask) == 0)
            result.eraseOnce(property.key);
    return result;
}

Qv::QvArray<QvExtensionProperty::_Property>& QvExtensionProperty::_getProperties()
{
    static auto& properties = *new Qv::QvArray<_Property>;
    return properties;
}

} // namespace QvSim
