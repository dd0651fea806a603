#pragma once

#include "Qv/QvRefCount.h"
#include "Qv/QvSmartPtr.h"

#include <functional>
#include <memory>
#include <utility>

namespace Qv {

/// Observes a counted object (see QvRefCount) without keeping it alive. It is null once the object has started to die,
/// and may run a callback at that moment. One thread at a time uses a pointer, while the last release of the object may
/// happen on any other: lock() then answers either the live object or null.
template <class T>
class QvWeakPtr : public QvRefCount::Subscriber
{
public:
    QvWeakPtr() = default;

    /// The object must be alive (or on its way down on this very thread, which leaves the pointer null).
    QvWeakPtr(T* object) { observe(object); }

    template <PointsToA<T> U>
    QvWeakPtr(QvSmartPtr<U> const& object)
        : QvWeakPtr(static_cast<T*>(object.get()))
    {
    }

    /// The copy has no callback.
    QvWeakPtr(QvWeakPtr const& other)
        : QvRefCount::Subscriber()
    {
        observe(other.m_refCountData, other.m_ptr);
    }

    /// Takes over the callback and the place among the observers.
    QvWeakPtr(QvWeakPtr&& other) noexcept { takeOver(other); }

    ~QvWeakPtr() override { stopObserving(); }

    /// The callback stays and now watches the new object.
    QvWeakPtr& operator=(T* object)
    {
        if (!object || object->_getRefCountData() != m_refCountData) {
            stopObserving();
            observe(object);
        }
        return *this;
    }

    template <PointsToA<T> U>
    QvWeakPtr& operator=(QvSmartPtr<U> const& object)
    {
        return *this = static_cast<T*>(object.get());
    }

    /// The callback stays and now watches the other's object.
    QvWeakPtr& operator=(QvWeakPtr const& other)
    {
        if (other.m_refCountData != m_refCountData) {
            stopObserving();
            observe(other.m_refCountData, other.m_ptr);
        }
        return *this;
    }

    /// Takes over the callback and the place among the observers.
    QvWeakPtr& operator=(QvWeakPtr&& other) noexcept
    {
        if (this != &other) {
            stopObserving();
            takeOver(other);
        }
        return *this;
    }

    /// The live object, kept alive by the result, or null.
    QvSmartPtr<T> lock() const noexcept
    {
        // While the reference is held nobody writes m_ptr; without it the releasing thread may.
        return m_refCountData && m_refCountData->ref() ? QvSmartPtr<T>::adopt(m_ptr) : QvSmartPtr<T>();
    }

    bool valid() const noexcept { return m_refCountData && !m_refCountData->isDeleted(); }

    /// The object without a reference: for callers who know that no other thread releases it meanwhile.
    T* get() const noexcept { return valid() ? m_ptr : nullptr; }

    explicit operator bool() const noexcept { return valid(); }

    void notifyDeleted() override
    {
        // The callback may point this pointer elsewhere or destroy it: nothing of it is touched after the call.
        T* const object = std::exchange(m_ptr, nullptr);
        if (m_onDeleted) {
            auto const onDeleted = m_onDeleted;
            m_refCountData->runCallback(this, [&] { onDeleted(object); });
        }
    }

private:
    void observe(T* object)
    {
        if (object) {
            observe(object->_getRefCountData(), object);
        }
    }

    /// `object` may be a member of another weak pointer, which the last release sets to null: it is read under the lock
    /// of the block.
    ///
    /// The rest of the class relies on this: a block is held from a successful registration on, and until the pointer
    /// is set to something else. A live block therefore means that m_ptr is set.
    void observe(std::shared_ptr<QvRefCount::RefCountData> const& block, T* const& object)
    {
        if (block && block->subscribe([&] {
                block->m_subscribers.push_back(this);
                m_ptr = object;
            })) {
            m_refCountData = block;
        }
    }

    void takeOver(QvWeakPtr& other)
    {
        m_refCountData = std::move(other.m_refCountData);
        auto const takeContents = [&] {
            m_ptr = std::exchange(other.m_ptr, nullptr);
            m_onDeleted = std::exchange(other.m_onDeleted, nullptr);
        };
        if (m_refCountData) {
            m_refCountData->replaceSubscriber(&other, this, takeContents);
        } else {
            takeContents();
        }
    }

    void stopObserving()
    {
        if (m_refCountData) {
            m_refCountData->removeQvRefCountSubscriber(this);
            m_ptr = nullptr;
            m_refCountData.reset();
        }
    }

    T* m_ptr = nullptr;

public:
    /// Called with the dying object, which is still whole, on the thread that releases it last and under no lock. Must
    /// not throw. The end of this pointer waits for a call on another thread.
    std::function<void(T*)> m_onDeleted;

private:
    std::shared_ptr<QvRefCount::RefCountData> m_refCountData;
};

} // namespace Qv
