#include "QvData/DelegateConnection.h"

#include "QvData/Delegate.h"

namespace QvData {

implementation::NoTypeDelegateCB::~NoTypeDelegateCB() = default;

bool implementation::NoTypeDelegateCB::operator==(NoTypeDelegateCB const&) const
{
    return false;
}

DelegateConnection::DelegateConnection(implementation::NoTypeDelegateCB* registration)
    : m_registration(registration)
{
}

void DelegateConnection::connect() const
{
    if (auto const registration = m_registration.lock()) {
        registration->m_connected = true;
    }
}

void DelegateConnection::disconnect() const
{
    if (auto const registration = m_registration.lock()) {
        registration->m_connected = false;
    }
}

void DelegateConnection::destroy() const
{
    if (auto const registration = m_registration.lock()) {
        // A copy: the delegate may take the function away while it runs.
        if (auto const remove = registration->m_remove) {
            remove();
        }
    }
}

bool DelegateConnection::isConnected() const
{
    auto const registration = m_registration.lock();
    return registration && registration->m_connected;
}

template class Delegate<FieldBase const&>;
template class Delegate<std::string const&>;

} // namespace QvData
