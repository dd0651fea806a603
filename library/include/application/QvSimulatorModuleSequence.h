#pragma once

#include "Qv/QvArray.h"
#include "Qv/QvSmartPtr.h"
#include "application/eApplicationMode.h"
#include "extensions/ISimulatorModule.h"
#include "extensions/QvSmartInterface.h"
#include "extensions/QvWeakInterface.h"

#include <functional>
#include <vector>

namespace QvSim {

class ApplicationContext;
class QvProfilingSectionInfoAlternate;
class QvSimulationState;

/// The order in which the modules of an application run: three lists, each sorted by the modules' priorities for it
/// when a module comes. A hook that throws is logged and the next module runs.
///
/// Belongs to the simulation thread. No module comes or goes while the modules run.
class QvSimulatorModuleSequence
{
public:
    /// One hook of one module.
    struct ModuleFunctor
    {
        QvWeakInterface<ISimulatorModule> module;
        /// The name of the module in the profiler.
        QvProfilingSectionInfoAlternate const* alternateSection;
        std::function<void(eApplicationMode)> call;

        /// True when both have the same living module, or both have none.
        bool operator==(ModuleFunctor const& other) const { return *this == other.module; }

        bool operator==(QvWeakInterface<ISimulatorModule> const& other) const;
    };

    QvSimulatorModuleSequence();
    ~QvSimulatorModuleSequence();

    QvSimulatorModuleSequence(QvSimulatorModuleSequence const&) = delete;
    QvSimulatorModuleSequence& operator=(QvSimulatorModuleSequence const&) = delete;

    /// False for a module that is there already and for an empty handle.
    bool insert(QvSmartInterface<ISimulatorModule> const& module);
    bool remove(QvSmartInterface<ISimulatorModule> const& module);

    void preUpdate(ApplicationContext const& context) const;
    void update(ApplicationContext const& context) const;
    void postUpdate(ApplicationContext const& context) const;

    void fillSimulationState(Qv::QvSmartPtr<QvSimulationState> state) const;

    /// In the order of their insertion.
    Qv::QvArray<QvSmartInterface<ISimulatorModule>> const& getModules() const { return m_modules; }

private:
    using FunctorList = std::vector<ModuleFunctor>;

    void _callFunctions(char const* name, FunctorList const& list, ApplicationContext const& context) const;
    void _removeFunctor(QvSmartInterface<ISimulatorModule> const& module, FunctorList& list, bool unregisterAlternate);

    Qv::QvArray<QvSmartInterface<ISimulatorModule>> m_modules;
    FunctorList m_preUpdate;
    FunctorList m_update;
    FunctorList m_postUpdate;
};

} // namespace QvSim
