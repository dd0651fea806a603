/*
 * Keeps interface factories in order of registration and picks one for an object. An entry for the
 * object's exact type comes first; otherwise an entry whose usability test accepts the object is
 * used.
 */
#include "Qv/QvNamePathBaseInterfaceRegistry.h"

#include "Qv/QvEnumTable.h"

#include <algorithm>

namespace Qv {

QvNamePathBaseInterfaceRegistry& QvNamePathBaseInterfaceRegistry::instance()
{
    static auto& registry = *new QvNamePathBaseInterfaceRegistry;
    return registry;
}

bool QvNamePathBaseInterfaceRegistry::registerInterface(
    std::type_info const& type, Factory factory, UsabilityTest isUsable)
{
    // Tried once, so that a factory yielding null is not registered.
    if (!factory()) {
        return false;
    }
    m_entries.push_back({getTypeName(type), {factory, isUsable}});
    return true;
}

bool QvNamePathBaseInterfaceRegistry::unregisterInterface(std::type_info const& type, Factory factory, UsabilityTest)
{
    // The usability test is not compared; type and factory identify the entry.
    auto const found = std::find_if(m_entries.begin(), m_entries.end(),
        [&](Entry const& entry) { return entry.typeName == getTypeName(type) && entry.info.factory == factory; });
    if (found == m_entries.end()) {
        return false;
    }
    m_entries.erase(found);
    return true;
}

QvNamePathBaseInterface* QvNamePathBaseInterfaceRegistry::_find(QvBase* object) const
{
    if (!object) {
        return nullptr;
    }
    char const* const typeName = getTypeName(typeid(*object));
    // Runs backwards, so the latest registration wins.
    for (Entry const* entry = m_entries.end(); entry != m_entries.begin();) {
        if ((--entry)->typeName == typeName) {
            return entry->info.factory();
        }
    }
    for (Entry const* entry = m_entries.end(); entry != m_entries.begin();) {
        if ((--entry)->info.isUsable(object)) {
            return entry->info.factory();
        }
    }
    return nullptr;
}

} // namespace Qv
