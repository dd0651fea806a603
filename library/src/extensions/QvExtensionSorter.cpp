#include "extensions/QvExtensionSorter.h"

#include "Qv/ForEachRemaining.h"
#include "Qv/QvConnectionBase.h"
#include "QvData/FieldBase.h"
#include "QvData/NotificationScope.h"
#include "QvPlatform/Log.h"
#include "extensions/DotWriter.h"
#include "extensions/QvExtension.h"
#include "objects/QvContentPath.h"
#include "training/QvQHLInterface.h"

#include <algorithm>
#include <deque>
#include <mutex>
#include <numeric>

namespace QvSim {
namespace {

std::atomic<bool> sHasInstance{false};

template <class Map, class Key>
QvExtensionSorter::Connections connectionsOf(Map const& map, Key const* key)
{
    QvExtensionSorter::Connections connections;
    if (auto const entry = map.find(key); entry != map.end()) {
        connections.reserve(entry->second.size());
        for (auto const& [number, connection] : entry->second) {
            connections.push_back(connection);
        }
    }
    return connections;
}

template <class Map, class Key>
void eraseFrom(Map& map, Key const* key, std::uint64_t number)
{
    auto const entry = map.find(key);
    if (entry != map.end() && entry->second.erase(number) && entry->second.empty()) {
        map.erase(entry);
    }
}

bool isInterface(QvExtension const* extension)
{
    return extension && dynamic_cast<QvQHLInterface const*>(extension->getIExtension());
}

} // namespace

QvExtensionSorter& QvExtensionSorter::instance()
{
    static QvExtensionSorter sorter;
    return sorter;
}

bool QvExtensionSorter::hasInstance()
{
    return sHasInstance;
}

QvExtensionSorter::QvExtensionSorter()
{
    sHasInstance = true;
}

QvExtensionSorter::~QvExtensionSorter()
{
    // Each takes itself out of the list.
    while (!m_connections.empty()) {
        delete m_connections.begin()->second;
    }
    sHasInstance = false;
}

// Extensions

void QvExtensionSorter::addExtension(QvExtension* extension)
{
    std::lock_guard const lock(m_graphLock);
    if (m_extensions.try_emplace(extension, ExtensionSortingData{m_nextRegistrationNumber}).second) {
        ++m_nextRegistrationNumber;
        m_built = false;
    }
}

void QvExtensionSorter::removeExtension(QvExtension* extension)
{
    std::lock_guard const lock(m_graphLock);
    if (m_extensions.erase(extension)) {
        m_built = false;
    }
}

std::vector<QvExtension*> QvExtensionSorter::getExtensions() const
{
    std::lock_guard const lock(m_graphLock);
    std::vector<QvExtension*> extensions;
    extensions.reserve(m_extensions.size());
    for (auto const& [extension, data] : m_extensions) {
        extensions.push_back(extension);
    }
    return extensions;
}

// Connections

void QvExtensionSorter::_addConnection(Qv::QvConnectionBase* connection)
{
    QvData::FieldBase* const source = connection->getSource();
    QvData::FieldBase* const sink = connection->getSink();
    if (source && sink) {
        sink->_addConnection(connection);
        source->_addConnection(connection);
        QvExtension* const sourceNode = connection->getSourceNode();
        QvExtension* const sinkNode = connection->getSinkNode();
        std::lock_guard const lock(m_graphLock);
        ConnectionRecord const record{m_nextConnectionNumber++, source, sink, sourceNode, sinkNode,
            isInterface(sourceNode), isInterface(sinkNode)};
        m_records[connection] = record;
        auto const file = [&](auto& map, auto const* key) { map[key].emplace(record.number, connection); };
        m_connections.emplace(record.number, connection);
        file(m_connectionsByExtension, record.sourceNode);
        file(m_connectionsByExtension, record.sinkNode);
        file(m_connectionsFrom, record.sourceNode);
        file(m_connectionsTo, record.sinkNode);
        file(m_sourceFieldConnections, source);
        file(m_sinkFieldConnections, sink);
        m_built = false;
    }
    notifyListeners([&](Listener& listener) { listener.onConnectionAdded(connection); });
}

void QvExtensionSorter::_removeConnection(Qv::QvConnectionBase* connection)
{
    {
        std::lock_guard const lock(m_graphLock);
        if (auto const entry = m_records.find(connection); entry != m_records.end()) {
            ConnectionRecord const record = entry->second;
            m_records.erase(entry);
            _removeConnectionsFromMap(connection, record);
            QvData::FieldBase* const sink = connection->getSink();
            // Whoever hears of it at the source may destroy the sink.
            QvData::NotificationScope const scope(sink);
            if (QvData::FieldBase* const source = connection->getSource()) {
                source->_removeConnection(connection);
            }
            if (scope.goesOn()) {
                sink->_removeConnection(connection);
            }
        }
    }
    notifyListeners([&](Listener& listener) { listener.onConnectionRemoved(connection); });
}

void QvExtensionSorter::_removeConnectionsFromMap(Qv::QvConnectionBase*, ConnectionRecord const& record)
{
    m_connections.erase(record.number);
    eraseFrom(m_connectionsByExtension, record.sourceNode, record.number);
    eraseFrom(m_connectionsByExtension, record.sinkNode, record.number);
    eraseFrom(m_connectionsFrom, record.sourceNode, record.number);
    eraseFrom(m_connectionsTo, record.sinkNode, record.number);
    eraseFrom(m_sourceFieldConnections, record.source, record.number);
    eraseFrom(m_sinkFieldConnections, record.sink, record.number);
}

void QvExtensionSorter::destroyConnections(QvData::FieldBase* field)
{
    std::lock_guard const lock(m_graphLock);
    for (auto* const connections : {&m_sourceFieldConnections, &m_sinkFieldConnections}) {
        for (auto entry = connections->find(field); entry != connections->end(); entry = connections->find(field)) {
            delete entry->second.rbegin()->second;
        }
    }
}

void QvExtensionSorter::getConnections(Connections& out) const
{
    std::lock_guard const lock(m_graphLock);
    out.clear();
    out.reserve(m_connections.size());
    for (auto const& [number, connection] : m_connections) {
        out.push_back(connection);
    }
}

QvExtensionSorter::Connections QvExtensionSorter::getConnections(QvExtension* extension) const
{
    std::lock_guard const lock(m_graphLock);
    return connectionsOf(m_connectionsByExtension, extension);
}

QvExtensionSorter::Connections QvExtensionSorter::getConnectionsFrom(QvExtension* extension) const
{
    std::lock_guard const lock(m_graphLock);
    return connectionsOf(m_connectionsFrom, extension);
}

QvExtensionSorter::Connections QvExtensionSorter::getConnectionsTo(QvExtension* extension) const
{
    std::lock_guard const lock(m_graphLock);
    return connectionsOf(m_connectionsTo, extension);
}

QvExtensionSorter::Connections QvExtensionSorter::getConnectionsBetween(QvObject const* a, QvObject const* b) const
{
    std::lock_guard const lock(m_graphLock);
    Connections between;
    for (auto const& [number, connection] : m_connections) {
        QvExtension const* const source = connection->getSourceNode();
        QvExtension const* const sink = connection->getSinkNode();
        if (source && sink &&
            ((source->getOwner() == a && sink->getOwner() == b) ||
                (source->getOwner() == b && sink->getOwner() == a))) {
            between.push_back(connection);
        }
    }
    return between;
}

void QvExtensionSorter::_foreachConnection(
    QvExtension* extension, std::function<void(Qv::QvConnectionBase const*)> visit)
{
    std::lock_guard const lock(m_graphLock);
    for (Qv::QvConnectionBase const* const connection : connectionsOf(m_connectionsByExtension, extension)) {
        visit(connection);
    }
}

bool QvExtensionSorter::isFieldConnected(QvData::FieldBase const* field) const
{
    return isFieldConnectedAsSource(field) || isFieldConnectedAsSink(field);
}

bool QvExtensionSorter::isFieldConnectedAsSource(QvData::FieldBase const* field) const
{
    std::lock_guard const lock(m_graphLock);
    return m_sourceFieldConnections.contains(field);
}

bool QvExtensionSorter::isFieldConnectedAsSink(QvData::FieldBase const* field) const
{
    std::lock_guard const lock(m_graphLock);
    return m_sinkFieldConnections.contains(field);
}

// The order

void QvExtensionSorter::reset()
{
    std::lock_guard const lock(m_graphLock);
    m_built = false;
}

void QvExtensionSorter::build()
{
    if (!m_built) {
        std::lock_guard const lock(m_graphLock);
        _build();
    }
}

void QvExtensionSorter::_build()
{
    // Another thread may have built while this one waited.
    if (m_built) {
        return;
    }
    m_hasCycle = false;
    m_roots.clear();
    m_ends.clear();
    m_nodes.clear();
    m_edges.clear();
    m_nodes.reserve(m_extensions.size());
    m_edges.reserve(m_connections.size());
    _processConnections();

    std::vector<std::pair<std::uint64_t, QvExtension*>> registrations;
    registrations.reserve(m_extensions.size());
    for (auto const& [extension, data] : m_extensions) {
        registrations.emplace_back(data.registrationNumber, extension);
    }
    std::sort(registrations.begin(), registrations.end());
    m_registrationList.clear();
    for (auto const& [number, extension] : registrations) {
        m_registrationList.push_back(extension);
    }
    for (QvExtension* const extension : m_registrationList) {
        Node& node = m_nodes[extension];
        node.inDegree = static_cast<int>(node.predecessors.size());
        node.outDegree = static_cast<int>(node.successors.size());
        if (node.predecessors.empty()) {
            m_roots.push_back(extension);
        } else if (node.successors.empty()) {
            m_ends.push_back(extension);
        }
    }
    _sortExtensionsForTraversal();
    for (std::size_t i = 0; i < m_order.size(); ++i) {
        m_nodes[m_order[i]].rank = i;
    }
    m_built = true;
    ++m_buildNumber;
}

void QvExtensionSorter::_addToAdjacencyMap(QvExtension* source, QvExtension* sink, Qv::QvConnectionBase*)
{
    if (m_edges.emplace(source, sink).second) {
        m_nodes[sink].predecessors.push_back(source);
        m_nodes[source].successors.push_back(sink);
    }
}

/// Makes the edges. An interface is no node of its own: who feeds it feeds those that it passes the values on to.
void QvExtensionSorter::_processConnections()
{
    ConnectionsBy<QvData::FieldBase> fromInterfaces;
    ConnectionList intoInterfaces;
    for (auto const& [number, connection] : m_connections) {
        QvExtension* const source = connection->getSourceNode();
        QvExtension* const sink = connection->getSinkNode();
        if (!connection->isSortable() || connection->isFeedback() || !source || !sink) {
            continue;
        }
        ConnectionRecord const& record = m_records.at(connection);
        if (record.leavesInterface) {
            fromInterfaces[connection->getSource()].emplace(number, connection);
        } else if (record.entersInterface) {
            intoInterfaces.emplace(number, connection);
        } else {
            _addToAdjacencyMap(source, sink, connection);
        }
    }
    for (auto const& [number, connection] : intoInterfaces) {
        if (auto const entry = fromInterfaces.find(connection->getSink()); entry != fromInterfaces.end()) {
            Fields visited{connection->getSink()};
            _processQHLConnections(entry->second, connection->getSourceNode(), fromInterfaces, visited);
        }
    }
}

void QvExtensionSorter::_processQHLConnections(ConnectionList const& connections, QvExtension* origin,
    ConnectionsBy<QvData::FieldBase> const& interfaceFields, Fields& visited)
{
    for (auto const& [number, connection] : connections) {
        QvData::FieldBase const* const sink = connection->getSink();
        auto const entry = interfaceFields.find(sink);
        if (entry == interfaceFields.end()) {
            _addToAdjacencyMap(origin, connection->getSinkNode(), connection);
        } else if (visited.insert(sink).second) {
            // Interfaces may pass values round in a ring.
            _processQHLConnections(entry->second, origin, interfaceFields, visited);
        }
    }
}

void QvExtensionSorter::place(QvExtension* extension)
{
    m_nodes[extension].isPlaced = true;
    m_order.push_back(extension);
}

void QvExtensionSorter::_sortExtensionsForTraversal()
{
    m_order.clear();
    m_order.reserve(m_extensions.size());
    std::deque<QvExtension*> queue(m_roots.begin(), m_roots.end());
    while (!queue.empty()) {
        QvExtension* const extension = queue.front();
        queue.pop_front();
        for (QvExtension* const successor : m_nodes[extension].successors) {
            if (--m_nodes[successor].inDegree == 0) {
                queue.push_back(successor);
            }
        }
        place(extension);
    }
    if (m_order.size() < m_extensions.size()) {
        _handleGraphCycle();
    }
}

/// Finds a place for the extensions on loops and those behind them: the loops in the order of registration, then what
/// only leads away from them.
void QvExtensionSorter::_handleGraphCycle()
{
    m_hasCycle = true;
    std::deque<QvExtension*> ends;
    std::copy_if(m_ends.begin(), m_ends.end(), std::back_inserter(ends),
        [this](QvExtension* extension) { return !m_nodes[extension].isPlaced; });
    Extensions tail;
    std::unordered_set<QvExtension*> inTail;
    while (!ends.empty()) {
        QvExtension* const extension = ends.front();
        ends.pop_front();
        for (QvExtension* const predecessor : m_nodes[extension].predecessors) {
            Node& node = m_nodes[predecessor];
            if (--node.outDegree == 0 && !node.isPlaced) {
                ends.push_back(predecessor);
            }
        }
        tail.push_back(extension);
        inTail.insert(extension);
    }

    Qv::LogWarn("QvExtensionSorter: Connection cycles have been detected. This will have an impact on the simulator "
                "performances. Here is the list of extensions having a connection loop:\n");
    for (QvExtension* const extension : m_registrationList) {
        if (!m_nodes[extension].isPlaced && !inTail.contains(extension)) {
            Qv::LogWarn("        [%s]\n", QvContentPath(extension, nullptr).getPath().c_str());
            m_order.push_back(extension);
        }
    }
    m_order.insert(m_order.end(), tail.rbegin(), tail.rend());
}

void QvExtensionSorter::sortExtensions(Qv::QvArray<Qv::QvSmartPtr<QvExtension>>& extensions)
{
    std::size_t const count = extensions.size();
    if (count < 2) {
        return;
    }
    std::lock_guard const lock(m_graphLock);
    _build();
    // Rank and position of each that has a rank. There may be far more in the graph than in the array.
    std::vector<std::pair<std::size_t, std::size_t>> ranked;
    ranked.reserve(count);
    for (std::size_t i = 0; i < count; ++i) {
        auto const node = m_nodes.find(extensions[i].get());
        if (node != m_nodes.end() && node->second.rank != kNoRank) {
            ranked.emplace_back(node->second.rank, i);
        }
    }
    std::sort(ranked.begin(), ranked.end());
    // Of an extension that stands twice only the first is placed.
    auto const isSame = [](auto const& left, auto const& right) { return left.first == right.first; };
    ranked.erase(std::unique(ranked.begin(), ranked.end(), isSame), ranked.end());

    // Each is exchanged with what stands in its place. `places` and `entries` tell where the entries are meanwhile.
    std::vector<std::size_t> places(count);
    std::iota(places.begin(), places.end(), 0);
    std::vector<std::size_t> entries = places;
    for (std::size_t front = 0; front < ranked.size(); ++front) {
        std::size_t const place = places[ranked[front].second];
        std::swap(extensions[front], extensions[place]);
        std::swap(entries[front], entries[place]);
        places[entries[place]] = place;
    }
    if (ranked.size() < count) {
        Qv::LogDebug("QvExtensionSorter::sortExtensions: %d extension(s) were not added to QvExtensionSorter\n",
            static_cast<int>(count - ranked.size()));
    }
}

std::vector<QvExtension*> QvExtensionSorter::getSortedExtensions() const
{
    std::lock_guard const lock(m_graphLock);
    return m_order;
}

std::ostream& QvExtensionSorter::toDot(std::ostream& out) const
{
    std::lock_guard const lock(m_graphLock);
    // Whoever looks at the graph wants to know its loops as well. There is one sorter, and it is not constant.
    const_cast<QvExtensionSorter*>(this)->_build();
    DotWriter writer;
    for (auto const& [number, connection] : m_connections) {
        writer.addConnection(connection);
    }
    return writer.toDot(out);
}

// Listeners

/// Visits the present connections, except those that a visit deletes. The graph is locked.
template <class Visit>
void QvExtensionSorter::forEachConnection(Visit visit)
{
    std::uint64_t const end = m_nextConnectionNumber;
    for (auto entry = m_connections.begin(); entry != m_connections.end() && entry->first < end;) {
        std::uint64_t const number = entry->first;
        visit(entry->second);
        entry = m_connections.upper_bound(number);
    }
}

template <class Notify>
void QvExtensionSorter::notifyListeners(Notify notify)
{
    std::lock_guard const lock(m_listenerLock);
    Qv::forEachRemaining(m_listeners, [&](auto const& listener) { notify(*listener); });
}

void QvExtensionSorter::registerListener(Listener* listener)
{
    Qv::QvSmartPtr<Listener> const held(listener);
    {
        std::lock_guard const lock(m_listenerLock);
        if (!held || std::find(m_listeners.begin(), m_listeners.end(), held) != m_listeners.end()) {
            return;
        }
        m_listeners.push_back(held);
    }
    std::lock_guard const lock(m_graphLock);
    forEachConnection([&](Qv::QvConnectionBase* connection) { held->onConnectionAdded(connection); });
}

void QvExtensionSorter::unregisterListener(Listener* listener)
{
    Qv::QvSmartPtr<Listener> held;
    {
        std::lock_guard const lock(m_listenerLock);
        auto const entry = std::find(m_listeners.begin(), m_listeners.end(), listener);
        if (entry == m_listeners.end()) {
            return;
        }
        held = *entry;
        m_listeners.erase(entry);
    }
    std::lock_guard const lock(m_graphLock);
    forEachConnection([&](Qv::QvConnectionBase* connection) { held->onConnectionRemoved(connection); });
}

} // namespace QvSim
