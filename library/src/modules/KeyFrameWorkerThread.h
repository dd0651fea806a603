#pragma once

#include "Qv/QvConcurrentQueue.h"
#include "QvPlatform/StepperThread.h"
#include "modules/KeyFrameEvents.h"
#include "modules/KeyFrameModule.h"

#include <set>
#include <string>

namespace QvContent {

/// Does the module's work on lists and files, one command after the other. The module owns it and starts it while the
/// process is the master.
class KeyFrameModule::WorkerThread : public QvPlatform::StepperThread
{
public:
    struct ModuleCommand
    {
        enum Command : std::int32_t
        {
            kNone = 0,
            kGetAllLists = 1,
            kRemoveList = 2,
            kClearList = 3,
            kGetList = 4,
            kSaveKeyFrame = 5,
            kRemoveKeyFrame = 6,
            kInvalidatePersistedLists = 7,
            kStop = 8,
            kClearOutdatedCaches = 9
        };

        explicit ModuleCommand(Command command)
            : code(command)
        {
        }

        Command code;
        KeyFrame keyFrame;
        std::string listName;
        bool persisted = false;
        Qv::QvSmartPtr<QvSim::QvSimulationState> state;
        QvSim::QvUuid requestId = QvSim::QvUuid::NullUuid();
        // As the simulation thread saw them when it gave the command.
        std::string globalPath;
        std::set<QvPlatform::File> contentFiles;
    };

    explicit WorkerThread(KeyFrameModule* module);
    ~WorkerThread() override;

    bool isRunning() const { return getThreadState() != kNotRunning; }

    /// To be called on the simulation thread. While the worker is stopped, this only logs a warning that names the
    /// operation.
    void order(ModuleCommand command, char const* operation);
    /// Waits until the thread has carried out its commands, and stops it.
    void finish();

    /// The command that the calling thread carries out; null on all threads but this one.
    ModuleCommand const* getRunningCommand() const;

    bool runStep() override;

private:
    void run(ModuleCommand const& command);

    KeyFrameModule* m_module;
    QvSim::QvConcurrentQueue<ModuleCommand> m_queue;
    ModuleCommand const* m_runningCommand = nullptr;
};

// Answers to the handles. On the simulation thread they arrive at once, else with the next frame.
void sendKeyFrameResponse(QvSim::ApplicationContext const& context, KeyFrame const& keyFrame, eKeyFrameCommand command,
    KeyFrameManager::eErrorCode error, std::string const& message);
void sendListResponse(QvSim::ApplicationContext const& context, KeyFrameListImplementation const& list,
    eKeyFrameListCommand command, KeyFrameList::eStatus status, QvSim::QvUuid const& requestId);

} // namespace QvContent
