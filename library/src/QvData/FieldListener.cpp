/*
 * Does nothing on each connection event by default, so a listener need supply code just for the
 * events that concern it.
 */
#include "QvData/FieldListener.h"

namespace QvData {

FieldListener::~FieldListener() = default;

void FieldListener::onIncomingConnectionAdded(Qv::QvConnectionBase*) {}

void FieldListener::onIncomingConnectionRemoved(Qv::QvConnectionBase*) {}

void FieldListener::onOutgoingConnectionAdded(Qv::QvConnectionBase*) {}

void FieldListener::onOutgoingConnectionRemoved(Qv::QvConnectionBase*) {}

} // namespace QvData
