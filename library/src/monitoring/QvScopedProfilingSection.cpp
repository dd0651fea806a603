/*
 * Ties a profiling section to a scope. begin() remembers the current category and opens a section,
 * the add methods write to it while it is open, and end() closes it and restores the category. A
 * null section, as for a filtered scope, turns the add methods into no-ops.
 */
#include "monitoring/QvScopedProfilingSection.h"

#include "QvPlatform/Log.h"
#include "monitoring/QvProfilerImpl.h"
#include "monitoring/QvProfilingSectionInfo.h"

namespace QvSim {

constinit std::atomic<std::uint32_t> QvScopedProfilingSection::s_measurement = 0;

void QvScopedProfilingSection::reportMissingProfiler(QvProfilingSectionInfo const* info)
{
    // Checked first because getName() takes a lock and copies a string.
    if (Qv::LogGetLevel() >= Qv::eLogTrace) {
        Qv::LogTrace("QvScopedProfilingSection constructor: Provided Profiler for section '%s' is not valid.\n",
            info ? info->getName().c_str() : "");
    }
}

void QvScopedProfilingSection::begin(
    QvProfilingSectionInfo const* info, QvProfilingSectionInfoAlternate const* alternate, void* tag)
{
    auto& profiler = QvProfilerImpl::instance();
    m_savedCategory = profiler.getCurrentCategory();
    m_section = profiler.beginSection(info, alternate, tag);
    if (m_section) {
        // Section objects are reused, so this number goes with the pointer in each later call to
        // tell one use from another.
        m_use = QvProfilerImpl::_getUse(m_section);
    }
}

void QvScopedProfilingSection::end()
{
    auto& profiler = QvProfilerImpl::instance();
    if (m_section) {
        profiler._endSection(m_section, m_use);
    }
    // Also without a section of its own: values after a scope that was filtered out reach the section around it again.
    profiler.setCurrentCategory(m_savedCategory);
}

void QvScopedProfilingSection::addTimestamp(std::string_view name)
{
    if (m_section) {
        QvProfilerImpl::instance()._addTimestamp(m_section, m_use, name);
    }
}

void QvScopedProfilingSection::addValue(std::string_view name, double value)
{
    if (m_section) {
        QvProfilerImpl::instance()._addValue(m_section, m_use, name, value);
    }
}

} // namespace QvSim
