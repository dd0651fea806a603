/*
 * Makes the connection that suits two fields: a plain one, or one of two kinds when a proxy is
 * involved. _create checks the arguments and discards connections that turn out invalid, build
 * picks the kind, and startNew sets it going. Starting is separate from construction because the
 * first transfer can already run observers that delete the connection or its fields.
 */
#include "Qv/QvConnectionFactory.h"

#include "Qv/FieldBaseToProxyConnection.h"
#include "Qv/ProxyToFieldBaseConnection.h"
#include "Qv/QvConnection.h"
#include "Qv/QvPointer.h"
#include "QvData/Proxy.h"
#include "QvData/Reference.h"
#include "QvData/TransferValueConverter.h"
#include "QvData/WholeWork.h"
#include "QvPlatform/Log.h"
#include "QvPlatform/QvAssert.h"

#include <memory>

namespace Qv {

namespace {

constexpr char kFactorySource[] = "library/src/Qv/QvConnectionFactory";

/// Lets a new connection move its first values. What their observers do may delete it: then the answer is null.
template <class Start>
QvConnectionBase* startNew(QvConnectionBase* connection, Start const& start)
{
    QvPointer<QvConnectionBase> const alive(connection);
    // The caller gets the connection, whatever an observer throws.
    QvData::WholeWork const work;
    try {
        start();
    } catch (...) {
        // If the connection has already been deleted, the pointer is null and the delete does
        // nothing.
        delete alive.get();
        throw;
    }
    return alive.get();
}

} // namespace

/// Null also when a proxy's links cannot convert.
QvConnectionBase* QvConnectionFactory::build(QvData::FieldBase* source, QvData::FieldBase* sink, bool feedback)
{
    using QvData::Types::kProxyType;
    if (source->getType() != kProxyType && sink->getType() != kProxyType) {
        auto* const connection = new QvConnection;
        connection->setFeedback(feedback);
        // init reports failure by leaving the connection invalid, not by returning null, so
        // _create has to ask isValid as well.
        return startNew(connection, [&] { connection->init(source, sink); });
    }
    if (!QvData::CanConvert(*source, *sink)) {
        return nullptr;
    }
    ProxyConnection* connection;
    // When both fields are proxies, the source decides and the sink is handled as an ordinary
    // field.
    if (source->getType() == kProxyType) {
        connection = new ProxyToFieldBaseConnection(
            static_cast<QvData::Proxy*>(source), sink, feedback, ProxyConnection::Resting());
    } else {
        connection = new FieldBaseToProxyConnection(
            source, static_cast<QvData::Proxy*>(sink), feedback, ProxyConnection::Resting());
    }
    // The connection was built resting so that startNew can watch it before start moves any
    // values.
    return startNew(connection, [&] { connection->start(); });
}

QvConnectionBase* QvConnectionFactory::_create(QvData::FieldBase* source, QvData::FieldBase* sink, bool feedback)
{
    if (!source || !sink) {
        QvAssertImplementation(kFactorySource, __LINE__, false,
            source ? "QvConnectionFactory::create received a NULL sink field.\n"
                   : "QvConnectionFactory::create received a NULL source field.\n",
            999);
        return nullptr;
    }
    // Observers may delete the fields while the connection starts. These references then turn
    // null, and the log below is skipped instead of reading dead fields.
    QvData::Reference<QvData::FieldBase> const sourceReference(source);
    QvData::Reference<QvData::FieldBase> const sinkReference(sink);
    // Owns the result until it proves valid, so an invalid connection is deleted on the way out.
    std::unique_ptr<QvConnectionBase> connection(build(source, sink, feedback));
    if (connection && connection->isValid()) {
        return connection.release();
    }
    if (sourceReference && sinkReference) {
        LogDebug("QvConnectionFactory::create: failed to create connection between %s and %s.\n",
            source->getPath().c_str(), sink->getPath().c_str());
    }
    return nullptr;
}

} // namespace Qv
