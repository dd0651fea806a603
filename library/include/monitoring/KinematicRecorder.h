#pragma once

#include <cstdint>
#include <string>

namespace QvSim {

class EventData;

/// Records the motion of the simulation and replays it. A plug-in does the work; the application's context answers this
/// client of it. Commands are sent and not waited for; the status follows.
class KinematicRecorder
{
public:
    enum eErrorCode : std::int32_t
    {
        kNotInitialized = 0,
        kNoError = 1,
        kCannotOpenFile = 2,
        kFileNotWritable = 3,
        kFileNotReadable = 4,
        kNoSpaceLeft = 5,
        kInvalidTimestamp = 6
    };

    struct FrameRecord
    {
        std::uint32_t index = 0;
        double real1 = -1.0;
        double real2 = 0.0;
    };

    /// What the recorder plug-in last reported. The plug-in defines what the numbers mean.
    struct Status
    {
        /// Ends with a zero.
        char fileName[512] = {};
        std::int32_t integer1 = 0;
        std::int32_t integer2 = 0;
        std::int32_t integer3 = 0;
        double real1 = 1.0;
        double real2 = 0.0;
        FrameRecord frame1;
        FrameRecord frame2;
        FrameRecord frame3;
    };

    virtual Status const& getStatus() const = 0;
    virtual void open(std::string const& fileName) = 0;
    virtual void close() = 0;
    virtual void record() = 0;
    virtual void play() = 0;
    virtual void pause() = 0;
    virtual void setPlaySpeedMultiplier(double multiplier) = 0;
    virtual void stop() = 0;
    virtual void setCurrentFrameByIndex(std::uint32_t index) = 0;
    virtual void setCurrentFrameByTimestamp(double timestamp) = 0;
    virtual ~KinematicRecorder() = default;

    static char const* getErrorString(eErrorCode code);
};

EventData& operator<<(EventData& data, KinematicRecorder::Status const& status);
EventData const& operator>>(EventData const& data, KinematicRecorder::Status& status);

} // namespace QvSim
