#pragma once

#include "distribution/KinematicChannelInfo.h"

#include <cstdint>

namespace QvSim {

class SlaveData;

/// Carries the replication frames from the master to the slaves. The network plug-in derives from it and owns it.
/// Called on the simulation thread.
class QvSharedKinematic
{
public:
    QvSharedKinematic() = default;
    QvSharedKinematic(QvSharedKinematic const&) = delete;
    QvSharedKinematic& operator=(QvSharedKinematic const&) = delete;
    virtual ~QvSharedKinematic() = default;

    /// The frame that the master fills next; null when it is to use its own.
    virtual SlaveData* getSlaveDataBuffer() = 0;
    virtual void sendSlaveData(SlaveData* frame) = 0;
    /// False when there is no frame to apply.
    virtual bool receiveSlaveData(SlaveData* frame) = 0;
    /// The frame for a time of the shared clock.
    virtual bool receiveSlaveDataAt(SlaveData* frame, double time) = 0;
    /// Seconds since the epoch.
    virtual std::int64_t getLastReceiveTime() = 0;
    virtual std::int64_t getLastSendTime() = 0;

    virtual void setBufferSizeImplementation(unsigned int size) { m_bufferSize = size; }

    bool isDebugging() const { return m_debugging; }

    void setDebugging(bool debugging) { m_debugging = debugging; }

    void setBufferSize(unsigned int size) { setBufferSizeImplementation(size); }

    unsigned int getBufferSize() const { return m_bufferSize; }

    /// The statistics since the last call.
    Monitoring::KinematicChannelInfo getDebugInfo() const
    {
        auto const info = m_info;
        m_info = {};
        return info;
    }

protected:
    /// How many frames wait on a slave at most.
    std::uint32_t m_bufferSize = 300;
    mutable Monitoring::KinematicChannelInfo m_info;
    bool m_debugging = false;
};

} // namespace QvSim
