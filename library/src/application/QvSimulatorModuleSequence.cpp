#include "application/QvSimulatorModuleSequence.h"

#include "QvPlatform/Log.h"
#include "application/ApplicationContext.h"
#include "application/QvSimulatorModule.h"
#include "monitoring/QvProfiler.h"
#include "monitoring/QvScopedProfilingSection.h"
#include "state/QvSimulationState.h"

#include <algorithm>
#include <string>

namespace QvSim {

namespace {

QvProfilingSectionInfo const* const kPreUpdateSection =
    QvProfiler::registerSection("ModulesPreUpdate", "", "Time taken to call all modules onPreUpdate() methods.");
QvProfilingSectionInfo const* const kUpdateSection =
    QvProfiler::registerSection("ModulesUpdate", "", "Time taken to call all modules onUpdate() methods.");
QvProfilingSectionInfo const* const kPostUpdateSection =
    QvProfiler::registerSection("ModulesPostUpdate", "", "Time taken to call all modules onPostUpdate() methods.");

/// All modules share this section; each is reported under its own name.
QvProfilingSectionInfo const* const kModuleSection = [] {
    QvProfilingSectionInfo const* const section =
        QvProfiler::registerSection("%MODULENAME%", "", "Time taken for a specific module function to be updated");
    QvProfiler::registerValueDescription(section, "Frame Number", "Frame Number given by the module at this execution");
    QvProfiler::registerValueDescription(
        section, "Simulation Time", "Simulation Time given by the module at this execution");
    return section;
}();

/// Modules of one priority keep the order in which they came.
template <class List>
void sortByPriority(List& list, std::int32_t (QvSimulatorModule::*priority)() const)
{
    std::stable_sort(list.begin(), list.end(), [&](auto const& left, auto const& right) {
        return (left.module->getModuleProxy()->*priority)() < (right.module->getModuleProxy()->*priority)();
    });
}

} // namespace

bool QvSimulatorModuleSequence::ModuleFunctor::operator==(QvWeakInterface<ISimulatorModule> const& other) const
{
    return module == other;
}

QvSimulatorModuleSequence::QvSimulatorModuleSequence() = default;
QvSimulatorModuleSequence::~QvSimulatorModuleSequence() = default;

bool QvSimulatorModuleSequence::insert(QvSmartInterface<ISimulatorModule> const& module)
{
    if (!module || std::find(m_modules.begin(), m_modules.end(), module) != m_modules.end()) {
        return false;
    }
    m_modules.push_back(module);

    std::string const& name = module.getExtension()->getName();
    auto const* const alternate =
        QvProfiler::registerAlternateName(kModuleSection, name.substr(name.find_last_of('.') + 1));
    ISimulatorModule* const hooks = module.get();
    QvWeakInterface<ISimulatorModule> const observed(module.getExtension());
    m_preUpdate.push_back({observed, alternate, [hooks](eApplicationMode mode) { hooks->onPreUpdate(mode); }});
    m_update.push_back({observed, alternate, [hooks](eApplicationMode mode) { hooks->onUpdate(mode); }});
    m_postUpdate.push_back({observed, alternate, [hooks](eApplicationMode mode) { hooks->onPostUpdate(mode); }});

    sortByPriority(m_preUpdate, &QvSimulatorModule::getPreUpdatePriority);
    sortByPriority(m_update, &QvSimulatorModule::getUpdatePriority);
    sortByPriority(m_postUpdate, &QvSimulatorModule::getPostUpdatePriority);
    return true;
}

bool QvSimulatorModuleSequence::remove(QvSmartInterface<ISimulatorModule> const& module)
{
    auto* const entry = std::find(m_modules.begin(), m_modules.end(), module);
    if (entry == m_modules.end()) {
        return false;
    }
    // The array may hold the last reference, and the functors find the module only while it lives.
    QvSmartInterface<ISimulatorModule> const removed = *entry;
    m_modules.erase(entry);
    _removeFunctor(removed, m_preUpdate, false);
    _removeFunctor(removed, m_update, false);
    _removeFunctor(removed, m_postUpdate, true);
    return true;
}

void QvSimulatorModuleSequence::_removeFunctor(
    QvSmartInterface<ISimulatorModule> const& module, FunctorList& list, bool unregisterAlternate)
{
    auto const entry = std::find_if(
        list.begin(), list.end(), [&](ModuleFunctor const& functor) { return functor.module == module.get(); });
    if (entry == list.end()) {
        return;
    }
    if (unregisterAlternate) {
        QvProfiler::unregisterAlternateName(kModuleSection, entry->alternateSection);
    }
    list.erase(entry);
}

void QvSimulatorModuleSequence::preUpdate(ApplicationContext const& context) const
{
    QvScopedProfilingSection const section(context.getProfiler(), kPreUpdateSection);
    _callFunctions("preUpdate(QvSim::eApplicationMode)", m_preUpdate, context);
}

void QvSimulatorModuleSequence::update(ApplicationContext const& context) const
{
    QvScopedProfilingSection const section(context.getProfiler(), kUpdateSection);
    _callFunctions("update(QvSim::eApplicationMode)", m_update, context);
}

void QvSimulatorModuleSequence::postUpdate(ApplicationContext const& context) const
{
    QvScopedProfilingSection const section(context.getProfiler(), kPostUpdateSection);
    _callFunctions("postUpdate(QvSim::eApplicationMode)", m_postUpdate, context);
}

void QvSimulatorModuleSequence::_callFunctions(
    char const* name, FunctorList const& list, ApplicationContext const& context) const
{
    Profiler* const profiler = context.getProfiler();
    eApplicationMode const mode = context.getApplicationMode();
    for (ModuleFunctor const& functor : list) {
        QvScopedProfilingSection const section(profiler, kModuleSection, functor.alternateSection);
        try {
            functor.call(mode);
        } catch (std::exception const& error) {
            Qv::LogWarn("QvSimulatorModuleSequence::%s Caught exception while calling %s on %s: %s\n", name, name,
                functor.module.getExtension()->getName().c_str(), error.what());
        } catch (...) {
            Qv::LogWarn("QvSimulatorModuleSequence::%s Caught unknown exception while calling %s() on %s\n", name, name,
                functor.module.getExtension()->getName().c_str());
        }
    }
}

void QvSimulatorModuleSequence::fillSimulationState(Qv::QvSmartPtr<QvSimulationState> state) const
{
    Qv::QvArray<QvExtension*> extensions;
    for (auto const& module : m_modules) {
        module->onFillSimulationState(state);
        extensions.push_back(module.getExtension());
    }
    state->add(extensions);
}

} // namespace QvSim
