#pragma once

#include "Qv/QvArray.h"
#include "QvData/Field.h"

#include <cstdint>
#include <string>

namespace QvSim {

class QvExtension;
class QvProfilingSection;

/// What the implementation of an extension derives from, beside IExtension, to receive the profiler's measurements.
/// The profiler knows it while the extension is in an application, and measures only while at least one collector's
/// input "Enable Profiling Data Collecting" is on. All hooks run on the simulation thread.
class IProfilingDataCollector
{
public:
    virtual ~IProfilingDataCollector();

    /// At the end of a measured frame, once for each thread that measured something: its finished outermost sections in
    /// the order in which they ended. All is valid only during the call. Collectors that are switched off are called
    /// as well while another one is on.
    virtual void collectProfilingData(std::uint64_t threadId, Qv::QvArray<QvProfilingSection*> const& sections) = 0;
    virtual void onAddedToProfiler();
    virtual void onRemovedFromProfiler();

protected:
    explicit IProfilingDataCollector(QvExtension* extension);

private:
    friend class QvProfilerImpl;

    std::string const& _getExtensionName() const;
    void onEnableChanged() const;

    QvData::Field<bool> m_enable;
    bool m_addedToProfiler = false;
};

} // namespace QvSim
