/*
 * Controls a kinematic recorder through events. Each control method packs a command number and its
 * arguments into one event, and status events coming back replace the stored status. No method
 * waits for its command to be carried out, so getStatus() tells what the last complete status
 * event said. Sender and receiver have to agree on the order and the types of the values in an
 * event.
 */
#include "monitoring/KinematicRecorderImplementation.h"

#include "events/EventManagerInternal.h"

#include <cstring>

namespace QvSim {

EventId const KinematicRecorderImplementation::Command =
    EventManagerInternal::createInternalEventId("Kinematic Recorder: Send Command");
EventId const KinematicRecorderImplementation::StatusUpdated =
    EventManagerInternal::createInternalEventId("Kinematic Recorder: Status Updated");

namespace {

/// The recorder plug-in knows the commands by these numbers.
enum eCommand : std::int32_t
{
    kOpen = 1,
    kClose = 2,
    kStop = 3,
    kRecord = 4,
    kPlay = 5,
    kPause = 6,
    kSetPlaySpeedMultiplier = 7,
    kSetCurrentFrameByIndex = 8,
    kSetCurrentFrameByTimestamp = 9
};

// Writes the command number first and then the arguments in their order:
// setPlaySpeedMultiplier(2.0) gives 7 and then 2.0 as a double. Arguments keep the type they are
// passed with, so another type in a caller changes the layout of the event.
template <class... Arguments>
void send(EventManager& manager, std::int32_t command, Arguments const&... arguments)
{
    EventData data;
    data << command;
    // Without arguments the fold is just `data`, and the cast marks that value as unused on
    // purpose.
    static_cast<void>((data << ... << arguments));
    manager.sendEvent(KinematicRecorderImplementation::Command, data);
}

EventData& operator<<(EventData& data, KinematicRecorder::FrameRecord const& frame)
{
    return data << frame.index << frame.real1 << frame.real2;
}

EventData const& operator>>(EventData const& data, KinematicRecorder::FrameRecord& frame)
{
    return data >> frame.index >> frame.real1 >> frame.real2;
}

} // namespace

char const* KinematicRecorder::getErrorString(eErrorCode code)
{
    switch (code) {
    case kNotInitialized:
        return "Recorder Module not initialized.";
    case kNoError:
        return "No error.";
    case kCannotOpenFile:
        return "Can't open file.";
    case kFileNotWritable:
        return "File not writable.";
    case kFileNotReadable:
        return "File not readable.";
    case kNoSpaceLeft:
        return "No space left.";
    case kInvalidTimestamp:
        return "Internal error: Invalid timestamp.";
    }
    // A value without a case of its own ends here, so the result is never null.
    return "Unknown error.";
}

// The operator that reads a status has to take the values in exactly this order: change both
// together.
EventData& operator<<(EventData& data, KinematicRecorder::Status const& status)
{
    return data << status.integer1 << status.integer2 << status.real1 << status.real2 << status.fileName
                << status.integer3 << status.frame1 << status.frame2 << status.frame3;
}

EventData const& operator>>(EventData const& data, KinematicRecorder::Status& status)
{
    status.integer1 = status.integer2 = status.integer3 = 0;
    std::string fileName;
    data >> status.integer1 >> status.integer2 >> status.real1 >> status.real2 >> fileName;
    std::memset(status.fileName, 0, sizeof status.fileName);
    // copy() adds no terminating zero. The array has been cleared and its last byte is left alone,
    // so the name always ends within it; a longer one is cut off.
    fileName.copy(status.fileName, sizeof status.fileName - 1);
    return data >> status.integer3 >> status.frame1 >> status.frame2 >> status.frame3;
}

KinematicRecorderImplementation::KinematicRecorderImplementation(EventManager* eventManager)
    : m_eventManager(eventManager)
    , m_statusListener(
          eventManager->registerListener(StatusUpdated, this, &KinematicRecorderImplementation::_onStatusUpdated))
{
}

KinematicRecorderImplementation::~KinematicRecorderImplementation() = default;

// The reference is to the member that the next status event overwrites: copy the status to keep
// it.
KinematicRecorder::Status const& KinematicRecorderImplementation::getStatus() const
{
    return m_status;
}

void KinematicRecorderImplementation::_onStatusUpdated(EventData const& data)
{
    Status status = m_status;
    data >> status; // Throws when the data ends too early: then the former status stays.
    m_status = status;
}

void KinematicRecorderImplementation::open(std::string const& fileName)
{
    send(*m_eventManager, kOpen, fileName);
}

void KinematicRecorderImplementation::close()
{
    send(*m_eventManager, kClose);
}

void KinematicRecorderImplementation::record()
{
    send(*m_eventManager, kRecord);
}

void KinematicRecorderImplementation::play()
{
    send(*m_eventManager, kPlay);
}

void KinematicRecorderImplementation::pause()
{
    send(*m_eventManager, kPause);
}

void KinematicRecorderImplementation::setPlaySpeedMultiplier(double multiplier)
{
    send(*m_eventManager, kSetPlaySpeedMultiplier, multiplier);
}

void KinematicRecorderImplementation::stop()
{
    send(*m_eventManager, kStop);
}

void KinematicRecorderImplementation::setCurrentFrameByIndex(std::uint32_t index)
{
    send(*m_eventManager, kSetCurrentFrameByIndex, index);
}

void KinematicRecorderImplementation::setCurrentFrameByTimestamp(double timestamp)
{
    send(*m_eventManager, kSetCurrentFrameByTimestamp, timestamp);
}

} // namespace QvSim
