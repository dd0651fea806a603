#pragma once

#include "Qv/QvSmartPtr.h"
#include "events/EventListenerList.h"
#include "extensions/IApplicationInternal.h"
#include "extensions/ISimulatorModule.h"
#include "extensions/QvFactoryKey.h"
#include "extensions/QvSmartInterface.h"
#include "objects/QvContentID.h"

#include <cstddef>
#include <map>
#include <set>
#include <string>
#include <utility>
#include <vector>

namespace QvSim {

class EventData;
class SystemProcessesMonitor;

} // namespace QvSim

namespace QvContent {

class Configuration;
class ConfigurationModuleSequenceController;
class ConfigurationsState;

/// Runs the configurations of an application: it activates and deactivates them as they ask for it, once a frame. Each
/// process does so on its own and tells the master, who lets the application's mode change only while all processes
/// have the same configurations active. Where they differ although they were asked for the same, the master tells them
/// what is active, and they follow. One of the application's own modules.
///
/// All processes hear of requests in editing mode only. Elsewhere requests wait, and keep no mode from changing.
///
/// A process that joins has the configurations as their files have them. All others tell it at once which are active,
/// and it follows them, also when it is the master.
class ConfigurationModule : public QvSim::ISimulatorModule, public QvSim::IApplicationInternal
{
public:
    static QvSim::QvFactoryKey const kInternalFactoryKey;

    static QvSim::QvSmartInterface<ConfigurationModule> create();

    explicit ConfigurationModule(QvSim::QvSimulatorModule* proxy);
    ~ConfigurationModule() override;

    void onAddToApplication(QvSim::QvApplication* application) override;
    void onPreUpdate(QvSim::eApplicationMode mode) override;
    void onRemoveFromApplication(QvSim::QvApplication* application) override;
    void onExtensionAdded(QvSim::QvExtension* extension) override;
    void onExtensionRemoved(QvSim::QvExtension* extension) override;
    void onApplicationModeChange(QvSim::eApplicationMode previous, QvSim::eApplicationMode next) override;

    /// True while configurations change the content, so that observers can tell their changes from others.
    bool isApplyingConfigurations() const;

    // For the sequence controller, which the application asks before its mode changes.

    bool canApplicationModeChange(QvSim::eApplicationMode previous, QvSim::eApplicationMode next);
    void doPreApplicationModeChangeAction(QvSim::eApplicationMode previous, QvSim::eApplicationMode next);

    /// Tells the master, from a slave, which configurations are active here.
    void _sendSynchronizationEvent() const;
    void _processSynchronizationEvents(QvSim::EventData const& data);
    bool _areConfigurationsSynchronized() const;

private:
    /// "Activate" and "Activated" of a configuration.
    using Status = std::pair<bool, bool>;
    /// By process.
    using Statuses = std::map<std::string, Status>;

    struct NewConfiguration
    {
        /// When it was added.
        Status status;
        /// Only what each process says first counts: it may switch configurations later.
        std::set<std::string> heardProcesses;
    };

    struct ReceivedStatus
    {
        QvSim::QvContentID configuration;
        std::string process;
        Status status;
    };

    void registerEventListeners();
    void sendStatuses() const;
    Configuration* findConfiguration(QvSim::QvContentID const& id) const;
    void followOthers();
    void leadOthers();
    bool isAnyOtherActive() const;
    void tellWhatIsActive() const;
    void readWhatIsActive(QvSim::EventData const& data);
    void followMaster();
    std::size_t countSlaves() const;
    bool hasStatusesOfLostProcesses() const;
    bool isSynchronized(QvSim::QvSmartInterface<Configuration> const& configuration, std::size_t slaveCount) const;

    Qv::QvSmartPtr<ConfigurationsState> mState;
    QvSim::QvSmartInterface<ConfigurationModuleSequenceController> mSequenceController;
    QvSim::EventListenerList mEventListeners;
    /// On the master: the statuses that the slaves have sent.
    std::map<QvSim::QvSmartInterface<Configuration>, Statuses> mStatuses;
    QvSim::QvSmartInterface<QvSim::SystemProcessesMonitor> mProcessesMonitor;
    /// Configurations have come or gone since the last frame, so the master needs all statuses again.
    bool mConfigurationsChanged = false;
    /// A slave has to send its statuses in this frame.
    bool mStatusRequested = false;
    /// Configurations that were added since the last editing mode.
    std::map<QvSim::QvSmartInterface<Configuration>, NewConfiguration> m_newConfigurations;
    /// What came from other processes since the last frame. Kept until the next one, because the configurations may
    /// come with the same events.
    std::vector<ReceivedStatus> m_receivedStatuses;
    /// In this frame the master finds out whether the others have the same configurations active.
    bool m_mustCompareStatuses = false;
    /// Whether configurations that are not in the content yet are active on the master. A restored state may show a
    /// hidden object, which comes here with a later event.
    std::vector<std::pair<QvSim::QvContentID, bool>> m_activeOnMaster;
};

} // namespace QvContent
