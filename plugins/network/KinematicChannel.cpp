/*
 * Sends frames through an outbox and receives them through an inbox whose thread fills the frame
 * buffer. The outbox and the inbox are made at the first sending or receiving after open(), so a
 * process has only the direction it uses. The simulation thread then takes from the buffer the
 * frame that is due and adds the buffer's statistics to its counters.
 */
#include "KinematicChannel.h"

#include "FrameMessage.h"

#include <algorithm>
#include <ctime>
#include <utility>

namespace QvSim::Network {

namespace {

/// At most so many frames wait for a slow network; older ones are dropped.
constexpr std::uint32_t kOutgoingFrames = 8;
/// A few are enough: a thread of the inbox takes the frames as they come.
constexpr std::uint32_t kIncomingFrames = 16;

} // namespace

void KinematicChannel::open(Entity const& topic, ApplicationContext const& context)
{
    close();
    m_topic = &topic;
    m_context = context;
}

void KinematicChannel::close()
{
    m_outbox.reset();
    // The inbox ends before the buffer is cleared: its thread could otherwise add another frame
    // afterwards.
    m_inbox.reset();
    m_frames.clear();
    m_context = {};
    m_clockReading = 0;
    m_topic = nullptr;
}

void KinematicChannel::sendSlaveData(SlaveData* frame)
{
    if (!m_topic) {
        return;
    }
    if (!m_outbox) {
        m_outbox.emplace(*m_topic, kOutgoingFrames);
    }
    Bytes message = m_outbox->takeMemory();
    append(message, m_clockReading, *frame);
    ++m_info.counter1;
    m_info.counter2 += static_cast<std::uint32_t>(message.size());
    m_outbox->post(std::move(message));
    m_lastSendTime = std::time(nullptr);
}

void KinematicChannel::setBufferSizeImplementation(unsigned int size)
{
    // With a capacity of 0 the buffer would not have room for any frame.
    m_bufferSize = std::max(size, 1u);
    m_frames.setCapacity(m_bufferSize);
}

void KinematicChannel::startReceiving()
{
    if (!m_topic || m_inbox) {
        return;
    }
    m_inbox.emplace(*m_topic, kIncomingFrames);
    m_inbox->deliverTo([this](std::span<std::uint8_t const> message) {
        // This runs on the thread of the inbox and touches only the buffer, which has a lock.
        // Messages without a readable stamp are dropped.
        if (std::optional<FrameStamp> const stamp = readStamp(message)) {
            m_frames.add(*stamp, message);
        }
    });
}

bool KinematicChannel::receiveSlaveData(SlaveData* frame)
{
    startReceiving();
    return read(m_frames.takeNext(), frame);
}

bool KinematicChannel::receiveSlaveDataAt(SlaveData* frame, double time)
{
    startReceiving();
    return read(m_frames.takeAt(time, m_context.getSimulationTimeStep()), frame);
}

bool KinematicChannel::read(FrameBuffer::Frame* received, SlaveData* frame)
{
    // Taken also when no frame is due, so that the counters keep up with what comes in.
    FrameBuffer::Statistics const statistics = m_frames.takeStatistics();
    // counter1 counts frames, counter2 their bytes, and counter3 the skipped frames.
    m_info.counter1 += statistics.received;
    m_info.counter2 += statistics.receivedBytes;
    m_info.counter3 += statistics.skipped;
    if (statistics.received != 0) {
        m_lastReceiveTime = std::time(nullptr);
    }
    if (!received) {
        return false;
    }
    bool const isWhole = readFrame(received->message, *frame);
    received->vectors.moveTo(*frame);
    return isWhole;
}

} // namespace QvSim::Network
