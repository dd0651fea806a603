#pragma once

#include <exception>

namespace Qv {

/// Runs steps that all have to be done, whatever one of them throws: listeners that are told one after the other, for
/// instance. The first exception passes on when the caller calls finish().
class AllSteps
{
public:
    /// False when the step has thrown.
    template <class Step>
    bool run(Step const& step)
    {
        try {
            step();
            return true;
        } catch (...) {
            if (!m_failure) {
                m_failure = std::current_exception();
            }
            return false;
        }
    }

    void finish() const
    {
        if (m_failure) {
            std::rethrow_exception(m_failure);
        }
    }

private:
    std::exception_ptr m_failure;
};

} // namespace Qv
