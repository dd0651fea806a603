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
    // Moved out first: destroying a callback may destroy objects that call this list.
    auto const registrations = std::exchange(m_registrations, {});
}

} // namespace QvSim
