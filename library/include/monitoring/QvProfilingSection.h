#pragma once

#include "Qv/QvArray.h"

#include <cstdint>
#include <functional>
#include <map>
#include <string>

namespace QvSim {

class QvProfilingSectionInfo;
class QvProfilingSectionInfoAlternate;

/// One measured run of a section, with the sections that ran inside it. It belongs to the pool of the thread that
/// measured it; collectors may read it only while they are called.
class QvProfilingSection
{
public:
    using Values = std::map<std::string, double, std::less<>>;

    /// "Unknown" without a description.
    std::string getName() const;
    std::string getCategory() const;

    /// What the measuring code passed along.
    void* getTag() const { return m_tag; }

    // Times are seconds on the process clock (Qv::QvTimer::now).
    double getStartTime() const { return m_startTime; }

    double getStopTime() const { return m_stopTime; }

    Values const& getValues() const { return m_values; }

    Values const& getTimestamps() const { return m_timestamps; }

    QvProfilingSectionInfo const* getInfo() const { return m_info; }

    /// In the order in which they ended.
    Qv::QvArray<QvProfilingSection*> const& getSubSections() const { return m_subSections; }

    /// Makes it ready for its next use.
    void _clear();

private:
    friend class QvProfilerImpl;

    QvProfilingSectionInfoAlternate const* m_alternate = nullptr;
    std::uint64_t m_categoryId = 0;
    void* m_tag = nullptr;
    double m_startTime = 0;
    double m_stopTime = 0;
    Values m_values;
    Values m_timestamps;
    QvProfilingSectionInfo const* m_info = nullptr;
    QvProfilingSection* m_parent = nullptr;
    Qv::QvArray<QvProfilingSection*> m_subSections;
    /// Tells this use of the object from earlier and later ones.
    std::uint64_t m_use = 0;
};

} // namespace QvSim
