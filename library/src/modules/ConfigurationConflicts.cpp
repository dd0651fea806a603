/// What prevents the activation of a configuration, and what prevents new references.

#include "ConfigurationsState.h"
#include "QvData/ContainerDiff.h"
#include "objects/ExtensionTree.h"

#include <unordered_set>

namespace QvContent {

using QvSim::implementationAs;
using QvSim::QvExtension;

namespace {

constexpr auto kModify = eConfigurationAction::kModify;
constexpr auto kRemove = eConfigurationAction::kRemoveOnActivation;
constexpr auto kAdd = eConfigurationAction::kAddOnActivation;

/// An action of a configuration that is to become active, and what another configuration must not do to the same
/// extension. In the order in which they are reported.
struct Conflict
{
    eConfigurationAction own;
    eConfigurationAction other;
    bool otherIsActive;
};

constexpr Conflict kConflicts[] = {
    {kModify, kModify, true},
    {kRemove, kModify, true},
    {kRemove, kAdd, true},
    {kModify, kRemove, true},
    {kModify, kAdd, false},
    {kModify, kAdd, true},
    {kAdd, kModify, true},
    {kAdd, kAdd, true},
    {kAdd, kRemove, true},
};

/// True when the configuration lies in the extension: it could remove itself from the content.
bool holds(QvExtension const& extension, Configuration const& configuration)
{
    return QvSim::isAtOrBelow(configuration.getProxy(), &extension);
}

/// What the reference sets the "Activate" input of another configuration to.
bool getAppliedActivateValue(ConfigurationContainer const& reference)
{
    QvData::ContainerDiff const* const changes = reference._getAppliedInputs();
    if (!changes) {
        return false;
    }
    static auto const& id = *new Qv::QvID("Activate");
    for (QvData::ContainerDiff::Item const* const item : changes->getModifiedFields().items()) {
        QvData::FieldBase const* const field = item->getField();
        if (field && field->getID() == id) {
            return field->toBoolean();
        }
    }
    return false;
}

/// The configurations that this one would switch on, in the order of its references.
std::vector<Configuration const*> configurationsToSwitchOn(Configuration const& configuration)
{
    std::vector<Configuration const*> others;
    for (ConfigurationContainer const* const reference : configuration.getExtensionConfigurations().items()) {
        auto const* const other = implementationAs<Configuration>(reference->getExtensionField().getValue());
        if (other && !(other->getActivateField().getValue() && other->getActivatedField().getValue()) &&
            getAppliedActivateValue(*reference)) {
            others.push_back(other);
        }
    }
    return others;
}

} // namespace

/// Other configurations can only be modified, which switches them, and so can extensions that contain the
/// configuration.
bool ConfigurationsState::isPermitted(
    Configuration const& configuration, QvExtension const& extension, eConfigurationAction action)
{
    return action == kModify || (!implementationAs<Configuration>(&extension) && !holds(extension, configuration));
}

ConfigurationErrors ConfigurationsState::canActivate(Configuration const* configuration) const
{
    return configuration->isActive()
               ? ConfigurationErrors()
               : _evaluate(eConfigurationErrorType::kActivationConflict, configuration, nullptr, kModify);
}

ConfigurationErrors ConfigurationsState::canAddToConfiguration(
    Configuration const* configuration, QvExtension* extension, eConfigurationAction action) const
{
    return _evaluateAdd(eConfigurationErrorType::kAddConflict, configuration, extension, action);
}

ConfigurationErrors ConfigurationsState::canChangeActionInConfiguration(
    Configuration const* configuration, QvExtension* extension, eConfigurationAction action) const
{
    return _evaluateAdd(eConfigurationErrorType::kChangeActionConflict, configuration, extension, action);
}

ConfigurationErrors ConfigurationsState::_evaluateAdd(eConfigurationErrorType type, Configuration const* configuration,
    QvExtension* extension, eConfigurationAction action) const
{
    if (!extension) {
        return {};
    }
    if (!isPermitted(*configuration, *extension, action)) {
        return ConfigurationError(type, configuration, extension, action);
    }
    if (configuration->isActive()) {
        return _evaluate(type, configuration, extension, action);
    }
    ConfigurationErrors errors;
    if (action == kAdd) {
        // An extension with the action "Add" is hidden until this configuration is active. Another active configuration
        // modifies the extension, which would disappear from the simulation now.
        for (Configuration const* const other : _findConfigurations(extension, kModify, true, configuration)) {
            errors.add(ConfigurationError(type, configuration, extension, action, other, kModify));
        }
    }
    return errors;
}

/// The conflicts over one extension or, for null, over all extensions that the configuration and those that it switches
/// on would act on.
ConfigurationErrors ConfigurationsState::_evaluate(eConfigurationErrorType type, Configuration const* configuration,
    QvExtension* extension, eConfigurationAction action) const
{
    ConfigurationErrors errors;
    if (extension) {
        addConflicts(type, *configuration, {{action, {extension}}}, errors);
        return errors;
    }
    // Configurations may switch on each other.
    std::unordered_set<Configuration const*> visited;
    std::vector<Configuration const*> next{configuration};
    while (!next.empty()) {
        Configuration const* const current = next.back();
        next.pop_back();
        if (visited.insert(current).second) {
            addConflicts(type, *current, extensionsOf(*current), errors);
            auto const others = configurationsToSwitchOn(*current);
            next.insert(next.end(), others.rbegin(), others.rend());
        }
    }
    return errors;
}

ConfigurationsState::ExtensionsByAction ConfigurationsState::extensionsOf(Configuration const& configuration)
{
    ExtensionsByAction extensions;
    for (ConfigurationContainer const* const reference : configuration.getExtensionConfigurations().items()) {
        if (QvExtension* const extension = reference->getExtensionField().getValue()) {
            extensions[reference->getActionField().getValue()].insert(extension);
        }
    }
    return extensions;
}

void ConfigurationsState::addConflicts(eConfigurationErrorType type, Configuration const& configuration,
    ExtensionsByAction const& extensions, ConfigurationErrors& errors) const
{
    for (auto const& [own, other, otherIsActive] : kConflicts) {
        auto const concerned = extensions.find(own);
        if (concerned == extensions.end()) {
            continue;
        }
        for (QvExtension* const extension : concerned->second) {
            for (Configuration const* const found :
                _findConfigurations(extension, other, otherIsActive, &configuration)) {
                errors.add(ConfigurationError(type, &configuration, extension, own, found, other));
            }
        }
    }
    for (auto const& [action, concerned] : extensions) {
        for (QvExtension* const extension : concerned) {
            if (action != kModify && holds(*extension, configuration)) {
                errors.add(ConfigurationError(type, &configuration, extension, action, &configuration, action));
            }
        }
    }
}

/// The active or inactive configurations with that action on the extension. For one that another configuration has
/// switched on, the answer has that other one.
std::vector<Configuration const*> ConfigurationsState::_findConfigurations(
    QvExtension const* extension, eConfigurationAction action, bool active, Configuration const* excluded) const
{
    std::vector<Configuration const*> configurations;
    for (Configuration const* configuration : m_extensions.find(extension, useOf(action, active))) {
        if (configuration == excluded) {
            continue;
        }
        // Follows the chain to the configuration that a user has switched on. The chain may be a circle, so the number
        // of steps is limited.
        for (std::size_t most = mParentConfigurations.size(); most > 0; --most) {
            auto const parent = mParentConfigurations.find(configuration);
            if (parent == mParentConfigurations.end()) {
                break;
            }
            configuration = parent->second;
        }
        configurations.push_back(configuration);
    }
    return configurations;
}

} // namespace QvContent
