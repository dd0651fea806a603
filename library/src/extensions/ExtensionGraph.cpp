/*
 * Keeps the registered extensions and the connections between them, and derives an order in which
 * sources come before what they feed. Additions, updates and removals only maintain numbered
 * members and records; _build() turns the records into edges, sorts the nodes, finds places for
 * those that loops hold back and stores the ranks. getOrder() and getRank() answer from the last
 * build: a removed extension drops out at once, while a new one has no place until the next build.
 * The numbers are stored in the extensions and connections themselves, so each can belong to one
 * graph at a time.
 */
#include "ExtensionGraph.h"

#include "Qv/QvConnectionBase.h"
#include "extensions/QvExtension.h"
#include "training/QvQHLInterface.h"

#include <algorithm>
#include <numeric>
#include <span>
#include <utility>

namespace QvSim {
namespace {

// The interface is looked for on the implementation behind the extension, not on the extension
// itself. An open end, passed as null, counts as no interface.
bool isInterface(QvExtension const* extension)
{
    return extension && dynamic_cast<QvQHLInterface const*>(extension->getIExtension());
}

/// Closes the gaps of a list once they are the greater part, so that entries seldom move.
template <class List, class IsGap>
void closeGaps(List& list, std::size_t entryCount, IsGap const& isGap)
{
    // The caller lowers its count first. With 10 live entries, 20 slots stay as they are and 21
    // are compacted. The survivors keep their order, on which find() and the order of registration
    // rely.
    if (list.size() > 2 * entryCount) {
        std::erase_if(list, isGap);
    }
}

} // namespace

ExtensionGraph::Ends ExtensionGraph::Ends::of(Qv::QvConnectionBase const& connection)
{
    QvExtension* const source = connection.getSourceNode();
    QvExtension* const sink = connection.getSinkNode();
    // Feedback and unsortable connections are recorded like others, but make no edge in the build.
    bool const givesOrder = connection.isSortable() && !connection.isFeedback();
    return {
        connection.getSource(), connection.getSink(), source, sink, isInterface(source), isInterface(sink), givesOrder};
}

// Extensions

/// Numbers the extension when it has no number yet.
ExtensionGraph::Node ExtensionGraph::enter(QvExtension* extension)
{
    if (extension->m_sorterNode == kNoNode) {
        // A new number passes through the free list too, so that new and reused numbers are handed
        // out by the same lines below.
        if (m_freeNodes.empty()) {
            m_freeNodes.push_back(static_cast<Node>(m_members.size()));
            m_members.emplace_back();
        }
        extension->m_sorterNode = m_freeNodes.back();
        m_freeNodes.pop_back();
        m_members[extension->m_sorterNode].extension = extension;
    }
    return extension->m_sorterNode;
}

/// Takes the number back from an extension that has no more use for it.
void ExtensionGraph::leave(Node node)
{
    Member& member = m_members[node];
    // A number is needed as long as the extension is registered or any end of a connection refers
    // to it. Whichever goes last releases it.
    if (!member.isRegistered && member.connectedEnds == 0) {
        // Must come before the member is reset, which loses the pointer to the extension.
        member.extension->m_sorterNode = kNoNode;
        member = Member();
        m_freeNodes.push_back(node);
    }
}

bool ExtensionGraph::addExtension(QvExtension* extension)
{
    Node const node = enter(extension);
    // Taken only after enter(), which may grow m_members and so invalidate references into it.
    Member& member = m_members[node];
    // The extension may have a number already because of a connection; only a second registration
    // is refused, and it keeps the first place.
    if (std::exchange(member.isRegistered, true)) {
        return false;
    }
    // A fresh number for each registration tells it from older entries of the same node. If node 3
    // registers as 0, leaves and returns as 5, the entry {0, 3} stays a gap and {5, 3} counts.
    member.sortingData.registrationNumber = m_nextRegistration++;
    m_registrations.push_back({member.sortingData.registrationNumber, node});
    ++m_registeredCount;
    return true;
}

bool ExtensionGraph::removeExtension(QvExtension* extension)
{
    Node const node = extension->m_sorterNode;
    // The test for kNoNode has to come first, as that value is no index into m_members.
    if (node == kNoNode || !std::exchange(m_members[node].isRegistered, false)) {
        return false;
    }
    // Reset here because leave() keeps the member while connections remain, and getOrder() would
    // go on listing the extension.
    m_members[node].rank = kNoRank;
    leave(node);
    --m_registeredCount;
    closeGaps(m_registrations, m_registeredCount, [this](auto const& registration) { return !isValid(registration); });
    return true;
}

bool ExtensionGraph::isValid(Registration const& registration) const
{
    // The node of an old entry is still a valid index, because m_members never shrinks.
    Member const& member = m_members[registration.node];
    return member.isRegistered && member.sortingData.registrationNumber == registration.number;
}

std::vector<QvExtension*> ExtensionGraph::getExtensions() const
{
    std::vector<QvExtension*> extensions;
    extensions.reserve(m_registeredCount);
    // Follows the node numbers, which are reused, so the result is not in the order of
    // registration.
    for (Member const& member : m_members) {
        if (member.isRegistered) {
            extensions.push_back(member.extension);
        }
    }
    return extensions;
}

// Connections

ExtensionGraph::Node ExtensionGraph::connect(QvExtension* extension)
{
    if (!extension) {
        return kNoNode;
    }
    Node const node = enter(extension);
    // Counts ends, not connections: one that leads from an extension back to itself adds 2.
    ++m_members[node].connectedEnds;
    return node;
}

void ExtensionGraph::disconnect(Node node)
{
    if (node != kNoNode) {
        --m_members[node].connectedEnds;
        leave(node);
    }
}

bool ExtensionGraph::addConnection(Qv::QvConnectionBase* connection, Ends const& ends)
{
    if (hasConnection(connection->m_sorterNumber)) {
        return false;
    }
    // Numbers start at 1, which leaves 0 for connections that are not in the graph. As they only
    // grow, m_records stays sorted for the search in find().
    connection->m_sorterNumber = ++m_lastConnection;
    m_records.push_back(
        {m_lastConnection, connection, ends, connect(ends.sourceExtension), connect(ends.sinkExtension)});
    ++m_connectionCount;
    return true;
}

bool ExtensionGraph::updateConnection(Qv::QvConnectionBase const* connection, Ends const& ends)
{
    auto* const record = const_cast<Record*>(find(connection->m_sorterNumber));
    if (!record) {
        return false;
    }
    // The new ends are connected before the former ones are released. An unregistered extension
    // with this one connection goes from 1 to 2 and back to 1, and keeps its number instead of
    // losing it in between.
    Node const formerSource = std::exchange(record->sourceNode, connect(ends.sourceExtension));
    Node const formerSink = std::exchange(record->sinkNode, connect(ends.sinkExtension));
    disconnect(formerSource);
    disconnect(formerSink);
    record->ends = ends;
    return true;
}

bool ExtensionGraph::_removeConnectionsFromMap(Qv::QvConnectionBase* connection)
{
    // The number is cleared on the connection at once, so that a second removal finds nothing and
    // returns false.
    auto* const record = const_cast<Record*>(find(std::exchange(connection->m_sorterNumber, 0)));
    if (!record) {
        return false;
    }
    disconnect(record->sourceNode);
    disconnect(record->sinkNode);
    // Marks the record as a gap but leaves its number, which the binary search still needs. The
    // pointer to the record must not be used after closeGaps(), which may move the entries.
    record->connection = nullptr;
    --m_connectionCount;
    closeGaps(m_records, m_connectionCount, [](Record const& entry) { return !entry.connection; });
    return true;
}

ExtensionGraph::Record const* ExtensionGraph::find(std::uint64_t number) const
{
    // Finds the first number that is not smaller, which may belong to another record or to a gap;
    // hence the three checks below.
    auto const record = std::ranges::lower_bound(m_records, number, {}, &Record::number);
    return record != m_records.end() && record->number == number && record->connection ? &*record : nullptr;
}

template <class Matches>
std::vector<ExtensionGraph::Connection> ExtensionGraph::findConnections(Matches const& matches) const
{
    std::vector<Connection> found;
    for (Record const& record : m_records) {
        if (record.connection && matches(record)) {
            found.push_back({record.number, record.connection});
        }
    }
    return found;
}

std::vector<ExtensionGraph::Connection> ExtensionGraph::getConnections() const
{
    return findConnections([](Record const&) { return true; });
}

std::vector<ExtensionGraph::Connection> ExtensionGraph::getConnectionsBetween(
    QvObject const* a, QvObject const* b) const
{
    return findConnections([=](Record const& record) {
        // A connection with an open end joins no two objects, and there would be no extension to
        // ask for its owner.
        if (!record.ends.sourceExtension || !record.ends.sinkExtension) {
            return false;
        }
        QvObject const* const source = record.ends.sourceExtension->getOwner();
        QvObject const* const sink = record.ends.sinkExtension->getOwner();
        // If both arguments are the same object, this finds the connections among its own
        // children.
        return (source == a && sink == b) || (source == b && sink == a);
    });
}

// The order

/// The nodes that edges join with each node, each of them once, in the order of the edges.
class ExtensionGraph::Neighbours
{
public:
    // Stores all lists in one array; m_begins tells where each starts. For 3 nodes and the edges
    // 0-2, 0-1 and 2-1, the counts {0, 2, 0, 1} add up to the begins {0, 2, 2, 3}, and m_nodes
    // becomes {2, 1, 1}. Swapping the two member pointers gives predecessors instead of
    // successors.
    Neighbours(std::vector<Edge> const& edges, std::size_t nodeCount, Node Edge::*from, Node Edge::*to)
        : m_begins(nodeCount + 1)
        , m_nodes(edges.size())
    {
        for (Edge const& edge : edges) {
            ++m_begins[edge.*from + 1];
        }
        std::partial_sum(m_begins.begin(), m_begins.end(), m_begins.begin());
        // A copy serves as write positions, since m_begins must keep the starts.
        std::vector<std::uint32_t> next = m_begins;
        for (Edge const& edge : edges) {
            m_nodes[next[edge.*from]++] = edge.*to;
        }
        removeRepeated(nodeCount);
    }

    std::span<Node const> of(Node node) const
    {
        // The extra last entry of m_begins gives the last node an end as well.
        return {m_nodes.begin() + m_begins[node], m_nodes.begin() + m_begins[node + 1]};
    }

    /// In how many lists each node stands.
    std::vector<std::uint32_t> countOccurrences() const
    {
        std::vector<std::uint32_t> counts(m_begins.size() - 1);
        for (Node const node : m_nodes) {
            ++counts[node];
        }
        return counts;
    }

private:
    void removeRepeated(std::size_t nodeCount)
    {
        // Holds the node in whose list each entry was last seen, so nothing has to be cleared
        // between lists.
        std::vector<Node> lastSeenAt(nodeCount, kNoNode);
        std::uint32_t kept = 0;
        for (Node node = 0; node < nodeCount; ++node) {
            // Reads the old start and stores the new one in one step, while the next entry still
            // holds the old end. The lists {1, 1, 2} and {2} shrink to {1, 2} and {2}, and the
            // second start moves from 3 to 2.
            for (std::uint32_t i = std::exchange(m_begins[node], kept); i < m_begins[node + 1]; ++i) {
                if (std::exchange(lastSeenAt[m_nodes[i]], node) != node) {
                    m_nodes[kept++] = m_nodes[i];
                }
            }
        }
        m_begins[nodeCount] = kept;
        m_nodes.resize(kept);
    }

    std::vector<std::uint32_t> m_begins;
    std::vector<Node> m_nodes;
};

ExtensionGraph::Loops ExtensionGraph::_build()
{
    // Without gaps, the size of the list equals the number of registered extensions, which the
    // comparison below depends on.
    std::erase_if(m_registrations, [this](Registration const& registration) { return !isValid(registration); });
    _processConnections();
    Neighbours const successors(m_edges, m_members.size(), &Edge::source, &Edge::sink);
    _sortExtensionsForTraversal(successors);
    Loops loops;
    // Fewer places than registrations means that some extensions still wait for a source.
    if (m_order.size() < m_registrations.size()) {
        loops = _handleGraphCycle(successors);
    }
    // Each registered extension has a place by now, so no rank of an earlier build survives.
    for (std::uint32_t rank = 0; rank < m_order.size(); ++rank) {
        m_members[m_order[rank]].rank = rank;
    }
    return loops;
}

/// Makes the edges. A high-level interface (QHL) gets no node: a connection into one of its fields becomes edges to all
/// extensions that this field feeds.
void ExtensionGraph::_processConnections()
{
    m_edges.clear();
    RecordsByField fromInterfaces;
    Records intoInterfaces;
    for (Record const& record : m_records) {
        bool const hasNodes = record.sourceNode != kNoNode && record.sinkNode != kNoNode;
        if (!record.connection || !record.ends.givesOrder || !hasNodes) {
            continue;
        }
        // Tested first, so that a connection from one interface to another is filed by its source
        // field and followed from there.
        if (record.ends.leavesInterface) {
            fromInterfaces[record.ends.source].push_back(&record);
        } else if (record.ends.entersInterface) {
            intoInterfaces.push_back(&record);
        } else {
            _addToAdjacencyMap(record.sourceNode, record.sinkNode);
        }
    }
    // A second pass, because a connection out of a field may have been added later than the one
    // into it. A field that feeds nothing makes no edge.
    for (Record const* const record : intoInterfaces) {
        if (auto const entry = fromInterfaces.find(record->ends.sink); entry != fromInterfaces.end()) {
            Fields visited{record->ends.sink};
            _processQHLConnections(entry->second, record->sourceNode, fromInterfaces, visited);
        }
    }
}

// Follows fields until they lead to none that feeds further. If A feeds field f, f feeds g, and g
// feeds B and C, the origin A gets the edges A-B and A-C.
void ExtensionGraph::_processQHLConnections(
    Records const& connections, Node origin, RecordsByField const& fromInterfaces, Fields& visited)
{
    for (Record const* const record : connections) {
        auto const entry = fromInterfaces.find(record->ends.sink);
        if (entry == fromInterfaces.end()) {
            _addToAdjacencyMap(origin, record->sinkNode);
        } else if (visited.insert(record->ends.sink).second) {
            // Visited once only: high-level interfaces may pass values round in a ring.
            _processQHLConnections(entry->second, origin, fromInterfaces, visited);
        }
    }
}

void ExtensionGraph::_addToAdjacencyMap(Node source, Node sink)
{
    // Repeated pairs are welcome here; Neighbours drops them.
    m_edges.push_back({source, sink});
}

/// Places each extension behind all that feed it. Those on loops, and what they feed, are left over.
void ExtensionGraph::_sortExtensionsForTraversal(Neighbours const& successors)
{
    // Repeated edges are gone from the lists, so two connections from the same source count once,
    // just as they are subtracted once below.
    std::vector<std::uint32_t> missingSources = successors.countOccurrences();
    m_order.clear();
    m_order.reserve(m_registrations.size());
    for (Registration const& registration : m_registrations) {
        if (missingSources[registration.node] == 0) {
            m_order.push_back(registration.node);
        }
    }
    // The order is its own queue and grows during the loop. With A feeding B and C, and both
    // feeding D, D starts at 2 and is placed only after B and C.
    for (std::size_t i = 0; i < m_order.size(); ++i) {
        for (Node const successor : successors.of(m_order[i])) {
            // Unregistered extensions get no place. What they feed therefore never gets down to 0
            // and is left to _handleGraphCycle().
            if (--missingSources[successor] == 0 && m_members[successor].isRegistered) {
                m_order.push_back(successor);
            }
        }
    }
}

/// Finds a place for the extensions on loops and those behind them: the loops in the order of registration, then what
/// only leads away from them.
ExtensionGraph::Loops ExtensionGraph::_handleGraphCycle(Neighbours const& successors)
{
    std::vector<bool> isPlaced(m_members.size());
    for (Node const node : m_order) {
        isPlaced[node] = true;
    }
    std::vector<Node> tail;
    for (Registration const& registration : m_registrations) {
        // Starts with the leftovers that feed nothing, which nothing has to follow.
        if (!isPlaced[registration.node] && successors.of(registration.node).empty()) {
            tail.push_back(registration.node);
        }
    }
    // From the last sinks back to where the loops feed them.
    Neighbours const predecessors(m_edges, m_members.size(), &Edge::sink, &Edge::source);
    // In the lists of predecessors, a node occurs once for each of its successors, so this counts
    // the sinks that are not yet in the tail.
    std::vector<std::uint32_t> missingSinks = predecessors.countOccurrences();
    for (std::size_t i = 0; i < tail.size(); ++i) {
        isPlaced[tail[i]] = true;
        for (Node const predecessor : predecessors.of(tail[i])) {
            // An extension joins the tail once all its sinks are there. If A and B feed each
            // other, B feeds C and C feeds D, the tail becomes D, C; B still waits for A and stays
            // with the loop.
            if (--missingSinks[predecessor] == 0 && !isPlaced[predecessor] && m_members[predecessor].isRegistered) {
                tail.push_back(predecessor);
            }
        }
    }

    Loops loops{.exist = true, .extensions = {}};
    for (Registration const& registration : m_registrations) {
        if (!isPlaced[registration.node]) {
            m_order.push_back(registration.node);
            loops.extensions.emplace_back(m_members[registration.node].extension);
        }
    }
    // The tail was gathered from the sinks backwards, so it is reversed: D, C behind the loop A, B
    // gives A, B, C, D.
    m_order.insert(m_order.end(), tail.rbegin(), tail.rend());
    return loops;
}

std::vector<QvExtension*> ExtensionGraph::getOrder() const
{
    std::vector<QvExtension*> extensions;
    extensions.reserve(m_order.size());
    for (std::uint32_t rank = 0; rank < m_order.size(); ++rank) {
        Member const& member = m_members[m_order[rank]];
        // An extension removed since the build has lost its rank, and a newcomer that took over
        // its number has none yet. Either way the entry no longer matches and is skipped.
        if (member.rank == rank) {
            extensions.push_back(member.extension);
        }
    }
    return extensions;
}

std::uint32_t ExtensionGraph::getRank(QvExtension const& extension) const
{
    // Extensions that are unknown, unregistered or added since the last build all give kNoRank.
    return extension.m_sorterNode == kNoNode ? kNoRank : m_members[extension.m_sorterNode].rank;
}

} // namespace QvSim
