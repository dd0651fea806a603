#include "application/QvApplication.h"
#include "events/EventManagerInternal.h"

// In a file of their own, because services and tests without an application use these ids.
namespace QvSim {

EventId const QvApplication::kStopApplicationEvent = EventManagerInternal::createInternalEventId("QvApplication: Stop");
EventId const QvApplication::kRequestChangeFrameRateEvent =
    EventManagerInternal::createInternalEventId("QvApplication: Change Frame Rate");
EventId const QvApplication::kRequestSetSyncModeEvent =
    EventManagerInternal::createInternalEventId("QvApplication: Set Sync Mode");
EventId const QvApplication::kSyncModeChangedEvent =
    EventManagerInternal::createInternalEventId("QvApplication: Sync Mode changed");
EventId const QvApplication::kNewNetworkApplicationAddedEvent =
    EventManagerInternal::createInternalEventId("QvApplication: New Application joined");

} // namespace QvSim
