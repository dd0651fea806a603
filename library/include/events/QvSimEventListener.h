#pragma once

namespace QvSim {

class QvSimEvent;

/// Hears the events that the dispatcher delivers, on the thread that delivers them. The dispatcher does not own its
/// listeners: they unregister before they go, and not while another thread delivers to them. A listener unregistered
/// during a delivery still hears that event, unless it dies.
class QvSimEventListener
{
public:
    virtual ~QvSimEventListener();

    virtual void listenEvent(QvSimEvent const& event) = 0;
};

} // namespace QvSim
