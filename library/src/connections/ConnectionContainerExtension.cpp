/*
 * Owns a list of connection records and keeps it in step with the life of its extension:
 * activation, a new owner, loading and synchronizing refresh or restore the records, and removal
 * from the owner disconnects them. Records are looked up through an index of sinks that is filled
 * only on demand, since records drop out of it by themselves when their sink changes. Creating a
 * connection searches there first, so that an existing pair is reused instead of stored twice.
 */
#include "connections/ConnectionContainerExtension.h"

#include "Qv/QvConnection.h"
#include "QvPlatform/Log.h"
#include "application/ApplicationContext.h"
#include "connections/ConnectionHierarchyValidator.h"
#include "connections/ConnectionRecords.h"
#include "extensions/QvExtension.h"
#include "extensions/QvWeakInterface.h"
#include "extensions/TypeUuids.h"
#include "objects/ExtensionTree.h"
#include "objects/QvObject.h"

#include <algorithm>
#include <stdexcept>

namespace QvContent {

QvSim::QvFactoryKey const ConnectionContainerExtension::kFactoryKey{
    QvSim::QvUuid(QvSim::TypeUuids::kConnections), "Content", "Connections", "QvFoundationPlugin"};

namespace {

constexpr int kInterfaceVersion = 620150820;

} // namespace

ConnectionContainerExtension::ConnectionContainerExtension(QvSim::QvExtension* proxy)
    : IExtension(proxy, kInterfaceVersion)
    , m_connections("Connections", proxy->getParameterContainer())
{
}

ConnectionContainerExtension::~ConnectionContainerExtension()
{
    // The validator was given a pointer to m_connections, so it is released while the list still
    // exists.
    m_validator = nullptr;
}

void ConnectionContainerExtension::onActive()
{
    _refreshConnections();
}

void ConnectionContainerExtension::onInactive()
{
    // The extension may be gone by the time the deferred call runs, hence the weak handle and the
    // test inside.
    QvSim::QvWeakInterface<ConnectionContainerExtension> const self(getProxy());
    getApplicationContext().executeLater([self] {
        if (self) {
            self->_refreshConnections();
        }
    });
}

void ConnectionContainerExtension::onAddToOwner(QvSim::QvObject* owner)
{
    m_validator = new ConnectionHierarchyValidator(owner, &m_connections);
    // The owner decides which ends are allowed: a record connects only extensions at or below it,
    // so the records have to be looked at again under the new one.
    _refreshConnections();
}

void ConnectionContainerExtension::onRemoveFromOwner(QvSim::QvObject*)
{
    disconnectRecords(m_connections);
    m_validator = nullptr;
}

void ConnectionContainerExtension::onSynchronized(QvSim::IExtension const& source)
{
    if (auto const* const other = dynamic_cast<ConnectionContainerExtension const*>(&source)) {
        refreshCopiedRecords(m_connections, other->m_connections);
    }
}

void ConnectionContainerExtension::_refreshConnections()
{
    refreshRecords(m_connections);
}

void ConnectionContainerExtension::onLoading(QvData::Container& data, int)
{
    data.removeField("Errors");
    // First half of loading, completed by restoreRecords() in onLoaded(). A record that awaits
    // restoring skips its updates, so its stored paths are not searched before they can be
    // translated for newer versions.
    awaitRecords(m_connections, data["Parameters"][m_connections.getID()]);
}

void ConnectionContainerExtension::onLoaded(std::istream&, int)
{
    restoreRecords(m_connections);
}

/// Searches from the end, because new records stand behind the others.
void ConnectionContainerExtension::updateIndex()
{
    // Equal sizes mean that the index is complete, as it holds each record of this list at most
    // once. With 100 records of which the last two are new, the index has 98 entries and the loop
    // ends after two steps; if record 0 has dropped out instead, it walks through all 100.
    for (std::size_t i = m_connections.size(); i > 0 && m_recordsBySink->size() < m_connections.size(); --i) {
        ConnectionContainerData& record = m_connections[i - 1];
        if (!record._isInIndex()) {
            record._enterIndex(m_recordsBySink);
        }
    }
}

ConnectionContainerData const* ConnectionContainerExtension::findRecord(
    QvData::FieldBase const& source, QvData::FieldBase const& sink)
{
    updateIndex();
    auto const [first, last] =
        m_recordsBySink->equal_range(ConnectionContainerData::_hashSink(sink.getOwnerExtension(), sink.getPath()));
    // The hash only narrows the search: other sinks may collide with it, and records with the same
    // sink but another source share it. Comparing the resolved fields decides.
    auto const found = std::find_if(first, last,
        [&](auto const& entry) { return entry.second->getSink() == &sink && entry.second->getSource() == &source; });
    return found != last ? found->second : nullptr;
}

std::uint32_t ConnectionContainerExtension::create(QvData::FieldBase* source, QvData::FieldBase* sink, bool feedback)
{
    // findRecord() takes references, so a null end skips the search. An existing record is
    // returned as it is: a different feedback flag is logged, not applied.
    if (ConnectionContainerData const* const record = source && sink ? findRecord(*source, *sink) : nullptr) {
        if (record->isFeedback() != feedback) {
            Qv::LogDebug("ConnectionContainerExtension::create: connection between %s and %s already exits, but the "
                         "feedback flag is different.\n",
                source->getID().str(), sink->getID().str());
        }
        return static_cast<std::uint32_t>(m_connections.indexOf(*record));
    }
    if (!Qv::QvConnection::areFieldsCompatible(source, sink)) {
        return kInvalidIndex;
    }
    auto const index = static_cast<std::uint32_t>(m_connections.size());
    // The new record goes to the end, so the size before the insertion is its index: with three
    // records it becomes number 3. Its ends are set by the callback.
    bool const isInserted = insertRecord(
        m_connections, index, [&](ConnectionContainerData& record) { record.set(source, sink, feedback); });
    if (!isInserted) {
        throw std::out_of_range("Trying to exceed FieldArray range");
    }
    return index;
}

bool ConnectionContainerExtension::destroy(std::size_t index)
{
    if (index >= m_connections.size()) {
        return false;
    }
    // Ends the live connection while the record is still in the list.
    m_connections[index]._destroy();
    m_connections.remove(index);
    return true;
}

bool ConnectionContainerExtension::canBeSource(QvData::Types::FieldTypeEnum const& type)
{
    return type == QvData::Types::kOutput;
}

bool ConnectionContainerExtension::canBeSink(QvData::Types::FieldTypeEnum const& type)
{
    return type == QvData::Types::kInput || type == QvData::Types::kParameter;
}

bool ConnectionContainerExtension::canConnect(
    QvData::Types::FieldTypeEnum const& source, QvData::Types::FieldTypeEnum const& sink)
{
    return canBeSource(source) && canBeSink(sink);
}

bool ConnectionContainerExtension::canConnectExtension(QvSim::QvExtension const* extension) const
{
    // The rule that _extensionsValid() applies to both ends of a record, here for a single
    // extension.
    return isAtOrBelow(extension, getProxy()->getOwner());
}

} // namespace QvContent
