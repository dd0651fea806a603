#pragma once

namespace QvSim {

class QvSimEvent;

/// Hears the events that the dispatcher delivers, on the thread that delivers them. The dispatcher does not own its
/// listeners: they unregister before they go.
class QvSimEventListener
{
public:
    virtual ~QvSimEventListener() = default;

    virtual void listenEvent(QvSimEvent const& event) = 0;
};

} // namespace QvSim
