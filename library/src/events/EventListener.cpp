/*
 * Keeps a share in a registration; unregister() drops this one, and other copies keep theirs.
 */
#include "events/EventListener.h"

namespace QvSim {

EventListener::EventListener(Qv::QvSmartPtr<Qv::QvRefCount> const& registration)
    : m_registration(registration)
{
}

void EventListener::unregister()
{
    m_registration = nullptr;
}

} // namespace QvSim
