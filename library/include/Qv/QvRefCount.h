#pragma once

#include "Qv/FindFromEnds.h"
#include "Qv/QvArray.h"
#include "QvPlatform/Log.h"
#include "QvPlatform/Mutex.h"

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <utility>

namespace Qv {

/// Base of every object that several owners share (QvSmartPtr) or that others observe (QvWeakPtr). The release of the
/// last strong reference tells the observers and deletes the object, on the thread that makes it. Pointers to one
/// object may be made, copied and dropped on any thread.
///
/// An object that weak pointers observe must die through its last release: deleting it otherwise tells nobody.
class QvRefCount
{
public:
    /// Hears once that the observed object dies. The object is still whole at that moment.
    class Subscriber
    {
    public:
        virtual ~Subscriber() = default;
        virtual void notifyDeleted() = 0;
    };

    class RefCountData;

    QvRefCount();
    /// Counts and observers belong to one object and are never copied.
    QvRefCount(QvRefCount const&);

    QvRefCount& operator=(QvRefCount const&) noexcept { return *this; }

    virtual ~QvRefCount() = 0;

    /// Takes a strong reference. Answers false, and takes none, once the object has started to die.
    bool ref() const noexcept;

    /// The block that outlives the object for as long as a weak pointer knows it.
    std::shared_ptr<RefCountData> const& _getRefCountData() const noexcept { return m_refCountData; }

private:
    std::shared_ptr<RefCountData> m_refCountData;
};

/// The counting block of one object.
///
/// A count that has fallen from one to zero never rises again, which decides every race between the last release and a
/// weak pointer that asks for the object. An object that nobody has owned yet needs another value than zero therefore.
class QvRefCount::RefCountData
{
public:
    explicit RefCountData(QvRefCount* owner) noexcept
        : m_owner(owner)
    {
    }

    RefCountData(RefCountData const&) = delete;
    RefCountData& operator=(RefCountData const&) = delete;

    /// Takes a strong reference unless the object has started to die. Needs no other reference: the block is enough.
    bool ref() noexcept
    {
        std::int32_t count = m_refCount.load(std::memory_order_relaxed);
        do {
            if (count == kReleased) {
                return false;
            }
        } while (!m_refCount.compare_exchange_weak(
            count, count == kNeverOwned ? 1 : count + 1, std::memory_order_acquire, std::memory_order_relaxed));
        return true;
    }

    /// Takes one more strong reference for a caller who holds one.
    void refAgain() noexcept { m_refCount.fetch_add(1, std::memory_order_relaxed); }

    /// Drops a strong reference. The last one tells the observers, in the order of their registration, and deletes the
    /// object; nothing of this block may be used afterwards without a handle of one's own.
    void unref() noexcept
    {
        if (isDeleted() || (m_takeLastReference && (unrefUnlessLast() || m_takeLastReference(*m_owner)))) {
            return;
        }
        _unrefHere();
    }

    /// Asked before the last reference is dropped. With true it takes that reference over, and has _unrefHere() called
    /// on the thread on which the object may die. Until then the object lives as before.
    using TakeLastReference = bool (*)(QvRefCount&);

    /// For the constructor of the object.
    void _setTakeLastReference(TakeLastReference take) noexcept { m_takeLastReference = take; }

    /// As unref(), but the object dies on this thread if the reference is the last one.
    void _unrefHere() noexcept
    {
        if (m_refCount.fetch_sub(1, std::memory_order_acq_rel) == 1) {
            deleteOwner();
        }
    }

    /// The number of strong references.
    std::int32_t getRefCount() const noexcept { return std::max(m_refCount.load(std::memory_order_relaxed), 0); }

    /// The last reference is gone: the object is dying or dead.
    bool isDeleted() const noexcept { return m_deleted.load(std::memory_order_acquire); }

    /// Registers an observer behind the others, once. Answers false when the object has started to die.
    bool addQvRefCountSubscriber(Subscriber* subscriber)
    {
        return subscribe([&] {
            if (std::find(m_subscribers.begin(), m_subscribers.end(), subscriber) == m_subscribers.end()) {
                m_subscribers.push_back(subscriber);
            }
        });
    }

    /// Returns when no other thread is in a callback of the observer.
    void removeQvRefCountSubscriber(Subscriber* subscriber)
    {
        std::unique_lock lock(m_mutex);
        Subscriber** const entry = findFromEnds(m_subscribers.begin(), m_subscribers.end(), subscriber);
        if (entry != m_subscribers.end()) {
            m_subscribers.erase(entry);
        } else if (isDeleted()) {
            lock.unlock();
            waitForCallback(subscriber);
        }
    }

private:
    template <class T>
    friend class QvWeakPtr;

    static constexpr std::int32_t kNeverOwned = -1;
    static constexpr std::int32_t kReleased = 0;

    /// Runs a change of the observers under the lock, unless the object has started to die: then it answers false. An
    /// observer that is registered in time is told, since the last release waits for the lock.
    template <class Change>
    bool subscribe(Change change)
    {
        if (isDeleted()) {
            return false;
        }
        std::lock_guard const lock(m_mutex);
        if (isDeleted()) {
            return false;
        }
        change();
        return true;
    }

    /// Puts another observer in the place of one that moved, and lets it take over the contents under the same lock.
    template <class TakeOver>
    void replaceSubscriber(Subscriber* from, Subscriber* to, TakeOver takeOver)
    {
        std::unique_lock lock(m_mutex);
        Subscriber** const entry = std::find(m_subscribers.begin(), m_subscribers.end(), from);
        if (entry != m_subscribers.end()) {
            *entry = to;
        } else if (isDeleted()) {
            lock.unlock();
            waitForCallback(from);
            lock.lock();
        }
        takeOver();
    }

    /// To be called by an observer that is being notified. The lock is open during the callback, which may need what
    /// another thread holds while that ends an observer of this object.
    void runCallback(Subscriber const* subscriber, std::function<void()> const& callback);
    static void waitForCallback(Subscriber const* subscriber);

    /// In one step: of two threads that drop a reference each, exactly one has the last.
    bool unrefUnlessLast() noexcept
    {
        std::int32_t count = m_refCount.load(std::memory_order_acquire);
        while (count != 1) {
            if (m_refCount.compare_exchange_weak(
                    count, count - 1, std::memory_order_acq_rel, std::memory_order_acquire)) {
                return true;
            }
        }
        return false;
    }

    void deleteOwner() noexcept
    {
        // The lock that the notification takes orders it against registrations.
        m_deleted.store(true, std::memory_order_release);
        notifySubscribers();
        // The object holds this block: both may be gone after this line.
        delete std::exchange(m_owner, nullptr);
    }

    /// Nobody can register any more, but a notification may end other registrations or move observers: the list is read
    /// anew for each. It is reversed first, so that entries are taken from its end and no others shift.
    void notifySubscribers()
    {
        std::lock_guard const lock(m_mutex);
        std::reverse(m_subscribers.begin(), m_subscribers.end());
        while (!m_subscribers.empty()) {
            Subscriber* const subscriber = m_subscribers.back();
            m_subscribers.pop_back();
            subscriber->notifyDeleted();
        }
    }

    std::atomic<std::int32_t> m_refCount{kNeverOwned};
    QvArray<Subscriber*> m_subscribers;
    QvPlatform::Mutex m_mutex;
    std::atomic<bool> m_deleted{false};
    QvRefCount* m_owner;
    TakeLastReference m_takeLastReference = nullptr;
};

inline QvRefCount::QvRefCount()
    : m_refCountData(std::make_shared<RefCountData>(this))
{
}

inline QvRefCount::QvRefCount(QvRefCount const&)
    : QvRefCount()
{
}

inline QvRefCount::~QvRefCount()
{
    if (std::int32_t const count = m_refCountData->getRefCount(); count > 0) {
        LogDebug("QvRefCount: deleting still referenced object (refcount = %d)\n", count);
        LogDebug("QvRefCount: memory corruption is possible.\n");
    }
}

inline bool QvRefCount::ref() const noexcept
{
    return m_refCountData->ref();
}

} // namespace Qv
