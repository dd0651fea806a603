#pragma once

#include "Qv/SharedListeners.h"
#include "QvPlatform/Mutex.h"
#include "QvPlatform/Timer.h"
#include "application/SimulatorMonitor.h"
#include "events/EventId.h"
#include "events/EventListener.h"
#include "extensions/IApplicationInternal.h"
#include "extensions/ISimulatorModule.h"
#include "extensions/QvFactoryKey.h"
#include "extensions/QvSmartInterface.h"
#include "monitoring/ProcessMeasurements.h"
#include "monitoring/QvProcessID.h"
#include "monitoring/QvProcessInfo.h"

#include <atomic>
#include <cstdint>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <vector>

namespace QvSim {

class EventData;
class NetworkConfiguration;

} // namespace QvSim

namespace QvSim::Monitoring {

/// Tells the other processes of the simulator every two seconds that this one is alive, and keeps what they tell: who
/// is alive, whether all expected applications are ready, and who holds the data store. One of the application's own
/// modules.
///
/// Belongs to the simulation thread; any thread may register listeners.
class ProcessMonitorModule : public ISimulatorModule, public IApplicationInternal, public SimulatorMonitor
{
public:
    static QvFactoryKey const kInternalFactoryKey;
    static EventId const kSpontaneousAliveNoticeEvent;

    static QvSmartInterface<ProcessMonitorModule> create();

    explicit ProcessMonitorModule(QvSimulatorModule* proxy);
    ~ProcessMonitorModule() override;

    void onAddToApplication(QvApplication* application) override;
    void onUpdate(eApplicationMode mode) override;
    void onRemoveFromApplication(QvApplication* application) override;
    void onExtensionAdded(QvExtension* extension) override;
    void onExtensionRemoved(QvExtension* extension) override;

    unsigned long getApplicationCount() override;
    void setApplicationCount(unsigned long count) override;
    bool areAllApplicationsReady() override;
    std::string getDataStoreNode() override;
    bool isMaster() override;
    bool isDataStoreNode() override;
    void registerListener(Listener* listener) override;
    void unregisterListener(Listener* listener) override;

    /// Call it when the data store path of this process has changed.
    void updateDataStoreNode();

    /// True from the end of this process's network until the process has announced itself in the next one. Then the
    /// others hear of everything that it has.
    bool isAboutToRejoin() const { return m_isAboutToRejoin; }

private:
    /// A process that is alive, and when it was last heard from. The record holds whole seconds only.
    struct AliveProcess
    {
        QvProcessInfo info;
        Timer::Time heard;
    };

    void _handleSpontaneousAliveNotice(EventData const& data);
    void _updateApplicationsReadyStatus();
    void _setDataStore(QvProcessID const& id);
    void _fireEventProcessesAliveChanged() const;
    std::vector<QvProcessInfo> getProcesses() const;
    void tellListenersOfReadiness();
    bool takeUntold(Listener* listener);
    void announceNewApplication(QvProcessInfo const& peer);
    EventData writeNotice(QvProcessInfo const& info);
    void checkForGap(QvProcessID const& sender, EventData const& notice);
    void meetAgain(QvProcessID const& process);
    void onMeetAgain(EventData const& data);
    void accumulateFrame();
    void generateMeasurements(QvProcessInfo& info);
    void sendAliveNotice(double elapsed);
    void recreateSilentEventChannel(double elapsed);
    void leave();

    std::map<QvProcessID, AliveProcess> m_processes;
    Timer::Timer m_noticeTimer;
    EventListener m_noticeListener;
    EventListener m_meetAgainListener;
    QvSmartInterface<NetworkConfiguration> m_networkConfiguration;
    std::uint64_t m_expectedApplicationCount = 1;
    /// For each process that was ever heard from: how many processes it knows itself. All are ready when as many as
    /// expected know at least that many.
    std::map<QvProcessID, std::uint64_t> m_knownCounts;
    bool m_newApplicationAnnounced = false;
    bool m_isAboutToRejoin = false;
    /// The number of this process's last alive notice.
    std::uint32_t m_noticeNumber = 0;
    /// The number of the last notice from each of the others. When the next one is missing, the network has dropped it,
    /// and other events with it.
    std::map<QvProcessID, std::uint32_t> m_heardNumbers;
    /// Processes that this one knows, but one of the two has missed events of the other: the network has dropped them,
    /// or this process has changed its network. Each stays here until it receives events again. Some may have ended.
    std::set<QvProcessID> m_cutOffPeers;
    /// Seconds until the event channel is made anew, while no other process has been heard from.
    double m_eventChannelCountdown;
    std::atomic<bool> m_allApplicationsReady = false;
    /// When this process heard of another one for the first time.
    std::optional<Timer::Time> m_firstNotice;
    /// Empty while no process with a data store is known, and on a slave that may not have heard of the master yet.
    std::optional<QvProcessID> m_dataStoreNode;
    bool m_isNodeMaster = false;
    ProcessMeasurements m_cycleMeasurements;
    ProcessMeasurements m_waitMeasurements;
    ProcessMeasurements m_appUpdateMeasurements;
    ProcessMeasurements m_repeatedFramesMeasurements;
    ProcessMeasurements m_skippedFramesMeasurements;
    std::uint32_t m_lastFrame = 0;
    bool m_firstUpdateDone = false;
    Qv::SharedListeners<Listener> m_listeners;
    /// Listeners that have not been told yet that all applications are ready.
    std::set<Listener*> m_untoldListeners;
    /// Guards m_untoldListeners.
    QvPlatform::Mutex m_untoldMutex;
};

} // namespace QvSim::Monitoring
