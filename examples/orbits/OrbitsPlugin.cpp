/*
 * Registers a body type and a module with the host, each under its own key. The module collects
 * the bodies as extensions come and go, and each update on the master hands them the current
 * simulation time.
 */
#include "QvPlatform/QvPlugin.h"
#include "application/ApplicationContext.h"
#include "application/SimulatorMonitor.h"
#include "extensions/ISimulatorModule.h"
#include "extensions/ImplementationAs.h"
#include "extensions/RegisterType.h"
#include "orbits/Body.h"
#include "orbits/Keys.h"

namespace {

/// Moves all bodies of the application, every frame. It runs after the modules of the library. On a slave the bodies
/// follow those of the master.
class OrbitsModule : public QvSim::ISimulatorModule
{
public:
    explicit OrbitsModule(QvSim::QvSimulatorModule* proxy)
        : ISimulatorModule(proxy, kPriority, kPriority, kPriority, 1)
    {
    }

    void onExtensionAdded(QvSim::QvExtension* extension) override
    {
        if (QvSim::implementationAs<Orbits::Body>(extension)) {
            _addManagedExtension(extension);
        }
    }

    void onExtensionRemoved(QvSim::QvExtension* extension) override { _removeManagedExtension(extension); }

    void onUpdate(QvSim::eApplicationMode) override
    {
        if (!getApplicationContext().getSimulatorMonitor()->isMaster()) {
            return;
        }
        // Read once before the loop, so that all bodies move to the same instant.
        double const time = getApplicationContext().getSimulationTime();
        for (auto const& extension : getModuleProxy()->getManagedExtensions()) {
            // Needs no null check: onExtensionAdded() lets only extensions in whose implementation
            // is a Body.
            QvSim::implementationAs<Orbits::Body>(extension.get())->moveTo(time);
        }
    }

private:
    // One above the default, which places this module behind those that keep the default.
    static constexpr int kPriority = QvSim::QvSimulatorModule::kDefaultPriority + 1;
};

} // namespace

QV_PLUGIN_INITIALIZE()
{
    QvSim::registerType<QvSim::QvObject, Orbits::Body>(Orbits::kBodyKey);
    QvSim::registerType<QvSim::QvSimulatorModule, OrbitsModule>(Orbits::kModuleKey);
}
