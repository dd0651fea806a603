/*
 * Makes a connection record findable by its sink and narrows which field types it may join. A
 * record stands in a shared index under a hash of its sink extension and path. It takes itself out
 * as soon as either changes, because the hash would no longer match, and returns only when
 * _enterIndex() is called again. Its own error checks come before those of the base class.
 */
#include "connections/ConnectionContainerData.h"

#include "QvData/FieldArray.inl"
#include "connections/ConnectionContainerExtension.h"

#include <algorithm>
#include <functional>

template class QvData::FieldArray<QvContent::ConnectionData>;
template class QvData::FieldArray<QvContent::ConnectionContainerData>;

namespace QvContent {

namespace {

// Kept apart from the base class's ids, which start at 0x10001, because _getErrorString() hands
// ids it does not know on to that class.
enum eContainerError : int
{
    kSourceIsNoOutput = 0x20002,
    kSinkTakesNoInput = 0x20003,
    kSourceFieldNotFound = 0x20004,
    kSinkFieldNotFound = 0x20005,
    kNeitherFieldFound = 0x20006
};

} // namespace

ConnectionContainerData::ConnectionContainerData(Qv::QvID const& id, QvData::Container* parent)
    : ConnectionData(id, parent)
{
    // The index needs to be told of a new sink also while the extension is inactive.
    _setAlwaysCallObservers(m_sinkField, true);
}

ConnectionContainerData::~ConnectionContainerData()
{
    // Out of the index first: observers of the vanishing error may search it and must not meet a
    // half-destroyed record.
    leaveIndex();
    _endError();
}

void ConnectionContainerData::_notifyChanged(QvData::FieldBase const& source) const
{
    if (&source == &m_sinkExtension || &source == &m_sinkField) {
        leaveIndex();
    }
    ConnectionData::_notifyChanged(source);
}

void ConnectionContainerData::_notifyPropertyChangedToParents(QvData::FieldBase const& source) const
{
    if (&source == this) {
        leaveIndex();
    }
    ConnectionData::_notifyPropertyChangedToParents(source);
}

std::size_t ConnectionContainerData::_hashSink(QvSim::QvExtension const* extension, std::string const& path)
{
    return std::hash<std::string>()(path) * 31 + std::hash<QvSim::QvExtension const*>()(extension);
}

void ConnectionContainerData::_enterIndex(std::shared_ptr<SinkIndex> const& index)
{
    // Stored because leaveIndex() runs after the sink has changed, when the old hash can no longer
    // be computed.
    m_sinkHash = _hashSink(getSinkExtension(), m_sinkField.getValue());
    index->emplace(m_sinkHash, this);
    m_index = index;
}

void ConnectionContainerData::leaveIndex() const
{
    if (!m_index) {
        return;
    }
    auto const [first, last] = m_index->equal_range(m_sinkHash);
    // Several records can share a hash, so the entry is picked by address. It must exist for
    // erase(), which holds because m_index is set only together with the emplace.
    m_index->erase(std::find_if(first, last, [this](auto const& entry) { return entry.second == this; }));
    m_index = nullptr;
}

bool ConnectionContainerData::_canCreateConnection(QvData::FieldBase* source, QvData::FieldBase* sink) const
{
    return ConnectionContainerExtension::canConnect(source->getFieldType(), sink->getFieldType());
}

int ConnectionContainerData::_getErrorId() const
{
    QvData::FieldBase const* const source = getSource();
    QvData::FieldBase const* const sink = getSink();
    if (!source) {
        return sink ? kSourceFieldNotFound : kNeitherFieldFound;
    }
    if (!sink) {
        return kSinkFieldNotFound;
    }
    // Wrong types are reported before the base class looks at convertibility and hierarchy: a
    // parameter used as source gives 0x20002 even if its value would convert.
    if (!ConnectionContainerExtension::canBeSource(source->getFieldType())) {
        return kSourceIsNoOutput;
    }
    return ConnectionContainerExtension::canBeSink(sink->getFieldType()) ? ConnectionData::_getErrorId()
                                                                         : kSinkTakesNoInput;
}

std::string ConnectionContainerData::_getErrorString(int id) const
{
    switch (id) {
    case kSourceIsNoOutput:
        return "Invalid Connection: source is not an output";
    case kSinkTakesNoInput:
        return "Invalid Connection: sink is not an input or parameter";
    case kSourceFieldNotFound:
        return "Invalid Connection: Source field not found";
    case kSinkFieldNotFound:
        return "Invalid Connection: Sink field not found";
    case kNeitherFieldFound:
        return "Invalid Connection: Source and sink fields not found";
    default:
        return ConnectionData::_getErrorString(id);
    }
}

} // namespace QvContent
