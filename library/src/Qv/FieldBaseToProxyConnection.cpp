/*
 * Carries a plain field's value to the fields that a proxy links to. The base class keeps the
 * inner connections; this class supplies the direction, with links as sinks.
 */
#include "Qv/FieldBaseToProxyConnection.h"

#include "QvData/Proxy.h"
#include "QvPlatform/QvAssert.h"

namespace Qv {

FieldBaseToProxyConnection::FieldBaseToProxyConnection(QvData::FieldBase* source, QvData::Proxy* sink, bool feedback)
    : FieldBaseToProxyConnection(source, sink, feedback, Resting())
{
    // Called once the delegated constructor is done, so that the virtual _onProxyChange() reaches
    // this class. The Resting constructor leaves this call to its user.
    start();
}

FieldBaseToProxyConnection::FieldBaseToProxyConnection(
    QvData::FieldBase* source, QvData::Proxy* sink, bool feedback, Resting)
    : ProxyConnection(sink, source, feedback)
{
    QvAssertImplementation("library/src/Qv/FieldBaseToProxyConnection", __LINE__,
        source && source->getType() != QvData::Types::kProxyType,
        "FieldBaseToProxyConnection: the source cannot be a proxy.\n", 999);
}

FieldBaseToProxyConnection::~FieldBaseToProxyConnection()
{
    // Done here because in the base destructor virtual calls no longer reach this class.
    _removeFromSorter();
}

char const* FieldBaseToProxyConnection::getClassName() const
{
    return "FieldBaseToProxyConnection";
}

QvData::FieldBase* FieldBaseToProxyConnection::getSource() const
{
    return m_field;
}

QvData::FieldBase* FieldBaseToProxyConnection::getSink() const
{
    return m_proxy;
}

void FieldBaseToProxyConnection::_onProxyChange()
{
    rebind(true);
}

} // namespace Qv
