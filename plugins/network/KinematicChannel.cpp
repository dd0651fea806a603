#include "KinematicChannel.h"

#include "FrameMessage.h"

#include <ctime>
#include <utility>

namespace QvSim::Network {

namespace {

/// The master sends the latest frames to whom it can reach in time.
constexpr std::uint32_t kOutgoingFrames = 8;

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

void KinematicChannel::receiveFrames()
{
    if (!m_topic) {
        return;
    }
    if (!m_inbox) {
        m_inbox.emplace(*m_topic, m_bufferSize);
    }
    std::span<std::uint8_t const> message;
    while (m_frames.size() < m_bufferSize && m_inbox->take(message)) {
        std::optional<FrameStamp> const stamp = readStamp(message);
        if (!stamp) {
            continue;
        }
        m_frames.add(*stamp, message);
        ++m_info.counter1;
        m_info.counter2 += static_cast<std::uint32_t>(message.size());
        m_lastReceiveTime = std::time(nullptr);
    }
}

bool KinematicChannel::receiveSlaveData(SlaveData* frame)
{
    receiveFrames();
    return read(m_frames.takeNext(), frame);
}

bool KinematicChannel::receiveSlaveDataAt(SlaveData* frame, double time)
{
    receiveFrames();
    bool const isFull = m_frames.size() >= m_bufferSize;
    Bytes const* const due = m_frames.takeAt(time, m_context.getSimulationTimeStep());
    return read(!due && isFull ? m_frames.takeOldest() : due, frame);
}

bool KinematicChannel::read(Bytes const* message, SlaveData* frame)
{
    m_info.counter3 += m_frames.takeSkippedCount();
    return message && readFrame(*message, *frame);
}

} // namespace QvSim::Network
