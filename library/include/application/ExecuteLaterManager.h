#pragma once

#include "QvPlatform/Mutex.h"
#include "extensions/IApplicationInternal.h"
#include "extensions/IExtension.h"
#include "extensions/QvFactoryKey.h"
#include "extensions/QvSmartInterface.h"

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

    void executeLater(std::function<void()> function);

    /// Functions that are queued meanwhile, also by the functions called, wait for the next time.
    void executeFunctionsInPreModuleSequence();
    void executeFunctionsInPostModuleSequence();

private:
    void executeFunctions(QvProfilingSectionInfo const& section);

    std::vector<std::function<void()>> m_functions;
    QvPlatform::Mutex m_mutex;
    /// Empty between the calls: only its memory is used again.
    std::vector<std::function<void()>> m_spareFunctions;
};

} // namespace QvSim
