#pragma once

#include "Qv/LivePointer.h"
#include "Qv/QvArray.h"
#include "Qv/QvSmartPtr.h"
#include "QvData/DelegateConnection.h"
#include "QvData/NotificationScope.h"
#include "QvData/WholeWork.h"
#include "QvPlatform/Mutex.h"

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <string>
#include <type_traits>
#include <utility>
#include <vector>

namespace QvData {

class FieldBase;

namespace implementation {

template <class Arg>
class BaseDelegateCB : public NoTypeDelegateCB
{
public:
    /// A new record of the same observer, connected and registered nowhere.
    virtual BaseDelegateCB* clone() = 0;
    virtual void invoke(Arg argument) = 0;
};

template <class Arg, class F>
class DelegateCBFunctor final : public BaseDelegateCB<Arg>
{
public:
    explicit DelegateCBFunctor(F functor)
        : m_functor(std::move(functor))
    {
    }

    BaseDelegateCB<Arg>* clone() override { return new DelegateCBFunctor(m_functor); }

    void invoke(Arg argument) override
    {
        if (this->m_connected) {
            m_functor(argument);
        }
    }

private:
    F m_functor;
};

} // namespace implementation

/// An ordered list of observers, called with one argument. Its owner calls it from one thread at a time; observers are
/// added and removed from any thread, also from inside a call. An observer added during a call is first called by the
/// next outermost one. A call allocates nothing and takes no lock unless the list has changed since the last one.
///
/// An observer may destroy the delegate, or the field that the call is about: then the others are not called.
template <class Arg>
class Delegate
{
public:
    Delegate() = default;
    Delegate(Delegate const&) = delete;
    Delegate& operator=(Delegate const&) = delete;
    virtual ~Delegate();

    /// Registers an observer behind the others. The same function may be registered several times.
    template <class F>
    DelegateConnection add(F observer);

    /// An exception of an observer reaches the caller; the observers behind it are called only within a WholeWork.
    void operator()(Arg argument) const;

    /// A call would do nothing. For the thread that makes the calls: the answer takes no lock.
    bool callsNobody() const { return m_snapshot.empty() && !m_dirty; }

    /// No observer is connected: muted ones do not count.
    bool empty() const;
    /// An observer is registered, connected or muted.
    bool hasRegistrations() const;

    void clear();

    /// Called with the lock held whenever a removal leaves no registration. Set by the owner before it is needed.
    void setOnEmpty(std::function<void()> onEmpty) { m_onEmpty = std::move(onEmpty); }

private:
    using Record = implementation::BaseDelegateCB<Arg>;
    class Call;

    void remove(Record* record);
    void rebuildSnapshot() const;

    Qv::QvArray<Qv::QvSmartPtr<Record>> m_callbacks;
    mutable QvPlatform::Mutex m_mutex;
    mutable std::vector<Qv::LivePointer<Record>> m_snapshot;
    mutable std::atomic<bool> m_dirty = false;
    mutable std::uint32_t m_callDepth = 0;
    std::function<void()> m_onEmpty;
};

template <class Arg>
Delegate<Arg>::~Delegate()
{
    NotificationScope::reportEnd(this);
    m_onEmpty = nullptr;
    // A record that is being called lives longer than the delegate, also one that was removed. Without this its handle
    // would call remove() of the dead delegate.
    for (auto const& record : m_callbacks) {
        record->m_remove = nullptr;
    }
    for (auto const& entry : m_snapshot) {
        if (auto const record = entry.lock()) {
            record->m_remove = nullptr;
        }
    }
    clear();
}

template <class Arg>
template <class F>
DelegateConnection Delegate<Arg>::add(F observer)
{
    Qv::QvSmartPtr<Record> record(new implementation::DelegateCBFunctor<Arg, F>(std::move(observer)));
    Record* const identity = record.get();
    record->m_remove = [this, identity] { remove(identity); };

    std::lock_guard lock(m_mutex);
    m_callbacks.push_back(record);
    m_dirty = true;
    return DelegateConnection(identity);
}

template <class Arg>
void Delegate<Arg>::remove(Record* record)
{
    Qv::QvSmartPtr<Record> const released(record);
    std::lock_guard lock(m_mutex);
    // Nothing is erased when the observer was removed before: m_onEmpty must not run a second time then.
    if (m_callbacks.eraseOnce(released)) {
        // A call that runs the observer now keeps its record alive: without this, an inner call would run it again.
        record->m_connected = false;
        m_dirty = true;
        if (m_callbacks.empty() && m_onEmpty) {
            m_onEmpty();
        }
    }
}

template <class Arg>
void Delegate<Arg>::clear()
{
    // The list is emptied first: the destructor of an observer may end other registrations of this delegate.
    Qv::QvArray<Qv::QvSmartPtr<Record>> released;
    std::lock_guard lock(m_mutex);
    if (m_callbacks.empty()) {
        return;
    }
    std::swap(released, m_callbacks);
    for (auto const& record : released) {
        record->m_connected = false;
    }
    m_dirty = true;
    if (m_onEmpty) {
        m_onEmpty();
    }
}

template <class Arg>
bool Delegate<Arg>::empty() const
{
    std::lock_guard lock(m_mutex);
    for (auto const& record : m_callbacks) {
        if (record->m_connected) {
            return false;
        }
    }
    return true;
}

template <class Arg>
bool Delegate<Arg>::hasRegistrations() const
{
    std::lock_guard lock(m_mutex);
    return !m_callbacks.empty();
}

template <class Arg>
void Delegate<Arg>::rebuildSnapshot() const
{
    std::lock_guard lock(m_mutex);
    m_snapshot.clear();
    m_snapshot.reserve(m_callbacks.size());
    for (auto const& record : m_callbacks) {
        m_snapshot.emplace_back(record.get());
    }
    m_dirty = false;
}

/// One call under way.
template <class Arg>
class Delegate<Arg>::Call : public NotificationScope
{
public:
    Call(Delegate const& delegate, std::remove_reference_t<Arg> const& argument)
        : NotificationScope(&delegate, std::addressof(argument))
        , m_delegate(delegate)
    {
        ++m_delegate.m_callDepth;
    }

    ~Call()
    {
        if (ownerLives()) {
            --m_delegate.m_callDepth;
        }
    }

private:
    Delegate const& m_delegate;
};

template <class Arg>
void Delegate<Arg>::operator()(Arg argument) const
{
    if (m_callDepth == 0 && m_dirty) {
        rebuildSnapshot();
    }

    Call const call(*this, argument);
    for (auto const& entry : m_snapshot) {
        if (auto const record = entry.lock()) {
            WholeWork::callObserver([&] { record->invoke(argument); });
        }
        if (!call.goesOn()) {
            return;
        }
    }
}

extern template class Delegate<FieldBase const&>;
extern template class Delegate<std::string const&>;

} // namespace QvData
