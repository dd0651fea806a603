#pragma once

#include "events/EventListener.h"

#include <vector>

namespace QvSim {

/// Keeps many registrations and ends them together, at the latest in its destructor.
class EventListenerList
{
public:
    EventListenerList() = default;
    explicit EventListenerList(Qv::QvSmartPtr<Qv::QvRefCount> const& registration);

    EventListenerList& operator<<(EventListener const& listener);
    void unregister();

private:
    std::vector<Qv::QvSmartPtr<Qv::QvRefCount>> m_registrations;
};

} // namespace QvSim
