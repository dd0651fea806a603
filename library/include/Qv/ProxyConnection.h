#pragma once

#include "Qv/QvConnectionBase.h"
#include "Qv/QvPointer.h"
#include "QvData/DelegateConnection.h"

#include <memory>
#include <vector>

namespace QvData {

class Proxy;

} // namespace QvData

namespace Qv {

/// Connects a field with every field that a proxy links to. It owns one inner connection for each live link and follows
/// the links while it is enabled.
class ProxyConnection : public QvConnectionBase
{
public:
    ~ProxyConnection() override;

    char const* getClassName() const override;
    /// Makes the inner connections anew.
    void setFeedback(bool feedback) override;
    /// Always: a proxy may have no link yet.
    bool isValid() const override;
    void transferValue(QvData::FieldBase const* changed) override;
    void enable(bool transfer) override;
    void disable(bool withdraw) override;
    bool isEnabled() const override;

    /// Gives each live link its inner connection and deletes the inner connections whose links have gone.
    virtual void _onProxyChange() = 0;

protected:
    friend class QvConnectionFactory;

    /// Asks for a connection that rests until start().
    struct Resting
    {
    };

    ProxyConnection(QvData::Proxy* proxy, QvData::FieldBase* field, bool feedback);

    /// Ends the construction: joins the sorter and binds the links. The observers of the values that this moves may
    /// delete this connection.
    void start();

    /// Does the work of _onProxyChange(). The linked fields are the sinks of the inner connections, or their sources.
    void rebind(bool linksAreSinks);

    QvData::Proxy* m_proxy;
    QvData::FieldBase* m_field;

private:
    using Connections = std::vector<QvPointer<QvConnectionBase>>;

    template <class Function>
    void forEachConnection(Function const& function) const;
    Connections& changeableConnections();
    void removeDeletedConnections();
    void onProxyNotification();
    void bindLinks(bool linksAreSinks);

    QvData::DelegateConnection m_proxyObserver;
    /// A loop over this list shares it meanwhile, and changes go to a copy: observers of the sinks may change the links
    /// or delete this connection.
    std::shared_ptr<Connections> m_connections = std::make_shared<Connections>();
    bool m_isRebinding = false;
    bool m_changedWhileRebinding = false;
};

} // namespace Qv
