#pragma once

#include "distribution/QvTimeSyncInterface.h"

#include <memory>

namespace QvSim {

class Profiler;
struct QvTimeSyncConfig;

/// The clock of the master, which it sends to the slaves at a fixed period from a thread of its own.
class QvUdpTimeSyncMaster : public QvTimeSyncInterface
{
public:
    QvUdpTimeSyncMaster(QvTimeSyncConfig const& config, Profiler* profiler, double timeStep);
    ~QvUdpTimeSyncMaster() override;

    double getTime() const override;
    void setTime(double time) override;

    int getType() const override { return kUdpType; }

private:
    class Impl;

    std::shared_ptr<Impl> m_impl;
};

} // namespace QvSim
