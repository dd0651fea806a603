#pragma once

#include "Qv/QvSmartPtr.h"
#include "QvPlatform/QvUuid.h"
#include "distribution/NetworkConfiguration.h"
#include "distribution/QvContentSerialization.h"
#include "distribution/QvSerializationUtils.h"
#include "extensions/QvExtensionHashMap.h"
#include "extensions/QvSmartInterface.h"
#include "modules/ConfigurationModule.h"

#include <cstdint>

namespace QvSim {

class Profiler;

/// What the parts of a content serialization have in common: who this process is, and the content that it follows.
/// Belongs to the simulation thread.
struct ReplicationContext
{
    using RawID = QvExtensionHashMap::RawID;

    explicit ReplicationContext(QvContentSerialization::eNetworkMode mode);
    ~ReplicationContext();
    ReplicationContext(ReplicationContext const&) = delete;
    ReplicationContext& operator=(ReplicationContext const&) = delete;

    bool isMaster() const { return mNetworkMode == QvContentSerialization::kMaster; }

    bool _isPlaybackMode() const;
    /// The debugging of the network channels is switched on.
    bool _isDebugging() const;
    /// True while a file, a push from another process or a configuration changes the content. Fields that change
    /// meanwhile are not sent as changes of this process.
    bool isContentChanging() const;
    /// Null without an application.
    Profiler* getProfiler() const;
    /// (0, 0) when the field belongs to no content that is followed.
    RawID keyOf(QvData::FieldBase const& field) const;

    /// Ends the serializers of the field, when it is a vector, and of those below it.
    void forgetVectors(QvData::FieldBase const& field);
    /// Ends the serializers of vectors that are gone.
    void forgetLostVectors();

    static constexpr std::uint32_t kNoFrame = 0;

    QvContentSerialization::eNetworkMode const mNetworkMode;
    /// Null for the master: a field that no slave owns follows the master.
    QvUuid const mLocalUuid;
    Qv::QvSmartPtr<QvExtensionHashMap> const mExtensionHashMap;
    /// The number of the frame that a master writes next, and of the last one that a slave has read. It goes on in
    /// every mode, unlike the application's. kNoFrame for a slave that has just started.
    std::uint32_t mFrame;
    QvApplication* mApplication = nullptr;
    QvSmartInterface<NetworkConfiguration> mNetworkConfiguration;
    QvSmartInterface<QvContent::ConfigurationModule> mConfigurationModule;
    /// The context deletes the serializers.
    QvSerializationUtils::SerializerMap mVectorSerializers;
};

} // namespace QvSim
