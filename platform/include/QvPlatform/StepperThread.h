#pragma once

#include <condition_variable>
#include <mutex>
#include <thread>

namespace QvPlatform {

/// A thread that calls runStep() over and over. Its owner starts, stops and joins it, and may start it again.
///
/// A derived class ends its thread (stop, join) in its own destructor, before what runStep() uses goes.
class StepperThread
{
public:
    enum State
    {
        kNotRunning = 0,
        kRunning,
        kPaused,
    };

    StepperThread() = default;
    StepperThread(StepperThread const&) = delete;
    StepperThread& operator=(StepperThread const&) = delete;

    /// Ends the thread, waits for it and deletes this object, which must have come from new.
    virtual void destroy();

    /// Does nothing while the thread runs.
    virtual void start();

    /// Holds the thread before its next step, or lets it go on.
    virtual void pause(bool paused);

    /// Ends the thread after the current step; does not wait.
    virtual void stop();

    /// Waits until the thread has ended. Returns at once on that thread itself and when none runs.
    virtual void join();

    virtual bool isCurrentThread() const;

    virtual ~StepperThread();

    /// One round of the thread's work. False ends the thread, and so does an exception, which is logged.
    virtual bool runStep() = 0;

    /// kNotRunning as soon as the last step is over.
    int getThreadState() const;

private:
    void run();
    bool waitForNextStep();

    mutable std::mutex m_mutex;
    std::condition_variable m_resumed;
    std::thread m_thread;
    State m_state = kNotRunning;
    bool m_pauseWanted = false;
    bool m_stopWanted = false;
};

} // namespace QvPlatform
