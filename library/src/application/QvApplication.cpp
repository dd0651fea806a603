/*
 * Starts the application, runs its frames and takes it down again. start() fills the context that
 * the services share, makes the root object and registers the event listeners; the destructor
 * undoes this once content, extensions and modules have gone. In a frame, update() lets events and
 * queued functions run first, then waits and moves the clock, then runs the modules between the
 * slave's receiving and the master's sending. Requests to pause, step or change the
 * synchronization travel as events and take effect in their handlers. The other methods rely on
 * m_context and m_rootObject, so nothing but the destructor may run before start().
 */
#include "application/QvApplication.h"

#include "Qv/FlagGuard.h"
#include "Qv/HoldIfOwned.h"
#include "Qv/QvEnum.h"
#include "QvPlatform/Log.h"
#include "QvPlatform/Process.h"
#include "QvPlatform/QvThread.h"
#include "application/ApplicationContextStaticHack.h"
#include "application/ApplicationModule.h"
#include "application/ApplicationObject.h"
#include "application/ExecuteLaterManager.h"
#include "distribution/ExtensionBroadcasterImplementation.h"
#include "events/ErrorManager.h"
#include "events/EventManagerImplementation.h"
#include "events/EventManagerInternal.h"
#include "events/QvErrorHandler.h"
#include "events/QvEventDispatcher.h"
#include "events/QvRuntimeError.h"
#include "monitoring/KinematicRecorderImplementation.h"
#include "monitoring/ProfilerModule.h"
#include "monitoring/QvProfiler.h"
#include "monitoring/QvScopedProfilingSection.h"
#include "state/QvSimulationFileManagerFacade.h"
#include "state/QvSimulationFileManagerImpl.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <limits>
#include <utility>

namespace QvSim {

namespace {

using EnumType = QvEnumTable::EnumType;

Qv::QvEnum::Register const sApplicationModes(EnumType(&typeid(eApplicationMode), "QvSim::eApplicationMode")
                                                 .addValue(eApplicationMode::kSimulating, "Simulating mode")
                                                 .addValue(eApplicationMode::kEditing, "Editing mode")
                                                 .addValue(eApplicationMode::kPlayback, "Playback mode"));

// setCommunicationModel() takes the text for its error message from this table.
Qv::QvEnum::Register const sCommunicationModels(EnumType(&typeid(eCommunicationModel), "QvSim::eCommunicationModel")
                                                    .addValue(eCommunicationModel::kMaster, "Master")
                                                    .addValue(eCommunicationModel::kSlave, "Slave")
                                                    .addValue(eCommunicationModel::kAutomatic, "Automatic"));

// onSyncModeEvent() and _onSetSyncMode() check the numbers that arrive in events against this
// table, so a mode that is not listed here would be refused.
Qv::QvEnum::Register const sSynchronizationModes(EnumType(&typeid(eSynchronizationMode), "QvSim::eSynchronizationMode")
                                                     .addValue(eSynchronizationMode::kSyncOff, "Sync Off")
                                                     .addValue(eSynchronizationMode::kVSync, "V-Sync")
                                                     .addValue(eSynchronizationMode::kSWSync, "SW Sync")
                                                     .addValue(eSynchronizationMode::kSWAndVSync, "SW + V-Sync"));

// Only a master acts on these two events, in _onSetPause() and _onStepOnce(). That is why a
// request is sent as an event and not carried out where it is made.
EventId const kSetPausedEvent = EventManagerInternal::createInternalEventId("QvApplication: Set Paused");
EventId const kStepOnceEvent = EventManagerInternal::createInternalEventId("QvApplication: Step Once");

// Runs once, while the statics are initialised. The names in the table are the same strings that
// update() and runFrame() pass to addValue(), so a renamed value has to be changed in both places.
QvProfilingSectionInfo const* const kFrameSection = [] {
    QvProfilingSectionInfo const* const section = QvProfiler::registerSection("ApplicationUpdate", "Application",
        "The whole application update() duration step, including wait() for synchronisation.");
    char const* const values[][2] = {
        {"Cycle Time", "Last cycle time of application.update(), in seconds."},
        {"Last Update Time", "Last update time, excluding time spent outside of application.update(), in seconds."},
        {"Simulation Time", "Time of the simulation, in seconds."},
        {"Time Since Last Update", "Time spent outside of application.update(), in seconds."},
        {"Memory(KB)", "Working set of the process memory, in kB."},
        {"Frame Number", "Frame Number of the simulation."},
    };
    for (auto const& [name, description] : values) {
        QvProfiler::registerValueDescription(section, name, description);
    }
    QvProfiler::registerTimestampDescription(section, "Timestamp", "Time since the application started.");
    return section;
}();
// _waitForFrameRate() opens this section after its early returns, so a frame without software
// synchronization does not show it.
QvProfilingSectionInfo const* const kWaitSection =
    QvProfiler::registerSection("Wait", "", "Waiting for the synchronization.");

// In hertz. start() sets it, which gives a time step of 1/60 s, about 16.7 ms, until another rate
// is requested.
constexpr double kStartFrameRate = 60.0;
/// Seconds. A process that waits hears no request: the slowest frame rates must not let it sleep for hours.
constexpr double kLongestWait = 10.0;
/// Rounds of removals at the end of an application. The limit is for a hook that answers every removal with an
/// addition.
constexpr int kMostRemovals = 100;

std::atomic<int> sLiveApplications = 0;

/// One for all applications, because other threads may send with it until after the end of an application.
EventManagerImplementation& eventManager()
{
    // The object is on the heap and is not deleted, so the destruction of statics at process exit
    // leaves it alone. The language guarantees that threads that race for the first call get the
    // same object.
    static auto& theManager = *new EventManagerImplementation;
    return theManager;
}

/// Frames and the end may come on another thread than the one that made the application.
void becomeSimulationThread(ApplicationContextData& data)
{
    data.m_simulationThread = Qv::QvThreadGetID();
    QvEventDispatcher::_enableExternalControl(true);
}

/// Runs a step of the destructor, which has to go on when the step throws.
template <class Step>
void attempt(Step const& step) noexcept
{
    try {
        step();
    } catch (std::exception const& error) {
        // The function is noexcept, so an exception that left a handler would end the process.
        // Logging must therefore not throw here.
        Qv::LogErrorNoThrow("QvApplication: exception while the application ends: %s\n", error.what());
    } catch (...) {
        Qv::LogErrorNoThrow("QvApplication: exception while the application ends.\n");
    }
}

/// A master that ends unloads the loaded objects in all processes. A slave unloads them only here, and the others go
/// on.
void endContent(QvApplication& application)
{
    auto const files = QvSimulationFileManagerImpl::getFrom(application.getApplicationContext());
    // Without such a file manager clean() is called too, and does nothing if the application has
    // no file manager at all.
    if (files && application.isSlave()) {
        files->_leaveContent();
    } else {
        application.clean();
    }
}

/// Reports the error that has ended a frame or the run. An exception of a listener is only logged.
template <class... Arguments>
void reportFailure(ApplicationModule& module, char const* format, Arguments... arguments)
{
    try {
        // The arguments may be bare pointers such as error.what(). They stay valid because the
        // callers are still inside their catch blocks.
        module.onError(format, arguments...);
    } catch (...) {
        Qv::LogWarn("QvApplication: unhandled exception of a listener that was told of an error.\n");
    }
}

} // namespace

// Start and end

QvApplication::QvApplication()
{
    // Increment and test are one atomic step: when two threads construct at once, one sees 1 and
    // the other 2. The second gives its count back before it throws, so the first application
    // still counts as 1.
    if (++sLiveApplications > 1) {
        constexpr char kMessage[] = "QvApplication::QvApplication: cannot create more than one QvApplication.\n";
        try {
            // Ends the process, unless fatal messages are off.
            Qv::LogFatal("%s", kMessage);
        } catch (...) {
            // No destructor runs for an object whose constructor throws, so each way out of here
            // has to lower the count itself.
            --sLiveApplications;
            throw;
        }
        --sLiveApplications;
        throw QvRuntimeError(kMessage);
    }
}

Qv::QvSmartPtr<QvApplication> QvApplication::create()
{
    // The handle exists before start() is called. If start() throws, the handle releases a fully
    // constructed object and the destructor cleans up, which is why it tests the context data and
    // m_rootObject before it uses them.
    Qv::QvSmartPtr<QvApplication> application(new QvApplication);
    application->start();
    return application;
}

// The order matters. The event manager has to be in the context before the error manager and the
// recorder are made, because both take it in their constructors. The simulation thread is set
// before the root object and its modules come to life, and the listeners follow last, because
// their handlers use the root object.
void QvApplication::start()
{
    QvErrorHandler::Register();
    m_context = ApplicationContext(std::make_shared<ApplicationContextData>());
    ApplicationContextData& data = *m_context.getData();
    // Borrowed: the event manager serves later applications too, so the destructor only clears
    // this pointer. The error manager, recorder and broadcaster made below belong to this
    // application and are deleted there.
    data.m_eventManager = &eventManager();
    QvErrorHandler::setEventManager(data.m_eventManager);
    data.m_errorManager = new ErrorManager(data.m_eventManager);
    data.m_syncMode = eSynchronizationMode::kSWAndVSync;
    data.m_kinematicRecorder = new KinematicRecorderImplementation(data.m_eventManager);
    data.m_extensionBroadcaster = new ExtensionBroadcasterImplementation(this);
    becomeSimulationThread(data);

    m_rootObject = ApplicationObject::create();
    m_rootObject->setName("Application Extension Handler");
    m_rootObject->setApplication(this);
    // update() uses both modules without a null test, so a start that lacks one has to fail here.
    if (!m_rootObject->getApplicationModule() || !m_rootObject->getProfilerModule()) {
        throw QvRuntimeError("QvApplication: the application's own modules could not be created.\n");
    }
    data.m_inApplication = true;
    m_profilerModule = m_rootObject->getProfilerModule();

    // Captures a copy of the context and a weak reference, not this. A strong reference would let
    // the listener keep the root object alive, and this could dangle when another thread logs an
    // error during the end.
    m_errorListener = QvErrorHandler::registerListener(
        [context = m_context, root = QvWeakInterface<ApplicationObject>(m_rootObject.getExtension())](
            std::string const& text) { reportError(context, root, text); });
    QvSimulationFileManagerFacade::_setApplication(this);
    ApplicationContextStaticHack::context = m_context;
    // Writes to the context and to a field of the root object, so the root object must exist by
    // now.
    setSimulationFrameRate(kStartFrameRate);
    registerEventListeners();
    QvEventDispatcher::_setApplicationContext(m_context);
}

// The callbacks hold a bare this. The handles are collected in m_eventListeners so that the
// destructor can unregister them together, before it releases the root object that the handlers
// use.
void QvApplication::registerEventListeners()
{
    EventManager& events = *m_context.getEventManager();
    m_eventListeners << events.registerListener(
                            kStopApplicationEvent, EventManager::Callback([this](EventData const&) { _onStopEvent(); }))
                     << events.registerListener(kSetPausedEvent, this, &QvApplication::_onSetPause)
                     << events.registerListener(kStepOnceEvent, this, &QvApplication::_onStepOnce)
                     << events.registerListener(
                            kRequestChangeFrameRateEvent, this, &QvApplication::_onRequestChangeFrameRate)
                     << events.registerListener(kRequestSetSyncModeEvent, this, &QvApplication::onSyncModeEvent)
                     << events.registerListener(
                            kNewNetworkApplicationAddedEvent, EventManager::Callback([this](EventData const&) {
                                // A process that has just joined missed earlier changes, so both
                                // shared settings are announced again.
                                m_sharedFrameRate.tell();
                                m_sharedSyncMode.tell();
                            }));
}

// Goes roughly backwards through start(): queued functions and content first, then extensions and
// modules, the global references to this application, the listeners, the root object and at last
// the services of the context. Steps that run foreign code go through attempt(), so that one
// failure does not keep the later ones from running.
QvApplication::~QvApplication()
{
    auto const data = m_context.getData();
    if (data) {
        becomeSimulationThread(*data);
        // Called before and after the content is unloaded: first for functions that were still
        // waiting, then for those that the unloading may have queued. The manager is tested
        // because start() may have failed early.
        auto const executeFunctions = [&] {
            if (data->m_executeLaterManager) {
                data->m_executeLaterManager->executeFunctionsInPostModuleSequence();
            }
        };
        attempt(executeFunctions);
        attempt([&] { endContent(*this); });
        attempt(executeFunctions);
    }
    // Hooks of a removal may add other extensions, which have to be removed as well while the application still lives.
    for (int i = 0; i < kMostRemovals && m_rootObject && getExtensionCount() + getModuleCount() > 0; ++i) {
        // Extensions go first, while the modules are still present. The counts are read again
        // before each round, so an extension that a hook adds leads to another round.
        attempt([&] { removeAllExtensions(); });
        attempt([&] { removeAllModules(); });
    }
    QvSimulationFileManagerFacade::_setApplication(nullptr);
    ApplicationContextStaticHack::context = ApplicationContext();
    QvEventDispatcher::_setApplicationContext(ApplicationContext());
    m_eventListeners.unregister();
    m_profilerModule = {};
    if (data) {
        data->m_inApplication = false;
    }
    if (m_rootObject) {
        attempt([&] { m_rootObject->setApplication(nullptr); });
        m_rootObject = {};
    }
    attempt([] { QvEventDispatcher::_enableExternalControl(false); });
    eventManager().endRegistrations();

    // Errors logged up to here still reach reportError(). Once the root object has gone, its weak
    // reference is empty and the message is not passed to listeners.
    m_errorListener.destroy();
    QvErrorHandler::Unregister();
    QvErrorHandler::setEventManager(nullptr);
    if (data) {
        // Each pointer is cleared before its object is deleted, so a copy of the context that
        // outlives the application finds null and not a dead object. The order is the reverse of
        // the creation in start().
        delete std::exchange(data->m_extensionBroadcaster, nullptr);
        delete std::exchange(data->m_kinematicRecorder, nullptr);
        delete std::exchange(data->m_errorManager, nullptr);
        data->m_eventManager = nullptr;
        data->m_simulationThread = 0;
    }
    // Comes last, so that a new application cannot be made while this one is still taking its
    // services down.
    --sLiveApplications;
}

/// Tells the listeners on the simulation thread. Static, because other threads may log errors until after the
/// application's end.
void QvApplication::reportError(
    ApplicationContext const& context, QvWeakInterface<ApplicationObject> const& root, std::string const& text)
{
    // Evaluated again when a queued call has its turn, because frames may have moved to another
    // thread by then, or the end of the application may have cleared the thread ID.
    auto const isSimulationThread = [context] { return Qv::QvThreadGetID() == context.getSimulationThreadID(); };
    auto const tellListeners = [isSimulationThread, root, text] {
        if (isSimulationThread() && root && root->getApplicationModule()) {
            root->getApplicationModule()->onError(text);
        }
    };
    if (isSimulationThread()) {
        tellListeners();
    } else {
        context.executeLater(tellListeners);
    }
}

// Frames

bool QvApplication::update()
{
    // A hook may release the last handle: this one keeps the application alive until the frame has ended.
    auto const self = Qv::holdIfOwned(this);
    // Before the first frame there is no earlier end. Taking the present time makes the time since
    // the last update start near zero, and _updateTime() can rely on a value.
    if (!m_lastUpdateEnd) {
        m_lastUpdateEnd.emplace();
    }
    Timer::Time const frameStart;
    becomeSimulationThread(*m_context.getData());
    m_profilerModule->updateProfilingSettings();
    {
        // The inner block closes this section before notifyDataCollected() is called, so that the
        // frame's duration is complete by then.
        QvScopedProfilingSection section(m_profilerModule.get(), kFrameSection);
        section.addTimestamp("Timestamp");
        section.addValue("Time Since Last Update", frameStart - *m_lastUpdateEnd);
        try {
            // An exception skips the remaining steps of this frame but does not leave update(),
            // which reports it and still returns what m_stopRequested says.
            runFrame(frameStart, section);
        } catch (std::exception const& error) {
            reportFailure(
                *m_rootObject->getApplicationModule(), "Stopping simulation because of exception: %s\n", error.what());
        } catch (...) {
            reportFailure(*m_rootObject->getApplicationModule(), "Unhandled exception, stopping current simulation.\n");
        }
        // Only for the profiler, because the system takes long to answer.
        if (m_profilerModule->isProfilingEnabled()) {
            section.addValue("Memory(KB)", static_cast<double>(Process::getProcessMemoryInfo()) / 1024);
        }
    }
    m_profilerModule->notifyDataCollected();
    m_lastUpdateEnd.emplace();
    return !m_stopRequested;
}

// A slave takes in the master's data before its modules run, and a master sends after its modules
// have run, so what is sent is the result of this frame. Playback calls _playSlaveData() at the
// point where a slave would receive.
void QvApplication::runFrame(Timer::Time const& frameStart, QvScopedProfilingSection& section)
{
    _preModuleSequence();
    section.addValue("Cycle Time", _updateTime(frameStart));
    section.addValue("Last Update Time", m_context.getApplicationUpdateTime());
    if (isSlave()) {
        m_rootObject->receiveSlaveData();
    } else if (getApplicationMode() == eApplicationMode::kPlayback) {
        m_rootObject->_playSlaveData();
    }
    m_profilerModule->addValue("Frame Number", m_context.getFrame());
    m_profilerModule->addValue("Simulation Time", m_context.getSimulationTime());
    runModuleSequence();
    if (isMaster()) {
        m_rootObject->sendSlaveData();
    }
    _postModuleSequence();
}

void QvApplication::runModuleSequence()
{
    QvSimulatorModuleSequence const& modules = m_rootObject->getModuleSequence();
    // The guard holds the flag through all three phases and releases it also when one of them
    // throws.
    Qv::FlagGuard const processing(m_context.getData()->m_processingUpdate);
    modules.preUpdate(m_context);
    modules.update(m_context);
    modules.postUpdate(m_context);
}

bool QvApplication::_preModuleSequence()
{
    // Comes before takeStep(), so a pause or step whose event is dispatched now already counts for
    // this frame. The cast holds because start() put an EventManagerImplementation into the
    // context.
    static_cast<EventManagerImplementation*>(m_context.getEventManager())->dispatchLocally();
    takeStep();
    m_context.getData()->m_executeLaterManager->executeFunctionsInPreModuleSequence();
    // runFrame() ignores this result: a stop request lets the frame run to its end, and update()
    // returns false afterwards.
    return !m_stopRequested;
}

bool QvApplication::_postModuleSequence()
{
    static_cast<EventManagerImplementation*>(m_context.getEventManager())->dispatchRemotely();
    // The destructor runs this queue again, so functions still waiting after the last frame get
    // their turn too.
    m_context.getData()->m_executeLaterManager->executeFunctionsInPostModuleSequence();
    return !m_stopRequested;
}

// Cycle time runs from tick to tick; update time leaves out what passed between two calls of
// update(). With the last tick at 1.000 s, the last update ended at 1.010, this frame started at
// 1.013 and the tick at 1.020, the cycle is 0.020 s and the update time 0.007 + 0.010 = 0.017 s.
// Both are zero in the first frame, which has no earlier tick.
double QvApplication::_updateTime(Timer::Time const& frameStart)
{
    // The wait precedes the tick, so it is part of both times and is also stored by itself in
    // m_waitTime.
    double const waitTime = _waitForFrameRate();
    m_rootObject->tickTime();
    Timer::Time const now;
    double cycleTime = 0;
    double updateTime = 0;
    if (m_lastTick) {
        cycleTime = now - *m_lastTick;
        updateTime = (now - frameStart) + (*m_lastUpdateEnd - *m_lastTick);
    }
    ApplicationContextData& data = *m_context.getData();
    data.m_applicationUpdateTime = updateTime;
    data.m_cycleTime = cycleTime;
    data.m_waitTime = waitTime;
    m_lastTick = now;
    return cycleTime;
}

// Holds the frame back until one period has passed since the last wait ended, and returns the
// seconds that were left. At 60 Hz with 10 ms gone, about 6.7 ms remain; with a timer resolution
// of 1 ms it sleeps for 5.7 ms and spins for the rest.
double QvApplication::_waitForFrameRate()
{
    eSynchronizationMode const mode = getSyncMode();
    if (mode != eSynchronizationMode::kSWSync && mode != eSynchronizationMode::kSWAndVSync) {
        return 0;
    }
    // The graphics module of a slave may wait for the screen already.
    if (mode == eSynchronizationMode::kSWAndVSync && m_rootObject->m_syncDoneByGraphicsModule.getValue() &&
        !isMaster()) {
        return 0;
    }
    QvScopedProfilingSection const section(m_profilerModule.get(), kWaitSection);
    m_waitClock.emplace();
    // In the first call both times are equal, so a full period is waited.
    if (!m_waitReference) {
        m_waitReference = m_waitClock;
    }
    // With a time step of 100 s the wait is still only 10 s.
    double const period = std::min(getSimulationTimeStep(), kLongestWait);
    double remaining = period - (*m_waitClock - *m_waitReference);
    double const resolution = Timer::getTimerResolution();
    // A sleep may last longer than asked. It is therefore cut short by the timer resolution, and
    // the loop below meets the exact end.
    if (remaining > resolution) {
        Qv::QvThreadMicroSleep(static_cast<std::uint64_t>((remaining - resolution) * 1'000'000));
    }
    if (remaining > 0) {
        while (*m_waitClock - *m_waitReference < period) {
            m_waitClock.emplace();
        }
    } else {
        remaining = 0;
    }
    // Starts again from now and not from the planned end, so a late frame is not made up for by
    // shorter ones. If 20 ms of a 16.7 ms period have passed, there is no wait and the next period
    // counts from here.
    m_waitReference.emplace();
    return remaining;
}

int QvApplication::run()
{
    int result = 0;
    auto const self = Qv::holdIfOwned(this);
    // self is itself one reference, so a count of 1 means that nobody else holds the application
    // and the loop may end. If holdIfOwned() gives no handle, update() alone decides.
    auto const isWanted = [&] { return !self || self->_getRefCountData()->getRefCount() > 1; };
    try {
        while (update() && isWanted()) {
        }
    } catch (std::exception const& error) {
        // update() already catches what runFrame() throws, so only exceptions from its other steps
        // arrive here. The exit value is 0 for a normal end, 1 for a standard exception and 2 for
        // anything else.
        reportFailure(
            *m_rootObject->getApplicationModule(), "QvApplication::run(): Exception caught: %s\n", error.what());
        result = 1;
    } catch (...) {
        reportFailure(*m_rootObject->getApplicationModule(), "QvApplication::run(): Unknown exception caught\n");
        result = 2;
    }
    Qv::LogTrace("QvApplication: Exiting run(), exit value = %d\n", result);
    return result;
}

// Requests

void QvApplication::sendEvent(EventId event, EventData const& data) const
{
    m_context.getEventManager()->sendEvent(event, data);
}

void QvApplication::sendExitApplicationRequest(eExitRequestMode mode) const
{
    // The local request is queued and sends no event. The other two send kStopApplicationEvent,
    // whose listener calls the same _onStopEvent() in the process that receives it.
    switch (mode) {
    case kExitLocal:
        // The cast lets code with a const application ask it to end.
        m_context.executeLater([self = const_cast<QvApplication*>(this)] { self->_onStopEvent(); });
        break;
    case kExitRemote:
        EventManagerInternal::sendEventRemotely(kStopApplicationEvent, EventData());
        break;
    case kExitAll:
        sendEvent(kStopApplicationEvent, EventData());
        break;
    }
}

void QvApplication::_onStopEvent()
{
    // Only a flag: the current frame is completed, and update() returns it to the caller's loop.
    m_stopRequested = true;
}

void QvApplication::pause(bool paused)
{
    EventData data;
    data << paused;
    sendEvent(kSetPausedEvent, data);
}

void QvApplication::resume()
{
    pause(false);
}

void QvApplication::_onSetPause(EventData const& data)
{
    if (isMaster()) {
        bool paused = false;
        data >> paused;
        // A pause or resume cancels the steps that are still waiting. Without clearing
        // m_isStepping, takeStep() would pause again in the first frame after a resume.
        m_steps = 0;
        m_isStepping = false;
        m_rootObject->setPauseImmediately(paused);
    }
}

void QvApplication::stepOnce()
{
    sendEvent(kStepOnceEvent, EventData());
}

void QvApplication::_onStepOnce(EventData const&)
{
    if (isMaster()) {
        ++m_steps;
    }
}

/// Called at the start of a frame. Ends the pause for one frame for each stepOnce().
void QvApplication::takeStep()
{
    // With two steps waiting, this frame and the next run unpaused and the one after is paused
    // again. A step requested while the simulation runs thus also leaves it paused.
    if (m_steps > 0) {
        --m_steps;
        m_isStepping = true;
        m_rootObject->setPauseImmediately(false);
    } else if (std::exchange(m_isStepping, false)) {
        m_rootObject->setPauseImmediately(true);
    }
}

void QvApplication::setSyncMode(eSynchronizationMode mode)
{
    EventData data;
    // The second value tells the handlers that the request does not come from the master.
    data << static_cast<std::int32_t>(mode) << false;
    sendEvent(kRequestSetSyncModeEvent, data);
}

void QvApplication::onSyncModeEvent(EventData const& data)
{
    std::int32_t value = -1;
    bool isFromMaster = false;
    data >> value >> isFromMaster;
    bool const isMode = Qv::QvEnum::getEnumeration(&typeid(eSynchronizationMode)).hasValue(value);
    // The value is tested first, so that an unknown mode is never offered to take() as the shared
    // setting. What comes from the master skips take() and is applied directly.
    if (isMode && (isFromMaster || m_sharedSyncMode.take(data, isMaster()))) {
        _onSetSyncMode(EventData(data));
    }
}

/// Sets the mode of this process only.
void QvApplication::_onSetSyncMode(EventData const& data)
{
    std::int32_t value = -1;
    bool isFromMaster = false;
    data >> value >> isFromMaster;
    auto const& modes = Qv::QvEnum::getEnumeration(&typeid(eSynchronizationMode));
    // A master does not obey a message marked as coming from a master. Unknown numbers must be
    // stopped before the cast below.
    if ((isFromMaster && isMaster()) || !modes.hasValue(value)) {
        return;
    }
    auto const mode = static_cast<eSynchronizationMode>(value);
    // getSyncMode() reads the copy in the context, so field and context have to change together.
    m_rootObject->m_synchronizationMode = mode;
    m_context.getData()->m_syncMode = mode;
    Qv::LogInfo("QvApplication : Sync Mode is %s", modes.getStringFromValue(value).c_str());
    EventData changed;
    changed << value;
    EventManagerInternal::sendEventLocally(kSyncModeChangedEvent, changed);
}

void QvApplication::setSimulationFrameRate(double hertz)
{
    // std::clamp would let NaN through, because its comparisons with NaN are false. An infinite
    // rate is cut to the largest finite double.
    if (std::isnan(hertz)) {
        return;
    }
    // With a rate of zero or less, time would stand still or run backwards.
    hertz = std::clamp(hertz, ApplicationObject::kSmallestFrameRate, std::numeric_limits<double>::max());
    m_context.getData()->m_frameRate = hertz;
    m_rootObject->m_simulationFrameRate = hertz;
    Qv::LogDebug("QvApplication: Frame rate set to %g Hz", hertz);
}

void QvApplication::_onRequestChangeFrameRate(EventData const& data)
{
    double hertz = getSimulationFrameRate();
    data >> hertz;
    // NaN is refused before take() sees it. setSimulationFrameRate() would drop it too, but by
    // then it could have become the shared rate.
    if (!std::isnan(hertz) && m_sharedFrameRate.take(data, isMaster())) {
        setSimulationFrameRate(hertz);
    }
}

} // namespace QvSim
