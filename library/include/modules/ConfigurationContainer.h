#pragma once

#include "QvData/Container.h"
#include "QvData/DelegateConnection.h"
#include "QvData/EnumField.h"
#include "QvData/ExtensionField.h"
#include "QvData/FieldArray.h"
#include "modules/eConfigurationAction.h"

#include <functional>
#include <memory>

namespace QvData {

class ContainerDiff;

} // namespace QvData

namespace QvContent {

struct ReferenceIndex;

/// A configuration's reference to one extension: what happens to the extension, and the recorded changes of its inputs
/// and parameters, both ways. Of another configuration only the inputs are recorded.
///
/// An active reference in a definition observes the extension and records what the user changes. Belongs to the
/// simulation thread.
class ConfigurationContainer : public QvData::Container
{
public:
    ConfigurationContainer(Qv::QvID const& id, QvData::Container* parent);
    ~ConfigurationContainer() override;

    using QvData::Container::operator=;

    bool initializeFrom(QvData::FieldBase const& source) override;
    void _notifyChanged(QvData::FieldBase const& source) const override;
    void _notifyPropertyChangedToParents(QvData::FieldBase const& source) const override;

    /// Applies the recorded changes.
    void onActivate();
    /// Takes the recorded changes back.
    void onDeactivate();
    /// Records how the extension differs from what it was before, if the user has changed it since the last time.
    void onUpdate();
    /// Only changes these fields as onDeactivate() would: the reference is as active as before.
    void unapply(QvData::Container& inputs, QvData::Container& parameters);
    /// Answers what gives the extension back the values that it has now, which is no edit to be recorded. Later edits
    /// are compared with the same former values as now.
    std::function<void()> _keepValues();
    /// Whether changes of the extension are recorded.
    void enableAutoUpdate(bool enable);
    /// If the recorded changes have switched another configuration, makes sure that taking them back switches it the
    /// other way.
    void normalizeSubConfigInfo();

    bool isActive() const { return m_isActive; }

    /// True when the present extension has the changes. False when another one with the same id has replaced it since
    /// the activation.
    bool isApplied() const;
    /// To be called when the fields have been loaded, received or restored. With `isActive` the extension has come with
    /// the changes.
    void _resume(bool isActive);
    /// To be called when the extension has all its fields. Finds out the values without the changes with which the
    /// extension has come.
    void _findInitialValues();

    /// True when the extension had no field for some of the recorded changes, as after an update of its plug-in.
    bool lacksFields() const { return m_lacksFields; }

    /// Null for damaged data.
    QvData::ContainerDiff const* _getAppliedInputs() const;

    /// Adds the reference to an index of its configuration. The reference keeps its entry up to date until it gets
    /// another place or is destroyed.
    void _enterIndex(std::shared_ptr<ReferenceIndex> const& index) const;

    bool _isIn(ReferenceIndex const& index) const { return m_index.get() == &index; }

    QvData::Field<QvSim::QvExtension*>& getExtensionField() { return m_extension; }

    QvData::Field<QvSim::QvExtension*> const& getExtensionField() const { return m_extension; }

    QvData::Field<eConfigurationAction>& getActionField() { return m_action; }

    QvData::Field<eConfigurationAction> const& getActionField() const { return m_action; }

private:
    struct Values;

    std::shared_ptr<Values> copyValues() const;
    void apply(QvSim::QvExtension& extension);
    void tellMissingFields(bool lacksFields);
    void leaveIndex() const;
    bool _isConfigurationInDefinition() const;
    void _observedExtensionChanged(QvData::FieldBase const& field, bool referencedIsConfiguration);

    QvData::Field<QvSim::QvExtension*> m_extension;
    QvData::Field<eConfigurationAction> m_action;
    /// The values of the extension before the changes. Shared with the call that applies the changes, because an
    /// observer may destroy this container meanwhile.
    std::shared_ptr<Values const> m_initialValues;
    QvData::DelegateConnection m_autoUpdateObserver;
    bool m_updatePending = false;
    bool m_isActive = false;
    bool m_lacksFields = false;
    /// The changes are being applied or taken back.
    bool m_isChanging = false;
    /// The extension that has the changes. Another one that has replaced it does not have them.
    Qv::QvWeakPtr<QvSim::QvExtension> m_changedExtension;
    mutable std::shared_ptr<ReferenceIndex> m_index;
    /// What m_index holds of this reference.
    mutable QvSim::QvExtension const* m_indexedExtension = nullptr;
    mutable bool m_isIndexedConfiguration = false;
};

} // namespace QvContent

extern template class QvData::FieldArray<QvContent::ConfigurationContainer>;
