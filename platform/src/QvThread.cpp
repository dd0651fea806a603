#include "QvPlatform/QvThread.h"

#include <chrono>
#include <sys/prctl.h>
#include <thread>
#include <unistd.h>

namespace Qv {

std::uint64_t QvThreadGetID()
{
    // The system's own id, which debuggers and monitors show as well; asked for once a thread.
    thread_local auto const id = static_cast<std::uint64_t>(::gettid());
    return id;
}

void QvThreadSleep(std::uint32_t milliseconds)
{
    std::this_thread::sleep_for(std::chrono::milliseconds(milliseconds));
}

void QvThreadMicroSleep(std::uint64_t microseconds)
{
    // Whoever counts microseconds wants to wake in time: the system may delay others to wake them together.
    thread_local bool const isPrecise = ::prctl(PR_SET_TIMERSLACK, 1UL) == 0;
    static_cast<void>(isPrecise);
    std::this_thread::sleep_for(std::chrono::microseconds(microseconds));
}

} // namespace Qv
