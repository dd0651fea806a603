/*
 * Describes the state of one process so that others can show it. currentProcess fills a
 * description from the running application, toEventData and fromEventData carry it between
 * processes, and copyProcessInfoOnly takes over a received one. Writer and reader must name the
 * same fields in the same order, as the data holds no field names.
 */
#include "monitoring/QvProcessInfo.h"

#include "QvPlatform/File.h"
#include "QvPlatform/Process.h"
#include "application/ApplicationContext.h"
#include "application/QvApplication.h"
#include "events/EventData.h"

#include <ctime>

namespace QvSim::Monitoring {
namespace {

/// Seconds without a sign of life after which a channel counts as silent.
constexpr std::int64_t kSilence = 3;

} // namespace

QvProcessInfo QvProcessInfo::currentProcess(QvApplication* application, std::int64_t lastDataTime,
    std::int64_t lastEventTime, std::uint64_t knownProcessesCount)
{
    QvProcessInfo info;
    info.m_processID = QvProcessID::currentProcessID();
    info.m_processName = QvPlatform::File(Process::getProcessFileName()).getBaseName();
    // Without an application its fields keep their defaults; the process and channel fields are
    // still filled in.
    if (application) {
        ApplicationContext const& context = application->getApplicationContext();
        info.m_master = application->isMaster();
        info.m_applicationMode = application->getApplicationMode();
        info.m_paused = application->isPaused();
        info.m_cycleTime = context.getCycleTime();
        info.m_nodeName = context.getNodeName();
        info.m_dataStorePath = application->getDataStorePath();
    }
    std::int64_t const now = std::time(nullptr);
    info.m_knownProcessesCount = knownProcessesCount;
    info.m_lastUpdateTime = now;
    // Three seconds still count as alive: at time 100, data from 97 passes and data from 96 does
    // not.
    info.m_dataChannelAlive = now - lastDataTime <= kSilence;
    info.m_receivingEvents = now - lastEventTime <= kSilence;
    return info;
}

EventData QvProcessInfo::toEventData() const
{
    EventData data;
    // A field added here must be added at the same place in fromEventData, or all that follow are
    // misread.
    data << m_processID.getHostName() << m_processID.getProcessID() << m_processName << m_master
         << static_cast<std::int32_t>(m_applicationMode) << m_paused << m_cycleTime << m_nodeName << m_dataChannelAlive
         << m_receivingEvents << m_knownProcessesCount << m_lastUpdateTime << m_dataStorePath;
    for (ProcessMeasurements const* const measurements : {&m_cycleMeasurements, &m_waitMeasurements,
             &m_appUpdateMeasurements, &m_repeatedFramesMeasurements, &m_skippedFramesMeasurements}) {
        measurements->appendToEventData(data);
    }
    return data;
}

QvProcessInfo QvProcessInfo::fromEventData(EventData const& data)
{
    std::string hostName;
    std::int32_t processID = 0;
    std::int32_t mode = 0;
    // Host and number are read into locals first, since QvProcessID is built from both at once.
    data >> hostName >> processID;

    QvProcessInfo info;
    info.m_processID = QvProcessID(hostName, processID);
    data >> info.m_processName >> info.m_master >> mode >> info.m_paused >> info.m_cycleTime >> info.m_nodeName >>
        info.m_dataChannelAlive >> info.m_receivingEvents >> info.m_knownProcessesCount >> info.m_lastUpdateTime >>
        info.m_dataStorePath;
    info.m_applicationMode = static_cast<eApplicationMode>(mode);
    // Same order as the list in toEventData.
    for (ProcessMeasurements* const measurements : {&info.m_cycleMeasurements, &info.m_waitMeasurements,
             &info.m_appUpdateMeasurements, &info.m_repeatedFramesMeasurements, &info.m_skippedFramesMeasurements}) {
        measurements->extractFromEventData(data);
    }
    return info;
}

bool QvProcessInfo::isCurrentProcess() const
{
    return m_processID == QvProcessID::currentProcessID();
}

void QvProcessInfo::copyProcessInfoOnly(QvProcessInfo const& other)
{
    *this = other;
    // Replaces the sender's time by the local one, so the age of the information does not depend
    // on the clocks of two hosts agreeing.
    m_lastUpdateTime = std::time(nullptr);
}

} // namespace QvSim::Monitoring
