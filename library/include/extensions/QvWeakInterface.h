#pragma once

#include "Qv/QvWeakPtr.h"
#include "extensions/ImplementationAs.h"
#include "extensions/QvExtension.h"

namespace QvSim {

/// Reaches the implementation of an extension as a T without keeping the extension alive: it is empty as soon as that
/// dies. Bound on the thread that owns the content.
template <class T>
class QvWeakInterface
{
public:
    QvWeakInterface() = default;

    explicit QvWeakInterface(QvExtension* extension) { *this = extension; }

    QvWeakInterface(QvWeakInterface const& other) = default;
    QvWeakInterface(QvWeakInterface&& other) noexcept = default;
    QvWeakInterface& operator=(QvWeakInterface&& other) noexcept = default;

    QvWeakInterface& operator=(QvWeakInterface const& other)
    {
        if (this != &other) {
            m_extension = other.getExtension();
            m_interface = other.get();
        }
        return *this;
    }

    QvWeakInterface& operator=(QvExtension* extension)
    {
        if (extension != getExtension() || !extension) {
            m_interface = implementationAs<T>(extension);
            m_extension = m_interface ? extension : nullptr;
        }
        return *this;
    }

    T* get() const { return m_extension.valid() ? m_interface : nullptr; }

    T* operator->() const { return get(); }

    bool isValid() const { return get() != nullptr; }

    explicit operator bool() const { return isValid(); }

    /// Null for an empty handle.
    QvExtension* getExtension() const { return m_extension.valid() ? m_extension.get() : nullptr; }

    friend bool operator==(QvWeakInterface const& left, QvWeakInterface const& right)
    {
        return left.get() == right.get();
    }

    friend bool operator==(QvWeakInterface const& left, T const* right) { return left.get() == right; }

private:
    Qv::QvWeakPtr<QvExtension> m_extension;
    T* m_interface = nullptr;
};

} // namespace QvSim
