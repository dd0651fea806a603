#pragma once

#include "Qv/QvWeakPtr.h"
#include "QvData/FieldBase.h"

#include <functional>
#include <utility>

namespace QvData {

/// A handle to a field that does not keep it alive: it answers null once the field is destroyed, and may run a function
/// at that moment. One thread at a time uses a reference.
///
/// References compare by the address that they were given, whether the field lives or not, so that they serve as keys.
/// Before you insert one into a set or map, replace an equal entry whose field is gone: a new field may stand at the
/// same address.
template <class T>
class Reference
{
public:
    Reference() = default;

    Reference(T* field)
        : m_sentinel(sentinelOf(field))
        , m_field(field)
    {
    }

    /// The copy has no invalid notifier.
    Reference(Reference const& other)
        : m_sentinel(other.m_sentinel)
        , m_field(other.m_field)
    {
    }

    /// Takes over the invalid notifier as well.
    Reference(Reference&& other) noexcept
        : m_sentinel(std::move(other.m_sentinel))
        , m_field(std::exchange(other.m_field, nullptr))
    {
        setInvalidNotifier(std::exchange(other.m_invalidNotifier, nullptr));
    }

    ~Reference()
    {
        // Waits while the thread that destroys the field is calling the notifier.
        m_sentinel = nullptr;
    }

    /// Keeps its own invalid notifier.
    Reference& operator=(Reference const& other)
    {
        if (this != &other) {
            m_sentinel = other.m_sentinel.valid() ? other.m_sentinel.get() : nullptr;
            m_field = other.m_field;
        }
        return *this;
    }

    Reference& operator=(Reference&& other) noexcept
    {
        if (this != &other) {
            m_sentinel = std::move(other.m_sentinel);
            m_field = std::exchange(other.m_field, nullptr);
            setInvalidNotifier(std::exchange(other.m_invalidNotifier, nullptr));
        }
        return *this;
    }

    /// The invalid notifier stays and now watches the new field.
    Reference& operator=(T* field)
    {
        m_sentinel = sentinelOf(field);
        m_field = field;
        return *this;
    }

    /// The function is called once the field dies, on the thread that destroys it. Its argument is an identity only:
    /// the field is half gone. An empty function removes the notifier.
    void setInvalidNotifier(std::function<void(T*)> notifier)
    {
        m_invalidNotifier = std::move(notifier);
        if (m_invalidNotifier) {
            m_sentinel.m_onDeleted = [this](Qv::QvRefCount*) { _onRefCountDeleted(); };
        } else {
            m_sentinel.m_onDeleted = nullptr;
        }
    }

    void _onRefCountDeleted()
    {
        // The notifier may re-point this reference or destroy it: nothing of it is touched after the call.
        auto const notifier = m_invalidNotifier;
        T* const field = m_field;
        if (notifier) {
            notifier(field);
        }
    }

    T* get() const { return m_sentinel.valid() ? m_field : nullptr; }

    T* operator->() const { return get(); }

    T& operator*() const { return *get(); }

    explicit operator bool() const { return get() != nullptr; }

    friend bool operator==(Reference const& left, Reference const& right) { return left.m_field == right.m_field; }

    friend bool operator<(Reference const& left, Reference const& right)
    {
        return std::less<T*>()(left.m_field, right.m_field);
    }

private:
    static Qv::QvRefCount* sentinelOf(T* field)
    {
        FieldBase const* const base = field;
        return base ? base->_getRefCheck() : nullptr;
    }

    Qv::QvWeakPtr<Qv::QvRefCount> m_sentinel;
    T* m_field = nullptr;
    std::function<void(T*)> m_invalidNotifier;
};

extern template class Reference<FieldBase>;
extern template class Reference<FieldBase const>;

} // namespace QvData
