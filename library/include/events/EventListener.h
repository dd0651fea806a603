#pragma once

#include "Qv/QvRefCount.h"
#include "Qv/QvSmartPtr.h"

namespace QvSim {

/// Keeps a callback registered with an event manager. The callback is removed when the last copy of this handle is
/// destroyed.
///
/// Any thread may destroy the last copy, which waits until no other thread is in the callback. So the thread must not
/// hold a lock that the callback needs, and the callback must not wait for the thread.
class EventListener
{
public:
    EventListener() = default;
    explicit EventListener(Qv::QvSmartPtr<Qv::QvRefCount> const& registration);

    void unregister();

private:
    friend class EventListenerList;

    Qv::QvSmartPtr<Qv::QvRefCount> m_registration;
};

} // namespace QvSim
