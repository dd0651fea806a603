/*
 * Answers for a content serialization which process this is, what mode it runs in and whether its
 * content is changing for outside reasons. The application, the network configuration and the
 * configuration module may each be null, and the queries then answer false or null. The vector
 * serializers are held by raw pointer, so an entry is deleted on whichever path it leaves: by
 * field, by lost vector or in the destructor.
 */
#include "ReplicationContext.h"

#include "QvData/VectorBase.h"
#include "application/QvApplication.h"
#include "distribution/ExtensionBroadcasterImplementation.h"
#include "distribution/VectorSerializer.h"
#include "extensions/QvExtension.h"
#include "state/QvSimulationFileManager.h"

#include <random>

namespace QvSim {

namespace {

QvUuid makeLocalUuid(QvContentSerialization::eNetworkMode mode)
{
    switch (mode) {
    case QvContentSerialization::kStandalone:
        return QvUuid("C73E8A92-B7B7-4DB7-B5C0-6BB5E5837FC5");
    case QvContentSerialization::kMaster:
        return QvUuid::NullUuid();
    default:
        return QvUuid();
    }
}

} // namespace

// The initializer of mFrame calls isMaster(), which reads mNetworkMode. That works because the
// header declares mNetworkMode first; members are set in the order of declaration.
ReplicationContext::ReplicationContext(QvContentSerialization::eNetworkMode mode)
    : mNetworkMode(mode)
    , mLocalUuid(makeLocalUuid(mode))
    , mExtensionHashMap(new QvExtensionHashMap)
    // A random start, so that slaves take no frame number of a former master for one of this master's.
    , mFrame(isMaster() ? std::random_device()() : kNoFrame)
{
}

ReplicationContext::~ReplicationContext()
{
    for (auto const& [vector, serializer] : mVectorSerializers) {
        delete serializer;
    }
}

bool ReplicationContext::_isPlaybackMode() const
{
    return mApplication && mApplication->getApplicationMode() == eApplicationMode::kPlayback;
}

bool ReplicationContext::_isDebugging() const
{
    return mNetworkConfiguration && mNetworkConfiguration->m_debugTools.m_enableChannelsDebug.getValue();
}

bool ReplicationContext::isContentChanging() const
{
    if (!mApplication) {
        return false;
    }
    QvSimulationFileManager const* const files = mApplication->getSimulationFileManager();
    auto const* const broadcaster = mApplication->getApplicationContext().getData()->m_extensionBroadcaster;
    return (files && files->hasOperationInProgress()) || (broadcaster && broadcaster->isReceiving()) ||
           (mConfigurationModule && mConfigurationModule->isApplyingConfigurations());
}

Profiler* ReplicationContext::getProfiler() const
{
    return mApplication ? mApplication->getApplicationContext().getProfiler() : nullptr;
}

ReplicationContext::RawID ReplicationContext::keyOf(QvData::FieldBase const& field) const
{
    return (*mExtensionHashMap)[field.getOwnerExtension()];
}

void ReplicationContext::forgetVectors(QvData::FieldBase const& field)
{
    // Without serializers there is nothing to find, so the walk through all children is spared.
    if (mVectorSerializers.empty()) {
        return;
    }
    if (field.getType() == QvData::Types::kVectorType) {
        auto const entry = mVectorSerializers.find(&static_cast<QvData::VectorBase const&>(field));
        if (entry != mVectorSerializers.end()) {
            delete entry->second;
            mVectorSerializers.erase(entry);
        }
    }
    for (QvData::FieldBase const* const child : field.getChildren()) {
        forgetVectors(*child);
    }
}

void ReplicationContext::forgetLostVectors()
{
    // A vector that has died leaves a null key, so forgetVectors() cannot find its entry by field.
    // The predicate deletes the serializer just before erase_if drops the entry.
    std::erase_if(mVectorSerializers, [](auto const& entry) {
        if (!entry.first) {
            delete entry.second;
        }
        return !entry.first;
    });
}

} // namespace QvSim
