#pragma once

#include "Qv/QvSmartPtr.h"
#include "extensions/QvExtensionSorter.h"

#include <cstddef>
#include <cstdint>
#include <unordered_map>
#include <unordered_set>
#include <vector>

namespace QvSim {

/// The extensions and connections that the sorter knows, and the order that follows from them. The sorter owns it and
/// lets one thread at a time use it. It calls no function of fields and connections, which may belong to other threads:
/// what it needs of them comes in as Ends.
class ExtensionGraph
{
public:
    /// What the order depends on.
    struct Ends
    {
        /// To be called on the thread that the connection belongs to.
        static Ends of(Qv::QvConnectionBase const& connection);

        QvData::FieldBase const* source = nullptr;
        QvData::FieldBase const* sink = nullptr;
        QvExtension* sourceExtension = nullptr;
        QvExtension* sinkExtension = nullptr;
        bool leavesInterface = false;
        bool entersInterface = false;
        bool givesOrder = false;
    };

    struct Connection
    {
        /// Grows with each addition. Tells a connection from a later one at the same address.
        std::uint64_t number;
        Qv::QvConnectionBase* connection;
    };

    /// What keeps sources and sinks from an order.
    struct Loops
    {
        bool exist = false;
        /// Empty when all extensions without a place wait for ones that are in no application.
        std::vector<Qv::QvSmartPtr<QvExtension>> extensions;
    };

    static constexpr std::uint32_t kNoRank = ~std::uint32_t();

    // These return whether anything has changed. _removeConnectionsFromMap() removes the one given connection.
    bool addExtension(QvExtension* extension);
    bool removeExtension(QvExtension* extension);
    bool addConnection(Qv::QvConnectionBase* connection, Ends const& ends);
    bool updateConnection(Qv::QvConnectionBase const* connection, Ends const& ends);
    bool _removeConnectionsFromMap(Qv::QvConnectionBase* connection);

    bool hasConnection(std::uint64_t number) const { return find(number); }

    std::vector<QvExtension*> getExtensions() const;
    std::vector<Connection> getConnections() const;
    /// The connections between children of the two objects, in either direction.
    std::vector<Connection> getConnectionsBetween(QvObject const* a, QvObject const* b) const;

    Loops _build();
    /// The extensions in the order of the last build, without those that have left since.
    std::vector<QvExtension*> getOrder() const;
    /// The place in that order, or kNoRank.
    std::uint32_t getRank(QvExtension const& extension) const;

private:
    /// Extensions are numbered, so that a build works on plain arrays.
    using Node = std::uint32_t;

    static constexpr Node kNoNode = ~Node();

    /// An extension that is registered or connected. One that is in no application may feed others, but has no rank.
    struct Member
    {
        QvExtension* extension = nullptr;
        std::uint32_t connectedEnds = 0;
        std::uint32_t rank = kNoRank;
        bool isRegistered = false;
        QvExtensionSorter::ExtensionSortingData sortingData{0};
    };

    struct Registration
    {
        std::uint64_t number;
        Node node;
    };

    struct Record
    {
        std::uint64_t number;
        /// Null once the connection has ended.
        Qv::QvConnectionBase* connection;
        Ends ends;
        Node sourceNode;
        Node sinkNode;
    };

    struct Edge
    {
        Node source;
        Node sink;
    };

    class Neighbours;
    using Records = std::vector<Record const*>;
    using RecordsByField = std::unordered_map<QvData::FieldBase const*, Records>;
    using Fields = std::unordered_set<QvData::FieldBase const*>;

    Node enter(QvExtension* extension);
    void leave(Node node);
    Node connect(QvExtension* extension);
    void disconnect(Node node);
    bool isValid(Registration const& registration) const;
    Record const* find(std::uint64_t number) const;
    template <class Matches>
    std::vector<Connection> findConnections(Matches const& matches) const;

    void _processConnections();
    void _processQHLConnections(
        Records const& connections, Node origin, RecordsByField const& fromInterfaces, Fields& visited);
    void _addToAdjacencyMap(Node source, Node sink);
    void _sortExtensionsForTraversal(Neighbours const& successors);
    Loops _handleGraphCycle(Neighbours const& successors);

    std::vector<Member> m_members;
    std::vector<Node> m_freeNodes;
    // Both in the order of addition, with gaps for entries that have ended.
    std::vector<Registration> m_registrations;
    std::vector<Record> m_records;
    std::uint64_t m_nextRegistration = 0;
    std::uint64_t m_lastConnection = 0;
    std::size_t m_registeredCount = 0;
    std::size_t m_connectionCount = 0;
    std::vector<Edge> m_edges;
    std::vector<Node> m_order;
};

} // namespace QvSim
