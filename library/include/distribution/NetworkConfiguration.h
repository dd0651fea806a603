#pragma once

#include "QvData/Container.h"
#include "QvData/EnumField.h"
#include "QvData/Field.h"
#include "extensions/QvFactoryKey.h"

#include <cstdint>
#include <string>

namespace QvSim {

class QvExtension;
class QvSharedEventChannel;
class QvSharedKinematic;
class QvTimeSyncInterface;

/// The network of a distributed simulation: its settings, as fields of the extension that implements it, and the
/// operations through which the application starts it, stops it and reaches its channels. A network plug-in derives its
/// implementation from IExtension and from this class. Called on the simulation thread, but for getEventChannel().
class NetworkConfiguration
{
public:
    /// The numbers stand in files.
    enum class eTimeSyncMode : std::int32_t
    {
        kNoTimeSync = 0,
        kNetworkTimeSync = 1,
        kExternalTimeSync = 2
    };

    class NetworkChannel : public QvData::Container
    {
    public:
        NetworkChannel(Qv::QvID const& id, QvData::Container* parent);
        ~NetworkChannel() override;

        /// "group:number"
        QvData::Field<std::string> m_address;
    };

    class TimeSynchronisation : public QvData::Container
    {
    public:
        TimeSynchronisation(Qv::QvID const& id, QvData::Container* parent);
        ~TimeSynchronisation() override;

        QvData::Field<eTimeSyncMode> m_mode;
        QvData::Field<std::string> m_address;
        // In seconds. See QvTimeSyncConfig.
        QvData::Field<double> m_period;
        QvData::Field<double> m_offset;
    };

    class DebugTools : public QvData::Container
    {
    public:
        DebugTools(Qv::QvID const& id, QvData::Container* parent);
        ~DebugTools() override;

        QvData::Field<bool> m_enableChannelsDebug;
        QvData::Field<bool> m_enableDebugInitialVectorData;
        QvData::Field<std::string> m_initialVectorDataFilter;
    };

    static QvFactoryKey const kFactoryKey;

    explicit NetworkConfiguration(QvExtension* extension);
    NetworkConfiguration(NetworkConfiguration const&) = delete;
    NetworkConfiguration& operator=(NetworkConfiguration const&) = delete;
    virtual ~NetworkConfiguration() = 0;

    /// True when the network is up.
    virtual bool initialize() = 0;
    virtual void disableNetwork() = 0;
    /// 0 when this process makes the kinematic data, 1 otherwise. True when events may use the event channel.
    virtual bool enableKinematicChannel(int const& mode) = 0;
    /// The caller owns the answer, which may be null.
    virtual QvTimeSyncInterface* createTimeSync() = 0;
    virtual void disableKinematicChannel() = 0;
    /// May be null. Any thread may ask, and use the channel while the kinematic channel is enabled.
    virtual QvSharedEventChannel* getEventChannel() = 0;
    virtual QvSharedKinematic* getKinematicChannel() = 0;
    /// Called when this process seems to hear no other one: closes the event channel and opens it again.
    virtual void recreateEventChannel() = 0;

    /// 1 to 65535. Derives the addresses of the channels from it.
    void setSimulationID(int id);

    QvData::Field<std::string> m_localAddress;
    QvData::Field<unsigned int> m_simulationID;
    NetworkChannel m_eventChannel;
    NetworkChannel m_kinematicChannel;
    TimeSynchronisation m_timeSynchronisation;
    QvData::Field<std::string> m_infoRepositoryAddress;
    DebugTools m_debugTools;
};

} // namespace QvSim
