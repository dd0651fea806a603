/*
 * Identifies a factory by uuid, category, type and plugin name, orders such keys, and derives a
 * missing uuid from category and type.
 */
#include "extensions/QvFactoryKey.h"

namespace QvSim {

QvFactoryKey::QvFactoryKey(
    QvUuid const& uuid, std::string const& category, std::string const& type, std::string const& pluginName)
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

bool QvFactoryKey::operator<(QvFactoryKey const& other) const
{
    // A result of 0 means equal, so the type decides only within one category, and the uuid only
    // when both match.
    if (int const order = category.compare(other.category)) {
        return order < 0;
    }
    if (int const order = type.compare(other.type)) {
        return order < 0;
    }
    return uuid < other.uuid;
}

bool QvFactoryKey::operator==(QvFactoryKey const& other) const
{
    return uuid == other.uuid;
}

QvUuid deriveKeyUuid(std::string const& category, std::string const& type)
{
    return QvUuid::createFromName(category + "_QvExtensionFactory_" + type);
}

QvUuid deriveModuleKeyUuid(std::string const& category, std::string const& type)
{
    // The middle part differs from that in deriveKeyUuid(), so the same pair gives another name
    // here.
    return QvUuid::createFromName(category + "_QvSimulatorModule_" + type);
}

void completeKeyUuid(QvFactoryKey& key)
{
    // A uuid already set is kept; without a category or type the key stays incomplete.
    if (key.uuid.isNull() && !key.category.empty() && !key.type.empty()) {
        key.uuid = deriveKeyUuid(key.category, key.type);
    }
}

} // namespace QvSim
