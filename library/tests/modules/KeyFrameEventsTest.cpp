/*
 * Checks the byte form in which key frame events travel between processes: the exact sizes, a
 * round trip of the fields, and data whose counts and lengths promise more than there is.
 */
#include "modules/KeyFrameEvents.h"

#include "distribution/QvSerializationUtils.h"

#include <gtest/gtest.h>

using namespace QvContent;
using QvSim::EventData;
using QvSim::QvUuid;

// The sizes are exact, so a field that is added, dropped or widened fails here.
TEST(KeyFrameEvents, haveTheFormThatOtherProcessesRead)
{
    KeyFrameEventData keyFrame;
    keyFrame.name = "A";
    EXPECT_EQ(toEventData(keyFrame).data().size(), 46u);
    ListEventData list;
    list.name = "L";
    EXPECT_EQ(toEventData(list).data().size(), 35u);
    EXPECT_EQ(toEventData(KeyFrameModuleEventData()).data().size(), 30u);
}

TEST(KeyFrameEvents, comeBackAsTheyWere)
{
    KeyFrame const keyFrame(QvUuid(), "list", 7, 0.25);
    KeyFrameEventData sent(keyFrame);
    sent.command = kKeyFrameRestore;
    sent.error = KeyFrameManager::kCannotRestore;
    sent.message = "gone";
    KeyFrameEventData received;
    toEventData(sent) >> received;
    EXPECT_EQ(received.command, kKeyFrameRestore);
    EXPECT_EQ(received.error, KeyFrameManager::kCannotRestore);
    EXPECT_EQ(received.getKeyFrame(), keyFrame);
    EXPECT_EQ(received.name, "list");
    EXPECT_EQ(received.frame, 7u);
    EXPECT_EQ(received.time, 0.25);
    EXPECT_EQ(received.message, "gone");

    // The empty name in the middle has to keep its place between the others.
    ListNamesEventData const names{QvUuid(), {"one", "", "three"}};
    ListNamesEventData receivedNames;
    toEventData(names) >> receivedNames;
    EXPECT_EQ(receivedNames.uuid, names.uuid);
    EXPECT_EQ(receivedNames.names, names.names);
}

TEST(KeyFrameEvents, refuseCountsAndLengthsThatLie)
{
    // One byte of text follows, whatever count and length claim.
    auto const answer = [](std::uint64_t count, std::uint64_t length) {
        EventData data;
        data << std::uint64_t(0) << count << length << std::uint8_t('x');
        return data;
    };
    ListNamesEventData names;
    EXPECT_THROW(answer(102401, 1) >> names, QvSim::QvSerializationUtils::SuspiciousData);
    // The highest count that is accepted. Reading ends with the data, so one name comes out, not
    // 102400.
    answer(102400, 1) >> names;
    EXPECT_EQ(names.names, std::vector<std::string>{"x"});
    // A length beyond the data gives no name, and does not throw.
    answer(1, std::uint64_t(1) << 62) >> names;
    EXPECT_TRUE(names.names.empty());
}
