#pragma once

#include <compare>
#include <string>

namespace QvSim {

/// Names a control interface in tables and events. A plain value.
struct ControlInterfaceID
{
    std::string controlID;
    std::string parentName;

    auto operator<=>(ControlInterfaceID const&) const = default;
};

} // namespace QvSim
