/*
 * Carries out the commands of the key frame module one at a time on a thread of its own and sends
 * the answers. order() completes a command with what the worker may not read itself and queues it;
 * runStep() takes it out and run() passes it to the matching method of the module. Those methods
 * share m_lists with the simulation thread and lock m_listsMutex around it. The thread must be
 * running before order() is called, and finish() ends it after the queued commands.
 */
#include "KeyFrameWorkerThread.h"

#include "QvPlatform/Log.h"
#include "QvPlatform/QvThread.h"
#include "application/ApplicationContext.h"
#include "events/EventManagerInternal.h"

#include <exception>
#include <utility>

namespace QvContent {

using QvSim::EventData;
using QvSim::EventManagerInternal;

KeyFrameModule::WorkerThread::WorkerThread(KeyFrameModule* module)
    : m_module(module)
{
}

KeyFrameModule::WorkerThread::~WorkerThread()
{
    // The thread uses the queue and runStep() of this class, so it has to end before they are
    // destroyed.
    finish();
}

void KeyFrameModule::WorkerThread::order(ModuleCommand command, char const* operation)
{
    if (!isRunning()) {
        Qv::LogWarn("KeyFrameModule::WorkerThread::%s, Request sent and thread is not running, was the module added to "
                    "the application ?\n",
            operation);
        return;
    }
    // Copied here, on the simulation thread, because the worker must not read the field or the
    // extensions while they may change. The files are gathered for saving only.
    command.globalPath = m_module->getGlobalPath();
    if (command.code == ModuleCommand::kSaveKeyFrame) {
        command.contentFiles = m_module->getContentFiles();
    }
    m_queue.push(std::move(command));
}

void KeyFrameModule::WorkerThread::finish()
{
    // The stop command queues up behind the others, so these are still carried out. It is not
    // pushed to a stopped thread, where it would stay in the queue and end the next run at once.
    if (isRunning()) {
        m_queue.push(ModuleCommand(ModuleCommand::kStop));
        join();
    }
}

KeyFrameModule::WorkerThread::ModuleCommand const* KeyFrameModule::WorkerThread::getRunningCommand() const
{
    // The thread is checked first, so m_runningCommand is read and written by the worker alone and
    // needs no lock.
    return isCurrentThread() ? m_runningCommand : nullptr;
}

bool KeyFrameModule::WorkerThread::runStep()
{
    ModuleCommand const command = m_queue.take();
    if (command.code == ModuleCommand::kStop) {
        return false;
    }
    // Points to the local command, so it is valid only until this step ends and is reset below,
    // also after an exception.
    m_runningCommand = &command;
    try {
        run(command);
    } catch (std::exception const& exception) {
        Qv::LogWarn("KeyFrameModule::WorkerThread, Failed to process operation %d on list %s, exception %s\n",
            static_cast<int>(command.code), command.listName.c_str(), exception.what());
    }
    m_runningCommand = nullptr;
    return true;
}

void KeyFrameModule::WorkerThread::run(ModuleCommand const& command)
{
    switch (command.code) {
    case ModuleCommand::kGetAllLists:
        return m_module->_getAllLists(command.requestId);
    case ModuleCommand::kRemoveList:
        return m_module->_removeList(command.listName, command.requestId);
    case ModuleCommand::kClearList:
        return m_module->_clearList(command.listName, command.requestId);
    case ModuleCommand::kGetList:
        return m_module->_getList(command.listName, command.persisted, command.requestId);
    case ModuleCommand::kSaveKeyFrame:
        return m_module->_save(command.keyFrame, command.state);
    case ModuleCommand::kRemoveKeyFrame:
        return m_module->_remove(command.keyFrame);
    case ModuleCommand::kInvalidatePersistedLists:
        return m_module->_invalidatePersistedLists();
    case ModuleCommand::kClearOutdatedCaches:
        return m_module->_clearOutdatedCaches();
    case ModuleCommand::kNone:
    case ModuleCommand::kStop:
        break;
    }
}

// Answers

namespace {

// Chooses the delivery by thread: local listeners are called at once on the simulation thread,
// while an answer from the worker is queued for them. Outside an application the answer only goes
// out remotely.
void sendResponse(QvSim::ApplicationContext const& context, QvSim::EventId event, EventData const& data)
{
    if (context.isInApplication()) {
        if (context.getSimulationThreadID() == Qv::QvThreadGetID()) {
            EventManagerInternal::sendEventLocallyImmediately(event, data);
        } else {
            EventManagerInternal::sendEventLocally(event, data);
        }
    }
    EventManagerInternal::sendEventRemotely(event, data);
}

} // namespace

void sendKeyFrameResponse(QvSim::ApplicationContext const& context, KeyFrame const& keyFrame, eKeyFrameCommand command,
    KeyFrameManager::eErrorCode error, std::string const& message)
{
    KeyFrameEventData answer(keyFrame);
    answer.command = command;
    answer.error = error;
    answer.message = message;
    sendResponse(context, KeyFrameEvent, toEventData(answer));
}

// Reads the list, so a caller has to hold m_listsMutex and call this before the list is erased.
void sendListResponse(QvSim::ApplicationContext const& context, KeyFrameListImplementation const& list,
    eKeyFrameListCommand command, KeyFrameList::eStatus status, QvSim::QvUuid const& requestId)
{
    ListEventData answer;
    answer.command = command;
    answer.status = status;
    answer.name = list.getName();
    answer.persisted = list.isPersisted();
    answer.uuid = requestId;
    answer.path = list.getFolder().toNativePath();
    sendResponse(context, KeyFrameListEvent, toEventData(answer));
}

// The commands

void KeyFrameModule::_getAllLists(QvSim::QvUuid const& requestId)
{
    ListNamesEventData answer;
    answer.uuid = requestId;
    // Persisted lists are taken from disk, as subfolders with an index file, and only the others
    // from m_lists. With folders A and B, of which A has an index, and loaded lists A (persisted)
    // and C (not persisted), the names are A and C, without a second A.
    std::string const path = getGlobalPath();
    if (!path.empty()) {
        for (QvPlatform::Directory const& folder : QvPlatform::Directory(path).directories()) {
            if (folder.file(KeyFrameListImplementation::getIndexFileName()).exists()) {
                answer.names.push_back(folder.getName());
            }
        }
    }
    {
        std::lock_guard const lock(m_listsMutex);
        for (auto const& [name, list] : m_lists) {
            if (!list->isPersisted()) {
                answer.names.push_back(name);
            }
        }
    }
    getApplicationContext().getEventManager()->sendEvent(KeyFrameListGetAllEvent, toEventData(answer));
}

void KeyFrameModule::_removeList(std::string const& name, QvSim::QvUuid const& requestId)
{
    std::lock_guard const lock(m_listsMutex);
    if (KeyFrameListImplementation* const list = findList(name)) {
        // Sent first, because the answer takes name and folder from the list that is destroyed
        // next. A name that is not loaded gets no answer.
        sendListResponse(getApplicationContext(), *list, kListRemove, KeyFrameList::kRemoved, requestId);
        list->destroy();
        m_lists.erase(name);
    }
}

void KeyFrameModule::_clearList(std::string const& name, QvSim::QvUuid const& requestId)
{
    std::lock_guard const lock(m_listsMutex);
    if (KeyFrameListImplementation* const list = findList(name)) {
        list->clear();
        sendListResponse(getApplicationContext(), *list, kListClear, list->getStatus(), requestId);
    }
}

void KeyFrameModule::_getList(std::string const& name, bool persisted, QvSim::QvUuid const& requestId)
{
    std::lock_guard const lock(m_listsMutex);
    KeyFrameListImplementation* list = findList(name);
    if (!list) {
        // Made before m_lists is touched: if the constructor throws, no null entry is left for the
        // other methods to dereference. For a list that is loaded already, the argument persisted
        // has no effect.
        auto made = std::make_unique<KeyFrameListImplementation>(this, name, persisted);
        list = (m_lists[name] = std::move(made)).get();
    }
    // The key frames are sent ahead of the list's own answer, which thus closes the series.
    for (auto const& item : list->getItems()) {
        sendKeyFrameResponse(getApplicationContext(), item.keyFrame, kKeyFrameListed, kNoError, {});
    }
    sendListResponse(getApplicationContext(), *list, kListGet, list->getStatus(), requestId);
}

void KeyFrameModule::_save(KeyFrame const& keyFrame, Qv::QvSmartPtr<QvSim::QvSimulationState> const& state)
{
    eErrorCode result = kListNotFound;
    {
        std::lock_guard const lock(m_listsMutex);
        if (KeyFrameListImplementation* const list = findList(keyFrame.getName())) {
            result = list->save(keyFrame, state);
        }
    }
    sendKeyFrameResponse(getApplicationContext(), keyFrame, kKeyFrameSave, result, {});
}

void KeyFrameModule::_remove(KeyFrame const& keyFrame)
{
    KeyFrame removed = keyFrame;
    eErrorCode result = kListNotFound;
    {
        std::lock_guard const lock(m_listsMutex);
        if (KeyFrameListImplementation* const list = findList(keyFrame.getName())) {
            // The request may hold little more than uuid and name, so the answer carries the key
            // frame as the list had stored it.
            KeyFrame const found = list->getKeyFrame(keyFrame.getUuid());
            result = kKeyFrameNotFound;
            if (!found.getUuid().isNull()) {
                removed = found;
                result = list->remove(found);
            }
        }
    }
    sendKeyFrameResponse(getApplicationContext(), removed, kKeyFrameRemove, result, {});
}

void KeyFrameModule::_invalidatePersistedLists()
{
    std::lock_guard const lock(m_listsMutex);
    for (auto entry = m_lists.begin(); entry != m_lists.end();) {
        KeyFrameListImplementation const& list = *entry->second;
        if (list.isPersisted()) {
            // No request led to this, hence the null uuid. The list is only dropped from memory,
            // without the destroy() that _removeList() calls.
            sendListResponse(
                getApplicationContext(), list, kListInvalidated, KeyFrameList::kInvalidated, QvSim::QvUuid::NullUuid());
            entry = m_lists.erase(entry);
        } else {
            ++entry;
        }
    }
}

void KeyFrameModule::_clearOutdatedCaches()
{
    // Declared before the lock, so that the states are freed after it is released: that takes long.
    std::vector<std::vector<KeyFrameListImplementation::State>> states;
    std::lock_guard const lock(m_listsMutex);
    // Reset under the lock that findState() holds too, so it cannot see the flag cleared while the
    // old caches are still there. A change during the clearing sets the flag again for another
    // round.
    if (m_areCachesOutdated.exchange(false)) {
        for (auto const& [name, list] : m_lists) {
            states.push_back(list->clearCache());
        }
    }
}

} // namespace QvContent
