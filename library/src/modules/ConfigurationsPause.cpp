/*
 * Switches off the active configurations found below an extension for as long as the object lives,
 * and puts them back in its destructor. The constructor collects the active ones and those that
 * are wanted but refused, and notes as closures what switching would otherwise lose. The
 * destructor switches the active ones on first and runs the closures last, because switching on
 * changes the same errors and references that they restore.
 */
#include "modules/ConfigurationsPause.h"

#include "ConfigurationsState.h"
#include "QvData/WholeWork.h"
#include "distribution/UnownedChanges.h"
#include "objects/ExtensionTree.h"

namespace QvContent {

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
            keepState(*configuration);
        } else if (configuration->m_activate.getValue() && !m_state->canActivate(configuration).empty()) {
            m_refused.emplace_back(configuration);
        }
    });
    // With no configuration found that has a state, the destructor returns early as well.
    if (!m_state) {
        return;
    }
    // The request sets and their flag are copied here, before the deactivations, and later replace
    // whatever has been queued up to the moment this closure runs.
    m_putBack.push_back([state = m_state, requests = m_state->getRequests()] { state->setRequests(requests); });
    QvSim::UnownedChanges const scope;
    QvData::WholeWork const work;
    for (auto const& configuration : m_active) {
        QvData::WholeWork::callObserver([&] { m_state->deactivate(configuration.get()); });
    }
    // After the active ones, which would record that the user has switched these off.
    for (auto const& configuration : m_refused) {
        configuration->m_activate = false;
    }
}

// Must run while the configuration is still active, as deactivation changes what is recorded here.
void ConfigurationsPause::keepState(Configuration& configuration)
{
    QvSim::QvSmartInterface<Configuration> const held(&configuration);
    for (ConfigurationContainer* const reference : configuration.getExtensionConfigurations().items()) {
        if (!reference->isActive()) {
            // A configuration that waits to be switched off no longer switches others.
            m_putBack.push_back(
                [state = m_state, held, inactive = QvData::Reference<ConfigurationContainer>(reference)] {
                    // switchOn() applies the listed references that have no conflict, also those
                    // that were inactive before the pause. These are switched off again, unless
                    // they are gone by then.
                    if (inactive) {
                        state->deactivateReference(*held, inactive);
                    }
                });
        }
        m_putBack.push_back(reference->_keepValues());
    }
    m_putBack.push_back([held, errors = configuration.m_errors] {
        held->m_errors = errors;
        held->_updateExtensionErrors();
    });
}

ConfigurationsPause::~ConfigurationsPause()
{
    if (!m_state) {
        return;
    }
    QvSim::UnownedChanges const scope;
    QvData::WholeWork const work;
    for (auto const& configuration : m_refused) {
        configuration->m_activate = true;
    }
    for (auto const& configuration : m_active) {
        if (m_state->isInContent(*configuration)) { // An observer may have taken it out.
            QvData::WholeWork::callObserver([&] { m_state->switchOn(configuration.get()); });
        }
    }
    for (auto const& putBack : m_putBack) {
        QvData::WholeWork::callObserver(putBack);
    }
}

} // namespace QvContent
