#pragma once

#include "application/eApplicationMode.h"
#include "application/eSynchronizationMode.h"

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

namespace QvContent {

class KeyFrameManager;

} // namespace QvContent

namespace QvSim {

class ConsoleService;
class ControlPresetsManager;
class ErrorManager;
class EventManager;
class ExecuteLaterManager;
class ExtensionBroadcasterImplementation;
class KinematicRecorder;
class MetricsManager;
class Profiler;
class Python3Manager;
class QvSimulationFileManager;
class RemoteAccessManager;
class RenderingService;
class RoleSeatManager;
class SimulatorMonitor;
class UnitSystem;

/// The state of one application that its extensions, modules and services share. The application and every
/// ApplicationContext bound to it own the data together, so it outlives the application; the services that it points to
/// belong to the application. Written on the simulation thread only. Other threads read the atomic values and accept
/// that they change between frames.
class ApplicationContextData
{
public:
    ApplicationContextData();
    ~ApplicationContextData();

    ApplicationContextData(ApplicationContextData const&) = delete;
    ApplicationContextData& operator=(ApplicationContextData const&) = delete;

    /// What a context outside any application answers.
    static constexpr bool kDefaultInApplication = false;
    static constexpr double kDefaultFrameRate = 60.0;
    static constexpr double kDefaultTime = 0.0;
    static constexpr std::uint32_t kDefaultFrame = 0;
    static constexpr eApplicationMode kDefaultApplicationMode = eApplicationMode::kEditing;
    static constexpr eSynchronizationMode kDefaultSyncMode = eSynchronizationMode::kSyncOff;
    static constexpr bool kDefaultPaused = false;
    static constexpr bool kDefaultProcessingUpdate = false;

    std::atomic<std::uint32_t> m_frame = kDefaultFrame;
    std::atomic<bool> m_paused = kDefaultPaused;
    std::atomic<bool> m_processingUpdate = kDefaultProcessingUpdate;
    std::atomic<double> m_frameRate = kDefaultFrameRate;
    std::atomic<double> m_simulationTime = kDefaultTime;
    std::atomic<double> m_cycleTime = kDefaultTime;
    std::atomic<double> m_waitTime = kDefaultTime;
    std::atomic<double> m_applicationUpdateTime = kDefaultTime;
    std::atomic<std::uint64_t> m_simulationThread;
    std::atomic<eApplicationMode> m_applicationMode = kDefaultApplicationMode;
    std::atomic<eSynchronizationMode> m_syncMode = kDefaultSyncMode;
    /// Guards the node's name: other threads may read it while it changes.
    std::mutex m_nodeNameMutex;
    std::string m_nodeName;
    ErrorManager* m_errorManager = nullptr;
    std::atomic<EventManager*> m_eventManager = nullptr;
    ControlPresetsManager* m_controlPresetsManager = nullptr;
    Profiler* m_profiler = nullptr;
    MetricsManager* m_metricsManager = nullptr;
    QvSimulationFileManager* m_simulationFileManager = nullptr;
    QvContent::KeyFrameManager* m_keyFrameManager = nullptr;
    ExtensionBroadcasterImplementation* m_extensionBroadcaster = nullptr;
    KinematicRecorder* m_kinematicRecorder = nullptr;
    SimulatorMonitor* m_simulatorMonitor = nullptr;
    RoleSeatManager* m_roleSeatManager = nullptr;
    ExecuteLaterManager* m_executeLaterManager = nullptr;
    RemoteAccessManager* m_remoteAccessManager = nullptr;
    UnitSystem* m_unitSystem = nullptr;
    RenderingService* m_renderingService = nullptr;
    std::shared_ptr<ConsoleService> m_consoleService;
    std::atomic<bool> m_inApplication = kDefaultInApplication;
    Python3Manager* m_python3Manager = nullptr;
    /// Guards the execute-later manager, which ends while other threads hand over functions, and the two below.
    std::mutex m_executeLaterMutex;
    /// Set when the application calls the last functions. Until it has done so, but no longer than to this time, other
    /// threads wait with theirs: these may concern the same content.
    std::optional<std::chrono::steady_clock::time_point> m_lastFunctionsLimit;
    std::condition_variable m_lastFunctionsCalled;
};

} // namespace QvSim
