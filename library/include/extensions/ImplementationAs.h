#pragma once

#include "extensions/IExtension.h"

#include <type_traits>

namespace QvSim {

/// The implementation of an extension; one that has none gets the implementation that does nothing. Null for null.
IExtension* implementationOf(QvExtension const* extension);

/// The extension's implementation as a T, or null when it is none: the way to ask "is this a simulator module?". It
/// takes no reference, so it may be asked of an extension that nobody owns yet.
template <class T>
T* implementationAs(QvExtension const* extension)
{
    if constexpr (std::is_same_v<T, IExtension>) {
        return implementationOf(extension);
    } else {
        return dynamic_cast<T*>(implementationOf(extension));
    }
}

} // namespace QvSim
