/*
 * Joins a field and a proxy by keeping an inner connection for each proxy link that has a field. A
 * start or a notification of the proxy leads to _onProxyChange(), from which derived classes call
 * rebind() with their direction; bindLinks() then creates what is missing and deletes what is left
 * over. Moving a value can run observers that change the links or delete this connection, so
 * methods watch themselves through a QvPointer and walk a shared list that is copied before it
 * changes.
 */
#include "Qv/ProxyConnection.h"

#include "Qv/QvConnectionFactory.h"
#include "QvData/Proxy.h"
#include "QvPlatform/QvAssert.h"

#include <algorithm>

namespace Qv {

namespace {

constexpr char kProxySource[] = "library/src/Qv/ProxyConnection";

} // namespace

ProxyConnection::ProxyConnection(QvData::Proxy* proxy, QvData::FieldBase* field, bool feedback)
    : QvConnectionBase(feedback)
    , m_proxy(proxy)
    , m_field(field)
{
    QvAssertImplementation(
        kProxySource, __LINE__, proxy != nullptr, "ProxyConnection constructor received a NULL proxy field.\n", 999);
    QvAssertImplementation(
        kProxySource, __LINE__, field != nullptr, "ProxyConnection constructor received a NULL field.\n", 999);
    if (proxy && field) {
        m_proxyObserver = proxy->addPropertyObserver([this](QvData::FieldBase const&) { onProxyNotification(); });
    }
}

ProxyConnection::~ProxyConnection()
{
    // The observer goes first, so that deleting the inner connections cannot call back into an
    // object that is being destroyed.
    m_proxyObserver.destroy();
    forEachConnection([](QvConnectionBase& connection) { delete &connection; });
}

void ProxyConnection::start()
{
    if (!m_proxy || !m_field) {
        return;
    }
    QvPointer<ProxyConnection> const self(this);
    _addToSorter();
    if (self) {
        _onProxyChange();
    }
}

char const* ProxyConnection::getClassName() const
{
    return "ProxyConnection";
}

void ProxyConnection::setFeedback(bool feedback)
{
    QvConnectionBase::setFeedback(feedback);
    // Inner connections receive the feedback flag when they are created, so they are dropped and
    // built anew. While disabled, the list stays empty until enable() rebinds.
    forEachConnection([](QvConnectionBase& connection) { delete &connection; });
    changeableConnections().clear();
    if (isEnabled()) {
        _onProxyChange();
    }
}

bool ProxyConnection::isValid() const
{
    return true;
}

void ProxyConnection::transferValue(QvData::FieldBase const* changed)
{
    forEachConnection([changed](QvConnectionBase& connection) { connection.transferValue(changed); });
}

void ProxyConnection::enable(bool transfer)
{
    QvPointer<ProxyConnection> const self(this);
    _addToSorter();
    if (self) {
        forEachConnection([transfer](QvConnectionBase& connection) { connection.enable(transfer); });
    }
    if (self) {
        m_proxyObserver.connect();
        // Catches up with links that changed while the observer was disconnected.
        _onProxyChange();
    }
}

void ProxyConnection::disable(bool withdraw)
{
    QvPointer<ProxyConnection> const self(this);
    // Disconnected before the rest, so that changes caused by withdrawing do not rebind.
    m_proxyObserver.disconnect();
    if (withdraw) {
        _withdraw();
    }
    if (self) {
        forEachConnection([withdraw](QvConnectionBase& connection) { connection.disable(withdraw); });
    }
}

bool ProxyConnection::isEnabled() const
{
    return m_proxyObserver.isConnected();
}

// The local shared pointer raises the use count, which makes changeableConnections() copy the list
// rather than alter the one being walked. Connections deleted on the way read as null and are
// skipped.
template <class Function>
void ProxyConnection::forEachConnection(Function const& function) const
{
    // After each call this connection may be gone: only the shared list is touched.
    std::shared_ptr<Connections const> const connections = m_connections;
    for (auto const& connection : *connections) {
        if (connection) {
            function(*connection);
        }
    }
}

ProxyConnection::Connections& ProxyConnection::changeableConnections()
{
    if (m_connections.use_count() > 1) {
        m_connections = std::make_shared<Connections>(*m_connections);
    }
    return *m_connections;
}

void ProxyConnection::removeDeletedConnections()
{
    std::erase_if(changeableConnections(), [](auto const& connection) { return !connection; });
}

void ProxyConnection::onProxyNotification()
{
    QvPointer<ProxyConnection> const self(this);
    removeDeletedConnections();
    _onProxyChange();
    if (self) {
        // Rebinding deletes surplus connections but leaves their null entries in the list; they
        // are swept out here.
        removeDeletedConnections();
    }
}

void ProxyConnection::rebind(bool linksAreSinks)
{
    // A nested call comes from a value moved by the running pass. It only leaves a mark, and the
    // loop below makes another pass.
    if (m_isRebinding) {
        m_changedWhileRebinding = true;
        return;
    }

    // Resets the flag on leaving, also by an exception, unless the connection has been deleted
    // meanwhile.
    struct RebindingScope
    {
        explicit RebindingScope(ProxyConnection& connection)
            : self(&connection)
        {
            connection.m_isRebinding = true;
        }

        ~RebindingScope()
        {
            if (self) {
                self->m_isRebinding = false;
            }
        }

        QvPointer<ProxyConnection> const self;
    } const scope(*this);

    do {
        m_changedWhileRebinding = false;
        bindLinks(linksAreSinks);
    } while (scope.self && m_changedWhileRebinding);
}

// With links to A and C and inner connections for A and B, A is matched and crossed out, C gets a
// new connection, and B is left over and deleted. A match crosses out one entry, so a field linked
// twice keeps two connections.
void ProxyConnection::bindLinks(bool linksAreSinks)
{
    QvPointer<ProxyConnection> const self(this);
    // The old inner connections. Each one whose link still exists becomes null here; those that remain are deleted at
    // the end.
    Connections unmatched = *m_connections;
    auto first = unmatched.begin();
    // A new connection moves a value at once, whose observers may change the links: then rebind() starts again.
    for (unsigned long i = 0; i < m_proxy->getLinks().size(); ++i) {
        QvData::FieldBase* const linked = m_proxy->getLinks()[i].getField();
        if (!linked) {
            continue;
        }
        // Connections and links follow each other in the same order, as a rule.
        first = std::find_if(first, unmatched.end(), [](auto const& connection) { return bool(connection); });
        auto const match = std::find_if(first, unmatched.end(), [&](auto const& connection) {
            return connection && (linksAreSinks ? connection->getSink() : connection->getSource()) == linked;
        });
        if (match != unmatched.end()) {
            *match = nullptr;
            continue;
        }

        QvPointer<QvConnectionBase> const added = linksAreSinks
                                                      ? QvConnectionFactory::_create(m_field, linked, m_feedback)
                                                      : QvConnectionFactory::_create(linked, m_field, m_feedback);
        if (!self) {
            // The new connection has not entered the list, so nothing else here would delete it.
            delete added.get();
            return;
        }
        if (added) {
            changeableConnections().push_back(added);
        }
        // The old connections not yet matched stay in m_connections, and the next pass compares
        // them with the changed links.
        if (m_changedWhileRebinding) {
            return;
        }
    }
    for (auto const& connection : unmatched) {
        delete connection.get();
    }
}

} // namespace Qv
