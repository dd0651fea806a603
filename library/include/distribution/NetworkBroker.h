#pragma once

#include "QvData/EnumField.h"
#include "QvData/Field.h"
#include "extensions/QvFactoryKey.h"

#include <cstdint>

namespace QvSim {

class QvExtension;

/// The extension of a network plug-in that brings the processes of a simulation together. The plug-in derives its
/// implementation from IExtension and from this class, and alone calls it.
class NetworkBroker
{
public:
    /// The plug-in gives the values their meaning.
    enum class eStatus : std::int32_t
    {
        kNone = 0
    };

    static QvFactoryKey const kFactoryKey;

    explicit NetworkBroker(QvExtension* extension);
    NetworkBroker(NetworkBroker const&) = delete;
    NetworkBroker& operator=(NetworkBroker const&) = delete;
    virtual ~NetworkBroker();

    virtual void start() = 0;
    virtual void stop() = 0;

    QvData::Field<eStatus> m_status;
    QvData::Field<int> m_port;
};

} // namespace QvSim
