#pragma once

#include "QvData/Container.h"
#include "QvData/DelegateConnection.h"
#include "QvData/EnumField.h"
#include "QvData/ExtensionField.h"
#include "QvData/FieldArray.h"
#include "modules/eConfigurationAction.h"

#include <memory>

namespace QvData {

class ContainerDiff;

} // namespace QvData

namespace QvContent {

struct ReferenceIndex;

/// The record that a configuration keeps of one extension: what happens to it, and the recorded changes of its inputs
/// and parameters, both ways. Of another configuration only the inputs are recorded.
///
/// While it is active in a definition it watches the extension and records what the user changes. Belongs to the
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
    /// Takes them back.
    void onDeactivate();
    /// Records how the extension differs from what it was before, if the user has changed it since the last time.
    void onUpdate();
    void unapply(QvData::Container& inputs, QvData::Container& parameters);
    /// Whether changes of the extension are recorded.
    void enableAutoUpdate(bool enable);
    /// For a configuration that the recorded changes have switched: taking them back switches it the other way.
    void normalizeSubConfigInfo();

    bool isActive() const { return m_isActive; }

    /// The extension that is there now has the changes. One that has come back since does not count.
    bool isApplied() const;
    /// The fields have come from elsewhere, and those of the extension come along: with the changes when it was active.
    void _resume(bool isActive);
    /// Once the extension has its fields: finds out what these were before the changes that it came with.
    void _findInitialValues();

    /// Some of the recorded changes had no field when they were applied last, as after an update of a plug-in.
    bool lacksFields() const { return m_lacksFields; }

    /// Null for damaged data.
    QvData::ContainerDiff const* _getAppliedInputs() const;

    /// The reference stays in the index until it gets another place or is destroyed.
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
    /// What the extension had before the changes. Shared with the call that applies these: an observer may destroy this
    /// container meanwhile.
    std::shared_ptr<Values const> m_initialValues;
    QvData::DelegateConnection m_autoUpdateObserver;
    bool m_updatePending = false;
    bool m_isActive = false;
    bool m_lacksFields = false;
    /// The changes are being applied or taken back.
    bool m_isChanging = false;
    /// An extension that has come back is another one: it does not have the changes.
    Qv::QvWeakPtr<QvSim::QvExtension> m_changedExtension;
    mutable std::shared_ptr<ReferenceIndex> m_index;
    /// What the index has of this reference.
    mutable QvSim::QvExtension const* m_indexedExtension = nullptr;
    mutable bool m_isIndexedConfiguration = false;
};

} // namespace QvContent

extern template class QvData::FieldArray<QvContent::ConfigurationContainer>;
