#pragma once

#include "QvData/FieldArray.h"
#include "connections/ConnectionData.h"

#include <memory>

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
    void _notifyChanged(QvData::FieldBase const& source) const override;
    void _notifyPropertyChangedToParents(QvData::FieldBase const& source) const override;

    /// For an index of records by their sinks: the record clears the flag when it gets another sink, name or place and
    /// when it goes, whether its observers are called or not.
    void _setIndexFlag(std::shared_ptr<bool> const& isValid) { m_isIndexValid = isValid; }

private:
    void leaveIndex() const;

    mutable std::shared_ptr<bool> m_isIndexValid;
};

} // namespace QvContent

extern template class QvData::FieldArray<QvContent::ConnectionContainerData>;
