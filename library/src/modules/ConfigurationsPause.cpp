#include "modules/ConfigurationsPause.h"

#include "ConfigurationsState.h"
#include "QvPlatform/Log.h"
#include "distribution/UnownedChanges.h"
#include "objects/ExtensionTree.h"

namespace QvContent {

ConfigurationsPause::ConfigurationsPause() = default;

ConfigurationsPause::ConfigurationsPause(QvSim::QvExtension* top)
    // Delegates, so that the destructor runs even when the code below throws.
    : ConfigurationsPause()
{
    if (!top) {
        return;
    }
    QvSim::visitExtensions(top, [this](QvSim::QvExtension* extension) {
        auto* const configuration = QvSim::implementationAs<Configuration>(extension);
        if (configuration && configuration->m_state && configuration->isActive()) {
            m_paused.emplace_back(configuration->m_state, configuration);
        }
    });
    QvSim::UnownedChanges const scope;
    for (auto const& [state, configuration] : m_paused) {
        state->onRemoveConfiguration(configuration.get());
    }
}

ConfigurationsPause::~ConfigurationsPause()
{
    QvSim::UnownedChanges const scope;
    for (auto const& [state, configuration] : m_paused) {
        try {
            state->onAddConfiguration(configuration.get());
        } catch (...) {
            Qv::LogErrorNoThrow("Configuration: '%s' is active again, but an observer of its extensions has failed.\n",
                configuration->getName().c_str());
        }
    }
}

} // namespace QvContent
