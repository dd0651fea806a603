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
    delete this;
}

void StepperThread::start()
{
    if (getThreadState() != kNotRunning) {
        return;
    }
    join(); // A former run that has ended.
    std::lock_guard const lock(mMutex);
    mStopWanted = false;
    mThread = std::thread(&StepperThread::run, this);
    mState = kRunning;
}

void StepperThread::pause(bool paused)
{
    std::lock_guard const lock(mMutex);
    mPauseWanted = paused;
    mResumed.notify_all();
}

void StepperThread::stop()
{
    std::lock_guard const lock(mMutex);
    mStopWanted = true;
    mResumed.notify_all();
}

void StepperThread::join()
{
    if (!isCurrentThread() && mThread.joinable()) {
        mThread.join();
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
    std::lock_guard const lock(mMutex);
    return mState;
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
    std::lock_guard const lock(mMutex);
    mState = kNotRunning;
}

bool StepperThread::waitForNextStep()
{
    std::unique_lock lock(mMutex);
    while (mPauseWanted && !mStopWanted) {
        mState = kPaused;
        mResumed.wait(lock);
    }
    mState = kRunning;
    return !mStopWanted;
}

} // namespace QvPlatform
