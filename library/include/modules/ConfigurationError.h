#pragma once

#include "modules/eConfigurationAction.h"
#include "modules/eConfigurationErrorType.h"

#include <string>

namespace QvSim {

class QvExtension;

} // namespace QvSim

namespace QvContent {

class Configuration;

/// One finding of a check of configurations. Owns neither the configurations nor the extension that it names, and can
/// be read only while these exist. Belongs to the simulation thread.
class ConfigurationError
{
public:
    /// What a configuration shows while it refers to extensions that are not there.
    static std::string const kInvalidReference;
    /// What it shows after it has changed extensions that lack some of the fields.
    static std::string const kMissingFields;

    ConfigurationError() = default;
    /// The extension and the conflicting configuration may be null.
    ConfigurationError(eConfigurationErrorType type, Configuration const* configuration,
        QvSim::QvExtension const* extension = nullptr, eConfigurationAction action = eConfigurationAction::kModify,
        Configuration const* conflictingConfiguration = nullptr,
        eConfigurationAction conflictingAction = eConfigurationAction::kModify);

    eConfigurationErrorType getType() const { return m_type; }

    Configuration const* getConfiguration() const { return m_configuration; }

    QvSim::QvExtension const* getExtension() const { return m_extension; }

    eConfigurationAction getAction() const { return m_action; }

    Configuration const* getConflictingConfiguration() const { return m_conflictingConfiguration; }

    eConfigurationAction getConflictingAction() const { return m_conflictingAction; }

    /// The message, in one line. The first call makes it, with the names of that moment.
    std::string toString() const;

private:
    std::string composeText() const;

    eConfigurationErrorType m_type = {};
    Configuration const* m_configuration = nullptr;
    QvSim::QvExtension const* m_extension = nullptr;
    eConfigurationAction m_action = eConfigurationAction::kModify;
    Configuration const* m_conflictingConfiguration = nullptr;
    eConfigurationAction m_conflictingAction = eConfigurationAction::kModify;
    mutable std::string m_text;
};

} // namespace QvContent
