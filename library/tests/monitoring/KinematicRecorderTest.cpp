/*
 * Exercises the recorder in both directions over one local event manager. Calls on the recorder
 * come out as serialized command events that a listener collects, and status events sent into the
 * same manager replace what getStatus returns.
 */
#include "monitoring/KinematicRecorderImplementation.h"

#include "events/EventManagerImplementation.h"
#include "events/QvEventDispatcher.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

using QvSim::EventData;
using QvSim::KinematicRecorder;
using QvSim::KinematicRecorderImplementation;

TEST(KinematicRecorder, SendsItsCommandsAndKeepsTheLastStatus)
{
    QvSim::QvEventDispatcher::dispatchLocalEvents(); // delivers on this thread
    QvSim::EventManagerImplementation events;
    KinematicRecorderImplementation recorder(&events);
    std::vector<EventData> commands;
    auto const listener = events.registerListener(
        KinematicRecorderImplementation::Command, [&](EventData const& data) { commands.push_back(data); });
    recorder.open("");
    recorder.setCurrentFrameByTimestamp(1.5);
    ASSERT_EQ(commands.size(), 2u);
    // Comparing raw bytes pins the layout of the message: a change in field width or order fails
    // here even if writer and reader still agree.
    EXPECT_EQ(commands[0].data(), (std::vector<std::uint8_t>{1, 0, 0, 0, 0, 0, 0, 0}));
    int command = 0;
    double timestamp = 0;
    commands[1] >> command >> timestamp;
    EXPECT_EQ(command, 9);
    EXPECT_EQ(timestamp, 1.5);

    // Until a status event arrives, getStatus returns default values.
    EXPECT_EQ(recorder.getStatus().frame1.real1, -1.0);
    KinematicRecorder::Status status;
    status.integer3 = 3;
    status.frame3 = {7, 1.0, 2.0};
    EventData data;
    data << status;
    events.sendEvent(KinematicRecorderImplementation::StatusUpdated, data);
    EXPECT_EQ(recorder.getStatus().integer3, 3);
    EXPECT_EQ(recorder.getStatus().frame3.index, 7u);

    EventData longName;
    // Streamed field by field because a 600-character name does not fit the fixed fileName buffer.
    // It is cut to 511 characters plus the terminator.
    longName << 0 << 0 << 1.0 << 0.0 << std::string(600, 'n') << 0;
    for (int i = 0; i < 3; ++i) {
        longName << 0u << 0.0 << 0.0;
    }
    events.sendEvent(KinematicRecorderImplementation::StatusUpdated, longName);
    EXPECT_EQ(std::string(recorder.getStatus().fileName), std::string(511, 'n'));
    EXPECT_STREQ(KinematicRecorder::getErrorString(static_cast<KinematicRecorder::eErrorCode>(100)), "Unknown error.");
}
