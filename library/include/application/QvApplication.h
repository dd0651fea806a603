#pragma once

#include "Qv/QvArray.h"
#include "Qv/QvRefCount.h"
#include "Qv/QvSmartPtr.h"
#include "QvData/DelegateConnection.h"
#include "QvPlatform/Timer.h"
#include "application/ApplicationContext.h"
#include "application/SharedSetting.h"
#include "application/eCommunicationModel.h"
#include "events/EventId.h"
#include "events/EventListenerList.h"
#include "extensions/IExtension.h"
#include "extensions/ISimulatorModule.h"
#include "extensions/QvFactoryKey.h"
#include "extensions/QvSmartInterface.h"
#include "extensions/QvWeakInterface.h"

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>

namespace QvSim {

class ApplicationObject;
class EventData;
class IApplicationListener;
class ProfilerModule;
class QvContentDispatcher;
class QvScopedProfilingSection;
class QvSimulationState;

/// The application of a process. A host makes one, configures it, as a rule by applying a setup, and then drives it
/// with run(), or with one update() a frame.
///
/// The thread that makes the application is the one that updates it, the simulation thread; everything belongs to it
/// but the operations marked so. Other threads hand their work over with ApplicationContext::executeLater.
class QvApplication : public Qv::QvRefCount
{
public:
    enum eExitRequestMode
    {
        kExitLocal = 0,
        kExitRemote = 1,
        kExitAll = 2
    };

    static EventId const kStopApplicationEvent;
    static EventId const kRequestChangeFrameRateEvent;
    static EventId const kRequestSetSyncModeEvent;
    static EventId const kSyncModeChangedEvent;
    static EventId const kNewNetworkApplicationAddedEvent;

    /// There is one application a process; a second one is a fatal error.
    static Qv::QvSmartPtr<QvApplication> create();
    ~QvApplication() override;

    QvApplication(QvApplication const&) = delete;
    QvApplication& operator=(QvApplication const&) = delete;

    /// Runs one frame; false once a stop was requested.
    bool update();
    /// Runs frames until a stop is requested. Answers 0, or 1 or 2 when an exception has ended the run.
    int run();

    // Any thread may call these five; they take effect in one of the next frames.
    void sendExitApplicationRequest(eExitRequestMode mode) const;
    void pause(bool paused);
    void resume();
    /// Runs one frame of a paused simulation. A later pause() or resume() counts instead.
    void stepOnce();
    /// In all processes.
    void setSyncMode(eSynchronizationMode mode);

    eSynchronizationMode getSyncMode() const;
    /// Hertz. Of this process alone; kRequestChangeFrameRateEvent asks for the same in all of them.
    void setSimulationFrameRate(double hertz);
    double getSimulationFrameRate() const;
    /// Seconds.
    double getSimulationTimeStep() const;
    std::uint32_t getFrame() const;
    void setFrame(std::uint32_t frame);
    double getSimulationTime() const;
    void setSimulationTime(double seconds);
    bool isPaused() const;
    bool isSimulationRunning() const;

    void insertModule(QvSmartInterface<ISimulatorModule> const& module);
    void removeModule(QvSmartInterface<ISimulatorModule> const& module);
    void removeAllModules();
    /// False for a module: use insertModule().
    bool add(QvExtension* extension);
    bool add(QvSmartInterface<IExtension> const& extension);
    bool remove(QvExtension* extension);
    bool remove(QvSmartInterface<IExtension> const& extension);
    void removeAllExtensions();

    std::size_t getModuleCount() const;
    QvSmartInterface<ISimulatorModule> getModule(std::size_t index) const;
    std::size_t getExtensionCount() const;
    QvExtension* getExtension(std::size_t index) const;
    /// The modules that the application makes itself.
    Qv::QvArray<QvSmartInterface<IExtension>> const& getInternals() const;

    Qv::QvArray<QvExtension*> findExtensionsByName(std::string const& name, bool recursive) const;
    /// Compares the uuid only.
    Qv::QvArray<QvExtension*> findExtensionsByKey(QvFactoryKey const& key, bool recursive) const;

    /// A listener that is no extension is not owned, and has to be unregistered before it is destroyed.
    void registerListener(IApplicationListener* listener);
    void unregisterListener(IApplicationListener* listener);

    /// Only before the first module is added.
    void setCommunicationModel(eCommunicationModel model);
    eApplicationMode getApplicationMode() const;
    /// Asks all processes for the change: true when the request was sent.
    bool setApplicationMode(eApplicationMode mode);
    /// Changes the mode of this process at once and asks no other.
    void _setApplicationMode(eApplicationMode mode);
    /// The folder of the simulator's control presets. To be set on one process only, which then keeps them for all.
    void setDataStorePath(std::string const& path);
    std::string getDataStorePath() const;
    void _setNodeName(std::string const& name);
    bool isMaster() const;
    bool isSlave() const;

    QvContentDispatcher* getContentDispatcher() const;
    QvSimulationFileManager* getSimulationFileManager() const;
    /// Unloads the loaded objects in all processes. Modules and other extensions stay.
    void clean();

    void enableConsoleLog(bool enable);
    bool isConsoleLogEnabled() const;
    void setLogFilePrefix(std::string const& prefix);
    std::string getLogFilename() const;

    void fillSimulationState(Qv::QvSmartPtr<QvSimulationState> state) const;

    /// Takes out all modules and extensions, before a new setup is applied.
    void _reset();

    ApplicationContext const& getApplicationContext() const { return m_context; }

    ApplicationObject* getApplicationObject() const;

    void _onStopEvent();
    void _onSetPause(EventData const& data);
    void _onStepOnce(EventData const& data);
    void _onRequestChangeFrameRate(EventData const& data);
    void _onSetSyncMode(EventData const& data);

    // Events and functions that wait for the simulation thread. Both answer false once a stop was requested.
    bool _preModuleSequence();
    bool _postModuleSequence();
    /// Waits for the frame rate and moves the simulation time on. Answers the cycle time.
    double _updateTime(Timer::Time const& frameStart);
    /// Answers how many seconds it has waited.
    double _waitForFrameRate();

private:
    QvApplication();

    /// Not part of the constructor, so that the destructor cleans up when something throws.
    void start();
    void registerEventListeners();
    static void reportError(
        ApplicationContext const& context, QvWeakInterface<ApplicationObject> const& root, std::string const& text);
    void takeStep();
    void onSyncModeEvent(EventData const& data);
    void runFrame(Timer::Time const& frameStart, QvScopedProfilingSection& section);
    void runModuleSequence();
    void sendEvent(EventId event, EventData const& data) const;

    QvSmartInterface<ApplicationObject> m_rootObject;
    ApplicationContext m_context;
    EventListenerList m_eventListeners;
    bool m_stopRequested = false;
    /// Frames that are still to run before the simulation is paused again.
    unsigned m_steps = 0;
    bool m_isStepping = false;
    SharedSetting m_sharedFrameRate{kRequestChangeFrameRateEvent};
    SharedSetting m_sharedSyncMode{kRequestSetSyncModeEvent};
    /// When the last wait for the frame rate ended: the next one ends a time step later.
    std::optional<Timer::Time> m_waitReference;
    std::optional<Timer::Time> m_waitClock;
    std::optional<Timer::Time> m_lastTick;
    std::optional<Timer::Time> m_lastUpdateEnd;
    QvData::DelegateConnection m_errorListener;
    QvSmartInterface<ProfilerModule> m_profilerModule;
};

} // namespace QvSim
