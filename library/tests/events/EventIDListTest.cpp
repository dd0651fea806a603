/*
 * Checks how processes tell each other the names behind event ids. Names created with the publish
 * flag wait in a list shared by the process, go out in batches of up to five a frame and are
 * parsed here as another process would do it. In the other direction, handmade payloads go
 * straight to the listener, and the tests ask which names it has learned. The setup first drains
 * what earlier code left waiting.
 */
#include "events/EventIDList.h"

#include "InMemoryNetwork.h"
#include "RecordedLog.h"
#include "events/EventManager.h"
#include "events/EventManagerInternal.h"
#include "events/QvSimEventID.h"

#include <gtest/gtest.h>

#include <cstring>
#include <limits>

using QvSim::EventIDList;
using QvSim::QvSimEventID;

namespace {

constexpr char kPublishEvent[] = "EventID::InternalData::PublishLocalEventIds";

/// What another process would receive.
std::vector<std::string> namesOf(QvSim::QvSimEvent const& event)
{
    auto const& bytes = event.constData();
    // The payload is a 32-bit count, then for each name a 64-bit length and the characters.
    std::int32_t count = 0;
    std::memcpy(&count, bytes.data(), 4);
    std::vector<std::string> names;
    std::size_t position = 4;
    for (; count > 0; --count) {
        std::uint64_t length = 0;
        std::memcpy(&length, bytes.data() + position, 8);
        names.emplace_back(reinterpret_cast<char const*>(bytes.data()) + position + 8, length);
        position += 8 + length;
    }
    // Nothing may follow the last name.
    EXPECT_EQ(position, bytes.size());
    return names;
}

std::vector<std::uint8_t> publishing(std::int32_t count, std::vector<std::pair<std::uint64_t, std::string>> names)
{
    QvSim::EventData data;
    data << count;
    for (auto const& [length, name] : names) {
        // Count and lengths are written as given and need not match the names, so tests can build
        // payloads that lie.
        data << length;
        data._insertData(name.data(), name.size());
    }
    return data.data();
}

void learn(std::vector<std::uint8_t> payload)
{
    EventIDList::instance().listenEvent(
        QvSim::QvSimEvent(Qv::QvID(kPublishEvent).getValue(), "elsewhere:1", std::move(payload)));
}

class EventIDListTest : public testing::Test
{
protected:
    std::vector<std::vector<std::string>> publishFrame()
    {
        // Drops the batches of the previous frame, so the result holds what this frame sends.
        m_network.channel().batches.clear();
        EventIDList::instance()._publishLocalEventIDs();
        QvSim::QvEventDispatcher::postUpdate();
        std::vector<std::vector<std::string>> events;
        for (auto const& batch : m_network.channel().batches) {
            for (auto const& event : batch) {
                events.push_back(namesOf(event));
            }
        }
        return events;
    }

    void SetUp() override
    {
        // The list outlives each test. Names still waiting there would mix with those of the next
        // test and change its batches.
        while (!publishFrame().empty()) {
        }
    }

    InMemoryNetwork m_network;
};

} // namespace

TEST_F(EventIDListTest, NamesArePublishedOnceFiveAFrameOldestFirst)
{
    for (int i = 0; i < 12; ++i) {
        std::string const name = "publish " + std::to_string(i);
        // Creating a known name again gives the same id, and the sizes below show that it is not
        // published twice.
        EXPECT_EQ(QvSimEventID::create(name, true), QvSimEventID::create(name, false));
    }
    std::vector<std::size_t> sizes;
    std::string first;
    // The first empty frame ends the loop: 12 names leave as 5, 5 and 2.
    for (auto frame = publishFrame(); !frame.empty(); frame = publishFrame()) {
        ASSERT_EQ(frame.size(), 1u);
        first = sizes.empty() ? frame[0][0] : first;
        sizes.push_back(frame[0].size());
    }
    EXPECT_EQ(sizes, (std::vector<std::size_t>{5, 5, 2}));
    EXPECT_EQ(first, "publish 0");
}

TEST_F(EventIDListTest, UserEventsNeverMeetFrameworkEvents)
{
    EXPECT_EQ(QvSim::EventManager::createEventId("Reset"),
        QvSim::EventManagerInternal::createInternalEventId("User Event: Reset"));
    // User names get a prefix before the id is made, so the same word gives different ids on the
    // two sides.
    EXPECT_NE(QvSim::EventManager::createEventId("Reset"), QvSim::EventManagerInternal::createInternalEventId("Reset"));
}

TEST_F(EventIDListTest, LearnedNamesPrintUntilTheyAreCreatedHere)
{
    // The id follows from the name alone, so it is known before anyone has created or announced
    // the event.
    std::int32_t const id = Qv::QvID("from afar").getValue();
    EXPECT_EQ(QvSimEventID::getName(id), "Unknown ID");
    learn(publishing(1, {{9, "from afar"}}));
    EXPECT_EQ(QvSimEventID::getName(id), "from afar");
    // A learned name serves for printing. It does not count as existing here and is not passed on
    // to others.
    EXPECT_FALSE(QvSimEventID::exist("from afar"));
    EXPECT_TRUE(publishFrame().empty());

    EXPECT_EQ(QvSimEventID::create("from afar", true), id);
    EXPECT_TRUE(QvSimEventID::exist("from afar"));
    // Creating it here makes it a local name, which is published although it was learned before.
    EXPECT_EQ(publishFrame(), (std::vector<std::vector<std::string>>{{"from afar"}}));
}

TEST_F(EventIDListTest, BrokenPublishingsTeachWhatTheyHoldInFull)
{
    RecordedLog const log;
    learn({});
    // Two bytes are too few even for the count.
    learn({1, 0});
    learn(publishing(std::numeric_limits<std::int32_t>::min(), {{5, "minus"}}));
    // The second length is 2^64 - 4. Added to its position, 25, it wraps to 21 and would seem to
    // lie inside the data. Reading stops there, so the third name is lost although all its bytes
    // are present.
    learn(publishing(3, {{5, "whole"}, {~std::uint64_t(0) - 3, "wraps"}, {4, "lost"}}));
    EXPECT_TRUE(log.messages().empty());
    EXPECT_EQ(QvSimEventID::getName(Qv::QvID("whole").getValue()), "whole");
    for (char const* const name : {"minus", "wraps", "lost"}) {
        EXPECT_EQ(QvSimEventID::getName(Qv::QvID(name).getValue()), "Unknown ID") << name;
    }
}
