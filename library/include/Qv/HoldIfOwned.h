#pragma once

#include "Qv/QvSmartPtr.h"

namespace Qv {

/// Keeps an object alive while it calls hooks, which may drop its last reference. An object that nobody owns, or that
/// is dying already, is left as it is: a first owner would take it along.
template <class T>
QvSmartPtr<T> holdIfOwned(T* object)
{
    return object->_getRefCountData()->getRefCount() > 0 ? object : nullptr;
}

} // namespace Qv
