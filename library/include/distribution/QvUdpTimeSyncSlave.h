#pragma once

#include "distribution/QvTimeSyncInterface.h"

#include <memory>

namespace QvSim {

class Profiler;
struct QvTimeSyncConfig;

/// A slave's view of the master's clock. It never goes back, and stays at 0 until the master was heard.
class QvUdpTimeSyncSlave : public QvTimeSyncInterface
{
public:
    QvUdpTimeSyncSlave(QvTimeSyncConfig const& config, Profiler* profiler);
    ~QvUdpTimeSyncSlave() override;

    double getTime() const override;
    /// Does nothing: the master sets the time.
    void setTime(double time) override;

    int getType() const override { return kUdpType; }

private:
    class Impl;

    std::shared_ptr<Impl> m_impl;
};

} // namespace QvSim
