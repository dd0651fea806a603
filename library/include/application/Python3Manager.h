#pragma once

#include <string>

namespace QvSim {

/// Runs Python scripts inside the application. A plug-in implements it.
class Python3Manager
{
public:
    virtual void setInterpreterDirectory(std::string const& directory) = 0;
    virtual ~Python3Manager() = default;
};

} // namespace QvSim
