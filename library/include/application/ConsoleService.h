#pragma once

namespace QvSim {

/// The command console of a host. Plug-ins provide it and know its operations.
class ConsoleService
{
public:
    virtual ~ConsoleService() = default;
};

} // namespace QvSim
