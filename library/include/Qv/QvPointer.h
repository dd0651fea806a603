#pragma once

#include "Qv/QvBase.h"
#include "Qv/QvEnumTable.h"
#include "QvPlatform/Log.h"

#include <typeinfo>

namespace Qv {

/// Points to a named object without owning it, and becomes null when the object is destroyed. One thread at a time uses
/// a pointer; that thread, or one that it waits for, also destroys the object.
template <class T>
class QvPointer : public QvBase::Subscriber
{
public:
    QvPointer() = default;

    QvPointer(T* object) { changeTo(object); }

    QvPointer(QvPointer const& other)
        : QvBase::Subscriber()
    {
        point(other.m_target);
    }

    ~QvPointer() override { point(nullptr); }

    QvPointer& operator=(QvPointer const& other)
    {
        changeTo(other.m_target);
        return *this;
    }

    QvPointer& operator=(T* object)
    {
        changeTo(object);
        return *this;
    }

    void notify(int, QvBase*) override { m_target = nullptr; }

    /// An object that is no T makes the pointer null, with a debug message.
    void changeTo(QvBase* object)
    {
        if (object && !dynamic_cast<T*>(object)) {
            reportWrongType(*object);
            object = nullptr;
        }
        point(object);
    }

    T* get() const { return static_cast<T*>(m_target); }

    T* operator->() const { return get(); }

    T& operator*() const { return *get(); }

    explicit operator bool() const { return m_target != nullptr; }

    friend bool operator==(QvPointer const& left, QvPointer const& right) { return left.m_target == right.m_target; }

    friend bool operator==(QvPointer const& left, T const* right) { return left.get() == right; }

private:
    void point(QvBase* target)
    {
        if (m_target) {
            m_target->removeSubscriber(QvBase::eDestroyed, this);
        }
        m_target = target;
        if (m_target) {
            m_target->addSubscriber(QvBase::eDestroyed, this);
        }
    }

    void reportWrongType(QvBase const& object) const
    {
        char const* const name = object.getName().c_str();
        char const* const type = getTypeName(typeid(object));
        if (m_target) {
            LogDebug("QvPointer::changeTo(): Trying to assign [%s] of type [%s] into a QvPointer of type [%s] which "
                     "already contains [%s]. Those two types are incompatible. Setting pointer to NULL instead of "
                     "crashing.\n",
                name, type, getTypeName(typeid(T)), m_target->getName().c_str());
        } else {
            LogDebug("QvPointer::changeTo(): Trying to assign [%s] of type [%s] into a QvPointer of type [%s]. Those "
                     "two types are incompatible. Setting pointer to NULL instead of crashing.\n",
                name, type, getTypeName(typeid(T)));
        }
    }

    QvBase* m_target = nullptr;
};

} // namespace Qv
