#pragma once

#include <exception>
#include <utility>

namespace QvData {

/// Work that goes on to its end although observers throw, such as copying many values: in an application each logged
/// error throws. While it lives, no observer that this thread calls stops anything, neither the work nor another
/// observer that sets the value. The first exception passes on when the work calls finish(); work whose result would be
/// lost with it never does, and the exception is logged.
///
/// Inside of other work it leaves the exceptions to that. So an observer gets none from the values that it sets itself,
/// unless it sets them within QvSim::callPlugin().
class WholeWork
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
        if (m_failure) {
            logFailure();
        }
    }

    static bool isUnderWay() { return s_current != nullptr; }

    void finish()
    {
        if (m_failure) {
            std::rethrow_exception(std::exchange(m_failure, nullptr));
        }
    }

    template <class Call>
    static void callObserver(Call const& call)
    {
        try {
            call();
        } catch (...) {
            keepException();
        }
    }

    /// Code that is no part of the work around it, because its caller catches what it throws.
    class Pause
    {
    public:
        Pause() noexcept
            : m_paused(std::exchange(s_current, nullptr))
        {
        }

        Pause(Pause const&) = delete;
        Pause& operator=(Pause const&) = delete;

        ~Pause() { s_current = m_paused; }

    private:
        WholeWork* const m_paused;
    };

private:
    /// Lets it pass when no work is under way.
    static void keepException();

    void logFailure() const noexcept;

    /// The outermost one. Every notification reads it, as it does NotificationScope.
    [[gnu::tls_model("initial-exec")]] static constinit thread_local WholeWork* s_current;

    std::exception_ptr m_failure;
};

} // namespace QvData
