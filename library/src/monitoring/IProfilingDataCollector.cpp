/*
 * Gives an extension that collects profiling data an enabling input field, which is on at first,
 * and marks the profiler as dirty when that field changes. Changes count only while the collector
 * is added to the profiler and the application has one. A collector that is still added when it is
 * destroyed has the profiler forget it.
 */
#include "monitoring/IProfilingDataCollector.h"

#include "application/ApplicationContext.h"
#include "extensions/QvExtension.h"
#include "monitoring/QvProfilerImpl.h"

namespace QvSim {
namespace {

Qv::QvID const kEnableID("Enable Profiling Data Collecting");

} // namespace

IProfilingDataCollector::IProfilingDataCollector(QvExtension* extension)
    : m_enable(kEnableID, true, extension->getInputContainer())
{
    m_enable.addObserver([this](QvData::FieldBase const&) { onEnableChanged(); });
}

IProfilingDataCollector::~IProfilingDataCollector()
{
    // The profiler outlives every application: without one, no module tells the profiler that the extension is gone.
    if (m_addedToProfiler) {
        QvProfilerImpl::instance()._forget(this);
    }
}

void IProfilingDataCollector::onAddedToProfiler() {}

void IProfilingDataCollector::onRemovedFromProfiler() {}

std::string const& IProfilingDataCollector::_getExtensionName() const
{
    return m_enable.getOwnerExtension()->getName();
}

void IProfilingDataCollector::onEnableChanged() const
{
    if (!m_addedToProfiler) {
        return;
    }
    // The field may also change while the extension is outside an application, so that is checked
    // before the profiler is asked for.
    ApplicationContext const context = m_enable.getOwnerExtension()->getApplicationContext();
    if (context.isInApplication() && context.getProfiler()) {
        QvProfilerImpl::instance().setDirty();
    }
}

} // namespace QvSim
