#pragma once

#include "Qv/AllSteps.h"

namespace QvData {

/// Work that goes on to its end although observers throw, such as copying many values: in an application each logged
/// error throws. While it lives, no observer that this thread calls stops anything, neither the work nor another
/// observer or hook that sets the value. The first exception passes on when the caller calls finish().
///
/// Inside of other work it leaves the exceptions of observers to that.
class WholeWork : public Qv::AllSteps
{
public:
    WholeWork() noexcept
    {
        if (!s_current) {
            s_current = this;
        }
    }

    WholeWork(WholeWork const&) = delete;
    WholeWork& operator=(WholeWork const&) = delete;

    ~WholeWork()
    {
        if (s_current == this) {
            s_current = nullptr;
        }
    }

    /// Logs the first exception, for work whose result would be lost with it.
    void finishAndLog() const;

    template <class Call>
    static void callObserver(Call const& call)
    {
        try {
            call();
        } catch (...) {
            keepException();
        }
    }

private:
    /// Lets it pass when no work is under way.
    static void keepException();

    /// The outermost one. Every notification reads it, as it does NotificationScope.
    [[gnu::tls_model("initial-exec")]] static constinit thread_local WholeWork* s_current;
};

} // namespace QvData
