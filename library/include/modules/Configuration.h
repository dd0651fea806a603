#pragma once

#include "Qv/QvArray.h"
#include "Qv/QvSmartPtr.h"
#include "QvData/DelegateConnection.h"
#include "QvData/Field.h"
#include "extensions/IExtension.h"
#include "extensions/IExtensionState.h"
#include "extensions/QvFactoryKey.h"
#include "extensions/QvSmartInterface.h"
#include "modules/ConfigurationContainer.h"
#include "modules/ConfigurationErrors.h"
#include "objects/QvContentReference.h"

#include <cstddef>
#include <memory>
#include <utility>

namespace QvContent {

class ConfigurationsState;
struct ReferenceIndex;

/// Names a set of extensions and says what happens to each of them while it is active.
///
/// Users make it in editing mode: they add an extension, activate the configuration and edit the extension, which
/// records the changes. The field "Activate" asks for activation and deactivation, which the application carries out in
/// its next frame in editing mode; "Activated" tells the result, and errors of the extension tell what prevents it.
///
/// Belongs to the simulation thread.
class Configuration : public QvSim::IExtension, public QvSim::IExtensionState
{
public:
    struct ReferencedExtension
    {
        /// A strong reference, which finds the extension also while it is not in the content.
        QvSim::QvContentReference extension;
        eConfigurationAction action = eConfigurationAction::kModify;
    };

    using Extension = QvSim::QvSmartInterface<QvSim::IExtension>;

    static QvSim::QvFactoryKey const kFactoryKey;

    explicit Configuration(QvSim::QvExtension* proxy);
    ~Configuration() override;

    void onLoading(QvData::Container& data, int version) override;
    void onStateRestore(std::istream& stream) override;
    void onSynchronized(QvSim::IExtension const& definition) override;
    /// Configurations are restored before all content but the file manager, which loads other content.
    int getRestoreStatePriority() const override;

    // Changes are refused outside editing mode and where they conflict with other configurations: then the answer says
    // why, and nothing has changed. "can" asks without changing anything; the errors may be null.

    /// An extension can be added once. Other configurations can only be modified, which switches them.
    ConfigurationErrors addReference(Extension const& extension, eConfigurationAction action);
    bool canAddReference(Extension const& extension, eConfigurationAction action, ConfigurationErrors* errors) const;
    /// Works in every mode. The answer holds what was recorded, for restoreReference().
    Qv::QvSmartPtr<Qv::QvRefCount> removeReference(Extension const& extension);
    /// Restores a reference that was removed from this configuration, once.
    ConfigurationErrors restoreReference(Qv::QvSmartPtr<Qv::QvRefCount> const& handle);
    ConfigurationErrors changeAction(Extension const& extension, eConfigurationAction action);
    bool canChangeAction(Extension const& extension, eConfigurationAction action, ConfigurationErrors* errors) const;
    /// True also for an active configuration.
    bool canActivate(ConfigurationErrors* errors) const;

    /// In the order of addition. The array stays valid until the references change.
    Qv::QvArray<ReferencedExtension> const& getReferencedExtensions() const;

    /// Set it to ask for activation or deactivation.
    QvData::Field<bool>& getActivateField() { return m_activate; }

    QvData::Field<bool> const& getActivateField() const { return m_activate; }

    QvData::Field<bool>& getActivatedField() { return m_activated; }

    QvData::Field<bool> const& getActivatedField() const { return m_activated; }

    QvData::FieldArray<ConfigurationContainer>& getExtensionConfigurations() { return m_extensionConfigurations; }

    QvData::FieldArray<ConfigurationContainer> const& getExtensionConfigurations() const
    {
        return m_extensionConfigurations;
    }

    /// Null when the extension is not referred to.
    ConfigurationContainer* _findExtension(QvSim::QvExtension const* extension) const;
    ConfigurationErrors _canAdd(QvSim::QvExtension* extension, eConfigurationAction action) const;
    /// `changed`, unless null, tells whether the extension has another action now.
    ConfigurationErrors _canChangeAction(
        QvSim::QvExtension* extension, eConfigurationAction action, bool* changed) const;
    /// Gives the reference to the caller, who owns it, with its position. Null and the end when there is none.
    std::pair<ConfigurationContainer*, std::size_t> _remove(QvSim::QvExtension const* extension);
    /// Takes ownership of the reference, unless there are errors.
    ConfigurationErrors _restore(std::pair<ConfigurationContainer*, std::size_t> const& removed);
    void _updateExtensionErrors();
    /// True when this configuration refers to the other one, directly or by way of others.
    bool _lists(Configuration const& other) const;

private:
    /// Carries out what this configuration asks for.
    friend class ConfigurationsState;
    friend class ConfigurationsPause;

    bool isActive() const { return m_isSwitchedOn || m_activated.getValue(); }

    void _onConfigurationContainerAdded(ConfigurationContainer& container);
    void _onConfigurationContainerRemoved(ConfigurationContainer& container);
    void _enableObservers(bool enable);
    void onReferencesChanged(QvData::FieldBase const& field);
    ReferenceIndex const& getIndex() const;

    QvData::Field<bool> m_activate;
    QvData::Field<bool> m_activated;
    QvData::FieldArray<ConfigurationContainer> m_extensionConfigurations;
    std::shared_ptr<ReferenceIndex> m_index;
    /// Null outside the content of an application.
    Qv::QvSmartPtr<ConfigurationsState> m_state;
    /// The errors of the last activation.
    ConfigurationErrors m_errors;
    mutable Qv::QvArray<ReferencedExtension> m_referencedExtensions;
    mutable bool m_referencesChanged = true;
    QvData::DelegateConnection m_referencesObserver;
    /// True from the start of the activation until the start of the deactivation. m_activated changes only after all
    /// references have been activated.
    bool m_isSwitchedOn = false;
};

} // namespace QvContent
