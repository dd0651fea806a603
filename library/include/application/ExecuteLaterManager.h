#pragma once

#include "QvPlatform/Mutex.h"
#include "extensions/IApplicationInternal.h"
#include "extensions/IExtension.h"
#include "extensions/QvFactoryKey.h"
#include "extensions/QvSmartInterface.h"

#include <cstdint>
#include <functional>
#include <vector>

namespace QvSim {

class QvProfilingSectionInfo;

/// The functions that wait for the simulation thread, which calls them twice a frame: before and after the modules.
/// Reached through ApplicationContext::executeLater. Any thread may queue.
class ExecuteLaterManager : public IApplicationInternal, public IExtension
{
public:
    static QvFactoryKey const kInternalFactoryKey;

    static QvSmartInterface<ExecuteLaterManager> create();

    explicit ExecuteLaterManager(QvExtension* proxy);
    ~ExecuteLaterManager() override;

    /// False when the simulation thread calls no more functions: the function is left to the caller then.
    bool executeLater(std::function<void()>& function);

    /// Functions that are queued meanwhile, also by the functions called, wait for the next time.
    void executeFunctionsInPreModuleSequence();
    void executeFunctionsInPostModuleSequence();
    /// Other threads may wait for their functions, and queue more as soon as these have been called.
    void executeLastFunctions();

private:
    void executeFunctions(QvProfilingSectionInfo const& section);

    std::vector<std::function<void()>> m_functions;
    /// The thread that called the last functions.
    std::uint64_t m_thread = 0;
    /// Another thread has queued a function since then.
    bool m_isAwaited = false;
    bool m_isClosed = false;
    QvPlatform::Mutex m_mutex;
    /// Empty between the calls: only its memory is used again.
    std::vector<std::function<void()>> m_spareFunctions;
};

} // namespace QvSim
