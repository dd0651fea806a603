#pragma once

#include "Qv/QvRefCount.h"
#include "extensions/QvWeakInterface.h"
#include "modules/Configuration.h"

#include <cstddef>
#include <memory>

namespace QvContent {

/// Keeps a reference that was removed from a configuration, for Configuration::restoreReference().
class ConfigurationContainerHandle : public Qv::QvRefCount
{
public:
    explicit ConfigurationContainerHandle(Configuration const& configuration)
        : m_configuration(configuration.getProxy())
    {
    }

    QvSim::QvWeakInterface<Configuration> m_configuration;
    /// Null when there was no such reference, and after it has been restored.
    std::unique_ptr<ConfigurationContainer> m_container;
    std::size_t m_index = 0;
};

} // namespace QvContent
