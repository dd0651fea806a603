#pragma once

#include "QvData/FieldArray.h"
#include "connections/ConnectionData.h"

#include <cstddef>
#include <memory>
#include <unordered_map>

namespace QvContent {

class ConnectionContainerData;

/// Records by the hash of their sinks.
using SinkIndex = std::unordered_multimap<std::size_t, ConnectionContainerData const*>;

/// A record of a Connections extension: a connection from an output to an input or a parameter.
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

    /// Equal for records and fields with the same extension and path.
    static std::size_t _hashSink(QvSim::QvExtension const* extension, std::string const& path);
    /// Adds the record to an index by sinks. The record takes itself out when it gets another sink or place and when it
    /// is destroyed, also while its observers are not called.
    void _enterIndex(std::shared_ptr<SinkIndex> const& index);

    bool _isInIndex() const { return m_index != nullptr; }

private:
    void leaveIndex() const;

    mutable std::shared_ptr<SinkIndex> m_index;
    /// The key of the record in m_index.
    std::size_t m_sinkHash = 0;
};

} // namespace QvContent

extern template class QvData::FieldArray<QvContent::ConnectionContainerData>;
