#include "QvPlatform/QvThread.h"

#include "QvPlatform/Clock.h"

#include <algorithm>
#include <limits>
#include <sys/prctl.h>
#include <unistd.h>

namespace Qv {

std::uint64_t QvThreadGetID()
{
    // The system's own id, which debuggers and monitors show as well; asked for once a thread.
    [[gnu::tls_model("initial-exec")]] static constinit thread_local std::uint64_t id = 0;
    if (id == 0) [[unlikely]] {
        id = static_cast<std::uint64_t>(::gettid());
    }
    return id;
}

void QvThreadSleep(std::uint32_t milliseconds)
{
    QvPlatform::Clock::sleep(std::int64_t(milliseconds) * 1'000'000);
}

void QvThreadMicroSleep(std::uint64_t microseconds)
{
    // By default the system wakes a thread a little late, to wake several together: too late for so short sleeps.
    thread_local bool const isPrecise = ::prctl(PR_SET_TIMERSLACK, 1UL) == 0;
    static_cast<void>(isPrecise);
    constexpr std::uint64_t kLongest = std::numeric_limits<std::int64_t>::max() / 1000;
    QvPlatform::Clock::sleep(static_cast<std::int64_t>(std::min(microseconds, kLongest)) * 1000);
}

} // namespace Qv
