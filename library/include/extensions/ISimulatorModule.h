#pragma once

#include "Qv/QvID.h"
#include "Qv/QvSmartPtr.h"
#include "application/eApplicationMode.h"
#include "extensions/IExtension.h"
#include "extensions/IExtensionState.h"

namespace QvSim {

class QvApplication;
class QvSimulationState;
class QvSimulatorModule;

/// What a plug-in implements to be called every frame. The application calls the hooks on the simulation thread, each
/// of the three updates in the order of its own priorities, lower ones first.
///
/// The modules are offered all content: one that takes charge of an extension says so with _addManagedExtension, which
/// keeps the extension active.
class ISimulatorModule : public IExtension, public IExtensionState
{
public:
    /// Names the interface for fields that point at simulator modules only.
    static Qv::QvID const kFieldTypeId;

    /// The module keeps the priorities of its proxy.
    ISimulatorModule(QvSimulatorModule* proxy, int version);
    ISimulatorModule(
        QvSimulatorModule* proxy, int preUpdatePriority, int updatePriority, int postUpdatePriority, int version);
    ~ISimulatorModule() override = 0;

    virtual void onAddToApplication(QvApplication* application);
    virtual void onPreUpdate(eApplicationMode mode);
    virtual void onUpdate(eApplicationMode mode);
    virtual void onPostUpdate(eApplicationMode mode);
    virtual void onRemoveFromApplication(QvApplication* application);
    virtual void onExtensionAdded(QvExtension* extension);
    virtual void onExtensionRemoved(QvExtension* extension);
    virtual void onFillSimulationState(Qv::QvSmartPtr<QvSimulationState> state) const;
    virtual void onApplicationModeChange(eApplicationMode previous, eApplicationMode next);
    /// The state of a module is restored after that of all other content.
    int getRestoreStatePriority() const override;

    /// Null while the module is in no application.
    QvApplication* getApplication() const;

    // These need a proxy.
    void _addManagedExtension(QvExtension* extension);
    void _removeManagedExtension(QvExtension* extension);
    /// Puts the managed extensions into the order in which their connections feed each other.
    void _sortManagedExtensions();

    QvSimulatorModule* getModuleProxy() const { return m_moduleProxy; }

private:
    QvSimulatorModule* m_moduleProxy;
};

} // namespace QvSim
