/*
 * Describes why an operation on a configuration failed, as text for people. An error keeps its
 * type and the configurations, extension and actions involved, and composes its sentence only when
 * toString() is first called. Lists of such errors are joined with ConfigurationErrors::add().
 */
#include "modules/ConfigurationError.h"

#include "Qv/QvEnum.h"
#include "extensions/QvExtension.h"
#include "modules/Configuration.h"
#include "modules/ConfigurationErrors.h"

namespace QvContent {

std::string const ConfigurationError::kInvalidReference = "One or more extensions referenced are invalid.";
std::string const ConfigurationError::kMissingFields = "One or more fields with recorded changes are missing.";

namespace {

// Null gives an empty name, because composeText() asks for the names of both configurations and
// the extension before it knows which of them the type of error uses.
std::string nameOf(QvSim::QvExtension const* extension)
{
    return extension ? extension->getName() : std::string();
}

std::string nameOf(Configuration const* configuration)
{
    return configuration ? configuration->getName() : std::string();
}

// The words come from the registration of eConfigurationAction in ConfigurationContainer.cpp.
std::string textOf(eConfigurationAction action)
{
    return Qv::QvEnum(&typeid(eConfigurationAction), static_cast<int>(action)).toString();
}

} // namespace

ConfigurationError::ConfigurationError(eConfigurationErrorType type, Configuration const* configuration,
    QvSim::QvExtension const* extension, eConfigurationAction action, Configuration const* conflictingConfiguration,
    eConfigurationAction conflictingAction)
    : m_type(type)
    , m_configuration(configuration)
    , m_extension(extension)
    , m_action(action)
    , m_conflictingConfiguration(conflictingConfiguration)
    , m_conflictingAction(conflictingAction)
{
}

std::string ConfigurationError::toString() const
{
    // The text is composed once and kept, so a later change of a name does not show in it. The
    // names are those at the time of the first call, not of the error.
    if (m_text.empty()) {
        m_text = composeText();
    }
    return m_text;
}

std::string ConfigurationError::composeText() const
{
    std::string const configuration = nameOf(m_configuration);
    std::string const extension = nameOf(m_extension);
    std::string const action = textOf(m_action);
    std::string const other = nameOf(m_conflictingConfiguration);
    std::string const otherAction = textOf(m_conflictingAction);
    // There is no default case, so compilers can warn of an enumerator that is not handled. A
    // value without a case ends at the return below with an empty text.
    switch (m_type) {
    case eConfigurationErrorType::kActivationConflict:
        return "Error activating configuration '" + configuration + "' : Extension '" + extension + "' with action '" +
               action + "' is in conflict with action '" + otherAction + "' in configuration '" + other + "'.\n";
    case eConfigurationErrorType::kAddConflict:
        // The conflicting configuration decides the second half: if it is set, the text names it
        // and its action, otherwise it says that the action is not permitted.
        return "Error adding extension '" + extension + "' with action '" + action + "' to configuration '" +
               configuration + "'" +
               (m_conflictingConfiguration ? " : Extension is in conflict with action '" + otherAction +
                                                 "' in configuration '" + other + "'"
                                           : " : Action is not permitted") +
               ".\n";
    case eConfigurationErrorType::kInvalidRestoreParameter:
        return "Cannot restore configuration '" + configuration + "' : the restoration parameter is invalid.\n";
    case eConfigurationErrorType::kNotInContent:
        return "Configuration '" + configuration + "' is not in the content.\n";
    case eConfigurationErrorType::kChangeActionConflict:
        return "Error changing action to " + action + " on extension '" + extension + "' in configuration '" +
               configuration + "'" +
               (m_conflictingConfiguration
                       ? " : Extension is in conflict with action " + otherAction + " in configuration '" + other + "'"
                       : " : Action is not permitted") +
               ".\n";
    case eConfigurationErrorType::kNotInConfiguration:
        return "Cannot perform action " + action + " on Extension '" + extension + "'. It is not in configuration '" +
               configuration + "'.\n";
    case eConfigurationErrorType::kEditingModeOnly:
        return "Configuration '" + configuration + "' can only be modified in Editing mode.\n";
    }
    return {};
}

void ConfigurationErrors::add(ConfigurationErrors const& errors)
{
    // Room for both lists is made once, before appending. The order is kept, and errors that are
    // already in the list are added again.
    reserve(size() + errors.size());
    for (ConfigurationError const& error : errors) {
        push_back(error);
    }
}

} // namespace QvContent
