#include "modules/Configuration.h"

#include "ConfigurationContainerHandle.h"
#include "ConfigurationsState.h"
#include "Qv/AllSteps.h"
#include "Qv/HoldIfOwned.h"
#include "QvData/Metadata.h"
#include "QvPlatform/Log.h"
#include "ReferenceIndex.h"
#include "extensions/QvExtension.h"
#include "extensions/QvInputOutputContainer.h"
#include "extensions/TypeUuids.h"
#include "objects/QvObject.h"

#include <algorithm>
#include <iterator>
#include <unordered_set>
#include <vector>

namespace QvContent {

using QvSim::implementationAs;
using QvSim::QvExtension;

QvSim::QvFactoryKey const Configuration::kFactoryKey{
    QvSim::QvUuid(QvSim::TypeUuids::kConfiguration), "Simulation", "Configuration", "QvFoundationPlugin"};

namespace {

/// Data of this version and before have the references beside the parameters.
constexpr int kVersionWithoutParameters = 20161023;
constexpr int kInterfaceVersion = kVersionWithoutParameters + 1;

void logFirst(char const* format, ConfigurationErrors const& errors)
{
    if (!errors.empty()) {
        Qv::LogWarn(format, errors.front().toString().c_str());
    }
}

/// Answers whether there are none.
bool report(ConfigurationErrors found, ConfigurationErrors* errors)
{
    bool const isEmpty = found.empty();
    if (errors) {
        *errors = std::move(found);
    }
    return isEmpty;
}

} // namespace

Configuration::Configuration(QvExtension* proxy)
    : IExtension(proxy, kInterfaceVersion)
    , m_activate("Activate", false, proxy->getInputContainer())
    , m_activated("Activated", false, proxy->getOutputContainer())
    , m_extensionConfigurations("ExtensionConfigurations", proxy->getParameterContainer())
    , m_index(std::make_shared<ReferenceIndex>())
{
    QvSim::QvObject::setInstanceData(m_activate);
    QvSim::QvObject::setInstanceData(m_activated);
    m_activate.setMetadata(QvData::kMetadataReplicated, true);
    m_activate.addObserver([this](bool activate) {
        if (m_state) {
            m_state->onActivateChanged(this, activate);
        }
    });
    m_extensionConfigurations.addObserver([this](QvData::FieldBase const& field) { onReferencesChanged(field); });
}

Configuration::~Configuration()
{
    m_referencesObserver.destroy();
}

int Configuration::getRestoreStatePriority() const
{
    return 1;
}

// References

/// Adds new references to the index first. Searches for them from the end, because they mostly stand behind the others.
ReferenceIndex const& Configuration::getIndex() const
{
    auto const& references = m_extensionConfigurations.items();
    for (std::size_t i = references.size(); i > 0 && m_index->references.size() < references.size(); --i) {
        if (!references[i - 1]->_isIn(*m_index)) {
            references[i - 1]->_enterIndex(m_index);
        }
    }
    return *m_index;
}

ConfigurationContainer* Configuration::_findExtension(QvExtension const* extension) const
{
    auto const& references = getIndex().references;
    auto const found = references.lower_bound({extension, nullptr});
    bool const isListed = extension && found != references.end() && found->first == extension;
    return isListed ? const_cast<ConfigurationContainer*>(found->second) : nullptr;
}

ConfigurationErrors Configuration::_canAdd(QvExtension* extension, eConfigurationAction action) const
{
    if (getProxy()->getApplicationMode() != QvSim::eApplicationMode::kEditing) {
        return ConfigurationError(eConfigurationErrorType::kEditingModeOnly, this);
    }
    if (implementationAs<Configuration>(extension) && action != eConfigurationAction::kModify) {
        return ConfigurationError(eConfigurationErrorType::kAddConflict, this, extension, action);
    }
    if (ConfigurationContainer const* const reference = _findExtension(extension)) {
        return ConfigurationError(eConfigurationErrorType::kAddConflict, this, extension, action, this,
            reference->getActionField().getValue());
    }
    return m_state ? m_state->canAddToConfiguration(this, extension, action) : ConfigurationErrors();
}

ConfigurationErrors Configuration::addReference(Extension const& extension, eConfigurationAction action)
{
    ConfigurationErrors errors;
    if (!canAddReference(extension, action, &errors)) {
        logFirst("Configuration::add: %s\n", errors);
        return errors;
    }
    // All steps run even when an observer throws, so that no incomplete reference is left.
    Qv::AllSteps steps;
    std::size_t const index = m_extensionConfigurations.size();
    steps.run([&] { m_extensionConfigurations.resize(index + 1); });
    if (index < m_extensionConfigurations.size()) {
        QvData::Reference<ConfigurationContainer> const added(&m_extensionConfigurations[index]);
        steps.run([&] { added->getExtensionField().setValue(extension.getExtension()); });
        if (added) {
            steps.run([&] { added->getActionField().setValue(action); });
        }
        if (added) {
            steps.run([&] { _onConfigurationContainerAdded(*added); });
        }
    }
    steps.finish();
    return errors;
}

bool Configuration::canAddReference(
    Extension const& extension, eConfigurationAction action, ConfigurationErrors* errors) const
{
    QvExtension* const added = extension.getExtension();
    return report(added ? _canAdd(added, action)
                        : ConfigurationError(eConfigurationErrorType::kAddConflict, this, nullptr, action),
        errors);
}

std::pair<ConfigurationContainer*, std::size_t> Configuration::_remove(QvExtension const* extension)
{
    auto const& references = m_extensionConfigurations.items();
    auto const index = static_cast<std::size_t>(
        std::distance(references.begin(), std::find(references.begin(), references.end(), _findExtension(extension))));
    ConfigurationContainer* const removed = m_extensionConfigurations.take(index);
    if (removed) {
        // The caller has to get the removed reference even when an observer throws.
        try {
            _onConfigurationContainerRemoved(*removed);
        } catch (...) {
            Qv::LogErrorNoThrow("Configuration: an observer failed when '%s' lost a reference.\n", getName().c_str());
        }
    }
    return {removed, index};
}

Qv::QvSmartPtr<Qv::QvRefCount> Configuration::removeReference(Extension const& extension)
{
    Qv::QvSmartPtr<ConfigurationContainerHandle> const handle(new ConfigurationContainerHandle(*this));
    auto const [removed, index] = _remove(extension.getExtension());
    handle->m_container.reset(removed);
    handle->m_index = index;
    return handle;
}

ConfigurationErrors Configuration::_restore(std::pair<ConfigurationContainer*, std::size_t> const& removed)
{
    auto const [container, index] = removed;
    if (!container) {
        return ConfigurationError(eConfigurationErrorType::kInvalidRestoreParameter, this);
    }
    ConfigurationErrors const errors =
        _canAdd(container->getExtensionField().getValue(), container->getActionField().getValue());
    if (!errors.empty()) {
        return errors;
    }
    QvData::Reference<ConfigurationContainer> const restored(container);
    Qv::AllSteps steps;
    steps.run([&] { m_extensionConfigurations.give(container, std::min(index, m_extensionConfigurations.size())); });
    if (restored && restored->getParent()) {
        steps.run([&] { _onConfigurationContainerAdded(*restored); });
    }
    steps.finish();
    return {};
}

ConfigurationErrors Configuration::restoreReference(Qv::QvSmartPtr<Qv::QvRefCount> const& handle)
{
    ConfigurationErrors errors = ConfigurationError(eConfigurationErrorType::kInvalidRestoreParameter, this);
    auto* const removed = dynamic_cast<ConfigurationContainerHandle*>(handle.get());
    if (removed && removed->m_configuration == this) {
        ConfigurationContainer* const container = removed->m_container.get();
        QvData::Reference<ConfigurationContainer> const restored(container);
        Qv::AllSteps steps;
        steps.run([&] { errors = _restore({container, removed->m_index}); });
        // The handle must not delete a reference that belongs to the configuration again, or that an observer has
        // destroyed.
        if (!restored || restored->getParent()) {
            removed->m_container.release();
        }
        steps.finish();
    }
    logFirst("Configuration::restoreReference: %s\n", errors);
    return errors;
}

ConfigurationErrors Configuration::_canChangeAction(
    QvExtension* extension, eConfigurationAction action, bool* changed) const
{
    if (implementationAs<Configuration>(extension) && action != eConfigurationAction::kModify) {
        return ConfigurationError(eConfigurationErrorType::kChangeActionConflict, this, extension, action);
    }
    ConfigurationContainer const* const reference = _findExtension(extension);
    if (!reference) {
        return ConfigurationError(eConfigurationErrorType::kNotInConfiguration, this, extension, action, this, action);
    }
    bool const isOther = reference->getActionField().getValue() != action;
    if (changed) {
        *changed = isOther;
    }
    return m_state && isOther ? m_state->canChangeActionInConfiguration(this, extension, action)
                              : ConfigurationErrors();
}

ConfigurationErrors Configuration::changeAction(Extension const& extension, eConfigurationAction action)
{
    bool isOther = false;
    ConfigurationErrors errors = _canChangeAction(extension.getExtension(), action, &isOther);
    if (errors.empty() && isOther && getProxy()->getApplicationMode() != QvSim::eApplicationMode::kEditing) {
        errors = ConfigurationError(eConfigurationErrorType::kEditingModeOnly, this);
    }
    logFirst("Configuration::changeAction: %s\n", errors);
    if (errors.empty() && isOther) {
        // The reference keeps its place. If it is active, its changes are taken back and applied again.
        QvData::Reference<ConfigurationContainer> const reference(_findExtension(extension.getExtension()));
        Qv::AllSteps steps;
        steps.run([&] { _onConfigurationContainerRemoved(*reference); });
        if (reference) {
            steps.run([&] { reference->getActionField().setValue(action); });
        }
        if (reference && reference->getParent()) {
            steps.run([&] { _onConfigurationContainerAdded(*reference); });
        }
        steps.finish();
    }
    return errors;
}

bool Configuration::canChangeAction(
    Extension const& extension, eConfigurationAction action, ConfigurationErrors* errors) const
{
    return report(_canChangeAction(extension.getExtension(), action, nullptr), errors);
}

bool Configuration::canActivate(ConfigurationErrors* errors) const
{
    if (!m_state) {
        return report(ConfigurationError(eConfigurationErrorType::kNotInContent, this), errors);
    }
    if (!m_state->isEditing()) {
        return report(ConfigurationError(eConfigurationErrorType::kEditingModeOnly, this), errors);
    }
    return report(m_state->canActivate(this), errors);
}

void Configuration::_onConfigurationContainerAdded(ConfigurationContainer& container)
{
    QvData::Reference<ConfigurationContainer> const added(&container);
    Qv::AllSteps steps;
    if (isActive()) {
        steps.run([&] { added->onActivate(); });
    }
    if (m_state && added) {
        steps.run([&] {
            m_state->onHandleConfigurationExtensionChanged(this, added->getExtensionField().getValue(),
                added->getActionField().getValue(), true, added->isActive());
        });
    }
    steps.run([&] { _updateExtensionErrors(); });
    steps.finish();
}

void Configuration::_onConfigurationContainerRemoved(ConfigurationContainer& container)
{
    QvData::Reference<ConfigurationContainer> const removed(&container);
    Qv::AllSteps steps;
    if (m_state) {
        steps.run([&] {
            m_state->onHandleConfigurationExtensionChanged(this, removed->getExtensionField().getValue(),
                removed->getActionField().getValue(), false, removed->isActive());
        });
    }
    if (removed && removed->isActive()) {
        steps.run([&] { removed->onDeactivate(); });
    }
    steps.run([&] { _updateExtensionErrors(); });
    steps.finish();
}

/// Called for every change below the references, also when one records changes of its extension, which do not count
/// here.
void Configuration::onReferencesChanged(QvData::FieldBase const& field)
{
    QvData::Container const* const parent = field.getParent();
    bool const isOfReference = parent && parent->getParent() == &m_extensionConfigurations;
    if (isOfReference || parent == &m_extensionConfigurations || &field == &m_extensionConfigurations) {
        m_referencesChanged = true;
        if (m_state) {
            m_state->onReferencesChanged(this);
        }
    }
}

bool Configuration::_lists(Configuration const& other) const
{
    std::unordered_set<Configuration const*> visited;
    std::vector<Configuration const*> next{this};
    while (!next.empty()) {
        Configuration const* const current = next.back();
        next.pop_back();
        for (ConfigurationContainer const* const reference : current->m_extensionConfigurations.items()) {
            auto const* const listed = implementationAs<Configuration>(reference->getExtensionField().getValue());
            if (listed == &other) {
                return true;
            }
            if (listed && visited.insert(listed).second) {
                next.push_back(listed);
            }
        }
    }
    return false;
}

Qv::QvArray<Configuration::ReferencedExtension> const& Configuration::getReferencedExtensions() const
{
    if (!m_referencesChanged && m_referencedExtensions.size() == m_extensionConfigurations.size()) {
        return m_referencedExtensions;
    }
    m_referencesChanged = false;
    m_referencedExtensions.clear();
    m_referencedExtensions.reserve(m_extensionConfigurations.size());
    for (ConfigurationContainer const* const container : m_extensionConfigurations.items()) {
        ReferencedExtension& reference = m_referencedExtensions.emplace_back();
        reference.extension.enableStrongReference(true);
        reference.extension = container->getExtensionField().getValue();
        reference.action = container->getActionField().getValue();
    }
    return m_referencedExtensions;
}

// What the user sees

void Configuration::_updateExtensionErrors()
{
    m_referencesChanged = true;
    QvExtension& extension = *getProxy();
    bool const log = extension.getErrorCount() == 0;
    extension.clearErrors();
    for (ConfigurationError const& error : m_errors) {
        extension.addError(error.toString(), log);
    }
    ReferenceIndex const& index = getIndex();
    if (!index.references.empty() && !index.references.begin()->first) {
        extension.addError(ConfigurationError::kInvalidReference, log);
    }
    if (index.incompleteCount > 0) {
        extension.addError(ConfigurationError::kMissingFields, log);
    }
}

void Configuration::_enableObservers(bool enable)
{
    if (m_activated.getValue()) {
        for (ConfigurationContainer* const reference : m_extensionConfigurations.items()) {
            reference->enableAutoUpdate(enable);
        }
    }
    if (!enable) {
        m_referencesObserver.destroy();
    } else if (!m_referencesObserver.isConnected()) {
        m_referencesObserver.destroy();
        m_referencesObserver = m_extensionConfigurations.addObserver([this](QvData::FieldBase const& field) {
            if (field.getType() == QvData::Types::kExtensionType) {
                _updateExtensionErrors();
            }
        });
    }
}

// Data from elsewhere

void Configuration::onLoading(QvData::Container& data, int version)
{
    auto const references = data.findField(m_extensionConfigurations.getID());
    auto* const parameters = dynamic_cast<QvData::Container*>(&data["Parameters"]);
    if (version <= kVersionWithoutParameters && references != data.end() && parameters) {
        (*references)->setParent(parameters);
    }
}

void Configuration::onStateRestore(std::istream&)
{
    m_referencesChanged = true;
    if (m_state) {
        m_state->onRestored(this);
    }
}

void Configuration::onSynchronized(QvSim::IExtension const& definition)
{
    auto const* const original = dynamic_cast<Configuration const*>(&definition);
    if (!original) {
        return;
    }
    m_errors.clear();
    _updateExtensionErrors();

    // Extensions that were copied together with this configuration have the changes of an active original: these are
    // taken back. An extension to which both refer belongs to the original, and keeps them.
    bool const wasOriginalActive = original->m_activated.getValue();
    auto const hasCopiedChanges = [&](std::size_t index, QvExtension const* extension) {
        auto const& originals = original->m_extensionConfigurations.items();
        return wasOriginalActive && index < originals.size() &&
               originals[index]->getExtensionField().getValue() != extension;
    };
    Qv::AllSteps steps;
    auto const& items = m_extensionConfigurations.items();
    std::vector<QvData::Reference<ConfigurationContainer>> const references(items.begin(), items.end());
    for (std::size_t i = 0; i < references.size(); ++i) {
        auto const& reference = references[i];
        QvExtension* const extension = reference ? reference->getExtensionField().getValue() : nullptr;
        if (!extension) {
            continue;
        }
        if (reference->isActive()) {
            steps.run([&] { reference->onDeactivate(); });
        } else if (hasCopiedChanges(i, extension)) {
            auto const held = Qv::holdIfOwned(extension);
            steps.run(
                [&] { reference->unapply(*extension->getInputContainer(), *extension->getParameterContainer()); });
        }
    }
    m_isSwitchedOn = false;
    steps.run([&] { m_activated = false; });
    if (m_state) {
        m_state->onReferencesChanged(this);
    }
    steps.finish();
}

} // namespace QvContent
