/*
 * Keeps what is common to all uses of a profiled section, and hands out copies of its names and
 * descriptions under a mutex supplied from outside.
 */
#include "monitoring/QvProfilingSectionInfo.h"

#include <functional>
#include <mutex>

namespace QvSim {

// An empty category gives id 0 and sets m_canRecord; any other is identified by its hash. The null
// alternate maps to the plain name.
QvProfilingSectionInfo::QvProfilingSectionInfo(Qv::QvID const& key, std::string const& name,
    std::string const& category, std::string const& description, QvPlatform::Mutex& lock)
    : m_key(key)
    , m_name(name)
    , m_description(description)
    , m_categoryId(category.empty() ? 0 : std::hash<std::string>()(category))
    , m_category(category)
    , m_alternateNames{{nullptr, name}}
    , m_canRecord(category.empty())
    , m_lock(lock)
{
}

std::string QvProfilingSectionInfo::getName(QvProfilingSectionInfoAlternate const* alternate) const
{
    std::lock_guard const lock(m_lock);
    auto const found = m_alternateNames.find(alternate);
    // An unregistered alternate falls back to the plain name.
    return found != m_alternateNames.end() ? found->second : m_name;
}

QvProfilingSectionInfo::Descriptions QvProfilingSectionInfo::getValueDescriptions() const
{
    std::lock_guard const lock(m_lock);
    return m_valueDescriptions;
}

QvProfilingSectionInfo::Descriptions QvProfilingSectionInfo::getTimestampDescriptions() const
{
    std::lock_guard const lock(m_lock);
    return m_timestampDescriptions;
}

} // namespace QvSim
