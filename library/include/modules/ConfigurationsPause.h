#pragma once

#include "Qv/QvSmartPtr.h"
#include "extensions/QvSmartInterface.h"

#include <functional>
#include <vector>

namespace QvSim {

class QvExtension;

} // namespace QvSim

namespace QvContent {

class Configuration;
class ConfigurationsState;

/// While this object lives, the changes of the active configurations at or below an extension are taken back: files
/// hold content without these changes. Those that were refused do not ask to be activated meanwhile: who reads the file
/// has the same ones active. Belongs to the simulation thread.
class ConfigurationsPause
{
public:
    /// Does nothing for null.
    explicit ConfigurationsPause(QvSim::QvExtension* top);
    ConfigurationsPause(ConfigurationsPause const&) = delete;
    ConfigurationsPause& operator=(ConfigurationsPause const&) = delete;
    ~ConfigurationsPause();

private:
    void keepState(Configuration& configuration);

    /// Null when there are no configurations in an application.
    Qv::QvSmartPtr<ConfigurationsState> m_state;
    std::vector<QvSim::QvSmartInterface<Configuration>> m_active;
    std::vector<QvSim::QvSmartInterface<Configuration>> m_refused;
    /// What switching off and on again loses: values that the simulation has changed since, the values before the
    /// changes, errors and requests.
    std::vector<std::function<void()>> m_putBack;
};

} // namespace QvContent
