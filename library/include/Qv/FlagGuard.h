#pragma once

namespace Qv {

/// Keeps a flag set for as long as it lives, also when an exception passes, and then brings back the former value. The
/// flag is a bool or an atomic one.
template <class Flag>
class FlagGuard
{
public:
    explicit FlagGuard(Flag& flag)
        : m_flag(flag)
        , m_former(flag)
    {
        m_flag = true;
    }

    ~FlagGuard() { m_flag = m_former; }

    FlagGuard(FlagGuard const&) = delete;
    FlagGuard& operator=(FlagGuard const&) = delete;

private:
    Flag& m_flag;
    bool m_former;
};

} // namespace Qv
