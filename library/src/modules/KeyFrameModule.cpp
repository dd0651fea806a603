/*
 * Lets processes ask by event for key frames and their lists, and lets the master process answer.
 * The listeners of a master pass work on lists and files to the worker thread as commands, while
 * simulation states are captured and restored on the simulation thread. Both threads use m_lists,
 * under m_listsMutex. Answers come back as events and are matched by uuid with the requests
 * waiting in m_requestedListings and m_requestedRemovals; onPreUpdate() ends overdue ones with
 * kTimeout. Requests are heard between onAddToApplication() and onRemoveFromApplication().
 */
#include "modules/KeyFrameModule.h"

#include "KeyFrameWorkerThread.h"
#include "Qv/AllSteps.h"
#include "Qv/ForEachRemaining.h"
#include "QvPlatform/Log.h"
#include "application/ApplicationContext.h"
#include "application/CreateInternal.h"
#include "application/QvApplication.h"
#include "archives/PathUtilities.h"
#include "events/EventManagerInternal.h"
#include "extensions/CallPlugin.h"
#include "extensions/QvWeakInterface.h"
#include "modules/KeyFrameEvents.h"
#include "objects/QvContentDispatcher.h"
#include "state/QvSimulationStateSerializer.h"

#include <algorithm>
#include <utility>

namespace QvContent {

using QvSim::EventData;
using QvSim::EventManager;
using QvSim::QvSimulationState;
using QvSim::QvUuid;

QvSim::QvFactoryKey const KeyFrameModule::kInternalFactoryKey{
    QvUuid("{17347254-D522-48B0-965B-CB39693BDB73}"), "Content", "KeyFrameModule", ""};

namespace {

constexpr int kPriority = 100;
/// May follow kInternalRestore in the event.
constexpr std::int32_t kRestoreAllValues = 1;
/// Seconds, for removals without a callback.
constexpr double kRemovalTimeout = 5;
// Bounds huge and infinite timeouts, so that the conversion to std::time_t and the sum stay in
// range.
constexpr double kLongestTimeout = 1e9;

// Zero stands for no deadline and results from a timeout of zero or less. Fractions of a second
// are cut off: at time 1000, a timeout of 5 gives 1005 and one of 2.5 gives 1002. onPreUpdate()
// tests with a strict greater-than, so these requests are overdue from 1006 and 1003 on.
std::time_t deadlineAfter(double timeout)
{
    return timeout > 0 ? std::time(nullptr) + static_cast<std::time_t>(std::min(timeout, kLongestTimeout)) : 0;
}

bool isPlayback(QvSim::QvApplication const& application)
{
    return application.getApplicationMode() == QvSim::eApplicationMode::kPlayback;
}

/// Takes a request out before it is answered: its callback may make new ones.
template <class Request, class Condition, class Answer>
void answerAll(std::list<Request>& requests, Condition const& condition, Answer const& answer)
{
    // The search starts from the front after each answer, since a callback may have added or
    // removed entries. A request without a callback is dropped in silence.
    auto found = requests.end();
    while ((found = std::find_if(requests.begin(), requests.end(), condition)) != requests.end()) {
        Request const request = std::move(*found);
        requests.erase(found);
        if (request.callback) {
            answer(request);
        }
    }
}

} // namespace

QvSim::QvSmartInterface<KeyFrameModule> KeyFrameModule::create()
{
    return QvSim::createInternal<KeyFrameModule>();
}

// The worker is made here, but its thread is started later by runWorkerIfMaster(), when the role
// of the process can be asked for.
KeyFrameModule::KeyFrameModule(QvSim::QvSimulatorModule* proxy)
    : ISimulatorModule(proxy, kPriority, kPriority, kPriority, 0)
    , m_globalPath("Global Key Frame Lists Path", proxy->getParameterContainer())
    , m_worker(std::make_unique<WorkerThread>(this))
{
    m_globalPath.enableDirectory(true);
    // The observer reacts to the field itself, so the persisted lists are dropped however the path
    // is changed, not just through setGlobalPath().
    m_pathObserver =
        m_globalPath.addObserver([this](QvData::FieldBase const&) { invalidatePersistedListsOnPathChange(); });
}

KeyFrameModule::~KeyFrameModule()
{
    // The worker calls methods of this object through a plain pointer, so its thread has to end
    // before any member is destroyed.
    m_worker->finish();
}

void KeyFrameModule::onAddToApplication(QvSim::QvApplication* application)
{
    EventManager* const events = application->getApplicationContext().getEventManager();
    m_registrations << events->registerListener(KeyFrameListEvent, this, &KeyFrameModule::onListRemoved)
                    << events->registerListener(KeyFrameListGetAllEvent, this, &KeyFrameModule::onListNames)
                    << events->registerListener(KeyFrameCommandEvent, this, &KeyFrameModule::onKeyFrameCommand)
                    << events->registerListener(KeyFrameModuleEvent, this, &KeyFrameModule::onModuleEvent)
                    << events->registerListener(KeyFrameListCommandEvent, this, &KeyFrameModule::onListCommand)
                    << events->registerListener(KeyFrameInternalEvent, this, &KeyFrameModule::onInternalKeyFrame);
}

void KeyFrameModule::onRemoveFromApplication(QvSim::QvApplication*)
{
    // The listeners go first: an event that arrived after finish() could start the worker again
    // through runWorkerIfMaster().
    m_registrations.unregister();
    m_worker->finish();
}

// Called before work that belongs to the master, so the worker follows the role of the process: it
// is started when the process has become the master and stopped when it no longer is. Stopping
// blocks the caller until the commands already in the queue are done.
bool KeyFrameModule::runWorkerIfMaster()
{
    if (!getApplication()->isMaster()) {
        m_worker->finish();
        return false;
    }
    m_worker->start();
    return true;
}

void KeyFrameModule::onPreUpdate(QvSim::eApplicationMode)
{
    // The flag stays set until the worker handles the command, so several of these may be queued;
    // _clearOutdatedCaches() finds the flag reset and does nothing for the later ones.
    if (runWorkerIfMaster() && m_areCachesOutdated) {
        m_worker->order(
            WorkerThread::ModuleCommand(WorkerThread::ModuleCommand::kClearOutdatedCaches), "clearOutdatedCaches");
    }
    // Runs in any process, not just in the master, since each one keeps the requests it has made
    // itself.
    if (!m_requestedListings.empty() || !m_requestedRemovals.empty()) {
        std::time_t const now = std::time(nullptr);
        auto const isOverdue = [now](auto const& request) { return request.deadline != 0 && now > request.deadline; };
        answerAll(m_requestedListings, isOverdue, [](auto const& request) { request.callback(kTimeout, {}); });
        answerAll(
            m_requestedRemovals, isOverdue, [](auto const& request) { request.callback(kTimeout, request.name); });
    }
}

// The content changes

void KeyFrameModule::onExtensionAdded(QvSim::QvExtension*)
{
    // Only sets the flag. The next onPreUpdate() of a master orders the clearing, and until the
    // worker gets to it, findState() hands the flag to the list together with the key frame.
    m_areCachesOutdated = true;
}

void KeyFrameModule::onExtensionRemoved(QvSim::QvExtension*)
{
    m_areCachesOutdated = true;
}

std::set<QvPlatform::File> KeyFrameModule::getContentFiles() const
{
    // On the worker, the set that order() gathered is used, because the extensions may change on
    // the simulation thread meanwhile. order() fills it for kSaveKeyFrame alone; during other
    // commands it is empty.
    if (auto const* const command = m_worker->getRunningCommand()) {
        return command->contentFiles;
    }
    std::set<QvPlatform::File> files;
    if (QvSim::QvApplication const* const application = getApplication()) {
        for (QvSim::QvExtension* const extension : application->getContentDispatcher()->getAllExtensions()) {
            QvSim::QvObject const* const object = extension->toObject();
            if (object && !object->getDefinitionFileName().empty()) {
                files.emplace(object->getDefinitionFileName().c_str());
            }
        }
    }
    return files;
}

std::shared_ptr<QvPlatform::Directory> KeyFrameModule::getContentRootDirectory() const
{
    std::vector<QvPlatform::Directory> folders;
    for (QvPlatform::File const& file : getContentFiles()) {
        folders.emplace_back(file);
    }
    return QvPlatform::Directory::commonRootOf(folders);
}

// The folder of the persisted lists

bool KeyFrameModule::setGlobalPath(std::string const& path)
{
    // A folder that does not exist leaves the old path in place, and neither lists nor listeners
    // are touched.
    if (!QvPlatform::Directory(path).exists()) {
        return false;
    }
    m_globalPath = Qv::QvString<512>(path.c_str());
    // The listeners are told later, when the module may be gone already, hence the weak reference
    // instead of a captured this.
    QvSim::QvWeakInterface<KeyFrameModule> const self(getProxy());
    getApplicationContext().executeLater([self, path] {
        if (self) {
            self->notifyGlobalPathChanged(path);
        }
    });
    return true;
}

// On the worker this is the path at the time the running command was ordered, so a command
// finishes with the folder it was meant for even if the field changes meanwhile.
std::string KeyFrameModule::getGlobalPath() const
{
    auto const* const command = m_worker->getRunningCommand();
    return command ? command->globalPath : std::string(m_globalPath.getValue().c_str());
}

void KeyFrameModule::invalidatePersistedListsOnPathChange()
{
    using Command = WorkerThread::ModuleCommand;
    // Commands ordered earlier carry the old path and are done first; lists made after this
    // command use the new one. A stopped worker is left alone, as order() would only log a
    // warning.
    if (m_worker->isRunning()) {
        m_worker->order(Command(Command::kInvalidatePersistedLists), "invalidatePersistedLists");
    }
    // A receiver acts on this in onModuleEvent() only if it is the master, so a path set in
    // another process gets to the master this way.
    KeyFrameModuleEventData notice;
    notice.type = kModuleSetPath;
    notice.path = getGlobalPath();
    QvSim::EventManagerInternal::sendEventRemotely(KeyFrameModuleEvent, toEventData(notice));
}

// Listeners

void KeyFrameModule::registerListener(KeyFrameManager::Listener* listener)
{
    // Null is ignored, and so is a listener that is registered already, which keeps it from being
    // called twice for one notice.
    if (listener && std::find(m_listeners.begin(), m_listeners.end(), listener) == m_listeners.end()) {
        m_listeners.emplace_back(listener);
    }
}

void KeyFrameModule::unregisterListener(KeyFrameManager::Listener* listener)
{
    m_listeners.erase(std::remove(m_listeners.begin(), m_listeners.end(), listener), m_listeners.end());
}

// A listener may unregister itself or others while it is called, so m_listeners can change during
// the walk and a plain range loop would not do.
template <class Call>
void KeyFrameModule::notify(Call const& call)
{
    Qv::AllSteps steps;
    Qv::forEachRemaining(m_listeners, [&](auto const& listener) { steps.run([&] { call(*listener); }); });
    steps.finish();
}

void KeyFrameModule::notifyGlobalPathChanged(std::string const& path)
{
    notify([&](Listener& listener) { listener.onGlobalPathChanged(path); });
}

QvSim::EventListener KeyFrameModule::registerKeyFrameRestoredListener(
    std::function<void(KeyFrame const&, eErrorCode, std::string const&)> callback)
{
    // KeyFrameEvent also carries the answers for saved, removed and listed key frames, so the
    // command has to be checked. The callback gets failed restores too, with their error and
    // message.
    return getApplicationContext().getEventManager()->registerListener(
        KeyFrameEvent, [callback = std::move(callback)](EventData const& data) {
            KeyFrameEventData answer;
            data >> answer;
            if (answer.command == kKeyFrameRestore) {
                callback(answer.getKeyFrame(), answer.error, answer.message);
            }
        });
}

// Requests of this process to the master

Qv::QvSmartPtr<KeyFrameList> KeyFrameModule::createKeyFrameList(std::string const& name, bool persisted) const
{
    return new KeyFrameList(name, persisted, getApplicationContext());
}

// Returns the uuid that travels with the request. The master copies it into its answer, and
// onListNames() and onListRemoved() find the waiting entry by it.
QvUuid KeyFrameModule::sendListCommand(int command, std::string const& name) const
{
    ListEventData request;
    request.command = command;
    request.name = name;
    getApplicationContext().getEventManager()->sendEvent(KeyFrameListCommandEvent, toEventData(request));
    return request.uuid;
}

void KeyFrameModule::getKeyFramesLists(
    std::function<void(eErrorCode, std::vector<std::string> const&)> callback, double timeout)
{
    QvUuid const request = sendListCommand(kListGetAll, {});
    m_requestedListings.push_back({std::move(callback), deadlineAfter(timeout), request});
}

void KeyFrameModule::removeKeyFramesList(std::string const& name)
{
    // The entry is recorded even with an empty callback. It leaves the list with the answer or
    // after the timeout, and then nothing is called.
    removeKeyFramesList(name, {}, kRemovalTimeout);
}

void KeyFrameModule::removeKeyFramesList(
    std::string const& name, std::function<void(eErrorCode, std::string const&)> callback, double timeout)
{
    QvUuid const request = sendListCommand(kListRemove, name);
    m_requestedRemovals.push_back({name, std::move(callback), deadlineAfter(timeout), request});
}

void KeyFrameModule::onListNames(EventData const& data)
{
    ListNamesEventData answer;
    data >> answer;
    // An answer to a request of another process matches no entry here and has no effect.
    answerAll(
        m_requestedListings, [&](auto const& request) { return request.requestId == answer.uuid; },
        [&](auto const& request) { request.callback(kNoError, answer.names); });
}

void KeyFrameModule::onListRemoved(EventData const& data)
{
    ListEventData answer;
    data >> answer;
    // KeyFrameListEvent also reports lists that were fetched, cleared or invalidated.
    if (answer.command != kListRemove) {
        return;
    }
    answerAll(
        m_requestedRemovals,
        [&](auto const& request) { return request.requestId == answer.uuid && request.name == answer.name; },
        [](auto const& request) { request.callback(kNoError, request.name); });
}

// Requests to the master

void KeyFrameModule::onListCommand(EventData const& data)
{
    using Command = WorkerThread::ModuleCommand;
    // A process that is not the master ignores the request. In the master, the check also starts
    // the worker, without which order() would drop the command.
    if (!runWorkerIfMaster()) {
        return;
    }
    ListEventData request;
    data >> request;
    auto const give = [&](Command::Command code, char const* operation) {
        Command command(code);
        command.listName = request.name;
        command.persisted = request.persisted;
        command.requestId = request.uuid;
        m_worker->order(std::move(command), operation);
    };
    switch (request.command) {
    case kListGetAll:
        return give(Command::kGetAllLists, "getAllLists");
    case kListGet:
        return give(Command::kGetList, "getList");
    case kListRemove:
        return give(Command::kRemoveList, "removeList");
    case kListClear:
        return give(Command::kClearList, "clearList");
    default:
        break;
    }
}

void KeyFrameModule::onKeyFrameCommand(EventData const& data)
{
    using Command = WorkerThread::ModuleCommand;
    if (!runWorkerIfMaster()) {
        return;
    }
    KeyFrameEventData request;
    data >> request;
    // Saving and restoring need the live simulation and begin here, on the simulation thread;
    // removing concerns the lists alone and goes straight to the worker.
    if (request.command == kKeyFrameSave) {
        saveKeyFrame(request.getKeyFrame());
    } else if (request.command == kKeyFrameRestore) {
        restoreKeyFrame(request.getKeyFrame());
    } else if (request.command == kKeyFrameRemove) {
        Command command(Command::kRemoveKeyFrame);
        command.keyFrame = request.getKeyFrame();
        command.listName = request.name;
        m_worker->order(std::move(command), "removeKeyFrame");
    }
}

// Fills a new object on the simulation thread, which the worker or the store task can then write
// while the simulation goes on.
Qv::QvSmartPtr<QvSimulationState> KeyFrameModule::captureState() const
{
    Qv::QvSmartPtr<QvSimulationState> state(new QvSimulationState);
    getApplication()->fillSimulationState(state);
    return state;
}

void KeyFrameModule::saveKeyFrame(KeyFrame const& request)
{
    using Command = WorkerThread::ModuleCommand;
    QvSim::QvApplication const& application = *getApplication();
    // Frame and time are those of the master at this moment, while uuid and name are kept from the
    // request. The name is that of the list, by which _save() finds it.
    KeyFrame const keyFrame(
        request.getUuid(), request.getName(), application.getFrame(), application.getSimulationTime());
    if (isPlayback(application)) {
        sendKeyFrameResponse(getApplicationContext(), keyFrame, kKeyFrameSave, kPlaybackMode, {});
        return;
    }
    Command command(Command::kSaveKeyFrame);
    command.keyFrame = keyFrame;
    command.listName = keyFrame.getName();
    command.state = captureState();
    m_worker->order(std::move(command), "saveKeyFrame");
}

// Checks list, key frame, playback mode and state in this order and reports the first failure.
// Missing content is different: kContentMissing comes with a state, so the restore goes ahead and
// the requester still learns of it.
KeyFrameModule::FoundState KeyFrameModule::findState(KeyFrame const& keyFrame)
{
    // The lock covers the lookup alone. The state is restored after its release, held by the smart
    // pointer in the result, so slow observers do not block the worker.
    std::lock_guard const lock(m_listsMutex);
    KeyFrameListImplementation const* const list = findList(keyFrame.getName());
    if (!list) {
        return {kListNotFound, keyFrame, nullptr};
    }
    KeyFrame const found = list->getKeyFrame(keyFrame.getUuid());
    if (found.getUuid().isNull()) {
        return {kKeyFrameNotFound, keyFrame, nullptr};
    }
    if (isPlayback(*getApplication())) {
        return {kPlaybackMode, found, nullptr};
    }
    auto const state = list->getState(found, m_areCachesOutdated);
    if (!state) {
        return {kKeyFrameNotFound, found, nullptr};
    }
    return {list->validateContent(found) ? kNoError : kContentMissing, found, state};
}

bool KeyFrameModule::restoreState(FoundState const& found, std::string& reasons)
{
    // Checked before frame and time are set, so a state that does not fit leaves the simulation as
    // it was.
    if (!found.state->canRestore(&reasons)) {
        return false;
    }
    getApplication()->setFrame(found.keyFrame.getFrame());
    getApplication()->setSimulationTime(found.keyFrame.getTime());
    // An exception of an observer must not prevent the answer to the request.
    return QvSim::callPlugin(
        [&] { found.state->restore(); }, [&](char const* text) { reasons = text ? text : "unknown exception"; });
}

void KeyFrameModule::restoreKeyFrame(KeyFrame const& request)
{
    FoundState found = findState(request);
    std::string reasons;
    // Without a state, the error of findState() is passed on. With one, the result stays kNoError
    // or kContentMissing unless the restore fails.
    if (found.state && !restoreState(found, reasons)) {
        Qv::LogWarn("KeyFrame: cannot restore Keyframe.\n%s\n", reasons.c_str());
        found.result = kCannotRestore;
    }
    sendKeyFrameResponse(getApplicationContext(), found.keyFrame, kKeyFrameRestore, found.result, reasons);
}

// The caller must hold m_listsMutex for as long as it uses the pointer, since the worker may erase
// the list once the lock is free. Null means that the list is not loaded; a persisted one may
// still have its folder on disk.
KeyFrameListImplementation* KeyFrameModule::findList(std::string const& name) const
{
    auto const found = m_lists.find(name);
    return found != m_lists.end() ? found->second.get() : nullptr;
}

void KeyFrameModule::onModuleEvent(EventData const& data)
{
    if (!runWorkerIfMaster()) {
        return;
    }
    KeyFrameModuleEventData notice;
    data >> notice;
    if (notice.type == kModuleSetPath) {
        setGlobalPath(notice.path);
    } else if (notice.type == kModuleGetPath) {
        answerPathQuestion(notice.uuid);
    } else if (notice.type == kModuleListCreated) {
        notify([&](Listener& listener) { listener.onKeyFrameListCreated(notice.listName, notice.persisted); });
    }
}

// Question and answer share event, type and uuid, so the module hears its own answer as another
// question. For a question Q, the first call records Q and sends the answer; when that arrives, Q
// is found, erased and not answered again. Without the record this would go on forever.
void KeyFrameModule::answerPathQuestion(QvUuid const& question)
{
    auto const sent = std::find(m_sentPathAnswers.begin(), m_sentPathAnswers.end(), question);
    if (sent != m_sentPathAnswers.end()) {
        m_sentPathAnswers.erase(sent);
        return;
    }
    m_sentPathAnswers.push_back(question);
    KeyFrameModuleEventData answer;
    answer.type = kModuleGetPath;
    answer.path = getGlobalPath();
    answer.uuid = question;
    getApplicationContext().getEventManager()->sendEvent(KeyFrameModuleEvent, toEventData(answer));
}

// The key frame outside all lists

void KeyFrameModule::onInternalKeyFrame(EventData const& data)
{
    if (!runWorkerIfMaster() || isPlayback(*getApplication())) {
        return;
    }
    std::int32_t command = 0;
    data >> command;
    // A new capture replaces the former one, and a restore before the first capture does nothing.
    if (command == kInternalCapture) {
        m_internalKeyFrame = captureState();
    } else if (command == kInternalRestore && m_internalKeyFrame) {
        restoreInternalKeyFrame(data);
    }
}

void KeyFrameModule::restoreInternalKeyFrame(EventData const& data)
{
    // Held, because a hook may capture another state meanwhile.
    auto const state = m_internalKeyFrame;
    std::string reasons;
    if (!state->canRestore(&reasons)) {
        Qv::LogWarn("KeyFrame :Cannot restore internal KeyFrame.\n%s\n", reasons.c_str());
        return;
    }
    getApplication()->setFrame(0);
    getApplication()->setSimulationTime(0);
    std::int32_t scope = 0;
    // The scope is optional. If the event ends after the command, it stays 0 and only positions
    // and outputs are restored; a following 1 restores all values.
    if (data._getRemainingSize() >= sizeof scope) {
        data >> scope;
    }
    if (scope == kRestoreAllValues) {
        state->restore();
    } else {
        state->restorePositionsAndOutputs();
    }
}

// One state in one file

bool KeyFrameModule::storeKeyFrameToFile(std::string const& path)
{
    // A call during a running write is turned away without touching the status, which still
    // belongs to that write. The other refusals below leave their reason there for
    // getStoredKeyFrameStatus().
    if (m_storedKeyFrameStatus == kStoreInProgress) {
        return false;
    }
    QvPlatform::File const file(path);
    if (!QvSim::isPathAbsolute(path)) {
        m_storedKeyFrameStatus = kStorePathNotAbsolute;
    } else if (!QvPlatform::Directory(file).exists()) {
        m_storedKeyFrameStatus = kStoreFailed;
    } else if (file.exists()) {
        m_storedKeyFrameStatus = kStoreFileExists;
    } else {
        auto const state = captureState();
        // Set before the task starts: a quick write could otherwise finish first, and its result
        // would be overwritten with kStoreInProgress, which blocks later calls.
        m_storedKeyFrameStatus = kStoreInProgress;
        // The future has to be kept in a member. One returned by std::async waits in its
        // destructor, so dropping it here would block the simulation until the file is written.
        m_storeTask = std::async(std::launch::async, [this, state, path] {
            QvSim::QvSimulationStateSerializer serializer(state.get());
            m_storedKeyFrameStatus = serializer.save(path, 0, {}) ? kStoreDone : kStoreFailed;
        });
        return true;
    }
    return false;
}

KeyFrameManager::eStoredKeyFrameStatus KeyFrameModule::getStoredKeyFrameStatus() const
{
    return m_storedKeyFrameStatus;
}

bool KeyFrameModule::restoreKeyFrameFromFile(std::string const& path)
{
    if (!QvSim::isPathAbsolute(path)) {
        return false;
    }
    QvSim::QvSimulationStateSerializer file;
    // Nothing in the simulation changes until the file has been loaded and found valid. Time and
    // frame then come from the loaded state.
    if (!file.load(path, 0, {}) || !file.isValid()) {
        return false;
    }
    Qv::QvSmartPtr<QvSimulationState> const state(file.getSimulationState());
    getApplication()->setSimulationTime(state->getSimulationTime());
    getApplication()->setFrame(state->getFrameNumber());
    state->restore();
    return true;
}

} // namespace QvContent
