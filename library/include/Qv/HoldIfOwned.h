#pragma once

#include "Qv/QvSmartPtr.h"

namespace Qv {

/// Keeps an object alive while it calls hooks, which may drop its last reference. Null for an object that has no owner,
/// or is dying already: as its first owner, the result would delete it.
template <class T>
QvSmartPtr<T> holdIfOwned(T* object)
{
    return object->_getRefCountData()->getRefCount() > 0 ? object : nullptr;
}

} // namespace Qv
