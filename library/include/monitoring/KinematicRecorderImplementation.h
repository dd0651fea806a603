#pragma once

#include "events/EventId.h"
#include "events/EventListener.h"
#include "monitoring/KinematicRecorder.h"

namespace QvSim {

class EventManager;

/// The application's client of the recorder: sends the commands as events and keeps the last status. The application
/// owns it. Any thread may send commands; the status belongs to the simulation thread.
class KinematicRecorderImplementation : public KinematicRecorder
{
public:
    /// A command's number in 32 bits, then its arguments: 1 open, 2 close, 3 stop, 4 record, 5 play, 6 pause, 7 speed,
    /// 8 frame by index, 9 frame by time.
    static EventId const Command;
    static EventId const StatusUpdated;

    explicit KinematicRecorderImplementation(EventManager* eventManager);
    ~KinematicRecorderImplementation() override;

    Status const& getStatus() const override;
    void open(std::string const& fileName) override;
    void close() override;
    void record() override;
    void play() override;
    void pause() override;
    void setPlaySpeedMultiplier(double multiplier) override;
    void stop() override;
    void setCurrentFrameByIndex(std::uint32_t index) override;
    void setCurrentFrameByTimestamp(double timestamp) override;

private:
    void _onStatusUpdated(EventData const& data);

    Status m_status;
    EventManager* m_eventManager;
    EventListener m_statusListener;
};

} // namespace QvSim
