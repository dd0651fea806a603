/*
 * Carries values from the fields that a proxy links to into one plain field, the mirror of the
 * connection from field to proxy. Its starting constructor calls start() after construction of the
 * base, so that the virtual _onProxyChange() arrives here and rebinds with the links as sources.
 */
#include "Qv/ProxyToFieldBaseConnection.h"

#include "QvData/Proxy.h"

namespace Qv {

ProxyToFieldBaseConnection::ProxyToFieldBaseConnection(QvData::Proxy* source, QvData::FieldBase* sink, bool feedback)
    : ProxyToFieldBaseConnection(source, sink, feedback, Resting())
{
    start();
}

ProxyToFieldBaseConnection::ProxyToFieldBaseConnection(
    QvData::Proxy* source, QvData::FieldBase* sink, bool feedback, Resting)
    : ProxyConnection(source, sink, feedback)
{
}

ProxyToFieldBaseConnection::~ProxyToFieldBaseConnection()
{
    _removeFromSorter();
}

char const* ProxyToFieldBaseConnection::getClassName() const
{
    return "ProxyToFieldBaseConnection";
}

QvData::FieldBase* ProxyToFieldBaseConnection::getSource() const
{
    return m_proxy;
}

QvData::FieldBase* ProxyToFieldBaseConnection::getSink() const
{
    return m_field;
}

void ProxyToFieldBaseConnection::_onProxyChange()
{
    rebind(false);
}

} // namespace Qv
