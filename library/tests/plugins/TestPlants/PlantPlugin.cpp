/*
 * Registers an object type that logs what is added to it and removed from it. Which extensions fit
 * is decided in isCompatible alone, since onExtensionAdded accepts whatever it is given.
 */
#include "../HookLog.h"
#include "../IPump.h"
#include "QvPlatform/QvPlugin.h"
#include "extensions/ImplementationAs.h"
#include "extensions/RegisterType.h"

namespace {

/// Holds plants, and the pumps of the other plug-in.
class Plant : public TestPlugins::HookLog<QvSim::IObject>
{
public:
    explicit Plant(QvSim::QvObject* proxy)
        : HookLog(proxy, 1)
    {
    }

    ~Plant() override = default;

    bool isCompatible(QvSim::QvExtension* extension) const override
    {
        // Pumps are recognized by the shared interface because their class is local to another
        // plug-in; plants can be recognized by their own class.
        return QvSim::implementationAs<TestPlugins::IPump>(extension) || QvSim::implementationAs<Plant>(extension);
    }

    bool onExtensionAdded(QvSim::QvExtension* extension) override
    {
        TestPlugins::logCall(getProxy(), "onExtensionAdded", extension);
        return true;
    }

    void onExtensionRemoved(QvSim::QvExtension* extension) override
    {
        TestPlugins::logCall(getProxy(), "onExtensionRemoved", extension);
    }
};

} // namespace

QV_PLUGIN_INITIALIZE()
{
    QvSim::registerType<QvSim::QvObject, Plant>(TestPlugins::kPlantKey);
}
