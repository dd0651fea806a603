/*
 * Tests the life of a thread that calls runStep() again and again: start, pause, stop, restart and
 * the end by an exception. CountingThread numbers the steps and hands each number to a function of
 * the test, whose answer decides whether the thread goes on.
 */
#include "QvPlatform/StepperThread.h"

#include "QvPlatform/QvThread.h"
#include "RecordedLog.h"

#include <gtest/gtest.h>

#include <atomic>
#include <functional>
#include <stdexcept>

namespace {

class CountingThread : public QvPlatform::StepperThread
{
public:
    explicit CountingThread(std::function<bool(int)> step)
        : m_step(std::move(step))
    {
    }

    // The thread uses m_step and this class's runStep(), so it must have ended before either is
    // destroyed; a base destructor would come too late.
    ~CountingThread() override
    {
        stop();
        join();
    }

    // Counts before the step runs: the first step gets 1, and waitForSteps() may return while the
    // last counted step is still under way.
    bool runStep() override { return m_step(++m_steps); }

    int steps() const { return m_steps; }

    void waitForSteps(int count) const
    {
        while (m_steps < count) {
            Qv::QvThreadMicroSleep(100);
        }
    }

private:
    std::function<bool(int)> m_step;
    std::atomic<int> m_steps = 0;
};

} // namespace

TEST(StepperThread, StepsUntilAStepAnswersFalseAndStartsAgain)
{
    // The function needs the thread that is only being constructed with it, so the pointer is
    // filled in afterwards, before start().
    CountingThread* self = nullptr;
    bool ownThread = false;
    CountingThread thread([&](int step) {
        ownThread = self->isCurrentThread();
        return step % 3 != 0;
    });
    self = &thread;
    EXPECT_EQ(thread.getThreadState(), 0);
    // Steps 3 and 6 answer false. The count goes on over the restart, so each run takes three
    // steps.
    for (int total : {3, 6}) {
        thread.start();
        thread.join();
        EXPECT_EQ(thread.steps(), total);
        EXPECT_EQ(thread.getThreadState(), 0);
    }
    EXPECT_TRUE(ownThread);
    EXPECT_FALSE(thread.isCurrentThread());
}

TEST(StepperThread, PausesBetweenStepsAndStopsWhilePaused)
{
    CountingThread thread([](int) { return true; });
    thread.start();
    thread.waitForSteps(1);
    thread.pause(true);
    // pause() only asks for the pause, and a step may still be running; the count is read once the
    // state tells that the thread rests.
    while (thread.getThreadState() != QvPlatform::StepperThread::kPaused) {
        Qv::QvThreadMicroSleep(100);
    }
    int const paused = thread.steps();
    Qv::QvThreadSleep(5);
    EXPECT_EQ(thread.steps(), paused);
    thread.pause(false);
    thread.waitForSteps(paused + 1);
    thread.pause(true);
    // stop() must also wake a paused thread, or join() would wait forever.
    thread.stop();
    thread.join();
    EXPECT_EQ(thread.getThreadState(), 0);
}

TEST(StepperThread, AnExceptionEndsTheThreadWithAMessage)
{
    RecordedLog const log;
    auto* thread = new CountingThread([](int) -> bool { throw std::runtime_error("broken"); });
    thread->start();
    // The exception must stay within the thread: join() returns as usual and the one message
    // carries the exception's text.
    thread->join();
    thread->destroy();
    ASSERT_EQ(log.messages().size(), 1u);
    EXPECT_EQ(log.messages()[0].text, "StepperThread: thread ended by an exception: broken\n");
}
