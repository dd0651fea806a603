// The part of the application object that makes a process the master or a slave and moves the replication frames.
#include "application/ApplicationModule.h"
#include "application/ApplicationObject.h"
#include "application/ISlaveDataListener.h"
#include "application/ISlaveDataPlayer.h"
#include "application/QvApplication.h"
#include "connections/ConnectionModule.h"
#include "distribution/NetworkConfiguration.h"
#include "distribution/QvContentSerialization.h"
#include "distribution/QvSharedKinematic.h"
#include "distribution/QvTimeSyncInterface.h"
#include "distribution/SlaveData.h"
#include "monitoring/ProcessMonitorModule.h"
#include "monitoring/ProfilerModule.h"
#include "monitoring/QvProfiler.h"
#include "monitoring/QvScopedProfilingSection.h"

namespace QvSim {

// Exported under these names for plug-ins that measure the replication.
extern QvProfilingSectionInfo const* const kCSSection;
extern QvProfilingSectionInfo const* const kCSNotifyListeners;
extern QvProfilingSectionInfo const* const kCSUpdateNetwork;
extern QvProfilingSectionInfo const* const kRestoreSection;
extern bool const reg;
extern bool const csRegistered;

// A const at namespace scope has internal linkage unless a declaration says extern, so the
// definitions from here on rely on the extern declarations above to be visible to other modules.
QvProfilingSectionInfo const* const kCSSection =
    QvProfiler::registerSection("SlaveDataSerialization", "Network", "Time taken to serialize data sent to the slaves");
QvProfilingSectionInfo const* const kCSNotifyListeners =
    QvProfiler::registerSection("NotifyListeners", "Network", "Time taken to notify slavedata listener");
QvProfilingSectionInfo const* const kCSUpdateNetwork = QvProfiler::registerSection(
    "UpdateNetworkConfiguration", "Network", "Time taken set data on network configuration");
QvProfilingSectionInfo const* const kRestoreSection =
    QvProfiler::registerSection("SlaveDataDeSerialization", "Network", "Time taken to read data from the network");

// Must stay below kRestoreSection: objects in one file are initialised in the order of their
// definition, and a registration placed higher would pass a null section. The && chain stops at
// the first registration that returns false.
bool const reg =
    QvProfiler::registerValueDescription(kRestoreSection, "Requested Timestamp", "Requested simulation timestamp") &&
    QvProfiler::registerValueDescription(kRestoreSection, "Received Index", "Index received") &&
    QvProfiler::registerValueDescription(kRestoreSection, "Received Timestamp", "Timestamp received") &&
    QvProfiler::registerValueDescription(kRestoreSection, "Received Data Size", "Data Size received, in bytes");
bool const csRegistered = QvProfiler::registerValueDescription(kCSSection, "data size", "Amount of data serialized");

// An explicit kMaster or kSlave decides alone. With any other model the role is derived on each
// call: a process without a dynamics engine on an initialised network is a slave, and the same
// process with the network down is not. The role can therefore change between two frames.
bool ApplicationObject::isSlave() const
{
    switch (m_communicationModel.getValue()) {
    case eCommunicationModel::kMaster:
        return false;
    case eCommunicationModel::kSlave:
        return true;
    default:
        return !m_hasDynamicsEngine && m_applicationModule && m_applicationModule->isNetworkInitialized();
    }
}

// The exact opposite of isSlave, so a standalone process counts as a master too: it advances its
// own time and runs through sendSlaveData.
bool ApplicationObject::isMaster() const
{
    return !isSlave();
}

// Returns the serialization object that fits the present role and replaces it when the role has
// changed. For example, a process without engine under the default model holds a kSlave object
// while the network is up; once the network is down, mode becomes kStandalone, fits is false and a
// new object is made. Without an application nothing is replaced, and the result may be null.
std::shared_ptr<QvContentSerialization> ApplicationObject::updateContentSerialization()
{
    bool const isNetworkUp = m_applicationModule && m_applicationModule->isNetworkInitialized();
    auto const mode = isSlave()                            ? QvContentSerialization::kSlave
                      : m_hasDynamicsEngine || isNetworkUp ? QvContentSerialization::kMaster
                                                           : QvContentSerialization::kStandalone;
    bool const fits = m_contentSerialization && m_contentSerialization->getNetworkMode() == mode;
    if (!fits && getApplication()) {
        leaveContentSerialization();
        m_contentSerialization = std::make_shared<QvContentSerialization>(mode);
        m_contentSerialization->setContent(m_contentDispatcher.get(), getApplication());
    }
    return m_contentSerialization;
}

// May be called repeatedly, as it does nothing once the pointer is null. The next
// updateContentSerialization then builds a new object.
void ApplicationObject::leaveContentSerialization()
{
    if (m_contentSerialization) {
        // Detached, because callers may still hold the object.
        m_contentSerialization->setContent(nullptr, nullptr);
        m_contentSerialization = nullptr;
    }
}

void ApplicationObject::tickTime()
{
    // A slave must not advance the time itself, or it would drift from the frames it receives.
    if (!isMaster()) {
        return;
    }
    ApplicationContext const& context = getApplication()->getApplicationContext();
    if (context.isSimulationRunning()) {
        ApplicationContextData& data = *context.getData();
        // An external time source sets the pace, so the step is not added here. The frame number
        // still goes up by one for each tick of a running simulation.
        if (!m_timeSync || m_timeSync->getType() != QvTimeSyncInterface::kExternalType) {
            data.m_simulationTime += context.getSimulationTimeStep();
        }
        ++data.m_frame;
    }
    // Read even while the simulation is not running. sendSlaveData uses this stored value, so a
    // frame carries the time of its tick and not that of its sending.
    if (m_timeSync) {
        m_frameTimestamp = static_cast<float>(m_timeSync->getTime());
    }
}

void ApplicationObject::setSimulationTime(double time)
{
    getApplication()->getApplicationContext().getData()->m_simulationTime = time;
    // tickTime adds no step with an external source, so the source has to be moved along with the
    // context or the two would disagree.
    if (m_timeSync && m_timeSync->getType() == QvTimeSyncInterface::kExternalType) {
        m_timeSync->setTime(time);
    }
}

void ApplicationObject::setSimulationFrame(std::uint32_t frame)
{
    getApplication()->getApplicationContext().getData()->m_frame = frame;
}

void ApplicationObject::notifySlaveDataListeners(SlaveData& frame)
{
    // A copy, because a listener may remove others.
    m_notifiedListeners = m_slaveDataListeners;
    // A listener removed during this round still gets the frame, and one added during it waits for
    // the next frame.
    for (auto const& listener : m_notifiedListeners) {
        listener->onSlaveData(frame);
    }
    m_notifiedListeners.clear();
}

// Fills one frame, stamps it, hands it to the channel and then to the listeners. Without a channel
// only the sending is left out, so listeners get frames in a standalone process as well.
void ApplicationObject::sendSlaveData()
{
    if (!isMaster()) {
        return;
    }
    ApplicationContext const& context = getApplication()->getApplicationContext();
    Profiler* const profiler = context.getProfiler();
    QvScopedProfilingSection section(profiler, kCSSection);
    QvSharedKinematic* const channel = m_networkConfiguration ? m_networkConfiguration->getKinematicChannel() : nullptr;
    SlaveData* const buffer = channel ? channel->getSlaveDataBuffer() : nullptr;
    // Writing straight into the buffer of the channel spares a copy. If there is no channel, or it
    // offers no buffer, m_slaveData takes the frame.
    SlaveData& frame = buffer ? *buffer : *m_slaveData;

    updateContentSerialization()->saveContentState(frame);
    section.addValue("Data Size", frame.totalBytes());
    if (m_timeSync) {
        frame.mTimestamp = m_frameTimestamp;
        // Incremented before use: after 41 the frame carries 42. receiveSlaveData stores received
        // numbers in the same member, so a slave that becomes the master carries on from the last
        // one it applied.
        frame.mSequence = ++m_sequenceNumber;
        section.addValue("Timestamp", m_frameTimestamp);
    }
    if (channel) {
        QvScopedProfilingSection const sending(profiler, kCSUpdateNetwork);
        channel->sendSlaveData(&frame);
    }
    // The section opened at the top is still open here, so its time includes the sending and the
    // listeners.
    QvScopedProfilingSection const notifying(profiler, kCSNotifyListeners);
    notifySlaveDataListeners(frame);
}

void ApplicationObject::receiveSlaveData()
{
    QvSharedKinematic* const channel = m_networkConfiguration ? m_networkConfiguration->getKinematicChannel() : nullptr;
    if (!isSlave() || !channel) {
        return;
    }
    QvScopedProfilingSection section(getApplication()->getApplicationContext().getProfiler(), kRestoreSection);
    SlaveData& frame = *m_slaveData;
    bool hasArrived = false;
    // With a time source the channel is asked for the frame of a certain time, without one for a
    // frame regardless of time.
    if (m_timeSync) {
        double const requested = m_timeSync->getTime();
        section.addValue("Requested Timestamp", requested);
        hasArrived = channel->receiveSlaveDataAt(&frame, requested);
    } else {
        hasArrived = channel->receiveSlaveData(&frame);
    }
    section.addValue("Received Index", static_cast<double>(frame.mSequence));
    section.addValue("Received Timestamp", frame.mTimestamp);
    section.addValue("Received Data Size", frame.totalBytes());
    // Without a new frame the mode, pause state, content and sequence number stay as they are and
    // no listener is called. The profiling values above have been added all the same.
    if (!hasArrived) {
        return;
    }
    m_sequenceNumber = frame.mSequence;
    // Another process has sent the number, which may be out of range.
    if (frame.mApplicationMode <= static_cast<std::uint32_t>(eApplicationMode::kPlayback)) {
        // A number above kPlayback leaves the mode unchanged, while the rest of the frame is still
        // applied.
        setApplicationModeImmediately(static_cast<eApplicationMode>(frame.mApplicationMode));
    }
    setPauseImmediately(frame.mPaused);
    updateContentSerialization()->restoreContentState(frame);
    // Comes last, so that listeners find the mode, pause state and content of this frame already
    // in place.
    notifySlaveDataListeners(frame);
}

void ApplicationObject::_playSlaveData()
{
    if (m_slaveDataPlayer) {
        m_slaveDataPlayer->play();
    }
}

} // namespace QvSim
