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
/// hold content without these changes. Those that were refused do not ask to be activated meanwhile: they could come
/// before the active ones. Belongs to the simulation thread.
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
    std::vector<QvSim::QvSmartInterface<Configuration>> m_refused;
};

} // namespace QvContent
