#include "monitoring/QvScopedProfilingSection.h"

#include "QvPlatform/Log.h"
#include "monitoring/QvProfilerImpl.h"
#include "monitoring/QvProfilingSectionInfo.h"

namespace QvSim {

QvScopedProfilingSection::QvScopedProfilingSection(
    QvProfilingSectionInfo const* info, QvProfilingSectionInfoAlternate const* alternate, void* tag)
{
    begin(info, alternate, tag);
}

// Whatever stands behind the interface, it measures with the one profiler of the process.
QvScopedProfilingSection::QvScopedProfilingSection(
    Profiler* profiler, QvProfilingSectionInfo const* info, QvProfilingSectionInfoAlternate const* alternate, void* tag)
{
    if (profiler) {
        begin(info, alternate, tag);
    } else if (Qv::LogGetLevel() >= Qv::eLogTrace) {
        Qv::LogTrace("QvScopedProfilingSection constructor: Provided Profiler for section '%s' is not valid.\n",
            info ? info->getName().c_str() : "");
    }
}

QvScopedProfilingSection::~QvScopedProfilingSection()
{
    auto& profiler = QvProfilerImpl::instance();
    if (!profiler.isProfilingEnabled()) {
        return;
    }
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

void QvScopedProfilingSection::begin(
    QvProfilingSectionInfo const* info, QvProfilingSectionInfoAlternate const* alternate, void* tag)
{
    auto& profiler = QvProfilerImpl::instance();
    if (!profiler.isProfilingEnabled()) {
        return;
    }
    m_savedCategory = profiler.getCurrentCategory();
    m_section = profiler.beginSection(info, alternate, tag);
    if (m_section) {
        m_use = QvProfilerImpl::_getUse(m_section);
    }
}

} // namespace QvSim
