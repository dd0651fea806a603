#pragma once

#include "Qv/QvSmartPtr.h"
#include "extensions/QvSmartInterface.h"

#include <utility>
#include <vector>

namespace QvSim {

class QvExtension;

} // namespace QvSim

namespace QvContent {

class Configuration;
class ConfigurationsState;

/// Takes back what the active configurations at or below an extension have changed, for as long as it lives: files hold
/// content without it. Belongs to the simulation thread.
class ConfigurationsPause
{
public:
    /// Null has no configurations.
    explicit ConfigurationsPause(QvSim::QvExtension* top);
    ConfigurationsPause(ConfigurationsPause const&) = delete;
    ConfigurationsPause& operator=(ConfigurationsPause const&) = delete;
    ~ConfigurationsPause();

private:
    ConfigurationsPause();

    std::vector<std::pair<Qv::QvSmartPtr<ConfigurationsState>, QvSim::QvSmartInterface<Configuration>>> m_paused;
};

} // namespace QvContent
