#pragma once

#include "Qv/QvBase.h"
#include "QvPlatform/Log.h"

#include <exception>
#include <utility>

namespace QvSim {

/// How to report what plug-in code throws: the level, a message for standard exceptions and one for all others. Both
/// name the given objects in their order; the first one ends with the exception's text.
struct PluginFault
{
    void (*log)(char const* format, ...);
    char const* exceptionMessage;
    char const* unknownMessage;
};

/// Calls plug-in code. What it throws is logged and ends here; the answer is then false.
template <class Call, class... Named>
bool callPlugin(PluginFault const& fault, Call&& call, Named const&... named)
{
    try {
        std::forward<Call>(call)();
        return true;
    } catch (std::exception const& exception) {
        fault.log(fault.exceptionMessage, named.getName().c_str()..., exception.what());
    } catch (...) {
        fault.log(fault.unknownMessage, named.getName().c_str()...);
    }
    return false;
}

} // namespace QvSim
