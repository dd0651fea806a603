/*
 * Answers questions about the running application from a shared ApplicationContextData, and hands
 * functions over for later execution. A context without data is valid and answers with default
 * values. Of the services, the first getters may return null, while those from getEventManager()
 * on return a null object instead. executeLater() queues a function while there is a manager for
 * it, and otherwise calls it on the calling thread.
 */
#include "application/ApplicationContext.h"

#include "InvalidServices.h"
#include "Qv/YieldingLock.h"
#include "QvPlatform/Log.h"
#include "QvPlatform/QvThread.h"
#include "application/ApplicationContextStaticHack.h"
#include "application/ExecuteLaterManager.h"
#include "extensions/CallPlugin.h"

#include <chrono>
#include <mutex>
#include <utility>

namespace QvSim {

// Lives on the heap and is not destroyed at exit, so destructors of other static objects can still
// use it.
ApplicationContext& ApplicationContextStaticHack::context = *new ApplicationContext;

namespace {

// Lets callers use a service without testing for null.
template <class T>
T* orNullObject(T* service, T& nullObject)
{
    return service ? service : &nullObject;
}

// Returns when the manager is gone or the time limit has passed, whichever comes first. The limit
// must be set, because it is dereferenced here.
void waitForLastFunctions(ApplicationContextData& data)
{
    Qv::YieldingLock::Pause const pause;
    std::unique_lock lock(data.m_executeLaterMutex);
    // The mutex is free during the wait, so other threads can go on to remove the manager. If it
    // is gone already, this returns at once.
    data.m_lastFunctionsCalled.wait_until(
        lock, *data.m_lastFunctionsLimit, [&] { return !data.m_executeLaterManager; });
}

/// Threads that hand functions to an application that has ended call them themselves, but one at a time: the functions
/// may concern the same content. The limit is for a function that itself waits for another one of these threads.
std::unique_lock<std::recursive_timed_mutex> waitForTurn()
{
    // Never destroyed, so threads that still run at exit can lock it. It is recursive because a
    // function may call executeLater() again on the same thread.
    static auto& turn = *new std::recursive_timed_mutex;
    Qv::YieldingLock::Pause const pause;
    // After 500 milliseconds the lock comes back without owning the mutex, and the caller goes on
    // all the same.
    return std::unique_lock(turn, std::chrono::system_clock::now() + std::chrono::milliseconds(500));
}

} // namespace

ApplicationContext::ApplicationContext(std::shared_ptr<ApplicationContextData> data)
    : m_data(std::move(data))
{
}

ApplicationContext::~ApplicationContext() = default;

double ApplicationContext::getSimulationFrameRate() const
{
    return m_data ? m_data->m_frameRate.load() : ApplicationContextData::kDefaultFrameRate;
}

double ApplicationContext::getSimulationTimeStep() const
{
    // In seconds: a rate of 50 gives 0.02.
    return 1.0 / getSimulationFrameRate();
}

double ApplicationContext::getSimulationTime() const
{
    return m_data ? m_data->m_simulationTime.load() : ApplicationContextData::kDefaultTime;
}

double ApplicationContext::getCycleTime() const
{
    return m_data ? m_data->m_cycleTime.load() : ApplicationContextData::kDefaultTime;
}

double ApplicationContext::getWaitTime() const
{
    return m_data ? m_data->m_waitTime.load() : ApplicationContextData::kDefaultTime;
}

double ApplicationContext::getApplicationUpdateTime() const
{
    return m_data ? m_data->m_applicationUpdateTime.load() : ApplicationContextData::kDefaultTime;
}

std::uint32_t ApplicationContext::getFrame() const
{
    return m_data ? m_data->m_frame.load() : ApplicationContextData::kDefaultFrame;
}

eSynchronizationMode ApplicationContext::getSyncMode() const
{
    return m_data ? m_data->m_syncMode.load() : ApplicationContextData::kDefaultSyncMode;
}

bool ApplicationContext::isPaused() const
{
    return m_data ? m_data->m_paused.load() : ApplicationContextData::kDefaultPaused;
}

bool ApplicationContext::isSimulationRunning() const
{
    return getApplicationMode() == eApplicationMode::kSimulating && !isPaused();
}

std::uint64_t ApplicationContext::getSimulationThreadID() const
{
    // Without data the calling thread counts as the simulation thread.
    return m_data ? m_data->m_simulationThread.load() : Qv::QvThreadGetID();
}

std::string ApplicationContext::getNodeName() const
{
    if (!m_data) {
        return {};
    }
    // A string cannot be read atomically like the numbers above, so it is copied under the mutex.
    std::lock_guard const lock(m_data->m_nodeNameMutex);
    return m_data->m_nodeName;
}

ErrorManager* ApplicationContext::getErrorManager() const
{
    // May be null, as may the next three services, so callers have to test it.
    return m_data ? m_data->m_errorManager : nullptr;
}

ControlPresetsManager* ApplicationContext::getControlPresetsManager() const
{
    return m_data ? m_data->m_controlPresetsManager : nullptr;
}

MetricsManager* ApplicationContext::getMetricsManager() const
{
    return m_data ? m_data->m_metricsManager : nullptr;
}

std::shared_ptr<ConsoleService> ApplicationContext::getConsoleService() const
{
    return m_data ? m_data->m_consoleService : nullptr;
}

EventManager* ApplicationContext::getEventManager() const
{
    return orNullObject(m_data ? m_data->m_eventManager.load() : nullptr, sInvalidEventManager());
}

QvContent::KeyFrameManager* ApplicationContext::getKeyFrameManager() const
{
    return orNullObject(m_data ? m_data->m_keyFrameManager : nullptr, sInvalidKeyFrameManager());
}

KinematicRecorder* ApplicationContext::getKinematicRecorder() const
{
    return orNullObject(m_data ? m_data->m_kinematicRecorder : nullptr, sInvalidKinematicRecorder());
}

SimulatorMonitor* ApplicationContext::getSimulatorMonitor() const
{
    return orNullObject(m_data ? m_data->m_simulatorMonitor : nullptr, sInvalidSimulatorMonitor());
}

RoleSeatManager* ApplicationContext::getRoleSeatManager() const
{
    return orNullObject(m_data ? m_data->m_roleSeatManager : nullptr, sInvalidRoleSeat());
}

RemoteAccessManager* ApplicationContext::getRemoteAccessManager() const
{
    return orNullObject(m_data ? m_data->m_remoteAccessManager : nullptr, sInvalidRemoteAccessManager());
}

UnitSystem* ApplicationContext::getUnitSystem() const
{
    return orNullObject(m_data ? m_data->m_unitSystem : nullptr, sInvalidUnitSystem());
}

RenderingService* ApplicationContext::getRenderingService() const
{
    return orNullObject(m_data ? m_data->m_renderingService : nullptr, sInvalidRenderingService());
}

void ApplicationContext::executeLater(std::function<void()> function) const
{
    // Declared out here so that the turn lasts until the function has been called at the end.
    std::unique_lock<std::recursive_timed_mutex> turn;
    if (m_data) {
        std::unique_lock lock(m_data->m_executeLaterMutex);
        // Once a limit for the last functions is set, only the simulation thread may still queue.
        bool const isLate = m_data->m_lastFunctionsLimit && getSimulationThreadID() != Qv::QvThreadGetID();
        if (m_data->m_executeLaterManager && !isLate) {
            m_data->m_executeLaterManager->executeLater(std::move(function));
            return;
        }
        // Must come before the wait, which locks the same mutex. The function itself may also come
        // back here.
        lock.unlock();
        if (isLate) {
            waitForLastFunctions(*m_data);
        }
        // Also taken when there was no wait, that is, when the manager is already gone.
        turn = waitForTurn();
    }
    static constexpr PluginFault kFault{Qv::LogWarn,
        "ApplicationContext: Exception thrown when executing a function: %s.\n",
        "ApplicationContext: Unhandled exception thrown when executing a function.\n"};
    // Runs before executeLater() returns. An exception is logged and does not reach the caller.
    callPlugin(kFault, function);
}

} // namespace QvSim
