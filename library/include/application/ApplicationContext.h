#pragma once

#include "application/ApplicationContextData.h"

#include <functional>

namespace QvSim {

/// The handle through which extensions, modules and services reach the application that they live in. Copies share the
/// application's data. A context outside any application is detached: it answers fixed defaults. Where a service is
/// missing, the getters marked so answer a null object that logs and does nothing, so callers need not test.
///
/// Any thread may read; see ApplicationContextData. The services end with the application, but for the event manager:
/// other threads must not be in a call to one of them then.
class ApplicationContext
{
public:
    /// Detached.
    ApplicationContext() = default;
    explicit ApplicationContext(std::shared_ptr<ApplicationContextData> data);
    ApplicationContext(ApplicationContext const&) = default;
    ApplicationContext& operator=(ApplicationContext const&) = default;
    virtual ~ApplicationContext();

    /// True between the application's start and its end, also for contexts that outlive it.
    bool isInApplication() const
    {
        return m_data ? m_data->m_inApplication.load() : ApplicationContextData::kDefaultInApplication;
    }

    /// Hertz.
    double getSimulationFrameRate() const;
    /// Seconds.
    double getSimulationTimeStep() const;
    double getSimulationTime() const;
    /// From the previous frame to this one.
    double getCycleTime() const;
    /// The part of the cycle time in which the application waited to hold the frame rate.
    double getWaitTime() const;
    /// The part of the cycle time that the application spent in QvApplication::update(), also waiting.
    double getApplicationUpdateTime() const;
    std::uint32_t getFrame() const;

    eApplicationMode getApplicationMode() const
    {
        return m_data ? m_data->m_applicationMode.load() : ApplicationContextData::kDefaultApplicationMode;
    }

    eSynchronizationMode getSyncMode() const;
    bool isPaused() const;
    /// In simulating mode and not paused.
    bool isSimulationRunning() const;

    /// True while the application runs its modules.
    bool isProcessingUpdate() const
    {
        return m_data ? m_data->m_processingUpdate.load() : ApplicationContextData::kDefaultProcessingUpdate;
    }

    /// A detached context answers the calling thread.
    std::uint64_t getSimulationThreadID() const;
    std::string getNodeName() const;

    /// Null where the application has none.
    ErrorManager* getErrorManager() const;
    ControlPresetsManager* getControlPresetsManager() const;

    Profiler* getProfiler() const { return m_data ? m_data->m_profiler : nullptr; }

    MetricsManager* getMetricsManager() const;
    std::shared_ptr<ConsoleService> getConsoleService() const;

    /// Never null.
    EventManager* getEventManager() const;
    QvContent::KeyFrameManager* getKeyFrameManager() const;
    KinematicRecorder* getKinematicRecorder() const;
    SimulatorMonitor* getSimulatorMonitor() const;
    RoleSeatManager* getRoleSeatManager() const;
    RemoteAccessManager* getRemoteAccessManager() const;
    UnitSystem* getUnitSystem() const;
    RenderingService* getRenderingService() const;

    std::shared_ptr<ApplicationContextData> getData() const { return m_data; }

    /// Hands the function to the simulation thread, which calls it before or after the modules of a frame, never
    /// while they run. Any thread may call. Without a running application the function is called at once on the calling
    /// thread, which waits a moment if the application is just ending, or if another thread still calls a function that
    /// came too late. Never throws what the function throws: that is logged.
    void executeLater(std::function<void()> function) const;

private:
    std::shared_ptr<ApplicationContextData> m_data;
};

} // namespace QvSim
