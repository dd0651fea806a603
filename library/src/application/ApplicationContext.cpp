#include "application/ApplicationContext.h"

#include "InvalidServices.h"
#include "Qv/YieldingLock.h"
#include "QvPlatform/Log.h"
#include "QvPlatform/QvThread.h"
#include "application/ApplicationContextStaticHack.h"
#include "application/ExecuteLaterManager.h"
#include "extensions/CallPlugin.h"

#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <optional>
#include <utility>
#include <vector>

namespace QvSim {

ApplicationContext& ApplicationContextStaticHack::context = *new ApplicationContext;

namespace {

template <class T>
T* orNullObject(T* service, T& nullObject)
{
    return service ? service : &nullObject;
}

void waitForLastFunctions(ApplicationContextData& data)
{
    Qv::YieldingLock::Pause const pause;
    std::unique_lock lock(data.m_executeLaterMutex);
    data.m_lastFunctionsCalled.wait_until(
        lock, *data.m_lastFunctionsLimit, [&] { return !data.m_executeLaterManager; });
}

/// Threads that hand functions to an application that has ended call them themselves, but one after the other: the
/// functions may concern the same content. None waits longer than half a second for another call, which may itself wait
/// for this thread.
class CallAfterEnd
{
public:
    CallAfterEnd()
    {
        Qv::YieldingLock::Pause const pause;
        std::uint64_t const self = Qv::QvThreadGetID();
        Turns& turns = getTurns();
        std::unique_lock lock(turns.mutex);
        if (turns.current == self) {
            return;
        }
        turns.waiting.push_back(self);
        if (turns.current == 0) {
            turns.begin();
        }
        while (turns.current != self && Clock::now() < turns.limit) {
            auto const limit = turns.limit;
            turns.changed.wait_until(lock, limit);
        }
        m_hasTurn = turns.current == self;
        if (!m_hasTurn) {
            std::erase(turns.waiting, self);
        }
    }

    CallAfterEnd(CallAfterEnd const&) = delete;
    CallAfterEnd& operator=(CallAfterEnd const&) = delete;

    ~CallAfterEnd()
    {
        if (m_hasTurn) {
            std::lock_guard const lock(getTurns().mutex);
            getTurns().begin();
        }
    }

private:
    using Clock = std::chrono::steady_clock;

    struct Turns
    {
        /// The turn of the thread that has waited longest.
        void begin()
        {
            current = 0;
            if (!waiting.empty()) {
                current = waiting.front();
                waiting.erase(waiting.begin());
                limit = Clock::now() + std::chrono::milliseconds(500);
                changed.notify_all();
            }
        }

        std::mutex mutex;
        std::condition_variable changed;
        std::uint64_t current = 0;
        std::vector<std::uint64_t> waiting;
        Clock::time_point limit;
    };

    static Turns& getTurns()
    {
        static auto& turns = *new Turns;
        return turns;
    }

    /// False within another call of the thread, and when it has waited in vain.
    bool m_hasTurn = false;
};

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
    return m_data ? m_data->m_simulationThread.load() : Qv::QvThreadGetID();
}

std::string ApplicationContext::getNodeName() const
{
    if (!m_data) {
        return {};
    }
    std::lock_guard const lock(m_data->m_nodeNameMutex);
    return m_data->m_nodeName;
}

ErrorManager* ApplicationContext::getErrorManager() const
{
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
    std::optional<CallAfterEnd> call;
    if (m_data) {
        std::unique_lock lock(m_data->m_executeLaterMutex);
        bool const isLate = m_data->m_lastFunctionsLimit && getSimulationThreadID() != Qv::QvThreadGetID();
        if (m_data->m_executeLaterManager && !isLate) {
            m_data->m_executeLaterManager->executeLater(std::move(function));
            return;
        }
        lock.unlock();
        if (isLate) {
            waitForLastFunctions(*m_data);
        }
        call.emplace();
    }
    static constexpr PluginFault kFault{Qv::LogWarn,
        "ApplicationContext: Exception thrown when executing a function: %s.\n",
        "ApplicationContext: Unhandled exception thrown when executing a function.\n"};
    callPlugin(kFault, function);
}

} // namespace QvSim
