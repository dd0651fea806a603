#pragma once

#include "QvData/FieldArray.h"
#include "connections/ConnectionData.h"

namespace QvContent {

/// The record that a Connections extension keeps: it leads from an output to an input or a parameter.
class ConnectionContainerData : public ConnectionData
{
public:
    ConnectionContainerData(Qv::QvID const& id, QvData::Container* parent);
    ~ConnectionContainerData() override;

    using ConnectionData::operator=;

    bool _canCreateConnection(QvData::FieldBase* source, QvData::FieldBase* sink) const override;
    int _getErrorId() const override;
    std::string _getErrorString(int id) const override;
};

} // namespace QvContent

extern template class QvData::FieldArray<QvContent::ConnectionContainerData>;
