#pragma once

#include "Qv/QvID.h"
#include "QvPlatform/Mutex.h"

#include <atomic>
#include <cstdint>
#include <map>
#include <string>

namespace QvSim {

class QvProfilingSectionInfoAlternate;

/// The description of a registered section. The profiler makes it and keeps it until the process ends. Any thread may
/// read; what others may still add to is answered as a copy.
class QvProfilingSectionInfo
{
public:
    using Descriptions = std::map<std::string, std::string>;

    /// The lock is the one that guards all registrations.
    QvProfilingSectionInfo(Qv::QvID const& key, std::string const& name, std::string const& category,
        std::string const& description, QvPlatform::Mutex& lock);

    Qv::QvID const& getKey() const { return m_key; }

    /// The alternate's name, or the section's own for null and for one that is no longer registered.
    std::string getName(QvProfilingSectionInfoAlternate const* alternate = nullptr) const;

    std::string const& getDescription() const { return m_description; }

    /// 0 when the section has no category of its own.
    std::uint64_t getCategoryId() const { return m_categoryId; }

    std::string const& getCategory() const { return m_category; }

    Descriptions getValueDescriptions() const;
    Descriptions getTimestampDescriptions() const;

private:
    friend class QvProfilerImpl;

    Qv::QvID m_key;
    std::string m_name;
    std::string m_description;
    std::uint64_t m_categoryId;
    std::string m_category;
    Descriptions m_valueDescriptions;
    Descriptions m_timestampDescriptions;
    std::map<QvProfilingSectionInfoAlternate const*, std::string> m_alternateNames;
    /// Spares the recording threads the look-up. Sections without a category can always be recorded.
    std::atomic<bool> m_canRecord;
    QvPlatform::Mutex& m_lock;
};

} // namespace QvSim
