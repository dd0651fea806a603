#pragma once

namespace QvSim {

/// A clock that the processes of a simulation share. The application owns it and reads it on the simulation thread.
class QvTimeSyncInterface
{
public:
    /// What getType() answers.
    static constexpr int kUdpType = 1;
    /// The time is set from outside: the application does not advance it.
    static constexpr int kExternalType = 2;

    virtual ~QvTimeSyncInterface() = default;

    /// Seconds.
    virtual double getTime() const = 0;
    virtual void setTime(double time) = 0;
    virtual int getType() const = 0;
};

} // namespace QvSim
