#pragma once

#include <stdexcept>

namespace QvSim {

/// What an error-level log call throws while an application exists. Its text is the logged message.
class QvRuntimeError : public std::runtime_error
{
public:
    using std::runtime_error::runtime_error;
};

} // namespace QvSim
