/*
 * Looks up a section's name and category on demand and wipes a section's state so the object can
 * serve again.
 */
#include "monitoring/QvProfilingSection.h"

#include "monitoring/QvProfilerImpl.h"
#include "monitoring/QvProfilingSectionInfo.h"

namespace QvSim {

std::string QvProfilingSection::getName() const
{
    return m_info ? m_info->getName(m_alternate) : "Unknown";
}

std::string QvProfilingSection::getCategory() const
{
    return QvProfilerImpl::instance().getCategory(m_categoryId);
}

void QvProfilingSection::_clear()
{
    m_alternate = nullptr;
    m_categoryId = 0;
    m_tag = nullptr;
    m_startTime = 0;
    m_stopTime = 0;
    m_values.clear();
    m_timestamps.clear();
    m_info = nullptr;
    m_parent = nullptr;
    // Drops the list without clearing the inner sections, so takeBack() handles those first.
    m_subSections.clear();
    m_use = 0;
}

} // namespace QvSim
