#pragma once

namespace QvSim {

class QvSimEvent;

/// Is called for the events that the dispatcher delivers, on the thread that delivers them. The dispatcher does not own
/// its listeners: they have to unregister before they are destroyed, and not while another thread delivers to them. A
/// listener unregistered during a delivery still gets that event, unless it is destroyed.
class QvSimEventListener
{
public:
    virtual ~QvSimEventListener();

    virtual void listenEvent(QvSimEvent const& event) = 0;
};

} // namespace QvSim
