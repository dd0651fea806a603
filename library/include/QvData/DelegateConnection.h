#pragma once

#include "Qv/LivePointer.h"
#include "Qv/QvRefCount.h"

#include <atomic>
#include <functional>

namespace QvData {

namespace implementation {

/// One registration with a Delegate, whatever its argument. The delegate holds the only lasting strong reference.
class NoTypeDelegateCB : public Qv::QvRefCount
{
public:
    ~NoTypeDelegateCB() override = 0;

    /// Registrations are told apart by identity: two are never equal.
    virtual bool operator==(NoTypeDelegateCB const& other) const;

    /// False while the observer is muted and once it is removed.
    std::atomic<bool> m_connected = true;
    std::function<void()> m_remove;
};

} // namespace implementation

/// The handle of a registration with a Delegate. Copies act on the same registration. Dropping a handle leaves the
/// observer registered; a handle whose registration is gone does nothing.
class DelegateConnection
{
public:
    DelegateConnection() = default;
    explicit DelegateConnection(implementation::NoTypeDelegateCB* registration);

    /// Calls the observer again after disconnect(), at its old place in the order.
    void connect() const;
    /// Mutes the observer.
    void disconnect() const;
    /// Ends the registration.
    void destroy() const;

    bool isRegistered() const { return m_registration.get() != nullptr; }

    bool isConnected() const;

private:
    Qv::LivePointer<implementation::NoTypeDelegateCB> m_registration;
};

} // namespace QvData
