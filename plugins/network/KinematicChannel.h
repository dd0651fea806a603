#pragma once

#include "FrameBuffer.h"
#include "Inbox.h"
#include "Outbox.h"
#include "application/ApplicationContext.h"
#include "distribution/QvSharedKinematic.h"

#include <optional>

namespace QvSim::Network {

/// Carries frames while it is open, which the master sends and the slaves receive. A slave shows each frame when its
/// own clock has come to the reading at which the master sent it. Frames come in while the slave is busy. Belongs to
/// the simulation thread.
class KinematicChannel : public QvSharedKinematic
{
public:
    /// The topic outlives the open channel.
    void open(Entity const& topic, ApplicationContext const& context);
    void close();

    /// What the shared clock shows the master for its next frame, in seconds.
    void setClockReading(double seconds) { m_clockReading = seconds; }

    SlaveData* getSlaveDataBuffer() override { return nullptr; }

    void sendSlaveData(SlaveData* frame) override;
    bool receiveSlaveData(SlaveData* frame) override;
    bool receiveSlaveDataAt(SlaveData* frame, double time) override;

    std::int64_t getLastReceiveTime() override { return m_lastReceiveTime; }

    std::int64_t getLastSendTime() override { return m_lastSendTime; }

    void setBufferSizeImplementation(unsigned int size) override;

private:
    void startReceiving();
    bool read(FrameBuffer::Frame* received, SlaveData* frame);

    Entity const* m_topic = nullptr;
    ApplicationContext m_context;
    FrameBuffer m_frames;
    std::optional<Inbox> m_inbox;
    std::optional<Outbox> m_outbox;
    double m_clockReading = 0;
    std::int64_t m_lastReceiveTime = 0;
    std::int64_t m_lastSendTime = 0;
};

} // namespace QvSim::Network
