#include "modules/ConfigurationsPause.h"

#include "ConfigurationsState.h"
#include "QvPlatform/Log.h"
#include "distribution/UnownedChanges.h"
#include "objects/ExtensionTree.h"

#include <algorithm>
#include <iterator>

namespace QvContent {

ConfigurationsPause::ConfigurationsPause() = default;

ConfigurationsPause::ConfigurationsPause(QvSim::QvExtension* top)
    // Delegates, so that the destructor runs even when the code below throws.
    : ConfigurationsPause()
{
    if (!top) {
        return;
    }
    Qv::QvSmartPtr<ConfigurationsState> present;
    QvSim::visitExtensions(top, [&](QvSim::QvExtension* extension) {
        auto* const configuration = QvSim::implementationAs<Configuration>(extension);
        if (configuration && configuration->m_state) {
            present = configuration->m_state;
            if (configuration->isActive()) {
                m_paused.emplace_back(present, configuration);
            }
        }
    });
    if (present) {
        std::ranges::copy_if(
            present->getConfigurations(), std::back_inserter(m_refused), [&](auto const& configuration) {
                return configuration->m_activate.getValue() && !present->canActivate(configuration.get()).empty();
            });
    }
    QvSim::UnownedChanges const scope;
    for (auto const& configuration : m_refused) {
        configuration->m_activate = false;
    }
    for (auto const& [state, configuration] : m_paused) {
        state->onRemoveConfiguration(configuration.get());
    }
}

ConfigurationsPause::~ConfigurationsPause()
{
    QvSim::UnownedChanges const scope;
    auto const resume = [](Configuration const& configuration, auto const& step) {
        try {
            step();
        } catch (...) {
            Qv::LogErrorNoThrow("Configuration: '%s' is as before, but an observer of its extensions has failed.\n",
                configuration.getName().c_str());
        }
    };
    for (auto const& [state, configuration] : m_paused) {
        resume(*configuration, [&] { state->onAddConfiguration(configuration.get()); });
    }
    for (auto const& configuration : m_refused) {
        resume(*configuration, [&] { configuration->m_activate = true; });
    }
}

} // namespace QvContent
