/*
 * Applies recorded field changes to an extension, takes them back, and records further edits while
 * they are active. Four child records hold the differences: apply and unapply, for inputs and for
 * parameters. Activation copies the extension's values, applies the first kind of record and
 * writes the second from what the values were before; deactivation records a pending edit and then
 * applies the unapply records. In between, an observer on the extension schedules onUpdate(),
 * which rewrites both kinds. The flags for active and changing make a nested opposite request wait
 * until the running change is done.
 */
#include "modules/ConfigurationContainer.h"

#include "Qv/AllSteps.h"
#include "Qv/HoldIfOwned.h"
#include "Qv/QvEnum.h"
#include "QvData/ContainerDiff.h"
#include "QvData/FieldArray.inl"
#include "QvData/FieldUtilities.h"
#include "QvPlatform/Log.h"
#include "ReferenceIndex.h"
#include "application/ApplicationContext.h"
#include "application/SimulatorMonitor.h"
#include "extensions/ImplementationAs.h"
#include "extensions/QvExtension.h"
#include "modules/Configuration.h"

template class QvData::FieldArray<QvContent::ConfigurationContainer>;

namespace QvContent {

using QvData::ContainerDiff;
using QvSim::implementationAs;
using QvSim::QvExtension;

namespace {

// Registered under the same type info that ConfigurationError.cpp passes to Qv::QvEnum when it
// turns an action into text.
Qv::QvEnum::Register const sActions(
    QvSim::QvEnumTable::EnumType(&typeid(eConfigurationAction), "Configuration::eExtensionAction")
        .addValue(eConfigurationAction::kModify, "Modify")
        .addValue(eConfigurationAction::kRemoveOnActivation, "Remove on activation")
        .addValue(eConfigurationAction::kAddOnActivation, "Add on activation"));

// These ids name the child records that the constructor creates and findRecord() looks up, so both
// sides must use the same constants.
Qv::QvID const kApplyInputs("ApplyInputsData");
Qv::QvID const kApplyParameters("ApplyParametersData");
Qv::QvID const kUnapplyInputs("UnapplyInputsData");
Qv::QvID const kUnapplyParameters("UnapplyParametersData");

/// Null for damaged data.
ContainerDiff* findRecord(QvData::Container const& container, Qv::QvID const& id)
{
    auto const record = container.findField(id);
    return record == container.end() ? nullptr : dynamic_cast<ContainerDiff*>(*record);
}

// Stores the change that leads from the first state to the second. Swapping the two containers
// gives the opposite record, which is how apply and unapply records are made from one pair of
// values.
void record(
    QvData::Container const& container, Qv::QvID const& id, QvData::Container const& from, QvData::Container const& to)
{
    if (ContainerDiff* const changes = findRecord(container, id)) {
        changes->diff(from, to);
    }
}

/// A copy to be applied, because an observer of a change may destroy the container that holds the record.
std::unique_ptr<ContainerDiff> copyRecord(QvData::Container const& container, Qv::QvID const& id)
{
    // If the record is missing, the copy stays as constructed, so callers get an object in either
    // case and need no null check.
    auto copy = std::make_unique<ContainerDiff>(id, nullptr);
    if (ContainerDiff const* const changes = findRecord(container, id)) {
        copy->initializeFrom(*changes);
    }
    return copy;
}

// Works from the values themselves and does not read the unapply records, so it can also be used
// when those have not been written yet.
void restore(QvData::Container& current, QvData::Container const& before)
{
    ContainerDiff changes("", nullptr);
    changes.diff(current, before);
    changes.apply(current);
}

} // namespace

// The values of an extension from before the changes. Containers may share one such object,
// because initializeFrom() hands on the pointer and not a clone.
struct ConfigurationContainer::Values
{
    std::unique_ptr<QvData::Container> inputs;
    /// Null for a configuration.
    std::unique_ptr<QvData::Container> parameters;

    /// Calls the function with the two records and the containers that they are about, before the changes and now.
    template <class Function>
    void forEachPart(QvExtension& extension, Function const& function) const
    {
        function(kApplyInputs, kUnapplyInputs, *inputs, *extension.getInputContainer());
        if (parameters) {
            function(kApplyParameters, kUnapplyParameters, *parameters, *extension.getParameterContainer());
        }
    }
};

ConfigurationContainer::ConfigurationContainer(Qv::QvID const& id, QvData::Container* parent)
    : Container(id, parent)
    , m_extension("Extension", this)
    , m_action("Action", eConfigurationAction::kModify, this)
{
    m_extension.enableStrongReference(true);
    // The index needs to be told of another extension also while the configuration is inactive.
    _setAlwaysCallObservers(m_extension, true);
    // No member refers to these records. They are reached by id through findRecord().
    for (Qv::QvID const& changes : {kApplyInputs, kApplyParameters, kUnapplyInputs, kUnapplyParameters}) {
        (new ContainerDiff(changes, this))->_setDeletable(true);
    }
}

ConfigurationContainer::~ConfigurationContainer()
{
    // The observer's callback holds a plain pointer to this container, and the index holds another
    // one, so both must be gone before the members are.
    m_autoUpdateObserver.destroy();
    leaveIndex();
}

// Index

void ConfigurationContainer::_enterIndex(std::shared_ptr<ReferenceIndex> const& index) const
{
    leaveIndex();
    m_index = index;
    // What is entered is also remembered, because m_extension may have another value by the time
    // leaveIndex() has to erase this very entry and subtract the same counts.
    m_indexedExtension = m_extension.getValue();
    m_isIndexedConfiguration = implementationAs<Configuration>(m_indexedExtension) != nullptr;
    index->references.emplace(m_indexedExtension, this);
    index->configurationCount += m_isIndexedConfiguration;
    index->incompleteCount += m_lacksFields;
}

void ConfigurationContainer::leaveIndex() const
{
    // Emptying m_index makes a second call do nothing, so the counts are not reduced twice.
    if (auto const index = std::exchange(m_index, nullptr)) {
        index->references.erase({m_indexedExtension, this});
        index->configurationCount -= m_isIndexedConfiguration;
        index->incompleteCount -= m_lacksFields;
    }
}

void ConfigurationContainer::_notifyChanged(QvData::FieldBase const& source) const
{
    if (m_index && &source == &m_extension) {
        // The copy is needed: _enterIndex() takes a reference and first calls leaveIndex(), which
        // empties m_index. Passing the member itself would leave a null index to be dereferenced.
        _enterIndex(std::shared_ptr(m_index));
    }
    Container::_notifyChanged(source);
}

void ConfigurationContainer::_notifyPropertyChangedToParents(QvData::FieldBase const& source) const
{
    // A property change of the container itself, not of a field in it, takes it out of the index
    // before the parents hear of it. Nothing here enters it again.
    if (&source == this) {
        leaveIndex();
    }
    Container::_notifyPropertyChangedToParents(source);
}

bool ConfigurationContainer::initializeFrom(QvData::FieldBase const& source)
{
    auto const* const container = dynamic_cast<ConfigurationContainer const*>(&source);
    if (!Container::initializeFrom(source) || !container) {
        return false;
    }
    // A source without initial values leaves those that this container already has.
    if (container->m_initialValues) {
        m_initialValues = container->m_initialValues;
    }
    return true;
}

bool ConfigurationContainer::isApplied() const
{
    // Being active is not enough: when m_extension has been set to another extension since, that
    // one has not received the changes.
    return m_isActive && m_changedExtension.get() == m_extension.getValue();
}

ContainerDiff const* ConfigurationContainer::_getAppliedInputs() const
{
    return findRecord(*this, kApplyInputs);
}

// Applying the changes and taking them back. The observers of the extension are told of each change. They may ask for
// the opposite, which waits until all is changed, or destroy this container.

/// Null for an extension that is only removed from the simulation.
std::shared_ptr<ConfigurationContainer::Values> ConfigurationContainer::copyValues() const
{
    QvExtension const* const extension = m_extension.getValue();
    if (!extension || m_action.getValue() == eConfigurationAction::kRemoveOnActivation) {
        return nullptr;
    }
    auto values = std::make_shared<Values>();
    values->inputs = QvData::FieldUtilities::cloneAsData(*extension->getInputContainer());
    // Leaving the parameters null makes forEachPart() skip them, so for a referenced configuration
    // they are neither applied nor recorded.
    if (!implementationAs<Configuration>(extension)) {
        values->parameters = QvData::FieldUtilities::cloneAsData(*extension->getParameterContainer());
    }
    return values;
}

std::function<void()> ConfigurationContainer::_keepValues()
{
    // Captures the present values of the extension together with m_initialValues; calling the
    // returned function puts both back. The container is held by a reference that is tested, since
    // it may be gone by then.
    return [self = QvData::Reference<ConfigurationContainer>(this), initial = m_initialValues,
               held = Qv::QvSmartPtr<QvExtension>(m_extension.getValue()), values = copyValues()] {
        // Values exist only if there was an extension, so held can be dereferenced here.
        if (values) {
            values->forEachPart(
                *held, [](auto const&, auto const&, auto const& before, auto& current) { restore(current, before); });
        }
        if (self) {
            self->m_initialValues = initial;
            // Restoring may have been observed as an edit. With the flag cleared, the onUpdate()
            // that was scheduled for it returns without recording.
            self->m_updatePending = false;
        }
    };
}

void ConfigurationContainer::onActivate()
{
    QvExtension* const extension = m_extension.getValue();
    if (!extension) {
        return;
    }
    // Not copied while active: the extension may be a new one that has come with the changes.
    if (!m_isActive && !m_isChanging) {
        m_initialValues = copyValues();
    }
    // Disconnected before the changes are applied to this extension, or they would be observed as
    // edits of the user. apply() connects the observer again at its end.
    if (!isApplied()) {
        enableAutoUpdate(false);
    }
    m_isActive = true;
    m_changedExtension = extension;
    // While a change is running, setting the flags above is enough: apply() reads m_isActive
    // between its steps, and onDeactivate() reads it at its end. A removal has no field changes to
    // apply.
    if (m_isChanging || m_action.getValue() == eConfigurationAction::kRemoveOnActivation) {
        return;
    }
    // Without the values from before, the unapply records could not be written, so nothing is
    // applied.
    if (!m_initialValues) {
        Qv::LogDebug("%s -> initialData is not yet initialized. Cannot apply.\n", "onActivate");
        enableAutoUpdate(true);
        return;
    }

    apply(*extension);
}

// Handles inputs first, then parameters, and asks before each step whether the changes are still
// wanted, since an observer may have deactivated or destroyed this container. If they are not,
// both parts go back to the values in initial, because the unapply records may be only partly
// written.
void ConfigurationContainer::apply(QvExtension& extension)
{
    auto const held = Qv::holdIfOwned(&extension);
    // Held locally, because the member may be reset or destroyed with this container while
    // observers run.
    std::shared_ptr<Values const> const initial = m_initialValues;
    QvData::Reference<ConfigurationContainer> const self(this);
    auto const isWanted = [&] {
        // The reference is tested first, so no member is read once the container is gone.
        return self && m_isActive && m_action.getValue() != eConfigurationAction::kRemoveOnActivation;
    };
    bool isComplete = true;
    Qv::AllSteps steps;
    m_isChanging = true;
    initial->forEachPart(extension, [&](auto const& apply, auto const& unapply, auto const& before, auto& current) {
        if (isWanted()) {
            steps.run([&] { isComplete &= copyRecord(*this, apply)->apply(current); });
        }
        if (isWanted()) {
            // Recorded after applying, from the values that the extension really has now. With an
            // input of 3 and a recorded change to 5, the input becomes 5 and this record leads
            // from 5 back to 3.
            record(*this, unapply, current, before);
        }
    });
    if (!isWanted()) {
        initial->forEachPart(extension, [&](auto const&, auto const&, auto const& before, auto& current) {
            steps.run([&] { restore(current, before); });
        });
    }
    if (self) {
        // Reset before steps.finish(), so that however that call ends, later requests are not
        // taken for nested ones.
        m_isChanging = false;
        enableAutoUpdate(isWanted());
        tellMissingFields(isWanted() && !isComplete);
    }
    steps.finish();
}

void ConfigurationContainer::tellMissingFields(bool lacksFields)
{
    if (m_lacksFields == lacksFields) {
        return;
    }
    auto const index = m_index;
    // The index counts this flag, so the container leaves with the old value and enters with the
    // new one. From false to true, leaving subtracts 0 and entering adds 1.
    leaveIndex();
    m_lacksFields = lacksFields;
    if (index) {
        _enterIndex(index);
    }
    if (auto* const configuration = implementationAs<Configuration>(getOwnerExtension())) {
        configuration->_updateExtensionErrors();
    }
}

void ConfigurationContainer::onDeactivate()
{
    // If apply() is still running, this flag is all that it needs to take the changes back itself.
    m_isActive = false;
    QvExtension* const extension = m_extension.getValue();
    if (!extension || m_isChanging) {
        return;
    }
    // A pending edit is recorded now, while the extension still has the edited values. Only then
    // is the observer disconnected, so that taking the changes back is not recorded as an edit.
    onUpdate();
    enableAutoUpdate(false);

    auto const held = Qv::holdIfOwned(extension);
    QvData::Reference<ConfigurationContainer> const self(this);
    Qv::AllSteps steps;
    m_isChanging = true;
    steps.run([&] { unapply(*extension->getInputContainer(), *extension->getParameterContainer()); });
    if (self) {
        m_isChanging = false;
        // True if an observer has called onActivate() while the changes were taken back, which only sets the flag.
        if (std::exchange(m_isActive, false)) {
            // The flag is false again at this point, so onActivate() treats this as a new
            // activation and copies the values afresh.
            steps.run([&] { onActivate(); });
        }
    }
    steps.finish();
}

void ConfigurationContainer::unapply(QvData::Container& inputs, QvData::Container& parameters)
{
    if (m_action.getValue() == eConfigurationAction::kRemoveOnActivation) {
        return;
    }
    // Both copies are made before either is applied, because observers of the first change may
    // destroy this container. After this no member is used.
    auto const inputChanges = copyRecord(*this, kUnapplyInputs);
    auto const parameterChanges = copyRecord(*this, kUnapplyParameters);
    Qv::AllSteps steps;
    steps.run([&] { inputChanges->apply(inputs); });
    steps.run([&] { parameterChanges->apply(parameters); });
    steps.finish();
}

// Takes over a state without touching the extension. If active, the changes count as applied to
// the present extension, but the values from before stay unknown until _findInitialValues()
// derives them.
void ConfigurationContainer::_resume(bool isActive)
{
    enableAutoUpdate(false);
    m_updatePending = false;
    m_initialValues = nullptr;
    m_isActive = isActive;
    m_changedExtension = isActive ? m_extension.getValue() : nullptr;
}

void ConfigurationContainer::_findInitialValues()
{
    if (m_initialValues || !isApplied()) {
        return;
    }
    if (auto const values = copyValues()) {
        // Applies the unapply records to the fresh copy, not to the extension. If an input is 5
        // now and the record leads from 5 to 3, the copy ends with 3, the value from before
        // activation.
        values->forEachPart(*m_extension.getValue(), [this](auto const&, auto const& unapply, auto& before,
                                                         auto const&) { copyRecord(*this, unapply)->apply(before); });
        m_initialValues = values;
    }
}

// Recording what the user changes

void ConfigurationContainer::onUpdate()
{
    QvExtension* const extension = m_extension.getValue();
    // The flag is cleared first, also when one of the other conditions ends the call. A scheduled
    // call that comes after onDeactivate() has recorded the edit therefore does nothing.
    if (!std::exchange(m_updatePending, false) || !extension ||
        m_action.getValue() == eConfigurationAction::kRemoveOnActivation) {
        return;
    }
    if (!m_initialValues) {
        QvExtension const* const configuration = getOwnerExtension();
        Qv::LogDebug("%s: initialData of '%s' is not yet initialized. Cannot unapply.\n", "onUpdate",
            configuration ? configuration->getName().c_str() : "");
        return;
    }
    // Both records are computed from the initial and the present values. With 3 before activation
    // and an edit to 7, one leads from 3 to 7 and the other from 7 to 3.
    m_initialValues->forEachPart(
        *extension, [this](auto const& apply, auto const& unapply, auto const& before, auto const& current) {
            record(*this, apply, before, current);
            record(*this, unapply, current, before);
        });
}

void ConfigurationContainer::enableAutoUpdate(bool enable)
{
    if (!enable) {
        m_autoUpdateObserver.destroy();
        return;
    }
    QvExtension* const extension = m_extension.getValue();
    // An observer that is already connected is kept. The last condition also ensures an owner that
    // is a configuration, which the lines below rely on.
    if (m_autoUpdateObserver.isConnected() || !extension || !_isConfigurationInDefinition()) {
        return;
    }
    m_autoUpdateObserver.destroy();
    bool const isConfiguration = implementationAs<Configuration>(extension) != nullptr;
    if (isConfiguration && !getOwnerExtension()->getApplicationContext().getSimulatorMonitor()->isMaster()) {
        return; // The master switches that configuration together with this one, which is no edit.
    }
    m_autoUpdateObserver = extension->addObserver(
        [this, isConfiguration](QvData::FieldBase const& field) { _observedExtensionChanged(field, isConfiguration); });
}

/// Only definitions record changes: instances take them over.
bool ConfigurationContainer::_isConfigurationInDefinition() const
{
    QvExtension const* const owner = getOwnerExtension();
    return implementationAs<Configuration>(owner) && owner->getContentID().getAncestors().empty();
}

void ConfigurationContainer::_observedExtensionChanged(QvData::FieldBase const& field, bool referencedIsConfiguration)
{
    QvExtension const* const owner = getOwnerExtension();
    auto const* const configuration = implementationAs<Configuration>(owner);
    // Several edits in a row schedule one update, which reads the values as they are when it runs.
    if (m_updatePending || !configuration) {
        return;
    }
    auto const role = field.getFieldType();
    bool const isRecorded =
        role == QvData::Types::kInput || (role == QvData::Types::kParameter && !referencedIsConfiguration);
    // Two configurations that list each other and record how the other one is switched would switch each other without
    // end.
    auto const* const referenced = implementationAs<Configuration>(m_extension.getValue());
    if (!isRecorded || (referenced && referenced->_lists(*configuration))) {
        return;
    }
    m_updatePending = true;
    owner->getApplicationContext().executeLater([self = QvData::Reference<ConfigurationContainer>(this)] {
        if (self) {
            self->onUpdate();
        }
    });
}

// Rewrites the unapply record of a referenced configuration so that it only switches that
// configuration to the opposite of its present "Activate" value. If the field is true now, the
// record sets it to false; the other inputs are equal on both sides. Only the clone is changed,
// never the configuration itself.
void ConfigurationContainer::normalizeSubConfigInfo()
{
    ContainerDiff const* const applied = _getAppliedInputs();
    QvExtension* const extension = m_extension.getValue();
    auto* const configuration = implementationAs<Configuration>(extension);
    if (!applied || applied->getModifiedFields().empty() || !configuration) {
        return;
    }
    QvData::Container const& inputs = *extension->getInputContainer();
    auto const opposite = QvData::FieldUtilities::cloneAsData(inputs);
    (*opposite)[configuration->getActivateField().getID()].setValue(!configuration->getActivateField().getValue());
    record(*this, kUnapplyInputs, inputs, *opposite);
}

} // namespace QvContent
