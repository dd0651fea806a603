/*
 * Has the event dispatcher forget a listener in delivery when it is destroyed.
 */
#include "events/QvSimEventListener.h"

#include "events/QvEventDispatcher.h"

namespace QvSim {

QvSimEventListener::~QvSimEventListener()
{
    QvEventDispatcher::_forgetInDelivery(this);
}

} // namespace QvSim
