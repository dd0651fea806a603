#pragma once

#include "QvData/WholeWork.h"
#include "QvPlatform/Log.h"

#include <exception>
#include <type_traits>
#include <utility>

namespace QvSim {

/// How to log an exception from plug-in code: the log function, a message for standard exceptions and one for all
/// others. Both messages take the further arguments of callPlugin() in their order; the first one takes the exception's
/// text at the end.
struct PluginFault
{
    void (*log)(char const* format, ...);
    char const* exceptionMessage;
    char const* unknownMessage;
};

namespace implementation {

/// The name of an argument that has one; texts and numbers as they are.
template <class T>
auto toMessageArgument(T const& argument)
{
    if constexpr (requires { argument.getName(); }) {
        static_assert(std::is_reference_v<decltype(argument.getName())>, "the name has to outlive this call");
        return argument.getName().c_str();
    } else {
        return argument;
    }
}

} // namespace implementation

/// Calls plug-in code. An exception ends here: `report` gets the text of a standard exception, or null for any other,
/// and the result is false. Exceptions of observers that the code calls end here as well, also within a
/// QvData::WholeWork.
template <class Call, class Report>
requires std::is_invocable_v<Report const&, char const*>
bool callPlugin(Call&& call, Report const& report)
{
    try {
        QvData::WholeWork::Pause const pause;
        std::forward<Call>(call)();
        return true;
    } catch (std::exception const& exception) {
        report(exception.what());
    } catch (...) {
        report(nullptr);
    }
    return false;
}

/// The same with a report to the log.
template <class Call, class... Arguments>
bool callPlugin(PluginFault const& fault, Call&& call, Arguments const&... arguments)
{
    return callPlugin(std::forward<Call>(call), [&](char const* exceptionText) {
        if (exceptionText) {
            fault.log(fault.exceptionMessage, implementation::toMessageArgument(arguments)..., exceptionText);
        } else {
            fault.log(fault.unknownMessage, implementation::toMessageArgument(arguments)...);
        }
    });
}

} // namespace QvSim
