#pragma once

namespace QvSim {

/// Marks the implementations whose extensions the application module manages by itself, so that they are active without
/// a module of their own.
class IAutoManaged
{
public:
    virtual ~IAutoManaged() = 0;
};

} // namespace QvSim
