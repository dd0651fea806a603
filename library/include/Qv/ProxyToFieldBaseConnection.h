#pragma once

#include "Qv/ProxyConnection.h"

namespace Qv {

/// Lets every field that a proxy links to drive one field; the last change wins.
class ProxyToFieldBaseConnection : public ProxyConnection
{
public:
    ProxyToFieldBaseConnection(QvData::Proxy* source, QvData::FieldBase* sink, bool feedback);
    ~ProxyToFieldBaseConnection() override;

    char const* getClassName() const override;
    QvData::FieldBase* getSource() const override;
    QvData::FieldBase* getSink() const override;
    void _onProxyChange() override;

private:
    friend class QvConnectionFactory;

    ProxyToFieldBaseConnection(QvData::Proxy* source, QvData::FieldBase* sink, bool feedback, Resting);
};

} // namespace Qv
