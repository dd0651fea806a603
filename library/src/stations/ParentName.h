#pragma once

#include "extensions/QvSmartInterface.h"
#include "objects/IObject.h"

#include <string>

namespace QvSim {

/// The name of the object that owns the extension, or the text for one that has no owner.
inline std::string parentNameOf(IExtension const& extension, char const* none)
{
    auto const parent = extension.getParent();
    return parent ? parent->getName() : none;
}

} // namespace QvSim
