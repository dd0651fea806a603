#pragma once

#include "Qv/QvArray.h"
#include "Qv/QvSmartPtr.h"
#include "application/eApplicationMode.h"
#include "extensions/QvExtension.h"

#include <cstdint>
#include <unordered_map>

namespace QvSim {

class ISimulatorModule;
class QvApplication;

/// The framework's node of a simulator module, the unit of work that the application calls every frame. It holds what
/// the application needs to schedule the module, the extensions that the module manages, and guarded calls of the
/// implementation's hooks: what a hook throws ends as a warning.
///
/// Belongs to the simulation thread; only _fillState may run on a worker.
class QvSimulatorModule : public QvExtension
{
public:
    /// What every module starts with, in all three lists. Its implementation may set others.
    static constexpr std::int32_t kDefaultPriority = 100;

    QvSimulatorModule()
        : QvSimulatorModule(kDefaultPriority, kDefaultPriority, kDefaultPriority)
    {
    }

    QvSimulatorModule(std::int32_t preUpdatePriority, std::int32_t updatePriority, std::int32_t postUpdatePriority);
    ~QvSimulatorModule() override;

    char const* getClassName() const override;
    void fillSimulationState(Qv::QvSmartPtr<QvSimulationState> state) const override;
    /// Editing mode while the module is in no application.
    eApplicationMode getApplicationMode() const override;

    /// A module's state is what its implementation saves: its fields are settings and stay as they are.
    void _fillState(QvExtensionState& state) override;
    void _restoreState(QvExtensionState const& state) override;
    void _restorePositionsAndOutputs(QvExtensionState const& state) override;
    Qv::QvSmartPtr<QvExtension> _clone(QvContentID const& id, QvObject* owner, bool registerClone, CloneMap& clones,
        CloneFilter const& filter, bool copyData, bool pathIDs) const override;
    void _createUnknownImplementation() override;

    virtual void preUpdate(eApplicationMode mode);
    virtual void update(eApplicationMode mode);
    virtual void postUpdate(eApplicationMode mode);
    // Call the hooks onExtensionAdded() and onExtensionRemoved(), in which the implementation decides what it manages.
    virtual void addExtension(QvExtension* extension);
    virtual void addExtension(Qv::QvSmartPtr<QvExtension> extension);
    virtual void removeExtension(QvExtension* extension);
    virtual void removeExtension(Qv::QvSmartPtr<QvExtension> extension);

    /// Lower runs earlier.
    std::int32_t getPreUpdatePriority() const { return m_preUpdatePriority; }

    std::int32_t getUpdatePriority() const { return m_updatePriority; }

    std::int32_t getPostUpdatePriority() const { return m_postUpdatePriority; }

    /// Has no effect on a sequence that the module is already in.
    void _setPriorities(std::int32_t preUpdate, std::int32_t update, std::int32_t postUpdate);

    /// Never null: a module without implementation gets a placeholder.
    ISimulatorModule* getISimulatorModule();

    /// Null while the module is in no application.
    QvApplication* getApplication() const { return m_application; }

    void _onAddToApplication(QvApplication* application);
    void _onRemoveFromApplication(QvApplication* application);

    Qv::QvArray<Qv::QvSmartPtr<QvExtension>> const& getManagedExtensions() const { return m_managedExtensions; }

    bool hasManagedExtension(QvExtension const* extension) const;
    /// Does not look for duplicates: an extension added twice is managed twice.
    bool _addManagedExtension(QvExtension* extension);
    /// True when the list has changed since it was last sorted.
    bool _removeManagedExtension(QvExtension* extension);
    /// Orders the managed extensions by their connections, if anything changed since the last time.
    void _sortManagedExtensions();
    // Only change the number of modules that manage the extension; the list of managed extensions stays as it is.
    void _manageExtension(QvExtension* extension);
    void _unmanageExtension(QvExtension* extension);

private:
    void restoreImplementationState(QvExtensionState const& state);

    bool m_restoringState = false;
    std::int32_t m_preUpdatePriority;
    std::int32_t m_updatePriority;
    std::int32_t m_postUpdatePriority;
    QvApplication* m_application = nullptr;
    Qv::QvArray<Qv::QvSmartPtr<QvExtension>> m_managedExtensions;
    bool m_managedListChanged = false;
    std::uint32_t m_sorterBuildNumber;
    /// How many places each managed extension has in the list.
    std::unordered_map<QvExtension const*, std::uint32_t> m_managedPlaces;
};

} // namespace QvSim
