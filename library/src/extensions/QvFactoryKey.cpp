#include "extensions/QvFactoryKey.h"

namespace QvSim {

QvFactoryKey::QvFactoryKey(
    const QvUuid& uuid, const std::string& category, const std::string& type, const std::string& pluginName)
    : uuid(uuid)
    , category(category)
    , type(type)
    , pluginName(pluginName)
{
}

bool QvFactoryKey::isComplete() const
{
    return !uuid.isNull() && !category.empty() && !type.empty();
}

std::string QvFactoryKey::toString() const
{
    return category + "." + type + " {" + uuid.toString() + "}";
}

bool QvFactoryKey::operator<(const QvFactoryKey& other) const
{
    if (const int order = category.compare(other.category))
        return order < 0;
    if (const int order = type.compare(other.type))
        return order < 0;
    return uuid < other.uuid;
}

bool QvFactoryKey::operator==(const QvFactoryKey& other) const
{
    return uuid == other.uuid;
}

QvUuid deriveKeyUuid(const std::string& category, const std::string& type)
{
    return QvUuid::createFromName(category + "_QvExtensionFactory_" + type);
}

QvUuid deriveModuleKeyUuid(const std::string& category, const std::string& type)
{
    return QvUuid::createFromName(category + "_QvSimulatorModule_" + type);
}

void completeKeyUuid(QvFactoryKey& key)
{
    if (key.uuid.isNull() && !key.category.empty() && !key.type.empty())
        key.uuid = deriveKeyUuid(key.category, key.type);
}

} // namespace QvSim
