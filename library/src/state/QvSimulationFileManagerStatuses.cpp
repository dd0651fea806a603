// How far the processes have come with each request, and what that makes of the request as a whole.

#include "FileManagerConstants.h"
#include "LoadedObjectIndex.h"
#include "Qv/AllSteps.h"
#include "Qv/FlagGuard.h"
#include "Qv/ForEachRemaining.h"
#include "Qv/QvEnum.h"
#include "QvPlatform/Log.h"
#include "ReadPayload.h"
#include "application/QvApplication.h"
#include "events/EventManagerInternal.h"
#include "monitoring/SystemProcessesMonitor.h"
#include "objects/IMobile.h"
#include "state/QvSimulationFileManagerImpl.h"

#include <algorithm>
#include <utility>

namespace QvSim {

using Monitoring::QvProcessID;
using eLoadingStatus = QvSimulationFileManager::eLoadingStatus;

namespace {

/// Seconds without a report after which the other processes are asked for their statuses.
constexpr double kLongestSilence = 60.0;
/// Seconds between two looks for processes that are gone.
constexpr double kLossCheckPeriod = 1.0;

Qv::QvEnum::Register const sLoadingStatuses(
    QvEnumTable::EnumType(&typeid(eLoadingStatus), "QvSimulationFileManager::eLoadingStatus")
        .addValue(eLoadingStatus::kUnknown, "Unknown")
        .addValue(eLoadingStatus::kInProgress, "In Progress")
        .addValue(eLoadingStatus::kLoaded, "Loaded")
        .addValue(eLoadingStatus::kLoadingFailed, "Loading Failed")
        .addValue(eLoadingStatus::kUnloaded, "Unloaded"));

// The warnings for listeners that throw.
constexpr char kLocalFailure[] =
    "QvSimulationFileManager: exception while calling onLocalLoadingStatusChanged() on a listener.\n";
constexpr char kGlobalFailure[] =
    "QvSimulationFileManager: exception while calling onGlobalLoadingStatusChanged() on a listener.\n";

char const* toText(eLoadingStatus status)
{
    return Qv::QvEnum::getEnumeration(&typeid(eLoadingStatus)).getStringFromValue(static_cast<int>(status)).c_str();
}

bool isOpen(eLoadingStatus status)
{
    return status == eLoadingStatus::kUnknown || status == eLoadingStatus::kInProgress;
}

EventData makeStatusPayload(QvUuid const& requestId, QvPlatform::File const& file, std::string const& objectName,
    QvProcessID const& process, eLoadingStatus status)
{
    EventData data;
    data << requestId << file.toUniversalPath() << objectName << process.getHostName() << process.getProcessID()
         << static_cast<std::int32_t>(status);
    return data;
}

/// In progress while a process works or has not answered yet; failed when the processes end differently.
eLoadingStatus deriveGlobalStatus(QvSimulationFileManagerImpl::AssetInfo const& request, eLoadingStatus reported)
{
    // A canceled request keeps its status until processes report that the object is unloaded.
    if (request.canceled && isOpen(reported)) {
        return request.globalStatus;
    }
    eLoadingStatus global = reported;
    for (auto const& [process, status] : request.statusPerProcess) {
        if (!isOpen(status)) {
            global = status == global ? global : eLoadingStatus::kLoadingFailed;
        } else if (!request.canceled) {
            return eLoadingStatus::kInProgress;
        }
    }
    return global;
}

} // namespace

// Queries

eLoadingStatus QvSimulationFileManagerImpl::getLoadingStatus(QvUuid const& requestId) const
{
    auto const request = m_requests.find(requestId);
    return request == m_requests.end() ? eLoadingStatus::kUnknown : request->second.globalStatus;
}

eLoadingStatus QvSimulationFileManagerImpl::getLoadingStatus(std::string const& file) const
{
    QvPlatform::File const wanted(file);
    auto const request = std::find_if(
        m_requests.begin(), m_requests.end(), [&](auto const& entry) { return entry.second.file == wanted; });
    return request == m_requests.end() ? eLoadingStatus::kUnknown : request->second.globalStatus;
}

std::set<QvProcessID> const& QvSimulationFileManagerImpl::_getProcesses()
{
    if (m_processMonitor) {
        for (QvProcessID const& process : m_processMonitor->getProcesses()) {
            m_processes.insert(process);
        }
        std::erase_if(m_processes, [this](QvProcessID const& process) { return m_processMonitor->hasLost(process); });
    }
    return m_processes;
}

// Reports

void QvSimulationFileManagerImpl::_changeLocalLoadingStatus(
    QvUuid const& requestId, QvPlatform::File const& file, std::string const& objectName, eLoadingStatus status)
{
    if (!m_application) {
        return;
    }
    QvProcessID const& self = QvProcessID::currentProcessID();
    EventData payload = makeStatusPayload(requestId, file, objectName, self, status);
    if (status == eLoadingStatus::kLoaded || status == eLoadingStatus::kUnloaded) {
        m_pendingStatuses.push_back(std::move(payload));
        return;
    }
    // This process notes its own status also when sending fails.
    Qv::AllSteps steps;
    steps.run([&] { EventManagerInternal::sendEventRemotelyImmediately(FileManager::kFileStatus, payload); });
    steps.run([&] { _onLoadingStatusChanged(requestId, file, objectName, self, status); });
    steps.finish();
}

void QvSimulationFileManagerImpl::_sendPendingStatuses()
{
    if (m_pendingStatuses.empty()) {
        return;
    }
    // Emptied first: reports that listeners cause from now on are sent at the end of the next frame.
    std::vector<EventData> const payloads = std::exchange(m_pendingStatuses, {});
    for (EventData const& payload : payloads) {
        EventManagerInternal::sendEventRemotely(FileManager::kFileStatus, payload);
    }
    afterWalk([this, payloads] {
        for (EventData const& payload : payloads) {
            _processLoadingStatusEvent(payload);
        }
    });
}

void QvSimulationFileManagerImpl::_processLoadingStatusEvent(EventData const& data)
{
    QvUuid requestId = QvUuid::NullUuid();
    std::string path;
    std::string objectName;
    std::string hostName;
    std::int32_t processID = 0;
    std::int32_t value = 0;
    if (!readPayload(data, requestId, path, objectName, hostName, processID, value)) {
        Qv::LogWarn("QvSimulationFileManager: a process has sent a loading status that is cut off.\n");
        return;
    }
    QvPlatform::File const file(path);
    QvProcessID const process(hostName, processID);
    auto const status = static_cast<eLoadingStatus>(value);
    _onLoadingStatusChanged(requestId, file, objectName, process, status);
    if (status == eLoadingStatus::kUnloaded && process != QvProcessID::currentProcessID()) {
        confirmAbsence(requestId);
    }
}

/// Another process has unloaded the object, so the request is over for all: it ends when every process reports
/// kUnloaded. This one reports it too if it never had the object. If the object came after the call to unload it, it is
/// unloaded now.
void QvSimulationFileManagerImpl::confirmAbsence(QvUuid const& requestId)
{
    auto const entry = m_requests.find(requestId);
    if (entry == m_requests.end()) {
        return; // A listener has loaded the file again, which removes ended requests.
    }
    AssetInfo const& request = entry->second;
    QvObject const* const object = request.object ? request.object.getExtension()->toObject() : nullptr;
    if (object && m_index->contains(*object)) {
        if (!request.mayBeRepeated) {
            endRequest(requestId, *object);
        }
        return;
    }
    auto const own = request.statusPerProcess.find(QvProcessID::currentProcessID());
    if (own == request.statusPerProcess.end() || own->second == eLoadingStatus::kUnknown ||
        own->second == eLoadingStatus::kLoadingFailed) {
        _changeLocalLoadingStatus(requestId, request.file, request.objectName, eLoadingStatus::kUnloaded);
    }
}

/// Another process may have loaded the object again by a later request. So the object goes with the last of its
/// requests.
void QvSimulationFileManagerImpl::endRequest(QvUuid const& requestId, QvObject const& object)
{
    if (m_index->getRequests(object).size() <= 1) {
        unloadHere("", requestId);
        return;
    }
    m_index->removeRequest(object, requestId);
    AssetInfo& request = m_requests[requestId];
    request.object = nullptr;
    _changeLocalLoadingStatus(requestId, request.file, request.objectName, eLoadingStatus::kUnloaded);
}

void QvSimulationFileManagerImpl::_onLoadingStatusChanged(QvUuid const& requestId, QvPlatform::File const& file,
    std::string const& objectName, QvProcessID const& process, eLoadingStatus status)
{
    if (Qv::LogGetLevel() >= Qv::eLogTrace) {
        Qv::LogTrace("QvSimulationFileManager: _onLoadingStatusChanged from %s id=%s name=%s status=%s",
            process.toString().c_str(), requestId.toString().c_str(), objectName.c_str(), toText(status));
    }
    AssetInfo& request = m_requests[requestId];
    if (status == eLoadingStatus::kUnloaded) {
        request.yetToUnload.erase(process);
    }
    if (request.globalStatus == eLoadingStatus::kUnloaded && status == eLoadingStatus::kInProgress) {
        request.statusPerProcess.clear(); // A new load by the same request.
        request.canceled = false;
    }
    if (request.statusPerProcess.empty()) {
        request.file = file;
        request.objectName = objectName;
        request.object = nullptr;
        setGlobalStatus(requestId, request, eLoadingStatus::kUnknown);
        for (QvProcessID const& known : _getProcesses()) {
            request.statusPerProcess.emplace(known, eLoadingStatus::kUnknown);
        }
    }
    if (request.canceled && status == eLoadingStatus::kLoaded) {
        return;
    }
    if (status == eLoadingStatus::kLoadingFailed) {
        Qv::LogWarn("QvSimulationFileManager: Error loading or unloading '%s'. Filename '%s'", objectName.c_str(),
            file.toNativePath().c_str());
    }
    request.statusPerProcess[process] = status;
    addReport(kLocalFailure,
        [process = process.toString(), requestId, path = file.toNativePath(), objectName, status](Listener& listener) {
            listener.onLocalLoadingStatusChanged(process, requestId, path, objectName, status);
        });
    _notifyGlobalLoadingStatus(requestId, file, objectName, deriveGlobalStatus(request, status));
}

void QvSimulationFileManagerImpl::_notifyGlobalLoadingStatus(
    QvUuid const& requestId, QvPlatform::File const& file, std::string const& objectName, eLoadingStatus status)
{
    AssetInfo& request = m_requests[requestId];
    if (request.globalStatus != status) {
        if (Qv::LogGetLevel() >= Qv::eLogTrace) {
            Qv::LogTrace("QvSimulationFileManager: _notifyGlobalLoadingStatus id=%s name=%s status=%s",
                requestId.toString().c_str(), objectName.c_str(), toText(status));
        }
        setGlobalStatus(requestId, request, status);
        addReport(kGlobalFailure, [requestId, path = file.toNativePath(), objectName, status](Listener& listener) {
            listener.onLoadingStatusChanged(requestId, path, objectName, status);
        });
    }
    tellListeners();
}

void QvSimulationFileManagerImpl::addReport(char const* failure, std::function<void(Listener&)> call)
{
    if (!m_listeners.empty()) {
        m_reports.push_back({failure, std::move(call)});
    }
}

/// Gives each report to all listeners before the next one. Reports that listeners cause meanwhile are put behind the
/// others.
void QvSimulationFileManagerImpl::tellListeners()
{
    if (m_isTellingListeners) {
        return;
    }
    Qv::FlagGuard const telling(m_isTellingListeners);
    while (!m_reports.empty()) {
        Report const report = std::move(m_reports.front());
        m_reports.pop_front();
        Qv::forEachRemaining(m_listeners, [&](Listener* listener) {
            try {
                report.call(*listener);
            } catch (...) {
                Qv::LogWarn("%s", report.failure);
            }
        });
    }
}

void QvSimulationFileManagerImpl::setGlobalStatus(QvUuid const& requestId, AssetInfo& request, eLoadingStatus status)
{
    request.globalStatus = status;
    if (status == eLoadingStatus::kLoadingFailed || status == eLoadingStatus::kUnloaded) {
        m_endedRequests.insert(requestId);
    } else {
        m_endedRequests.erase(requestId);
    }
    _setGlobalStatusesDirty();
}

void QvSimulationFileManagerImpl::_setGlobalStatusesDirty()
{
    m_globalStatusesDirty = true;
    if (m_statusTimer.isRunning()) {
        m_statusTimer.reset();
    } else {
        m_statusTimer.start();
    }
}

// Cancelling

bool QvSimulationFileManagerImpl::cancelLoading(QvUuid const& requestId)
{
    if (m_application) {
        EventManagerInternal::sendEventRemotelyImmediately(FileManager::kCancelLoadingObject, EventData() << requestId);
    }
    return _cancelLoading(requestId);
}

void QvSimulationFileManagerImpl::_processCancelLoadingEvent(EventData const& data)
{
    QvUuid requestId = QvUuid::NullUuid();
    if (readPayload(data, requestId)) {
        _cancelLoading(requestId);
    }
}

bool QvSimulationFileManagerImpl::_cancelLoading(QvUuid const& requestId)
{
    std::string const id = requestId.toString();
    auto const entry = m_requests.find(requestId);
    if (entry == m_requests.end()) {
        Qv::LogWarn("QvSimulationFileManager: cannot cancel load request '%s' because it does not exist.", id.c_str());
        return false;
    }
    Qv::LogTrace("QvSimulationFileManager: cancelling load requested with id '%s'.", id.c_str());
    AssetInfo& request = entry->second;
    if (!isOpen(request.globalStatus) && request.globalStatus != eLoadingStatus::kLoadingFailed) {
        Qv::LogWarn("QvSimulationFileManager: cannot cancel load request '%s' because it is not In Progress but is %s.",
            id.c_str(), toText(request.globalStatus));
        return false;
    }
    request.canceled = true;
    _notifyGlobalLoadingStatus(requestId, request.file, request.objectName, eLoadingStatus::kLoadingFailed);
    return true;
}

// Processes that are silent, and processes that join

void QvSimulationFileManagerImpl::onPostUpdate()
{
    _sendPendingStatuses();
    if (m_globalStatusesDirty && Timer::Time() - m_lastLossCheck >= kLossCheckPeriod) {
        m_lastLossCheck = Timer::Time();
        endWithoutLostProcesses();
    }
    if (m_globalStatusesDirty && m_statusTimer.elapsed() >= kLongestSilence) {
        checkOpenRequests();
    }
}

std::vector<QvUuid> QvSimulationFileManagerImpl::getOpenRequests() const
{
    std::vector<QvUuid> open;
    for (auto const& [id, request] : m_requests) {
        if (isOpen(request.globalStatus)) {
            open.push_back(id);
        }
    }
    return open;
}

/// Takes processes that are gone out of the request. Answers whether there were any.
bool QvSimulationFileManagerImpl::forgetLostProcesses(AssetInfo& request) const
{
    return m_processMonitor && std::erase_if(request.statusPerProcess,
                                   [this](auto const& entry) { return m_processMonitor->hasLost(entry.first); }) > 0;
}

/// Derives the status anew for open requests that have waited for processes that are gone.
void QvSimulationFileManagerImpl::endWithoutLostProcesses()
{
    for (QvUuid const& id : getOpenRequests()) {
        auto const entry = m_requests.find(id);
        // A listener may have canceled the request and loaded the file again, which removes the request.
        if (entry != m_requests.end() && forgetLostProcesses(entry->second) &&
            !entry->second.statusPerProcess.empty()) {
            AssetInfo const& request = entry->second;
            _notifyGlobalLoadingStatus(id, request.file, request.objectName,
                deriveGlobalStatus(request, request.statusPerProcess.begin()->second));
        }
    }
}

void QvSimulationFileManagerImpl::checkOpenRequests()
{
    std::vector<QvUuid> const open = getOpenRequests();
    if (open.empty()) {
        m_globalStatusesDirty = false;
        m_statusTimer.stop();
        Qv::LogDebug("QvSimulationFileManager: All loading/unloading operations are completed.\n");
        m_statusTimer.reset();
        return;
    }
    EventManagerInternal::sendEventRemotely(FileManager::kRequestStatus, EventData());
    Qv::LogWarn("QvSimulationFileManager: There are still loading/unloading operations in progress, but this process "
                "did not receive any status update for quite a long time. Sending a request to remote processes to get "
                "their last statuses.\n");
    m_statusTimer.reset();
    for (QvUuid const& id : open) {
        repeatOwnStatus(id);
    }
}

/// Other processes may wait for this status. A process that does not know the request learns of it from this report,
/// and reports its own status later.
void QvSimulationFileManagerImpl::repeatOwnStatus(QvUuid const& requestId)
{
    auto const entry = m_requests.find(requestId);
    if (entry == m_requests.end()) {
        return; // A listener has canceled the request and loaded the file again.
    }
    AssetInfo const request = entry->second;
    QvProcessID const& self = QvProcessID::currentProcessID();
    auto const own = request.statusPerProcess.find(self);
    if (own == request.statusPerProcess.end() || own->second == eLoadingStatus::kUnknown) {
        // This process joined after the request was sent, and will not load the object. Without this report the others
        // would wait for ever.
        _changeLocalLoadingStatus(requestId, request.file, request.objectName, eLoadingStatus::kLoadingFailed);
    } else if (!isOpen(own->second)) {
        EventManagerInternal::sendEventRemotely(FileManager::kFileStatus,
            makeStatusPayload(requestId, request.file, request.objectName, self, own->second));
    }
}

void QvSimulationFileManagerImpl::_processRequestStatusEvent(EventData const&)
{
    _sendAllLoadingStatus();
    Qv::LogDebug("QvSimulationFileManagerImpl: Received request to send all our loading/unloading statuses.\n");
}

void QvSimulationFileManagerImpl::_sendAllLoadingStatus()
{
    if (!m_application) {
        return;
    }
    QvProcessID const& self = QvProcessID::currentProcessID();
    for (auto const& [id, request] : m_requests) {
        auto const own = request.statusPerProcess.find(self);
        // No process waits for the status of a canceled request.
        if (request.object && own != request.statusPerProcess.end() && !request.canceled) {
            EventManagerInternal::sendEventRemotelyImmediately(FileManager::kFileStatus,
                makeStatusPayload(id, request.file, request.object->getName(), self, own->second));
        }
    }
}

void QvSimulationFileManagerImpl::_onNewNetworkApplicationAdded(EventData const& data)
{
    if (!m_application) {
        return;
    }
    std::uint32_t newcomer = 0;
    readPayload(data, newcomer);
    // A process that joins anew has given up all objects, though its last reports may be lost. What it announces from
    // now on, it has loaded since.
    for (auto& [id, request] : m_requests) {
        std::erase_if(request.yetToUnload,
            [&](QvProcessID const& process) { return static_cast<std::uint32_t>(process.getProcessID()) == newcomer; });
    }
    for (LoadedObject const& loaded : m_loadedObjects) {
        if (loaded.definition && loaded.object) {
            announce(*loaded.object);
        }
    }
    _sendAllLoadingStatus();
    announcePools();
}

/// Sends the load requests for an object again, for a process that joins. It gets the same request ids, by which the
/// others recognise its reports.
void QvSimulationFileManagerImpl::announce(QvObject& object)
{
    auto const* const mobile = implementationAs<IMobile>(&object);
    Matrix const transform = mobile ? mobile->getWorldTransformField().getValue() : Matrix::kIdentity;
    QvProcessID const& self = QvProcessID::currentProcessID();
    for (QvUuid const& id : m_index->getRequests(object)) {
        EventManagerInternal::sendEventRemotely(FileManager::kLoadObject,
            EventData() << id << m_index->getLoadName(object) << object.getDefinitionFileName().c_str() << transform
                        << self.getHostName() << self.getProcessID());
        if (m_requests[id].canceled) {
            EventManagerInternal::sendEventRemotely(FileManager::kCancelLoadingObject, EventData() << id);
        }
    }
}

} // namespace QvSim
