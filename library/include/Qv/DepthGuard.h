#pragma once

namespace Qv {

/// Counts the calls that are inside one another: one more for as long as it lives, also when an exception passes.
class DepthGuard
{
public:
    explicit DepthGuard(int& depth)
        : m_depth(depth)
    {
        ++m_depth;
    }

    ~DepthGuard() { --m_depth; }

    DepthGuard(DepthGuard const&) = delete;
    DepthGuard& operator=(DepthGuard const&) = delete;

private:
    int& m_depth;
};

} // namespace Qv
