#pragma once

#include "Qv/QvSmartPtr.h"
#include "Qv/QvString.h"
#include "QvData/DelegateConnection.h"
#include "QvData/FilenameField.h"
#include "QvPlatform/Directory.h"
#include "QvPlatform/File.h"
#include "QvPlatform/QvUuid.h"
#include "events/EventListenerList.h"
#include "extensions/IApplicationInternal.h"
#include "extensions/ISimulatorModule.h"
#include "extensions/QvFactoryKey.h"
#include "extensions/QvSmartInterface.h"
#include "modules/KeyFrameListImplementation.h"
#include "modules/KeyFrameManager.h"
#include "state/QvSimulationState.h"

#include <atomic>
#include <ctime>
#include <functional>
#include <future>
#include <list>
#include <map>
#include <memory>
#include <mutex>
#include <set>
#include <string>
#include <vector>

namespace QvSim {

class EventData;

} // namespace QvSim

namespace QvContent {

/// Keeps the lists of key frames: one of the application's own modules. On the master it holds the lists and does what
/// their handles ask for; on the other processes it only asks the master.
///
/// The simulation thread owns it and captures and restores the states. What touches the disk runs on a thread of the
/// module's own, which takes one command after the other.
class KeyFrameModule : public QvSim::ISimulatorModule, public KeyFrameManager, public QvSim::IApplicationInternal
{
public:
    static QvSim::QvFactoryKey const kInternalFactoryKey;

    static QvSim::QvSmartInterface<KeyFrameModule> create();

    explicit KeyFrameModule(QvSim::QvSimulatorModule* proxy);
    ~KeyFrameModule() override;

    void onAddToApplication(QvSim::QvApplication* application) override;
    void onPreUpdate(QvSim::eApplicationMode mode) override;
    void onRemoveFromApplication(QvSim::QvApplication* application) override;
    void onExtensionAdded(QvSim::QvExtension* extension) override;
    void onExtensionRemoved(QvSim::QvExtension* extension) override;

    void registerListener(KeyFrameManager::Listener* listener) override;
    void unregisterListener(KeyFrameManager::Listener* listener) override;
    bool setGlobalPath(std::string const& path) override;
    std::string getGlobalPath() const override;
    Qv::QvSmartPtr<KeyFrameList> createKeyFrameList(std::string const& name, bool persisted) const override;
    void getKeyFramesLists(
        std::function<void(eErrorCode, std::vector<std::string> const&)> callback, double timeout) override;
    void removeKeyFramesList(std::string const& name) override;
    void removeKeyFramesList(
        std::string const& name, std::function<void(eErrorCode, std::string const&)> callback, double timeout) override;
    QvSim::EventListener registerKeyFrameRestoredListener(
        std::function<void(KeyFrame const&, eErrorCode, std::string const&)> callback) override;
    bool storeKeyFrameToFile(std::string const& path) override;
    eStoredKeyFrameStatus getStoredKeyFrameStatus() const override;
    bool restoreKeyFrameFromFile(std::string const& path) override;

    /// The files that the content came from. On the module's own thread this function and getGlobalPath() answer what
    /// the simulation thread saw when it gave the command.
    std::set<QvPlatform::File> getContentFiles() const;
    /// The folder that holds them all; null when there is none.
    std::shared_ptr<QvPlatform::Directory> getContentRootDirectory() const;

    // What the commands do, on the module's own thread.
    void _getAllLists(QvSim::QvUuid const& requestId);
    void _removeList(std::string const& name, QvSim::QvUuid const& requestId);
    void _clearList(std::string const& name, QvSim::QvUuid const& requestId);
    void _getList(std::string const& name, bool persisted, QvSim::QvUuid const& requestId);
    void _save(KeyFrame const& keyFrame, Qv::QvSmartPtr<QvSim::QvSimulationState> const& state);
    void _remove(KeyFrame const& keyFrame);
    void _invalidatePersistedLists();
    void _clearOutdatedCaches();

private:
    class WorkerThread;

    struct FoundState
    {
        eErrorCode result;
        KeyFrame keyFrame;
        /// Null where nothing can be restored.
        Qv::QvSmartPtr<QvSim::QvSimulationState> state;
    };

    struct RequestedGetAllLists
    {
        std::function<void(eErrorCode, std::vector<std::string> const&)> callback;
        /// 0 for no time-out.
        std::time_t deadline;
        QvSim::QvUuid requestId;
    };

    struct RequestedRemoveList
    {
        std::string name;
        std::function<void(eErrorCode, std::string const&)> callback;
        std::time_t deadline;
        QvSim::QvUuid requestId;
    };

    /// Starts the worker thread on the master, which carries out the commands, and answers true. Stops the thread on a
    /// slave. Asked each time, because a process may become the master, and a slave again, at any time.
    bool runWorkerIfMaster();

    void onListCommand(QvSim::EventData const& data);
    void onKeyFrameCommand(QvSim::EventData const& data);
    void onModuleEvent(QvSim::EventData const& data);
    void onInternalKeyFrame(QvSim::EventData const& data);
    void onListNames(QvSim::EventData const& data);
    void onListRemoved(QvSim::EventData const& data);

    void saveKeyFrame(KeyFrame const& request);
    FoundState findState(KeyFrame const& keyFrame);
    /// False, with the reasons, when the content no longer fits the state or fails on the way.
    bool restoreState(FoundState const& found, std::string& reasons);
    void restoreKeyFrame(KeyFrame const& request);
    void restoreInternalKeyFrame(QvSim::EventData const& data);
    void answerPathQuestion(QvSim::QvUuid const& question);
    Qv::QvSmartPtr<QvSim::QvSimulationState> captureState() const;
    void invalidatePersistedListsOnPathChange();
    template <class Call>
    void notify(Call const& call);
    void notifyGlobalPathChanged(std::string const& path);
    QvSim::QvUuid sendListCommand(int command, std::string const& name) const;

    /// The caller has to hold m_listsMutex for as long as it uses the list.
    KeyFrameListImplementation* findList(std::string const& name) const;

    QvData::Field<Qv::QvString<512>> m_globalPath;
    std::map<std::string, std::unique_ptr<KeyFrameListImplementation>> m_lists;
    std::unique_ptr<WorkerThread> m_worker;
    /// Guards the lists. No code outside the module is called under it.
    mutable std::mutex m_listsMutex;
    Qv::QvSmartPtr<QvSim::QvSimulationState> m_internalKeyFrame;
    QvSim::EventListenerList m_registrations;
    std::vector<Qv::QvSmartPtr<KeyFrameManager::Listener>> m_listeners;
    std::list<RequestedRemoveList> m_requestedRemovals;
    std::list<RequestedGetAllLists> m_requestedListings;
    std::atomic<eStoredKeyFrameStatus> m_storedKeyFrameStatus{kStoreNone};
    std::future<void> m_storeTask;
    QvData::DelegateConnection m_pathObserver;
    /// The content has changed since states were read from files: they have to be read again. The module's own thread
    /// frees the old ones.
    std::atomic<bool> m_areCachesOutdated{false};
    /// The answers that this process has sent to path questions. They come back to it, and must not be answered again.
    std::vector<QvSim::QvUuid> m_sentPathAnswers;
};

} // namespace QvContent
