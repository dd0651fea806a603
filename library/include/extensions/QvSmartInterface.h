#pragma once

#include "Qv/QvArray.h"
#include "Qv/QvSmartPtr.h"
#include "extensions/ImplementationAs.h"
#include "extensions/QvExtension.h"
#include "objects/ExtensionTree.h"
#include "objects/QvObject.h"

#include <cstddef>
#include <functional>
#include <type_traits>
#include <utility>

namespace QvSim {

/// Reaches the implementation of an extension as a T and keeps the extension alive. Empty when the implementation is no
/// T.
///
/// Handles may be copied and dropped on any thread; a handle is bound to an extension on the thread that owns the
/// content. Like every strong pointer, a handle that is the first owner of an extension deletes it at its own end. To
/// ask what an extension is, use implementationAs.
template <class T>
class QvSmartInterface
{
public:
    QvSmartInterface() = default;

    QvSmartInterface(QvExtension* extension) { bind(extension, implementationAs<T>(extension)); }

    template <class U>
    requires std::is_base_of_v<QvExtension, U> QvSmartInterface(Qv::QvSmartPtr<U> const& extension)
        : QvSmartInterface(static_cast<QvExtension*>(extension.get()))
    {
    }

    /// Asks the other handle's implementation for a T.
    template <class U>
    requires(!std::is_same_v<U, T>) QvSmartInterface(QvSmartInterface<U> const& other)
        : QvSmartInterface(other.getExtension())
    {
    }

    QvSmartInterface(T* implementation)
    {
        if (IExtension* const base = asExtensionInterface(implementation)) {
            bind(base->getProxy(), implementation);
        }
    }

    QvSmartInterface(QvSmartInterface const&) = default;

    QvSmartInterface(QvSmartInterface&& other) noexcept
        : m_extension(std::move(other.m_extension))
        , m_object(std::move(other.m_object))
        , m_interface(std::exchange(other.m_interface, nullptr))
    {
    }

    /// The former extension is released last: code that runs at its end finds the handle in its new state.
    QvSmartInterface& operator=(QvSmartInterface other) noexcept
    {
        std::swap(m_extension, other.m_extension);
        std::swap(m_object, other.m_object);
        std::swap(m_interface, other.m_interface);
        return *this;
    }

    QvSmartInterface& operator=(QvExtension* extension)
    {
        if (extension != m_extension.get()) {
            *this = QvSmartInterface(extension);
        }
        return *this;
    }

    T* get() const { return m_interface; }

    T* operator->() const { return m_interface; }

    T& operator*() const { return *m_interface; }

    bool isValid() const { return m_interface != nullptr; }

    explicit operator bool() const { return isValid(); }

    QvExtension* getExtension() const { return m_extension.get(); }

    /// The extension as an object; null when it is none.
    QvObject* getObject() const { return m_object.get(); }

    friend bool operator==(QvSmartInterface const& left, QvSmartInterface const& right)
    {
        return left.m_interface == right.m_interface;
    }

    friend bool operator<(QvSmartInterface const& left, QvSmartInterface const& right)
    {
        return std::less<T*>()(left.m_interface, right.m_interface);
    }

private:
    static IExtension* asExtensionInterface(T* implementation)
    {
        if constexpr (std::is_base_of_v<IExtension, T>) {
            return implementation;
        } else {
            return dynamic_cast<IExtension*>(implementation);
        }
    }

    void bind(QvExtension* extension, T* implementation)
    {
        if (!extension || !implementation) {
            return;
        }
        // An extension that is being destroyed gives no reference: the handle must not point into it.
        m_extension = extension;
        if (m_extension) {
            m_object = extension->toObject();
            m_interface = implementation;
        }
    }

    Qv::QvSmartPtr<QvExtension> m_extension;
    Qv::QvSmartPtr<QvObject> m_object;
    T* m_interface = nullptr;
};

template <class T>
Qv::QvArray<QvSmartInterface<T>> QvObject::findExtensionsByType(bool recursive) const
{
    Qv::QvArray<QvSmartInterface<T>> found;
    auto const collect = [&](QvExtension* extension) {
        if (implementationAs<T>(extension)) {
            found.push_back(QvSmartInterface<T>(extension));
        }
    };
    for (std::size_t i = 0; i < getExtensionCount(); ++i) {
        if (recursive) {
            visitExtensions(getExtension(i), collect);
        } else {
            collect(getExtension(i));
        }
    }
    return found;
}

} // namespace QvSim
