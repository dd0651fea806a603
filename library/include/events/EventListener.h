#pragma once

#include "Qv/QvRefCount.h"
#include "Qv/QvSmartPtr.h"

namespace QvSim {

/// The handle of a registration with an event manager. The registration lives as long as a copy of its handle.
///
/// Any thread may drop the last copy, unless it holds a lock that the callback needs: no other thread is in the
/// callback any more when that returns.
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
