#include "QvData/WholeWork.h"

#include "extensions/CallPlugin.h"

namespace QvData {

constinit thread_local WholeWork* WholeWork::s_current = nullptr;

void WholeWork::keepException()
{
    if (!s_current) {
        throw;
    }
    s_current->run([] { throw; });
}

void WholeWork::finishAndLog() const
{
    static constexpr QvSim::PluginFault kFault{
        Qv::LogWarn, "WholeWork: error in an observer [%s]\n", "WholeWork: unhandled exception in an observer\n"};
    QvSim::callPlugin(kFault, [this] { finish(); });
}

} // namespace QvData
