#pragma once

#include "Qv/QvRefCount.h"

#include <cstddef>
#include <functional>
#include <type_traits>
#include <utility>

namespace Qv {

template <class T>
class LivePointer;

template <class T>
class QvWeakPtr;

/// A pointer to U serves as a pointer to T.
template <class U, class T>
concept PointsToA = std::is_convertible_v<U*, T*>;

/// Shares the ownership of a counted object (see QvRefCount). One thread at a time uses a pointer; pointers to the same
/// object may live on different threads.
///
/// A new object has no owner. The first QvSmartPtr to it, even a temporary one, deletes it when it ends: put a new
/// object at once into a pointer that stays. A pointer made from an object that is already dying is null.
template <class T>
class QvSmartPtr
{
public:
    /// Arrays shift pointers as plain memory.
    static constexpr bool kIsRelocatable = true;

    QvSmartPtr() noexcept = default;

    QvSmartPtr(T* object) noexcept
        : m_ptr(object && object->ref() ? object : nullptr)
    {
    }

    QvSmartPtr(QvSmartPtr const& other) noexcept
        : m_ptr(other.m_ptr)
    {
        if (m_ptr) {
            m_ptr->_getRefCountData()->refAgain();
        }
    }

    QvSmartPtr(QvSmartPtr&& other) noexcept
        : m_ptr(std::exchange(other.m_ptr, nullptr))
    {
    }

    template <PointsToA<T> U>
    QvSmartPtr(QvSmartPtr<U> const& other) noexcept
        : QvSmartPtr(static_cast<T*>(other.get()))
    {
    }

    template <PointsToA<T> U>
    QvSmartPtr(QvSmartPtr<U>&& other) noexcept
        : m_ptr(other.detach())
    {
    }

    ~QvSmartPtr() { release(std::exchange(m_ptr, nullptr)); }

    /// The new object is owned before the old one is released.
    QvSmartPtr& operator=(T* object) noexcept
    {
        if (object != m_ptr) {
            T* const old = std::exchange(m_ptr, nullptr);
            m_ptr = QvSmartPtr(object).detach();
            release(old);
        }
        return *this;
    }

    QvSmartPtr& operator=(QvSmartPtr const& other) noexcept { return *this = other.m_ptr; }

    /// Exchanges the two pointers: the other one releases what this one held.
    QvSmartPtr& operator=(QvSmartPtr&& other) noexcept
    {
        std::swap(m_ptr, other.m_ptr);
        return *this;
    }

    T* get() const noexcept { return m_ptr; }

    T* operator->() const noexcept { return m_ptr; }

    T& operator*() const noexcept { return *m_ptr; }

    explicit operator bool() const noexcept { return m_ptr != nullptr; }

    template <class U>
    friend bool operator==(QvSmartPtr const& left, QvSmartPtr<U> const& right) noexcept
    {
        return left.m_ptr == right.get();
    }

    template <class U>
    friend bool operator==(QvSmartPtr const& left, U* right) noexcept
    {
        return left.m_ptr == right;
    }

    friend bool operator==(QvSmartPtr const& left, std::nullptr_t) noexcept { return left.m_ptr == nullptr; }

    friend bool operator<(QvSmartPtr const& left, QvSmartPtr const& right) noexcept
    {
        return std::less<T*>()(left.m_ptr, right.m_ptr);
    }

private:
    template <class U>
    friend class QvSmartPtr;
    friend class LivePointer<T>;
    friend class QvWeakPtr<T>;

    /// Gives the reference away without releasing it.
    T* detach() noexcept { return std::exchange(m_ptr, nullptr); }

    /// Takes over a reference that the caller has taken.
    static QvSmartPtr adopt(T* referenced) noexcept
    {
        QvSmartPtr pointer;
        pointer.m_ptr = referenced;
        return pointer;
    }

    static void release(T* object) noexcept
    {
        if (object) {
            object->_getRefCountData()->unref();
        }
    }

    T* m_ptr = nullptr;
};

} // namespace Qv
