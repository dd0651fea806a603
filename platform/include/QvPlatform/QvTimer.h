#pragma once

#include <cstdint>

namespace Qv {

/// Measures the time since it was made, in seconds. A plain value.
class QvTimer
{
public:
    QvTimer();

    /// The process clock: seconds since the process first asked for the time.
    static double now();

    double getTime() const;

private:
    std::int64_t m_start;
};

} // namespace Qv
