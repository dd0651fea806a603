#include "QvPlatform/QvPlugin.h"
#include "application/ApplicationContext.h"
#include "extensions/ISimulatorModule.h"
#include "extensions/ImplementationAs.h"
#include "extensions/RegisterType.h"
#include "orbits/Body.h"
#include "orbits/Keys.h"

namespace {

/// Moves all bodies of the application, every frame.
class OrbitsModule : public QvSim::ISimulatorModule
{
public:
    explicit OrbitsModule(QvSim::QvSimulatorModule* proxy)
        : ISimulatorModule(proxy, 1)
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
        double const time = getApplicationContext().getSimulationTime();
        for (auto const& extension : getModuleProxy()->getManagedExtensions()) {
            QvSim::implementationAs<Orbits::Body>(extension.get())->moveTo(time);
        }
    }
};

/// Plug-in modules run after those of the library.
class OrbitsNode : public QvSim::QvSimulatorModule
{
public:
    OrbitsNode()
        : QvSimulatorModule(kDefaultPriority + 1, kDefaultPriority + 1, kDefaultPriority + 1)
    {
    }
};

} // namespace

QV_PLUGIN_INITIALIZE()
{
    QvSim::registerType<QvSim::QvObject, Orbits::Body>(Orbits::kBodyKey);
    QvSim::registerType<OrbitsNode, OrbitsModule>(Orbits::kModuleKey);
}
