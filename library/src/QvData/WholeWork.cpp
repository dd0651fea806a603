/*
 * Keeps the first exception of the thread's current work, so that it can be logged later.
 */
#include "QvData/WholeWork.h"

#include "extensions/CallPlugin.h"

namespace QvData {

constinit thread_local WholeWork* WholeWork::s_current = nullptr;

void WholeWork::keepException()
{
    if (!s_current) {
        // Without current work the exception goes on to the caller, so this must be called from a
        // handler.
        throw;
    }
    if (!s_current->m_failure) {
        s_current->m_failure = std::current_exception();
    }
}

void WholeWork::logFailure() const noexcept
{
    static constexpr QvSim::PluginFault kFault{
        Qv::LogWarn, "WholeWork: an observer has failed [%s]\n", "WholeWork: unhandled exception in an observer\n"};
    QvSim::callPlugin(kFault, [this] { std::rethrow_exception(m_failure); });
}

} // namespace QvData
