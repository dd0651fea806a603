#include "events/EventListenerList.h"

#include <utility>

namespace QvSim {

EventListenerList::EventListenerList(Qv::QvSmartPtr<Qv::QvRefCount> const& registration)
    : m_registrations{registration}
{
}

EventListenerList& EventListenerList::operator<<(EventListener const& listener)
{
    m_registrations.push_back(listener.m_registration);
    return *this;
}

void EventListenerList::unregister()
{
    // What a callback held may reach this list again while it goes.
    auto const registrations = std::exchange(m_registrations, {});
}

} // namespace QvSim
