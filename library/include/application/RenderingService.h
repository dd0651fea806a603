#pragma once

#include <string>

namespace QvSim {

/// Settings of the rendering. A plug-in implements it.
class RenderingService
{
public:
    /// Answers the name that was in force before.
    virtual std::string overrideDefaultTypefaceName(std::string const& name) = 0;

protected:
    ~RenderingService() = default;
};

} // namespace QvSim
