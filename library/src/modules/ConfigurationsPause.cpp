#include "modules/ConfigurationsPause.h"

#include "ConfigurationsState.h"
#include "Qv/AllSteps.h"
#include "QvData/WholeWork.h"
#include "distribution/UnownedChanges.h"
#include "extensions/CallPlugin.h"
#include "objects/ExtensionTree.h"

namespace QvContent {

namespace {

/// The file has to be saved, and the machine has to go on as before.
void logFailure(Qv::AllSteps const& steps)
{
    static constexpr QvSim::PluginFault kFault{Qv::LogWarn,
        "Configuration: a pause for a file has failed in part [%s]\n",
        "Configuration: unhandled exception in a pause for a file\n"};
    QvSim::callPlugin(kFault, [&] { steps.finish(); });
}

} // namespace

ConfigurationsPause::ConfigurationsPause(QvSim::QvExtension* top)
{
    if (!top) {
        return;
    }
    QvSim::visitExtensions(top, [this](QvSim::QvExtension* extension) {
        auto* const configuration = QvSim::implementationAs<Configuration>(extension);
        if (!configuration || !configuration->m_state) {
            return;
        }
        m_state = configuration->m_state;
        if (configuration->isActive()) {
            m_active.emplace_back(configuration);
            for (ConfigurationContainer const* const reference : configuration->getExtensionConfigurations().items()) {
                if (reference->isActive()) {
                    m_putBack.push_back(reference->_keepValues());
                }
            }
            m_putBack.push_back([held = m_active.back(), errors = configuration->m_errors] {
                held->m_errors = errors;
                held->_updateExtensionErrors();
            });
        } else if (configuration->m_activate.getValue() && !m_state->canActivate(configuration).empty()) {
            m_refused.emplace_back(configuration);
        }
    });
    if (!m_state) {
        return;
    }
    m_putBack.push_back([state = m_state, requests = m_state->getRequests()] { state->setRequests(requests); });
    QvSim::UnownedChanges const scope;
    QvData::WholeWork const work;
    Qv::AllSteps steps;
    for (auto const& configuration : m_refused) {
        configuration->m_activate = false;
    }
    for (auto const& configuration : m_active) {
        steps.run([&] { m_state->deactivate(configuration.get()); });
    }
    logFailure(steps);
}

ConfigurationsPause::~ConfigurationsPause()
{
    if (!m_state) {
        return;
    }
    QvSim::UnownedChanges const scope;
    QvData::WholeWork const work;
    Qv::AllSteps steps;
    for (auto const& configuration : m_active) {
        if (m_state->isInContent(*configuration)) { // An observer may have taken it out.
            steps.run([&] { m_state->activate(configuration.get()); });
        }
    }
    for (auto const& configuration : m_refused) {
        configuration->m_activate = true;
    }
    for (auto const& putBack : m_putBack) {
        steps.run(putBack);
    }
    logFailure(steps);
}

} // namespace QvContent
