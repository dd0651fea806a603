/*
 * Runs three update hooks of a set of simulator modules, each hook in its own order of priority.
 * insert() puts a module into m_modules and wraps its hooks in one functor for each of three
 * lists; preUpdate(), update() and postUpdate() hand their list to _callFunctions(), which times
 * and calls the entries. m_modules holds the references, while the functors observe the module and
 * keep a bare pointer to it, so the array and the lists must change together, as insert() and
 * remove() see to. fillSimulationState() goes through m_modules instead, and so in order of
 * insertion rather than priority.
 */
#include "application/QvSimulatorModuleSequence.h"

#include "QvPlatform/Log.h"
#include "application/ApplicationContext.h"
#include "application/QvSimulatorModule.h"
#include "extensions/CallPlugin.h"
#include "monitoring/QvProfiler.h"
#include "monitoring/QvScopedProfilingSection.h"
#include "state/QvSimulationState.h"

#include <algorithm>
#include <string>
#include <utility>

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
template <class List, class Functor>
void insertByPriority(List& list, Functor functor, std::int32_t (QvSimulatorModule::*priority)() const)
{
    // The modules are asked for their priorities at each comparison, so the order follows their
    // present values. A lower number runs earlier.
    auto const runsBefore = [&](auto const& left, auto const& right) {
        return (left.module->getModuleProxy()->*priority)() < (right.module->getModuleProxy()->*priority)();
    };
    // Priorities may have changed since the last module came.
    if (!std::is_sorted(list.begin(), list.end(), runsBefore)) {
        // The sort is stable because modules of equal priority must not change places.
        std::stable_sort(list.begin(), list.end(), runsBefore);
    }
    // upper_bound() needs a sorted list and gives the place behind all modules of equal priority:
    // with 0, 10, 10 in the list, a new 10 goes to index 3 and a new 0 to index 1.
    auto const place = std::upper_bound(list.begin(), list.end(), functor, runsBefore);
    list.insert(place, std::move(functor));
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
    // A null module or one already listed changes nothing, so a module has at most one functor in
    // each list.
    if (!module || std::find(m_modules.begin(), m_modules.end(), module) != m_modules.end()) {
        return false;
    }
    m_modules.push_back(module);

    std::string const& name = module.getExtension()->getName();
    // The name is cut to what follows its last dot: "a.b.Clock" gives "Clock". Without a dot,
    // find_last_of() gives npos, and npos + 1 wraps to 0, so the whole name stays.
    auto const* const alternate =
        QvProfiler::registerAlternateName(kModuleSection, name.substr(name.find_last_of('.') + 1));
    // The functors call through this bare pointer, which holds no reference. The entry in
    // m_modules, and then the copy made in remove(), keeps the module alive until its functors are
    // gone.
    ISimulatorModule* const hooks = module.get();
    QvWeakInterface<ISimulatorModule> const observed(module.getExtension());
    // Each list is sorted by its own priority, so a module may come early in one and late in
    // another.
    auto const insertInto = [&](FunctorList& list, auto const& priority, auto const& call) {
        insertByPriority(list, ModuleFunctor{observed, alternate, call}, priority);
    };
    insertInto(m_preUpdate, &QvSimulatorModule::getPreUpdatePriority,
        [hooks](eApplicationMode mode) { hooks->onPreUpdate(mode); });
    insertInto(
        m_update, &QvSimulatorModule::getUpdatePriority, [hooks](eApplicationMode mode) { hooks->onUpdate(mode); });
    insertInto(m_postUpdate, &QvSimulatorModule::getPostUpdatePriority,
        [hooks](eApplicationMode mode) { hooks->onPostUpdate(mode); });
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
    // The entry points into the array and cannot be used after this, so the steps below work with
    // the copy.
    m_modules.erase(entry);
    _removeFunctor(removed, m_preUpdate, false);
    _removeFunctor(removed, m_update, false);
    // The three functors share one alternate name, so it is unregistered with the last of them.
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
        // This has to come before the erase, which destroys the entry that holds the name.
        QvProfiler::unregisterAlternateName(kModuleSection, entry->alternateSection);
    }
    list.erase(entry);
}

void QvSimulatorModuleSequence::preUpdate(ApplicationContext const& context) const
{
    // The section stays open until the method returns, so the sections of the single modules lie
    // within it.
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
    // The mode is read once, so that all modules of one pass get the same one.
    eApplicationMode const mode = context.getApplicationMode();
    static constexpr PluginFault kFault{Qv::LogWarn,
        "QvSimulatorModuleSequence::%s Caught exception while calling %s on %s: %s\n",
        "QvSimulatorModuleSequence::%s Caught unknown exception while calling %s() on %s\n"};
    for (ModuleFunctor const& functor : list) {
        // A new section for each turn of the loop ends before the next module starts, which keeps
        // the times of the modules apart.
        QvScopedProfilingSection const section(profiler, kModuleSection, functor.alternateSection);
        callPlugin(
            kFault, [&] { functor.call(mode); }, name, name, *functor.module.getExtension());
    }
}

void QvSimulatorModuleSequence::fillSimulationState(Qv::QvSmartPtr<QvSimulationState> state) const
{
    Qv::QvArray<QvExtension*> extensions;
    // A copy, because a module may remove others.
    auto const modules = m_modules;
    for (auto const& module : modules) {
        module->onFillSimulationState(state);
        // The extensions are gathered in the order of m_modules and reach the state together,
        // after the last module has filled in its part.
        extensions.push_back(module.getExtension());
    }
    state->add(extensions);
}

} // namespace QvSim
