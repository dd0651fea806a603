/*
 * Checks what becomes of a logged message once the error hook is installed: it is written to a
 * file, published as an event, told to listeners and, for an error, thrown. The fixture sends the
 * log to a temporary folder and collects the published texts through its own event manager. The
 * settings are static and shared by the whole process, so the fixture puts them back after each
 * test. The remaining tests cover listeners that log, wait or disappear during a call, and the end
 * of the process on a fatal message.
 */
#include "events/QvErrorHandler.h"

#include "../Qv/EndDuringCall.h"
#include "InMemoryNetwork.h"
#include "QvPlatform/Clock.h"
#include "QvPlatform/Log.h"
#include "QvPlatform/LogFile.h"
#include "QvPlatform/QvTimer.h"
#include "TemporaryFolder.h"
#include "events/EventManagerImplementation.h"
#include "events/QvRuntimeError.h"

#include <gtest/gtest.h>

#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <string>
#include <thread>
#include <vector>

using QvSim::QvErrorHandler;

namespace {

/// The hook as an application installs it, with everything written to a file.
class QvErrorHandlerTest : public testing::Test
{
protected:
    QvErrorHandlerTest()
        : m_formerLevel(Qv::LogGetLevel())
    {
        Qv::LogSetLevel(Qv::eLogWarn);
        QvErrorHandler::sLogToConsole = false;
        QvErrorHandler::setLogFile(m_folder.directory().file("log").toNativePath());
        QvErrorHandler::Register();
        QvSim::QvEventDispatcher::_enableExternalControl(true);
        QvErrorHandler::setEventManager(&m_manager);
        // The payload has to be read in the order in which it was written: first the source, then
        // the message.
        m_listener = m_manager.registerListener(QvSim::kErrorMessageEvent, [this](QvSim::EventData const& data) {
            std::string source;
            std::string message;
            data >> source >> message;
            m_published.push_back(message);
        });
    }

    ~QvErrorHandlerTest() override
    {
        // The handler has to let go of the manager here, because m_manager is destroyed right
        // after this body.
        QvErrorHandler::setEventManager(nullptr);
        QvErrorHandler::Unregister();
        QvSim::QvEventDispatcher::_enableExternalControl(false);
        QvErrorHandler::setLogFile("");
        QvErrorHandler::sLogToConsole = true;
        // One test switches this off, and as a static it would stay off for the tests that follow.
        QvErrorHandler::sDispatchToNetwork = true;
        Qv::LogSetLevel(m_formerLevel);
    }

    // Published messages wait in the queue until preUpdate() delivers them. The result holds
    // everything since the start of the test, not just what is new.
    std::vector<std::string> published()
    {
        QvSim::QvEventDispatcher::preUpdate();
        return m_published;
    }

    // Opens the file anew for each call, so a message counts only if it has reached the file by
    // then.
    std::vector<std::string> lines() const
    {
        std::ifstream file(QvErrorHandler::getLogFile());
        std::vector<std::string> result;
        for (std::string line; std::getline(file, line);) {
            result.push_back(line);
        }
        return result;
    }

    TemporaryFolder m_folder;
    Qv::eLogLevel m_formerLevel;
    QvSim::EventManagerImplementation m_manager;
    QvSim::EventListener m_listener;
    std::vector<std::string> m_published;
};

/// Tells on the error stream when the text is written, and which.
std::FILE* openTimedOutput()
{
    // The write function has to be a plain function pointer and cannot capture anything, so it
    // reaches the timer as a static. The time counts from the first call of openTimedOutput().
    static Qv::QvTimer const timer;
    cookie_io_functions_t functions{};
    functions.write = [](void*, char const* text, std::size_t size) {
        std::fprintf(stderr, "%s after %g s", std::string(text, size).c_str(), timer.getTime());
        // Tells the stream that all bytes were taken. A smaller number would count as a write
        // error.
        return static_cast<ssize_t>(size);
    };
    return fopencookie(nullptr, "w", functions);
}

} // namespace

// Of the five messages the first is below the level and four are written. The second "again 1"
// repeats the one before it and is not published, but after "other" the same text is published
// again. A missing line break is added, so the texts compare equal with or without it.
TEST_F(QvErrorHandlerTest, MessagesAreWrittenAndPublishedWithTheirLevel)
{
    Qv::LogInfo("too low\n");
    Qv::LogWarn("again %d", 1);
    Qv::LogWarn("again 1\n"); // written, but not published a second time
    Qv::LogWarn("other\n");
    Qv::LogWarn("again 1");
    EXPECT_EQ(published(), (std::vector<std::string>{"WARN - again 1\n", "WARN - other\n", "WARN - again 1\n"}));

    auto const written = lines();
    ASSERT_EQ(written.size(), 4u);
    // "Thu Dec 17 09:41:07 2026 - WARN - again 1"
    EXPECT_EQ(written[0].substr(24), " - WARN - again 1");
}

// The level counts towards the limit of 4094 characters and the line break comes on top. "WARN - "
// takes 7 characters, which leaves 4087 of the 5000, and "DEBUG - " takes 8, which leaves 4086.
TEST_F(QvErrorHandlerTest, LongMessagesAreCut)
{
    std::string const text(5000, 'x');
    Qv::LogWarn("%s", text.c_str());
    Qv::LogSetLevel(Qv::eLogDebug);
    Qv::LogDebug("%s", text.c_str());
    auto const messages = published();
    ASSERT_EQ(messages.size(), 2u);
    EXPECT_EQ(messages[0], "WARN - " + std::string(4094 - 7, 'x') + "\n");
    EXPECT_EQ(messages[1], "DEBUG - " + std::string(4094 - 8, 'x') + "\n");
}

TEST_F(QvErrorHandlerTest, AnErrorTellsTheListenersAndThrows)
{
    std::vector<std::string> told;
    auto const connection = QvErrorHandler::registerListener([&](std::string const& text) { told.push_back(text); });
    std::string thrown;
    try {
        Qv::LogError("broken");
    } catch (QvSim::QvRuntimeError const& error) {
        thrown = error.what();
    }
    EXPECT_EQ(thrown, "ERROR - broken\n");
    EXPECT_EQ(told, std::vector<std::string>{thrown});
    // Reaches the listener like any other error, which makes two texts, but nothing is thrown.
    Qv::LogErrorNoThrow("swallowed");
    EXPECT_EQ(told.size(), 2u);
    connection.destroy();

    Qv::LogSetLevel(Qv::eLogFatal);
    EXPECT_NO_THROW(Qv::LogError("not let through"));
    EXPECT_EQ(told.size(), 2u);
}

TEST_F(QvErrorHandlerTest, OnlyErrorsGoToOtherProcessesWithoutNetworkDispatch)
{
    InMemoryNetwork network;
    Qv::LogWarn("one");
    EXPECT_EQ(network.channel().sentAtOnce.size(), 1u);
    QvErrorHandler::sDispatchToNetwork = false;
    Qv::LogWarn("two");
    EXPECT_EQ(network.channel().sentAtOnce.size(), 1u);
    // With the network dispatch switched off the second warning stayed here, but an error is still
    // sent, which makes two.
    EXPECT_THROW(Qv::LogError("three"), QvSim::QvRuntimeError);
    EXPECT_EQ(network.channel().sentAtOnce.size(), 2u);
}

TEST_F(QvErrorHandlerTest, AListenerThatLogsEnds)
{
    int calls = 0;
    // The returned connection is dropped, and the listener stays registered all the same.
    QvErrorHandler::registerListener([&](std::string const&) {
        ++calls;
        Qv::LogError("error %d of the listener", calls);
    });
    // "first" calls the listener, whose own error calls it once more. The error from that second
    // call is written but calls nobody, so there are two calls and three lines.
    EXPECT_THROW(Qv::LogError("first"), QvSim::QvRuntimeError);
    EXPECT_EQ(calls, 2);
    EXPECT_EQ(lines().size(), 3u);
}

/// A host may save the state when it hears of an error, while the threads that save it report errors themselves.
TEST_F(QvErrorHandlerTest, ListenersMayWaitForThreadsThatLogErrors)
{
    std::atomic<int> calls = 0;
    QvErrorHandler::registerListener([&](std::string const&) {
        // Only the first call starts a thread. That thread's error calls the listener again while
        // the first call is still waiting in join(), so a lock held during the calls would block
        // both for good.
        if (++calls == 1) {
            std::thread([] { Qv::LogErrorNoThrow("worker"); }).join();
        }
    });
    Qv::LogErrorNoThrow("first");
    EXPECT_EQ(calls, 2);
}

TEST_F(QvErrorHandlerTest, NoOtherThreadIsInAListenerWhoseConnectionIsDestroyed)
{
    QvData::DelegateConnection connection;
    EndDuringCall end([&] { connection.destroy(); });
    int calls = 0;
    connection = QvErrorHandler::registerListener([&](std::string const&) {
        end();
        // Counts after the connection has been destroyed, so the call in progress still has to
        // finish. The second error no longer arrives.
        ++calls;
    });
    Qv::LogErrorNoThrow("first");
    EXPECT_TRUE(end.hasWaited());
    Qv::LogErrorNoThrow("second");
    EXPECT_EQ(calls, 1);
}

/// As when the application ends while a window closes.
TEST_F(QvErrorHandlerTest, ListenersMayGoWhileTheHandlerDoes)
{
    std::atomic<bool> isOver = false;
    std::thread window([&] {
        while (!isOver) {
            QvErrorHandler::registerListener([](std::string const&) {}).destroy();
        }
    });
    // Nothing is compared here: the test passes if both threads get through. Each pass ends with
    // the hook installed, as the fixture's destructor expects.
    for (int i = 0; i < 1000; ++i) {
        QvErrorHandler::Unregister();
        QvErrorHandler::Register();
    }
    isOver = true;
    window.join();
}

TEST_F(QvErrorHandlerTest, AWarningNeverThrowsAndIsWrittenWhateverBecomesOfItsEvent)
{
    InMemoryNetwork network;
    // Sending the warning's event now logs an error, which the hook turns into an exception.
    // LogWarn() must not let it out.
    network.channel().isBroken = true;
    EXPECT_NO_THROW(Qv::LogWarn("careful"));
    auto const written = lines();
    ASSERT_FALSE(written.empty());
    // Skips the time stamp, which is 24 characters long as in "Thu Dec 17 09:41:07 2026".
    EXPECT_EQ(written.back().substr(24), " - WARN - careful");
}

// Without the new installation the second message would count as a repetition and not be
// published.
TEST_F(QvErrorHandlerTest, AMessageIsPublishedAgainAfterTheHookWasInstalledAnew)
{
    Qv::LogWarn("same");
    QvErrorHandler::Unregister();
    QvErrorHandler::Register();
    Qv::LogWarn("same");
    EXPECT_EQ(published().size(), 2u);
}

/// The other threads run on until the process has gone: nothing may take away what they use.
TEST(QvErrorHandlerDeathTest, AFatalMessageOnAnyThreadEndsTheProcess)
{
    // Runs the child as a newly started process instead of continuing after a fork, which matters
    // for a test that uses threads.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    // The exit code has to be 1 although std::abort is registered for exit, so the process must
    // end without running the exit handlers. The text in the buffer of stdout still has to come
    // out, after the fatal message and at 3 s on the timer.
    EXPECT_EXIT(
        {
            QvPlatform::ManualClock const clock;
            stdout = openTimedOutput();
            std::printf("buffered output");
            std::atexit(&std::abort);
            QvErrorHandler::Register();
            std::thread([] { Qv::LogFatal("over %s", "now"); }).join();
        },
        testing::ExitedWithCode(1), " - FATAL - over now\nbuffered output after 3 s");
}
