#pragma once

#include "Qv/QvArray.h"
#include "Qv/QvRefCount.h"
#include "Qv/QvSmartPtr.h"
#include "QvPlatform/Mutex.h"

#include <atomic>
#include <cstdint>
#include <functional>
#include <iosfwd>
#include <map>
#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <vector>

namespace Qv {

class QvConnectionBase;

} // namespace Qv

namespace QvData {

class FieldBase;

} // namespace QvData

namespace QvSim {

class QvExtension;
class QvObject;

/// Knows every live connection of the process and the extensions of its applications, and puts these into the order in
/// which they feed each other: whoever updates them in this order works with the values of the same frame.
///
/// Any thread may call. Listeners and visitors are called with the sorter locked for others.
class QvExtensionSorter
{
public:
    struct ExtensionSortingData
    {
        /// Extensions that do not depend on each other keep the order of their registration.
        std::uint64_t registrationNumber;
    };

    /// Hears of every connection of the process.
    class Listener : public Qv::QvRefCount
    {
    public:
        virtual void onConnectionAdded(Qv::QvConnectionBase* connection) = 0;
        virtual void onConnectionRemoved(Qv::QvConnectionBase* connection) = 0;
    };

    using Connections = std::vector<Qv::QvConnectionBase*>;

    static QvExtensionSorter& instance();
    /// False before the first use and once the process has destroyed the sorter: to be asked by whatever may run then.
    static bool hasInstance();

    QvExtensionSorter(QvExtensionSorter const&) = delete;
    QvExtensionSorter& operator=(QvExtensionSorter const&) = delete;

    void addExtension(QvExtension* extension);
    /// The connections of the extension stay.
    void removeExtension(QvExtension* extension);
    /// In no particular order.
    std::vector<QvExtension*> getExtensions() const;

    /// Brings the order up to date.
    void build();
    /// Puts sources before sinks; extensions that are in no application go to the end.
    void sortExtensions(Qv::QvArray<Qv::QvSmartPtr<QvExtension>>& extensions);
    /// All registered extensions in the order of the last build.
    std::vector<QvExtension*> getSortedExtensions() const;
    /// Has the next build start over.
    void reset();

    bool _isBuilt() const { return m_built; }

    /// Grows with every build that found changes: whoever sorted at this number need not sort again.
    std::uint32_t getLastBuildNumber() const { return m_buildNumber; }

    bool hasGraphCycle() const { return m_hasCycle; }

    /// The graph as a Graphviz text.
    std::ostream& toDot(std::ostream& out) const;

    void getConnections(Connections& out) const;
    Connections getConnections(QvExtension* extension) const;
    Connections getConnectionsFrom(QvExtension* extension) const;
    Connections getConnectionsTo(QvExtension* extension) const;
    /// Those that join the children of two objects, in either direction.
    Connections getConnectionsBetween(QvObject const* a, QvObject const* b) const;
    void _foreachConnection(QvExtension* extension, std::function<void(Qv::QvConnectionBase const*)> visit);
    bool isFieldConnected(QvData::FieldBase const* field) const;
    bool isFieldConnectedAsSource(QvData::FieldBase const* field) const;
    bool isFieldConnectedAsSink(QvData::FieldBase const* field) const;
    /// Deletes every connection of the field.
    void destroyConnections(QvData::FieldBase* field);

    // Called by the connections.
    void _addConnection(Qv::QvConnectionBase* connection);
    void _removeConnection(Qv::QvConnectionBase* connection);

    /// The listener hears at once of all connections, as if they were just added or removed.
    void registerListener(Listener* listener);
    void unregisterListener(Listener* listener);

private:
    using Extensions = std::vector<QvExtension*>;
    /// By the number of the connection, which is the order of addition. A connection may stand in it twice.
    using ConnectionList = std::multimap<std::uint64_t, Qv::QvConnectionBase*>;
    template <class Key>
    using ConnectionsBy = std::unordered_map<Key const*, ConnectionList>;
    using Fields = std::unordered_set<QvData::FieldBase const*>;

    /// The ends of a connection as they were when it was added.
    struct ConnectionRecord
    {
        std::uint64_t number;
        QvData::FieldBase const* source;
        QvData::FieldBase const* sink;
        QvExtension* sourceNode;
        QvExtension* sinkNode;
        // Asked on the thread that connects. A build may run on another one while the extensions are taken apart.
        bool leavesInterface;
        bool entersInterface;
    };

    static constexpr std::size_t kNoRank = ~std::size_t();

    /// An extension in the graph that a build makes. One that is in no application may feed others, but is never
    /// placed.
    struct Node
    {
        Extensions predecessors;
        Extensions successors;
        int inDegree = 0;
        int outDegree = 0;
        bool isPlaced = false;
        /// The position in the order.
        std::size_t rank = kNoRank;
    };

    /// From the source to the sink.
    using Edge = std::pair<QvExtension*, QvExtension*>;

    struct EdgeHasher
    {
        std::size_t operator()(Edge const& edge) const noexcept
        {
            constexpr std::size_t kSpread = 0x9E3779B97F4A7C15;
            return reinterpret_cast<std::size_t>(edge.first) * kSpread ^ reinterpret_cast<std::size_t>(edge.second);
        }
    };

    QvExtensionSorter();
    ~QvExtensionSorter();

    void _build();
    void _processConnections();
    void _processQHLConnections(ConnectionList const& connections, QvExtension* origin,
        ConnectionsBy<QvData::FieldBase> const& interfaceFields, Fields& visited);
    void _addToAdjacencyMap(QvExtension* source, QvExtension* sink, Qv::QvConnectionBase* connection);
    void _sortExtensionsForTraversal();
    void _handleGraphCycle();
    void _removeConnectionsFromMap(Qv::QvConnectionBase* connection, ConnectionRecord const& record);
    void place(QvExtension* extension);
    template <class Visit>
    void forEachConnection(Visit visit);
    template <class Notify>
    void notifyListeners(Notify notify);

    std::atomic<bool> m_built{false};
    std::atomic<std::uint32_t> m_buildNumber{0};
    std::uint64_t m_nextRegistrationNumber = 0;
    std::unordered_map<QvExtension*, ExtensionSortingData> m_extensions;
    std::uint64_t m_nextConnectionNumber = 0;
    ConnectionList m_connections;
    std::unordered_map<Qv::QvConnectionBase*, ConnectionRecord> m_records;
    ConnectionsBy<QvData::FieldBase> m_sinkFieldConnections;
    ConnectionsBy<QvData::FieldBase> m_sourceFieldConnections;
    ConnectionsBy<QvExtension> m_connectionsByExtension;
    ConnectionsBy<QvExtension> m_connectionsFrom;
    ConnectionsBy<QvExtension> m_connectionsTo;

    // The last build.
    std::unordered_map<QvExtension*, Node> m_nodes;
    std::unordered_set<Edge, EdgeHasher> m_edges;
    /// By registration number, as the roots and the ends.
    Extensions m_registrationList;
    Extensions m_roots;
    Extensions m_ends;
    Extensions m_order;

    mutable QvPlatform::Mutex m_graphLock;
    mutable QvPlatform::Mutex m_listenerLock;
    Qv::QvArray<Qv::QvSmartPtr<Listener>> m_listeners;
    std::atomic<bool> m_hasCycle{false};
};

} // namespace QvSim
