/*
 * Collects functions from callers and runs them later, at one of two points around the module
 * sequence. Both points empty the same queue, so a function runs at whichever comes first. The
 * mutex guards the queue and a spare vector but is not held while functions run, which lets them
 * postpone further functions.
 */
#include "application/ExecuteLaterManager.h"

#include "QvPlatform/Log.h"
#include "application/ApplicationContext.h"
#include "application/CreateInternal.h"
#include "extensions/CallPlugin.h"
#include "monitoring/QvProfiler.h"
#include "monitoring/QvScopedProfilingSection.h"

#include <mutex>
#include <utility>

namespace QvSim {

QvFactoryKey const ExecuteLaterManager::kInternalFactoryKey{
    QvUuid("5E8FCDCC-D709-4336-9826-B6BC837DBA89"), "Application", "Execute Later Manager", ""};

namespace {

constexpr char kCountValue[] = "Executed Functions Count";

QvProfilingSectionInfo const* registerSection(char const* name, char const* description)
{
    QvProfilingSectionInfo const* const section = QvProfiler::registerSection(name, "Application", description);
    QvProfiler::registerValueDescription(section, kCountValue, "");
    return section;
}

QvProfilingSectionInfo const* const kPreModuleSection = registerSection(
    "Execute Later.PreModuleSequence", "Time taken to execute postponed functions in pre module sequence.");
QvProfilingSectionInfo const* const kPostModuleSection = registerSection(
    "Execute Later.PostModuleSequence", "Time taken to execute postponed functions in post module sequence.");

// The two messages cover exceptions with and without a text. The loop in executeFunctions counts
// on none getting through, as the functions still waiting in its local vector would be lost.
void call(std::function<void()> const& function)
{
    static constexpr PluginFault kFault{Qv::LogWarn,
        "ApplicationContext: Exception thrown when executing a delayed function: %s.\n",
        "ApplicationContext: Unhandled exception thrown when executing a delayed function.\n"};
    callPlugin(kFault, function);
}

} // namespace

QvSmartInterface<ExecuteLaterManager> ExecuteLaterManager::create()
{
    return createInternal<ExecuteLaterManager>();
}

ExecuteLaterManager::ExecuteLaterManager(QvExtension* proxy)
    : IExtension(proxy, 0)
{
}

ExecuteLaterManager::~ExecuteLaterManager() = default;

void ExecuteLaterManager::executeLater(std::function<void()> function)
{
    std::lock_guard const lock(m_mutex);
    m_functions.push_back(std::move(function));
}

void ExecuteLaterManager::executeFunctionsInPreModuleSequence()
{
    executeFunctions(*kPreModuleSection);
}

void ExecuteLaterManager::executeFunctionsInPostModuleSequence()
{
    executeFunctions(*kPostModuleSection);
}

void ExecuteLaterManager::executeFunctions(QvProfilingSectionInfo const& section)
{
    QvScopedProfilingSection profiling(getApplicationContext().getProfiler(), &section);
    std::vector<std::function<void()>> functions;
    {
        std::lock_guard const lock(m_mutex);
        // The first swap fetches the emptied vector of an earlier run, the second exchanges it for
        // the queue. With f and g queued, functions ends up with both, and m_functions is empty
        // but keeps the capacity of the spare.
        functions.swap(m_spareFunctions);
        functions.swap(m_functions);
    }
    // Runs without the lock. A function that calls executeLater adds to m_functions, not to this
    // vector, so its addition waits for the next sequence and cannot prolong this loop.
    for (auto const& function : functions) {
        call(function);
    }
    profiling.addValue(kCountValue, static_cast<double>(functions.size()));

    // Cleared before locking, because destroying a function destroys what it captured, and such a
    // destructor may call executeLater, which takes the same mutex.
    functions.clear();
    std::lock_guard const lock(m_mutex);
    m_spareFunctions.swap(functions);
}

} // namespace QvSim
