#pragma once

#include "Qv/CallsUnderWay.h"
#include "Qv/QvArray.h"
#include "Qv/QvRefCount.h"
#include "Qv/QvSmartPtr.h"
#include "QvPlatform/Mutex.h"

#include <atomic>
#include <cstdint>
#include <functional>
#include <iosfwd>
#include <memory>
#include <vector>

namespace Qv {

class QvConnectionBase;

} // namespace Qv

namespace QvData {

class FieldBase;

} // namespace QvData

namespace QvSim {

class ExtensionGraph;
class QvExtension;
class QvObject;

/// Knows every live connection of the process and the extensions of its applications, and puts these into the order in
/// which they feed each other: when they are updated in this order, each works with the values of the same frame.
///
/// Any thread may call, but asks about a field or an extension only on the thread that this belongs to. Listeners and
/// visitors are called without a lock: they may ask the sorter, make connections and end them.
class QvExtensionSorter
{
public:
    struct ExtensionSortingData
    {
        /// Extensions that do not depend on each other keep the order of their registration.
        std::uint64_t registrationNumber;
    };

    /// Is told of every connection of the process, on the thread that makes or ends it.
    class Listener : public Qv::QvRefCount
    {
    public:
        virtual void onConnectionAdded(Qv::QvConnectionBase* connection) = 0;
        virtual void onConnectionRemoved(Qv::QvConnectionBase* connection) = 0;
    };

    using Connections = std::vector<Qv::QvConnectionBase*>;

    static QvExtensionSorter& instance();
    /// False before the first use and once the process has destroyed the sorter. Code that may run that late has to ask
    /// this before it calls instance().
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

    /// Grows with every build that found changes: an array that was sorted at this number need not be sorted again.
    std::uint32_t getLastBuildNumber() const { return m_buildNumber; }

    bool hasGraphCycle() const { return m_hasCycle; }

    /// The graph as a Graphviz text.
    std::ostream& toDot(std::ostream& out) const;

    // In the order in which the connections were made. A connection from the extension to itself stands twice in
    // getConnections(extension).
    void getConnections(Connections& out) const;
    Connections getConnections(QvExtension* extension) const;
    Connections getConnectionsFrom(QvExtension* extension) const;
    Connections getConnectionsTo(QvExtension* extension) const;
    /// The connections between children of the two objects, in either direction.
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
    /// An end of the connection has come to another extension, or the connection has changed its part in the order.
    void _updateConnection(Qv::QvConnectionBase* connection);

    /// The listener is told at once of all connections, as if they were just added or removed. Another thread that ends
    /// a connection waits while the listener is being told of that one.
    void registerListener(Listener* listener);
    /// No other thread is in a call to the listener any more when this returns.
    void unregisterListener(Listener* listener);

private:
    using Listeners = Qv::QvArray<Qv::QvSmartPtr<Listener>>;

    QvExtensionSorter();
    ~QvExtensionSorter();

    template <class List, class Visit>
    void forEachRemaining(List const& connections, Visit const& visit) const;
    bool isRegistered(Listener const* listener) const;
    void tell(Listeners const& listeners, void (Listener::*notification)(Qv::QvConnectionBase*),
        Qv::QvConnectionBase* connection) const;

    std::atomic<bool> m_built{false};
    std::atomic<std::uint32_t> m_buildNumber{0};
    std::atomic<bool> m_hasCycle{false};
    std::unique_ptr<ExtensionGraph> m_graph;
    Listeners m_listeners;
    mutable Qv::CallsUnderWay<Listener> m_calls;
    /// Connections that forEachRemaining() is passing to a listener or visitor. _removeConnection() on another thread
    /// waits for the end of that call, as the connection is deleted then.
    mutable Qv::CallsUnderWay<Qv::QvConnectionBase> m_visits;
    /// Guards all of this. Nobody is called while it is held.
    mutable QvPlatform::Mutex m_lock;
};

} // namespace QvSim
