#pragma once

namespace Qv {
class QvConnectionBase;
}

namespace QvData {

/// Hears of connections that are attached to a field or detached from it, on the thread that does so. The code that
/// registers it with FieldBase::registerListener keeps it alive and unregisters it before it goes.
class FieldListener
{
public:
    virtual ~FieldListener() = 0;

    virtual void onIncomingConnectionAdded(Qv::QvConnectionBase* connection);
    virtual void onIncomingConnectionRemoved(Qv::QvConnectionBase* connection);
    virtual void onOutgoingConnectionAdded(Qv::QvConnectionBase* connection);
    virtual void onOutgoingConnectionRemoved(Qv::QvConnectionBase* connection);
};

} // namespace QvData
