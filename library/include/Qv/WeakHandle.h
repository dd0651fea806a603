#pragma once

#include "Qv/QvRefCount.h"
#include "Qv/QvSmartPtr.h"

#include <memory>

namespace Qv {

/// Finds a counted object as long as it lives, without keeping it alive. The object does not know its handles, as it
/// does its weak pointers (QvWeakPtr): thousands of them cost it nothing, but none hears of its end. Any thread may use
/// and copy a handle.
template <class T>
class WeakHandle
{
public:
    explicit WeakHandle(T* object)
        : m_counts(object->_getRefCountData())
        , m_object(object)
    {
    }

    /// The live object, kept alive by the result, or null.
    QvSmartPtr<T> lock() const noexcept { return m_counts->ref() ? QvSmartPtr<T>::adopt(m_object) : QvSmartPtr<T>(); }

private:
    std::shared_ptr<QvRefCount::RefCountData> m_counts;
    T* m_object;
};

} // namespace Qv
