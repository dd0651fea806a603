#pragma once

#include "Qv/QvRefCount.h"
#include "extensions/QvWeakInterface.h"
#include "modules/Configuration.h"

#include <cstddef>
#include <memory>

namespace QvContent {

/// Keeps what was removed from a configuration, for bringing it back.
class ConfigurationContainerHandle : public Qv::QvRefCount
{
public:
    explicit ConfigurationContainerHandle(Configuration const& configuration)
        : m_configuration(configuration.getProxy())
    {
    }

    QvSim::QvWeakInterface<Configuration> m_configuration;
    /// Null when it was not there, and once it is back.
    std::unique_ptr<ConfigurationContainer> m_container;
    std::size_t m_index = 0;
};

} // namespace QvContent
