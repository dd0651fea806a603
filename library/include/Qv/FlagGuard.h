#pragma once

#include <utility>

namespace Qv {

/// Keeps a flag set for as long as it lives, also when an exception passes, and then brings back the former value.
class FlagGuard
{
public:
    explicit FlagGuard(bool& flag)
        : m_flag(flag)
        , m_former(std::exchange(flag, true))
    {
    }

    ~FlagGuard() { m_flag = m_former; }

    FlagGuard(FlagGuard const&) = delete;
    FlagGuard& operator=(FlagGuard const&) = delete;

private:
    bool& m_flag;
    bool m_former;
};

} // namespace Qv
