#pragma once

#include "application/eApplicationMode.h"
#include "monitoring/ProcessMeasurements.h"
#include "monitoring/QvProcessID.h"

#include <cstdint>
#include <string>

namespace QvSim {

class EventData;
class QvApplication;

} // namespace QvSim

namespace QvSim::Monitoring {

/// What a process tells the others about itself every few seconds. A plain value.
class QvProcessInfo
{
public:
    /// The record of this process. Times are in seconds since the epoch; the application may be null.
    static QvProcessInfo currentProcess(QvApplication* application, std::int64_t lastDataTime,
        std::int64_t lastEventTime, std::uint64_t knownProcessesCount);

    EventData toEventData() const;
    /// What cannot be read keeps its default.
    static QvProcessInfo fromEventData(EventData const& data);

    QvProcessID const& getProcessID() const { return m_processID; }

    std::string const& getProcessName() const { return m_processName; }

    bool isMaster() const { return m_master; }

    std::string getNodeName() const { return m_nodeName; }

    eApplicationMode getApplicationMode() const { return m_applicationMode; }

    bool isPaused() const { return m_paused; }

    double getCycleTime() const { return m_cycleTime; }

    bool isDataChannelAlive() const { return m_dataChannelAlive; }

    bool isReceivingEvents() const { return m_receivingEvents; }

    std::uint64_t getKnownProcessesCount() const { return m_knownProcessesCount; }

    /// Seconds since the epoch.
    std::int64_t getLastUpdateTime() const { return m_lastUpdateTime; }

    std::string const& getDataStorePath() const { return m_dataStorePath; }

    ProcessMeasurements const& getCycleMeasurements() const { return m_cycleMeasurements; }

    ProcessMeasurements const& getWaitMeasurements() const { return m_waitMeasurements; }

    ProcessMeasurements const& getAppUpdateMeasurements() const { return m_appUpdateMeasurements; }

    ProcessMeasurements const& getRepeatedFramesMeasurements() const { return m_repeatedFramesMeasurements; }

    ProcessMeasurements const& getSkippedFramesMeasurements() const { return m_skippedFramesMeasurements; }

    void setCycleMeasurements(ProcessMeasurements const& value) { m_cycleMeasurements = value; }

    void setWaitMeasurements(ProcessMeasurements const& value) { m_waitMeasurements = value; }

    void setAppUpdateMeasurements(ProcessMeasurements const& value) { m_appUpdateMeasurements = value; }

    void setRepeatedFramesMeasurements(ProcessMeasurements const& value) { m_repeatedFramesMeasurements = value; }

    void setSkippedFramesMeasurements(ProcessMeasurements const& value) { m_skippedFramesMeasurements = value; }

    bool isCurrentProcess() const;

    /// In spite of the name copies everything, the measurements too. Only the time becomes the present one: the clock
    /// of the other machine may differ.
    void copyProcessInfoOnly(QvProcessInfo const& other);

private:
    QvProcessID m_processID;
    std::string m_processName;
    bool m_master = false;
    std::string m_nodeName;
    eApplicationMode m_applicationMode = eApplicationMode::kSimulating;
    bool m_paused = false;
    double m_cycleTime = 0;
    bool m_dataChannelAlive = false;
    bool m_receivingEvents = false;
    std::uint64_t m_knownProcessesCount = 0;
    std::int64_t m_lastUpdateTime = 0;
    std::string m_dataStorePath;
    ProcessMeasurements m_cycleMeasurements;
    ProcessMeasurements m_waitMeasurements;
    ProcessMeasurements m_appUpdateMeasurements;
    ProcessMeasurements m_repeatedFramesMeasurements;
    ProcessMeasurements m_skippedFramesMeasurements;
};

} // namespace QvSim::Monitoring
