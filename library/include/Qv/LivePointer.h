#pragma once

#include "Qv/QvRefCount.h"
#include "Qv/QvSmartPtr.h"

#include <memory>

namespace Qv {

/// Remembers a counted object, and knows whether that still lives. Takes no reference, and no lock as a QvWeakPtr does,
/// which is told when its object dies. One thread at a time uses a pointer; the object may die on any.
template <class T>
class LivePointer
{
public:
    LivePointer() = default;

    /// The object may be dying already, but not be gone.
    explicit LivePointer(T* object)
        : m_address(object)
        , m_counts(object ? object->_getRefCountData() : nullptr)
    {
    }

    /// Null once the object has started to die.
    T* get() const { return m_counts && !m_counts->isDeleted() ? m_address : nullptr; }

    /// The live object, kept alive by the result, or null.
    QvSmartPtr<T> lock() const { return m_counts && m_counts->ref() ? QvSmartPtr<T>::adopt(m_address) : nullptr; }

    /// The address stays when the object dies. Use it for comparisons only.
    T* getAddress() const { return m_address; }

private:
    T* m_address = nullptr;
    std::shared_ptr<QvRefCount::RefCountData> m_counts;
};

} // namespace Qv
