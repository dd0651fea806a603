/*
 * Sends real UDP datagrams over the loopback interface and checks which handlers hear them.
 * Receivers and senders come from the factory, and the handlers put what they get into a shared,
 * locked list. Delivery is asynchronous, so a test sends, polls the list until enough has come and
 * then takes and compares it. Other tests cover datagrams of the wrong size or group, destruction
 * under load and sockets that cannot be set up.
 */
#include "distribution/UdpChannelFactory.h"

#include "LoopbackGroup.h"
#include "RecordedLog.h"
#include "distribution/UdpDataHandler.h"
#include "distribution/UdpRxChannelInterface.h"
#include "distribution/UdpTxChannelInterface.h"

#include <gtest/gtest.h>

#include <atomic>
#include <exception>
#include <memory>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

using namespace LoopbackGroup;
using QvSim::UdpChannelFactory;
using QvSim::UdpRxChannelInterface;
using QvSim::UdpTxChannelInterface;

namespace {

/// What several handlers heard, in order.
class Heard
{
public:
    void add(std::string const& text)
    {
        // Handlers may add while the test thread polls, so each access to the list takes the lock.
        std::lock_guard const lock(m_mutex);
        m_texts.push_back(text);
    }

    bool has(std::size_t count)
    {
        std::lock_guard const lock(m_mutex);
        // Asks for at least the count, so a poll still succeeds when more arrives between two
        // looks.
        return m_texts.size() >= count;
    }

    std::vector<std::string> take()
    {
        std::lock_guard const lock(m_mutex);
        // Empties the list as well, so the next step of a test counts from zero.
        return std::exchange(m_texts, {});
    }

private:
    std::mutex m_mutex;
    std::vector<std::string> m_texts;
};

struct TextHandler : QvSim::UdpDataHandlerInterface
{
    TextHandler(std::string name, Heard& heard)
        : name(std::move(name))
        , heard(heard)
    {
    }

    // The size bounds the text; the data needs no terminating zero.
    void handleData(char* data, unsigned long size) override { heard.add(name + std::string(data, size)); }

    std::string name;
    // The list must outlive the handler, which keeps just a reference.
    Heard& heard;
};

struct NumberHandler : QvSim::UdpDataHandler<int>
{
    explicit NumberHandler(Heard& heard)
        : heard(heard)
    {
    }

    void handlePacket(int const& number) override { heard.add(std::to_string(number)); }

    Heard& heard;
};

std::unique_ptr<UdpRxChannelInterface> makeReceiver()
{
    return std::unique_ptr<UdpRxChannelInterface>(UdpChannelFactory().createRxChannel(kGroup, kPort, kInterface));
}

std::unique_ptr<UdpTxChannelInterface> makeSender(std::string const& destination = kGroup)
{
    return std::unique_ptr<UdpTxChannelInterface>(
        UdpChannelFactory().createTxChannel(destination, kPort, address("127", 3)));
}

// Takes the text by value because the channel wants a pointer to mutable characters.
bool send(UdpTxChannelInterface& sender, std::string text)
{
    return sender.send(text.data(), text.size());
}

} // namespace

TEST(UdpChannelFactory, DatagramsReachAllHandlersInOrder)
{
    Heard heard;
    TextHandler first("first ", heard);
    TextHandler second("second ", heard);
    auto const receiver = makeReceiver();
    auto const sender = makeSender();
    receiver->registerHandler(&second);
    receiver->registerHandler(&first);
    // A handler that is registered twice is called twice for each datagram, in the order of
    // registration.
    receiver->registerHandler(&second);
    EXPECT_TRUE(send(*sender, "a"));
    EXPECT_TRUE(becomesTrue([&] { return heard.has(3); }));
    EXPECT_EQ(heard.take(), (std::vector<std::string>{"second a", "first a", "second a"}));

    // One call removes both registrations. The datagram "c" comes after "b", so a late call of the
    // second handler for "b" would show up in the final comparison.
    receiver->unregisterHandler(&second);
    send(*sender, "b");
    EXPECT_TRUE(becomesTrue([&] { return heard.has(1); }));
    // To this machine alone.
    send(*makeSender(kInterface), "c");
    EXPECT_TRUE(becomesTrue([&] { return heard.has(2); }));
    EXPECT_EQ(heard.take(), (std::vector<std::string>{"first b", "first c"}));
}

TEST(UdpChannelFactory, StrangeDatagramsDoNotDisturb)
{
    Heard heard;
    NumberHandler handler(heard);
    auto const receiver = makeReceiver();
    receiver->registerHandler(&handler);
    // Somebody else on this machine listens to another group on the same port.
    std::unique_ptr<UdpRxChannelInterface> const neighbour(
        UdpChannelFactory().createRxChannel(kOtherGroup, kPort, kInterface));
    // Four bytes would pass as an int, so the size check alone could not hide a datagram from the
    // wrong group.
    send(*makeSender(kOtherGroup), "1234");

    auto const sender = makeSender();
    // With 0, 3 and 5 bytes none of these fits an int of 4, and the handler must not be called.
    for (char const* const text : {"", "123", "12345"}) {
        EXPECT_TRUE(send(*sender, text));
    }
    // Sent last, so the strange datagrams have had their chance to be heard before this one ends
    // the wait.
    int number = 42;
    EXPECT_TRUE(sender->send(reinterpret_cast<char*>(&number), sizeof number));
    EXPECT_TRUE(becomesTrue([&] { return heard.has(1); }));
    EXPECT_EQ(heard.take(), std::vector<std::string>{"42"});
}

TEST(UdpChannelFactory, ADestroyedChannelCallsNobody)
{
    std::atomic<bool> isOver = false;
    // Keeps datagrams coming, so that receivers are destroyed while data arrives.
    std::thread flood([&] {
        auto const sender = makeSender();
        while (!isOver) {
            send(*sender, "1234");
        }
    });
    for (int i = 0; i < 200; ++i) {
        Heard heard;
        NumberHandler handler(heard);
        // Declared after the handler and the list, so it is destroyed first. A call after its
        // destructor would reach objects that are already gone.
        auto const receiver = makeReceiver();
        receiver->registerHandler(&handler);
        // Even rounds destroy a receiver that has delivered, odd rounds one that may still be
        // starting.
        if (i % 2 == 0) {
            EXPECT_TRUE(becomesTrue([&] { return heard.has(1); }));
        }
    }
    // Must come before the join, or the sending thread would never end.
    isOver = true;
    flood.join();
}

TEST(UdpChannelFactory, SocketsThatFailAreLogged)
{
    // An address of no machine.
    constexpr char kNowhere[] = "203.0.113.1";
    RecordedLog const log(Qv::eLogWarn);
    // Construction logs the failure and still returns an object, which has to be deleted.
    delete UdpChannelFactory().createRxChannel(kGroup, kPort, kNowhere);
    std::unique_ptr<UdpTxChannelInterface> const sender(UdpChannelFactory().createTxChannel(kGroup, kPort, kNowhere));
    // 70000 bytes are more than one UDP datagram can carry, so sending fails and returns false.
    EXPECT_FALSE(makeSender()->send(nullptr, 70000));
    ASSERT_EQ(log.messages().size(), 3u);
    EXPECT_TRUE(log.messages()[0].text.starts_with("QvSimUdpRxChannel::QvSimUdpRxChannel() catched exception: "));
    EXPECT_TRUE(log.messages()[1].text.starts_with("QvSimUdpTxChannel::QvSimUdpTxChannel() catched exception: "));
    EXPECT_TRUE(log.messages()[2].text.starts_with("QvSimUdpTxChannel::send() caught exception: "));
    // Malformed addresses are not logged like the failures above; the exception leaves the
    // factory.
    EXPECT_THROW(UdpChannelFactory().createRxChannel("239.192.1", kPort, "here"), std::exception);
}
