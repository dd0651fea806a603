#pragma once

#include "Qv/ProxyConnection.h"

namespace Qv {

/// Lets a field drive every field that a proxy links to.
class FieldBaseToProxyConnection : public ProxyConnection
{
public:
    FieldBaseToProxyConnection(QvData::FieldBase* source, QvData::Proxy* sink, bool feedback);
    ~FieldBaseToProxyConnection() override;

    char const* getClassName() const override;
    QvData::FieldBase* getSource() const override;
    QvData::FieldBase* getSink() const override;
    void _onProxyChange() override;

private:
    friend class QvConnectionFactory;

    FieldBaseToProxyConnection(QvData::FieldBase* source, QvData::Proxy* sink, bool feedback, Resting);
};

} // namespace Qv
