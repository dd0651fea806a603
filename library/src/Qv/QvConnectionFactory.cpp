#include "Qv/QvConnectionFactory.h"

#include "Qv/FieldBaseToProxyConnection.h"
#include "Qv/ProxyToFieldBaseConnection.h"
#include "Qv/QvConnection.h"
#include "QvData/Proxy.h"
#include "QvData/TransferValueConverter.h"
#include "QvPlatform/Log.h"
#include "QvPlatform/QvAssert.h"

#include <memory>

namespace Qv {

namespace {

constexpr char kSourcePath[] = "library/src/Qv/QvConnectionFactory";

/// Null when a proxy's links cannot convert.
std::unique_ptr<QvConnectionBase> build(QvData::FieldBase* source, QvData::FieldBase* sink, bool feedback)
{
    using QvData::Types::kProxyType;
    if (source->getType() != kProxyType && sink->getType() != kProxyType) {
        return std::make_unique<QvConnection>(source, sink, feedback);
    }
    if (!QvData::CanConvert(*source, *sink)) {
        return nullptr;
    }
    if (source->getType() == kProxyType) {
        return std::make_unique<ProxyToFieldBaseConnection>(static_cast<QvData::Proxy*>(source), sink, feedback);
    }
    return std::make_unique<FieldBaseToProxyConnection>(source, static_cast<QvData::Proxy*>(sink), feedback);
}

} // namespace

QvConnectionBase* QvConnectionFactory::_create(QvData::FieldBase* source, QvData::FieldBase* sink, bool feedback)
{
    if (!source || !sink) {
        QvAssertImplementation(kSourcePath, __LINE__, false,
            source ? "QvConnectionFactory::create received a NULL sink field.\n"
                   : "QvConnectionFactory::create received a NULL source field.\n",
            999);
        return nullptr;
    }
    auto connection = build(source, sink, feedback);
    if (connection && connection->isValid()) {
        return connection.release();
    }
    LogDebug("QvConnectionFactory::create: failed to create connection between %s and %s.\n", source->getPath().c_str(),
        sink->getPath().c_str());
    return nullptr;
}

} // namespace Qv
