#pragma once

namespace QvSim {

/// Marks the object implementations whose object takes simulator modules as children.
class IAcceptSimulatorModule
{
public:
    virtual ~IAcceptSimulatorModule() = 0;
};

} // namespace QvSim
