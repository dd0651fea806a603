#include "extensions/QvExtensionSorter.h"

#include "ExtensionGraph.h"
#include "Qv/QvConnectionBase.h"
#include "QvData/FieldBase.h"
#include "QvData/NotificationScope.h"
#include "QvPlatform/Log.h"
#include "extensions/CallPlugin.h"
#include "extensions/DotWriter.h"
#include "extensions/QvExtension.h"
#include "extensions/QvInputOutputContainer.h"
#include "objects/QvContentPath.h"

#include <algorithm>
#include <mutex>
#include <numeric>
#include <tuple>

namespace QvSim {
namespace {

using Connection = ExtensionGraph::Connection;
using Extensions = Qv::QvArray<Qv::QvSmartPtr<QvExtension>>;

std::atomic<bool> sHasInstance{false};

QvExtensionSorter::Connections pointersOf(std::vector<Connection> const& connections)
{
    QvExtensionSorter::Connections pointers;
    pointers.reserve(connections.size());
    for (Connection const& connection : connections) {
        pointers.push_back(connection.connection);
    }
    return pointers;
}

enum Direction
{
    kFrom = 1,
    kTo = 2,
    kBoth = kFrom | kTo
};

/// Adds the connections of the field and of all below it that start or end at the extension.
void collect(QvData::FieldBase const& field, QvExtension const* extension, Direction direction,
    std::vector<Connection>& connections)
{
    auto const add = [&](Qv::QvConnectionBase* connection, QvExtension const* node) {
        // A connection that is about to end has no number any more.
        if (node == extension && connection->_getSorterNumber() != 0) {
            connections.push_back({connection->_getSorterNumber(), connection});
        }
    };
    if (direction & kFrom) {
        for (Qv::QvConnectionBase* const connection : field._getOutgoingConnections()) {
            if (connection) {
                add(connection, connection->getSourceNode());
            }
        }
    }
    if (direction & kTo) {
        for (Qv::QvConnectionBase* const connection : field._getIncomingConnections()) {
            add(connection, connection->getSinkNode());
        }
    }
    for (QvData::FieldBase const* const child : field.getChildren()) {
        collect(*child, extension, direction, connections);
    }
}

/// The connections of the extension in the order of their addition. They come from its fields, because a field may have
/// moved here with the container around it.
std::vector<Connection> connectionsOf(QvExtension const* extension, Direction direction)
{
    std::vector<Connection> connections;
    if (extension) {
        collect(*extension->getFieldsContainer(), extension, direction, connections);
        std::ranges::sort(connections, {}, &Connection::number);
    }
    return connections;
}

/// An exception from a listener is only logged: the connection is made or ended all the same.
void callListener(QvExtensionSorter::Listener& listener,
    void (QvExtensionSorter::Listener::*notification)(Qv::QvConnectionBase*), Qv::QvConnectionBase* connection)
{
    static constexpr PluginFault kFault{Qv::LogWarn, "QvExtensionSorter: fatal error in a listener [%s]\n",
        "QvExtensionSorter: unhandled exception in a listener\n"};
    callPlugin(kFault, [&] { (listener.*notification)(connection); });
}

/// Null when there is none. The list has null pointers while the field is passing a change on to its connections.
Qv::QvConnectionBase* lastConnectionOf(QvData::FieldBase const& field)
{
    auto const& outgoing = field._getOutgoingConnections();
    auto const last = std::find_if(outgoing.rbegin(), outgoing.rend(), [](auto* connection) { return connection; });
    if (last != outgoing.rend()) {
        return *last;
    }
    auto const& incoming = field._getIncomingConnections();
    return incoming.empty() ? nullptr : incoming.back();
}

/// Where an array has an extension of that rank.
struct Place
{
    std::uint32_t rank;
    std::uint32_t index;
};

/// The places of all that have a rank, in the order of their ranks. Of an extension that stands twice only the first.
std::vector<Place> rankedPlaces(Extensions const& extensions, ExtensionGraph const& graph)
{
    std::vector<Place> places;
    places.reserve(extensions.size());
    for (std::uint32_t i = 0; i < extensions.size(); ++i) {
        std::uint32_t const rank = extensions[i] ? graph.getRank(*extensions[i]) : ExtensionGraph::kNoRank;
        if (rank != ExtensionGraph::kNoRank) {
            places.push_back({rank, i});
        }
    }
    // Most arrays have been sorted before, and a few extensions have come since.
    auto const isBefore = [](Place const& left, Place const& right) {
        return std::tie(left.rank, left.index) < std::tie(right.rank, right.index);
    };
    auto const unsorted = std::is_sorted_until(places.begin(), places.end(), isBefore);
    std::sort(unsorted, places.end(), isBefore);
    std::inplace_merge(places.begin(), unsorted, places.end(), isBefore);
    auto const repeated = std::ranges::unique(places, {}, &Place::rank);
    places.erase(repeated.begin(), repeated.end());
    return places;
}

/// Exchanges each extension with the one in its place, from the front on.
void moveToFront(Extensions& extensions, std::vector<Place> const& places)
{
    // Where each entry is meanwhile, and which one stands at each place.
    std::vector<std::uint32_t> indexes(extensions.size());
    std::iota(indexes.begin(), indexes.end(), 0);
    std::vector<std::uint32_t> entries = indexes;
    for (std::uint32_t front = 0; front < places.size(); ++front) {
        std::uint32_t const index = indexes[places[front].index];
        if (index != front) {
            std::swap(extensions[front], extensions[index]);
            std::swap(entries[front], entries[index]);
            indexes[entries[index]] = index;
        }
    }
}

void reportLoops(ExtensionGraph::Loops const& loops)
{
    if (loops.exist) {
        Qv::LogWarn(
            "QvExtensionSorter: Connection cycles have been detected. This will have an impact on the simulator "
            "performances. Here is the list of extensions having a connection loop:\n");
    }
    for (auto const& extension : loops.extensions) {
        Qv::LogWarn("        [%s]\n", QvContentPath(extension.get(), nullptr).getPath().c_str());
    }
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
    : m_graph(std::make_unique<ExtensionGraph>())
{
    sHasInstance = true;
}

QvExtensionSorter::~QvExtensionSorter()
{
    // Each connection removes itself from the graph, and may end others.
    for (auto connections = m_graph->getConnections(); !connections.empty(); connections = m_graph->getConnections()) {
        forEachRemaining(connections, [](Qv::QvConnectionBase* connection) { delete connection; });
    }
    sHasInstance = false;
}

// Extensions

void QvExtensionSorter::addExtension(QvExtension* extension)
{
    std::lock_guard const lock(m_lock);
    if (m_graph->addExtension(extension)) {
        m_built = false;
    }
}

void QvExtensionSorter::removeExtension(QvExtension* extension)
{
    std::lock_guard const lock(m_lock);
    if (m_graph->removeExtension(extension)) {
        m_built = false;
    }
}

std::vector<QvExtension*> QvExtensionSorter::getExtensions() const
{
    std::lock_guard const lock(m_lock);
    return m_graph->getExtensions();
}

// Connections

void QvExtensionSorter::_addConnection(Qv::QvConnectionBase* connection)
{
    auto const ends = ExtensionGraph::Ends::of(*connection);
    Listeners listeners;
    {
        std::lock_guard const lock(m_lock);
        if (ends.source && ends.sink && m_graph->addConnection(connection, ends)) {
            m_built = false;
        }
        listeners = m_listeners;
    }
    if ((!ends.source || !ends.sink) || connection->_joinFields()) {
        tell(listeners, &Listener::onConnectionAdded, connection);
    }
}

void QvExtensionSorter::_removeConnection(Qv::QvConnectionBase* connection)
{
    Listeners listeners;
    {
        std::unique_lock lock(m_lock);
        m_graph->_removeConnectionsFromMap(connection);
        m_visits.waitForOthers(lock, connection);
        listeners = m_listeners;
    }
    if (connection->_leaveFields()) {
        tell(listeners, &Listener::onConnectionRemoved, connection);
    }
}

void QvExtensionSorter::_updateConnection(Qv::QvConnectionBase* connection)
{
    // A connection that is ending may have lost a field already.
    if (connection->_getSorterNumber() == 0) {
        return;
    }
    auto const ends = ExtensionGraph::Ends::of(*connection);
    std::lock_guard const lock(m_lock);
    if (m_graph->updateConnection(connection, ends)) {
        m_built = false;
    }
}

void QvExtensionSorter::destroyConnections(QvData::FieldBase* field)
{
    QvData::NotificationScope const scope(field);
    while (Qv::QvConnectionBase* const connection = scope.goesOn() ? lastConnectionOf(*field) : nullptr) {
        if (connection->_getSorterNumber() != 0) {
            delete connection;
        } else {
            // The connection is ending already.
            field->_removeConnection(connection);
        }
    }
}

/// Visits each connection unless it has ended meanwhile. It does not end during the visit, unless the visitor ends it.
template <class List, class Visit>
void QvExtensionSorter::forEachRemaining(List const& connections, Visit const& visit) const
{
    for (Connection const& connection : connections) {
        std::unique_lock lock(m_lock);
        if (m_graph->hasConnection(connection.number)) {
            m_visits.call(lock, connection.connection, [&] { visit(connection.connection); });
        }
    }
}

void QvExtensionSorter::getConnections(Connections& out) const
{
    std::lock_guard const lock(m_lock);
    out = pointersOf(m_graph->getConnections());
}

QvExtensionSorter::Connections QvExtensionSorter::getConnections(QvExtension* extension) const
{
    return pointersOf(connectionsOf(extension, kBoth));
}

QvExtensionSorter::Connections QvExtensionSorter::getConnectionsFrom(QvExtension* extension) const
{
    return pointersOf(connectionsOf(extension, kFrom));
}

QvExtensionSorter::Connections QvExtensionSorter::getConnectionsTo(QvExtension* extension) const
{
    return pointersOf(connectionsOf(extension, kTo));
}

QvExtensionSorter::Connections QvExtensionSorter::getConnectionsBetween(QvObject const* a, QvObject const* b) const
{
    std::lock_guard const lock(m_lock);
    return pointersOf(m_graph->getConnectionsBetween(a, b));
}

void QvExtensionSorter::_foreachConnection(
    QvExtension* extension, std::function<void(Qv::QvConnectionBase const*)> visit)
{
    forEachRemaining(connectionsOf(extension, kBoth), visit);
}

bool QvExtensionSorter::isFieldConnected(QvData::FieldBase const* field) const
{
    return isFieldConnectedAsSource(field) || isFieldConnectedAsSink(field);
}

bool QvExtensionSorter::isFieldConnectedAsSource(QvData::FieldBase const* field) const
{
    return field->_hasOutgoingConnections();
}

bool QvExtensionSorter::isFieldConnectedAsSink(QvData::FieldBase const* field) const
{
    return !field->_getIncomingConnections().empty();
}

// The order

void QvExtensionSorter::reset()
{
    std::lock_guard const lock(m_lock);
    m_built = false;
}

void QvExtensionSorter::build()
{
    if (m_built) {
        return;
    }
    ExtensionGraph::Loops loops;
    {
        std::lock_guard const lock(m_lock);
        // Another thread may have built while this one waited.
        if (m_built) {
            return;
        }
        loops = m_graph->_build();
        m_hasCycle = loops.exist;
        m_built = true;
        ++m_buildNumber;
    }
    reportLoops(loops);
}

void QvExtensionSorter::sortExtensions(Qv::QvArray<Qv::QvSmartPtr<QvExtension>>& extensions)
{
    if (extensions.size() < 2) {
        return;
    }
    build();
    std::vector<Place> places;
    {
        std::lock_guard const lock(m_lock);
        places = rankedPlaces(extensions, *m_graph);
    }
    moveToFront(extensions, places);
    if (places.size() < extensions.size()) {
        Qv::LogDebug("QvExtensionSorter::sortExtensions: %d extension(s) were not added to QvExtensionSorter\n",
            static_cast<int>(extensions.size() - places.size()));
    }
}

std::vector<QvExtension*> QvExtensionSorter::getSortedExtensions() const
{
    std::lock_guard const lock(m_lock);
    return m_graph->getOrder();
}

std::ostream& QvExtensionSorter::toDot(std::ostream& out) const
{
    // Builds the order, so that loops are reported as well. The cast is allowed, because the only sorter is no constant
    // object.
    const_cast<QvExtensionSorter*>(this)->build();
    std::vector<Connection> connections;
    {
        std::lock_guard const lock(m_lock);
        connections = m_graph->getConnections();
    }
    DotWriter writer;
    forEachRemaining(connections, [&](Qv::QvConnectionBase* connection) { writer.addConnection(connection); });
    return writer.toDot(out);
}

// Listeners

bool QvExtensionSorter::isRegistered(Listener const* listener) const
{
    std::lock_guard const lock(m_lock);
    return std::find(m_listeners.begin(), m_listeners.end(), listener) != m_listeners.end();
}

/// Checks before each call: an earlier listener may have unregistered a later one or ended the connection.
void QvExtensionSorter::tell(Listeners const& listeners, void (Listener::*notification)(Qv::QvConnectionBase*),
    Qv::QvConnectionBase* connection) const
{
    QvData::NotificationScope const scope(connection);
    for (auto const& listener : listeners) {
        std::unique_lock lock(m_lock);
        if (scope.goesOn() && isRegistered(listener.get())) {
            m_calls.call(lock, listener.get(), [&] { callListener(*listener, notification, connection); });
        }
    }
}

void QvExtensionSorter::registerListener(Listener* listener)
{
    Qv::QvSmartPtr<Listener> const held(listener);
    std::vector<Connection> connections;
    {
        std::lock_guard const lock(m_lock);
        if (!held || isRegistered(listener)) {
            return;
        }
        m_listeners.push_back(held);
        connections = m_graph->getConnections();
    }
    forEachRemaining(connections, [&](Qv::QvConnectionBase* connection) {
        if (isRegistered(listener)) {
            callListener(*held, &Listener::onConnectionAdded, connection);
        }
    });
}

void QvExtensionSorter::unregisterListener(Listener* listener)
{
    Qv::QvSmartPtr<Listener> const held(listener);
    std::vector<Connection> connections;
    {
        std::unique_lock lock(m_lock);
        if (!m_listeners.eraseOnce(held)) {
            return;
        }
        m_calls.waitForOthers(lock, listener);
        connections = m_graph->getConnections();
    }
    forEachRemaining(connections,
        [&](Qv::QvConnectionBase* connection) { callListener(*held, &Listener::onConnectionRemoved, connection); });
}

} // namespace QvSim
