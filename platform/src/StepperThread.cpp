/*
 * Runs a step again and again on a thread of its own until the step returns false, throws, or a
 * stop is wanted. Other threads only set wishes under the mutex; the loop looks at them between
 * steps, so pausing and stopping never interrupt a step. The state is guarded by the same mutex.
 * After a run has ended, the thread can be started again.
 */
#include "QvPlatform/StepperThread.h"

#include "QvPlatform/Log.h"

#include <exception>

namespace QvPlatform {
namespace {

thread_local StepperThread const* sCurrent = nullptr;

} // namespace

void StepperThread::destroy()
{
    stop();
    join();
    // The object must have been made with new, and nobody may use it after this call.
    delete this;
}

void StepperThread::start()
{
    if (getThreadState() != kNotRunning) {
        return;
    }
    // A thread that has ended stays joinable, and assigning to a joinable std::thread would end
    // the program.
    join(); // A former run that has ended.
    std::lock_guard const lock(m_mutex);
    m_stopWanted = false;
    m_thread = std::thread(&StepperThread::run, this);
    // The new thread needs the mutex before its first step, so even a very short run cannot report
    // its end before this line.
    m_state = kRunning;
}

void StepperThread::pause(bool paused)
{
    std::lock_guard const lock(m_mutex);
    m_pauseWanted = paused;
    m_resumed.notify_all();
}

void StepperThread::stop()
{
    std::lock_guard const lock(m_mutex);
    m_stopWanted = true;
    m_resumed.notify_all();
}

void StepperThread::join()
{
    // A thread cannot wait for its own end, so a call from within a step returns at once.
    if (!isCurrentThread() && m_thread.joinable()) {
        m_thread.join();
    }
}

bool StepperThread::isCurrentThread() const
{
    return sCurrent == this;
}

StepperThread::~StepperThread()
{
    StepperThread::stop();
    StepperThread::join();
}

int StepperThread::getThreadState() const
{
    std::lock_guard const lock(m_mutex);
    return m_state;
}

void StepperThread::run()
{
    sCurrent = this;
    try {
        while (waitForNextStep() && runStep()) {
        }
    } catch (std::exception const& exception) {
        Qv::LogErrorNoThrow("StepperThread: thread ended by an exception: %s\n", exception.what());
    } catch (...) {
        Qv::LogErrorNoThrow("StepperThread: thread ended by an unknown exception\n");
    }
    // An exception arrives here too, so the state does not stay at running after a failed step.
    std::lock_guard const lock(m_mutex);
    m_state = kNotRunning;
}

bool StepperThread::waitForNextStep()
{
    std::unique_lock lock(m_mutex);
    // A stop outweighs a pause: a paused thread wakes, leaves the loop and returns false without
    // another step.
    while (m_pauseWanted && !m_stopWanted) {
        m_state = kPaused;
        m_resumed.wait(lock);
    }
    m_state = kRunning;
    return !m_stopWanted;
}

} // namespace QvPlatform
