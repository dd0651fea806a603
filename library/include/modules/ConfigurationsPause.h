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

/// While this object lives, the changes of the active configurations at or below an extension are taken back: files
/// hold content without these changes. Belongs to the simulation thread.
class ConfigurationsPause
{
public:
    /// Does nothing for null.
    explicit ConfigurationsPause(QvSim::QvExtension* top);
    ConfigurationsPause(ConfigurationsPause const&) = delete;
    ConfigurationsPause& operator=(ConfigurationsPause const&) = delete;
    ~ConfigurationsPause();

private:
    ConfigurationsPause();

    std::vector<std::pair<Qv::QvSmartPtr<ConfigurationsState>, QvSim::QvSmartInterface<Configuration>>> m_paused;
};

} // namespace QvContent
