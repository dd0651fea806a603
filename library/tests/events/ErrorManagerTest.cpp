/*
 * Checks how log levels, the network switch and error messages travel between processes. The
 * fixture connects a manager to an in-memory network: outgoing requests are counted after
 * postUpdate, and incoming ones are put into the channel and delivered by preUpdate. Log level and
 * dispatch switch are global to the process, so the fixture restores them for the tests that
 * follow.
 */
#include "events/ErrorManager.h"

#include "InMemoryNetwork.h"
#include "QvPlatform/Log.h"
#include "events/EventManagerImplementation.h"
#include "events/QvErrorHandler.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

using QvSim::EventData;
using QvSim::EventManagerImplementation;

namespace {

class ErrorManagerTest : public testing::Test
{
protected:
    ErrorManagerTest()
        : m_formerLevel(Qv::LogGetLevel())
    {
        // The tests call preUpdate and postUpdate themselves and so decide when events move.
        QvSim::QvEventDispatcher::_enableExternalControl(true);
        Qv::LogSetLevel(Qv::eLogWarn);
    }

    ~ErrorManagerTest() override
    {
        QvSim::QvEventDispatcher::_enableExternalControl(false);
        QvSim::QvErrorHandler::sDispatchToNetwork = true;
        Qv::LogSetLevel(m_formerLevel);
    }

    /// The number of requests that went to the other processes.
    std::size_t sent()
    {
        // Requests wait until this call hands them to the channel.
        QvSim::QvEventDispatcher::postUpdate();
        std::size_t const count = m_network.channel().batches.empty() ? 0 : m_network.channel().batches.back().size();
        // Lets the next call count new requests alone.
        m_network.channel().batches.clear();
        return count;
    }

    void receive(char const* event, EventData const& data)
    {
        // The id is made from the name, so the text must match the manager's event exactly, down
        // to double spaces.
        m_network.channel().incoming.emplace_back(
            EventManagerImplementation::createInternalEventId(event).getValue(), "elsewhere:1", data.data());
        QvSim::QvEventDispatcher::preUpdate();
    }

    Qv::eLogLevel m_formerLevel;
    InMemoryNetwork m_network;
    EventManagerImplementation m_events;
    // Declared after the events it points to, so it is destroyed before them.
    QvSim::ErrorManager m_manager{&m_events};
};

} // namespace

TEST_F(ErrorManagerTest, ALevelReachesItsTargetOnly)
{
    struct Case
    {
        std::string target;
        int levelHere;
        std::size_t sent;
    };

    // No target means this process and the others, the own name means no sending, and a foreign
    // name leaves the level here alone.
    for (Case const& test : {Case{"", Qv::eLogInfo, 1}, Case{QvSim::QvSimEvent::me(), Qv::eLogInfo, 0},
             Case{"elsewhere:1", Qv::eLogWarn, 1}}) {
        Qv::LogSetLevel(Qv::eLogWarn);
        m_manager.setLogLevel(Qv::eLogInfo, test.target);
        EXPECT_EQ(m_manager.getLogLevel(), test.levelHere) << test.target;
        EXPECT_EQ(sent(), test.sent) << test.target;
        // A further round must not change the level again, for instance by a request that comes
        // back.
        QvSim::QvEventDispatcher::preUpdate();
        EXPECT_EQ(m_manager.getLogLevel(), test.levelHere) << test.target;
    }
}

TEST_F(ErrorManagerTest, RequestsOfOtherProcessesAreFollowedWhenTheyMakeSense)
{
    EventData level;
    // The payload is the level and then the target; an empty target addresses everyone.
    level << 5 << std::string();
    receive("Error Manager: Set Log Level", level);
    EXPECT_EQ(Qv::LogGetLevel(), Qv::eLogDebug);

    EventData wrong;
    // Outside the range of levels, so the level from the first request has to stay.
    wrong << 77 << std::string();
    receive("Error Manager: Set Log Level", wrong);
    EXPECT_EQ(Qv::LogGetLevel(), Qv::eLogDebug);

    EventData off;
    off << false << std::string();
    receive("Error Manager: Enable  Network Dispatch", off);
    EXPECT_FALSE(m_manager.isNetworkDispatchEnabled());
}

TEST_F(ErrorManagerTest, ListenersHearTheMessagesOfAllProcesses)
{
    struct Listener : QvSim::ErrorManager::Listener
    {
        void onMessage(std::int32_t kind, std::int32_t level, std::string const& message, std::string const& source,
            std::int64_t time) override
        {
            heard.push_back(std::to_string(kind) + " " + std::to_string(level) + " " + message + " " + source + " " +
                            std::to_string(time));
        }

        std::vector<std::string> heard;
    } listener;

    m_manager.registerListener(&listener);
    // Registering twice must neither double the messages nor require a second unregistering.
    m_manager.registerListener(&listener);
    EventData data;
    // The order is source, message, level and time. The kind is not part of the payload; the
    // listener gets 1 for it.
    data << std::string("visual3:7") << std::string("hot") << 3 << std::int64_t(99);
    receive("Error Manager: Error Message", data);
    m_manager.unregisterListener(&listener);
    receive("Error Manager: Error Message", data);
    EXPECT_EQ(listener.heard, std::vector<std::string>{"1 3 hot visual3:7 99"});
}
