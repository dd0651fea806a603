/*
 * Connects an application to the parts that replicate its content. setContent() registers the
 * listeners and leaveContent() takes them away; in between, added and removed extensions,
 * connections and changes of the mode are passed on to the reader and the rules.
 * saveContentState() fills a frame from the application and the replicated fields,
 * appendFullVectorFields() completes it, and restoreContentState() applies a frame that was
 * received. The parts share one ReplicationContext, which holds the application, the network mode
 * and the map of registered extensions.
 */
#include "distribution/QvContentSerialization.h"

#include "FieldOwnership.h"
#include "FrameReader.h"
#include "FrameStatistics.h"
#include "FrameWriter.h"
#include "QvPlatform/Log.h"
#include "QvPlatform/QvThread.h"
#include "ReplicatedFields.h"
#include "ReplicationContext.h"
#include "ReplicationRules.h"
#include "SerializationStateDump.h"
#include "application/QvApplication.h"
#include "distribution/SlaveData.h"
#include "events/EventData.h"
#include "events/EventManagerInternal.h"
#include "events/QvEventDispatcher.h"
#include "events/QvSimEventListener.h"
#include "extensions/ILocalExtension.h"
#include "extensions/QvExtensionSorter.h"
#include "extensions/QvInputOutputContainer.h"
#include "objects/QvContentDispatcher.h"
#include "objects/QvContentPath.h"
#include "objects/QvContentRegistry.h"
#include "stations/IDevice.h"

#include <algorithm>
#include <cmath>
#include <unordered_map>
#include <utility>

namespace QvSim {

namespace {

/// The master's simulation time. The frame has it as a float, which after some days is coarser than a time step. So the
/// time is counted on from the last frame, within what the float may stand for. After a jump it is the float itself.
double timeOf(SlaveData const& frame, QvApplication const& application)
{
    double const told = frame.mSimulationTime;
    // The distance to the next float. At 100000 it is 0.0078125, so a time step of 0.001 would be
    // lost in it.
    double const precision = std::nextafter(frame.mSimulationTime, HUGE_VALF) - told;
    // The difference is taken as signed, so that an earlier frame counts back: frame 98 gives -2
    // steps when the application is at 100.
    auto const steps = static_cast<std::int32_t>(frame.mFrame - application.getFrame());
    double const counted = application.getSimulationTime() + steps * application.getSimulationTimeStep();
    // With 100000 told and 100000.003 counted, the difference is below 0.015625 and the counted
    // time is kept. With 50.001 counted it is a jump and 100000 is taken. The clamp allows half a
    // distance to each side, which is as far as rounding to a float can move a time.
    bool const goesOn = std::abs(counted - told) < 2 * precision;
    return goesOn ? std::clamp(counted, told - precision / 2, told + precision / 2) : told;
}

} // namespace

EventId const QvContentSerialization::kContentSerializationDumpState =
    EventManagerInternal::createInternalEventId("Debug: Dump Serialization State");

// Listeners

/// Follows the extensions, also when they get another id.
class QvContentSerialization::ContentListener : public QvContentDispatcher::Listener, public QvContentRegistry::Listener
{
public:
    explicit ContentListener(QvContentSerialization& serialization)
        : m_serialization(serialization)
    {
    }

    void onExtensionAdded(QvExtension* extension) override
    {
        // Following comes first here and last on removal, so that the extension is followed as
        // long as the serialization knows it.
        follow(extension);
        m_serialization._onExtensionAdded(extension);
    }

    void onExtensionRemoved(QvExtension* extension) override
    {
        m_serialization._onExtensionRemoved(extension);
        unfollow(extension);
    }

    void onExtensionIDChanged(QvExtension* extension, QvContentID const&) override
    {
        // An extension that is not followed has not been added here and must not slip in through a
        // new id. The others are removed and added again, so that what was registered under the
        // old id is built anew.
        if (m_ids.contains(extension)) {
            m_serialization._onExtensionRemoved(extension);
            unfollow(extension);
            follow(extension);
            m_serialization._onExtensionAdded(extension);
        }
    }

private:
    void follow(QvExtension const* extension)
    {
        QvContentID const& id = extension->getContentID();
        m_ids.emplace(extension, id);
        // Several extensions can have the same id, but this listens only once for each id: the
        // first one registers, and the last one to leave unregisters.
        if (m_followers[id]++ == 0) {
            QvContentRegistry::addListener(this, id);
        }
    }

    void unfollow(QvExtension const* extension)
    {
        // Takes the id stored by follow(), because the extension may already return the new one.
        // The extracted node owns the id, so it can still be used after the entry in m_followers
        // is gone. For an extension that is not followed the node is empty and nothing happens.
        auto const id = m_ids.extract(extension);
        if (id && --m_followers[id.mapped()] == 0) {
            m_followers.erase(id.mapped());
            QvContentRegistry::removeListener(this, id.mapped());
        }
    }

    QvContentSerialization& m_serialization;
    /// The id under which this listens for each extension. The extension may have another one by now.
    std::unordered_map<QvExtension const*, QvContentID> m_ids;
    /// How many extensions in m_ids have the id.
    std::unordered_map<QvContentID, int> m_followers;
};

class QvContentSerialization::ConnectionListener : public QvExtensionSorter::Listener
{
public:
    explicit ConnectionListener(QvContentSerialization& serialization)
        : m_serialization(serialization)
    {
    }

    void onConnectionAdded(Qv::QvConnectionBase* connection) override { m_serialization._addConnection(connection); }

    void onConnectionRemoved(Qv::QvConnectionBase* connection) override
    {
        m_serialization._removeConnection(connection);
    }

private:
    QvContentSerialization& m_serialization;
};

class QvContentSerialization::EventListener : public QvSimEventListener
{
public:
    explicit EventListener(FrameReader& reader)
        : m_reader(reader)
    {
        QvEventDispatcher::registerListener(FieldOwnership::kChangeEvent, this);
    }

    ~EventListener() override { QvEventDispatcher::unregisterListener(FieldOwnership::kChangeEvent, this); }

    void listenEvent(QvSimEvent const& event) override { m_reader.readChange(event); }

private:
    FrameReader& m_reader;
};

// Life

QvContentSerialization::QvContentSerialization(eNetworkMode mode)
    : m_context(std::make_unique<ReplicationContext>(mode))
    , m_fields(std::make_unique<ReplicatedFields>())
    , m_ownership(std::make_shared<FieldOwnership>(*m_context))
    , m_rules(std::make_unique<ReplicationRules>(*m_context, *m_fields, *m_ownership))
    , m_statistics(std::make_unique<FrameStatistics>(*m_context))
    , m_writer(std::make_unique<FrameWriter>(*m_context, *m_fields, *m_statistics))
    , m_reader(std::make_unique<FrameReader>(*m_context, *m_ownership, *m_statistics))
    , mContentListener(new ContentListener(*this))
    , mConnectionListener(new ConnectionListener(*this))
{
    // A standalone application has no other processes, so it does not listen for their changes of
    // fields.
    if (!isStandalone()) {
        mEventListener = std::make_unique<EventListener>(*m_reader);
    }
}

QvContentSerialization::~QvContentSerialization()
{
    // The dispatcher, the application and the event manager know this object or its listeners, and
    // must forget them before the members are destroyed.
    leaveContent();
}

QvContentSerialization::eNetworkMode QvContentSerialization::getNetworkMode() const
{
    return m_context->mNetworkMode;
}

bool QvContentSerialization::isStandalone() const
{
    return m_context->mNetworkMode == kStandalone;
}

// May be called at any time and more than once: what is not set is skipped. setContent() begins
// with it, so that the listeners of the former content do not remain.
void QvContentSerialization::leaveContent()
{
    mEventListeners.unregister();
    if (mContentDispatcher) {
        mContentDispatcher->unregisterListener(mContentListener.get());
        mContentDispatcher = nullptr;
        // An application that lives until the end of the process may end after the sorter.
        if (QvExtensionSorter::hasInstance()) {
            QvExtensionSorter::instance().unregisterListener(mConnectionListener.get());
        }
    }
    m_context->mConfigurationModule = {};
    // The pointer is already null when the application is asked to unregister this.
    if (QvApplication* const application = std::exchange(m_context->mApplication, nullptr)) {
        application->unregisterListener(this);
    }
}

void QvContentSerialization::setContent(QvContentDispatcher const* dispatcher, QvApplication* application)
{
    leaveContent();
    m_context->mApplication = application;
    if (application) {
        application->registerListener(this);
        // When several internals implement the module, the last one counts.
        for (auto const& module : application->getInternals()) {
            if (implementationAs<QvContent::ConfigurationModule>(module.getExtension())) {
                m_context->mConfigurationModule = module.getExtension();
            }
        }
        EventManager& events = *application->getApplicationContext().getEventManager();
        // The registrations are collected in mEventListeners, because the callbacks capture this
        // and leaveContent() has to end them all at once.
        mEventListeners << events.registerListener(
                               kContentSerializationDumpState, EventManager::Callback([this](EventData const& data) {
                                   std::string fileName;
                                   data >> fileName;
                                   _onDumpSerializationState(fileName);
                               }))
                        << events.registerListener(QvApplication::kNewNetworkApplicationAddedEvent,
                               EventManager::Callback([this](EventData const&) { m_ownership->sendHeldFields(); }));
    }
    // With a null dispatcher this stays without content, and no extension or connection is
    // followed.
    mContentDispatcher = dispatcher;
    if (mContentDispatcher) {
        mContentDispatcher->registerListener(mContentListener.get());
        if (!isStandalone()) {
            QvExtensionSorter::instance().registerListener(mConnectionListener.get());
        }
    }
}

// Content

void QvContentSerialization::_onExtensionAdded(QvExtension* extension)
{
    m_reader->onContentChanged();
    // Done in standalone mode as well, so isRegistered() answers there too, though nothing further
    // is set up for replication.
    m_context->mExtensionHashMap->registerExtension(extension);
    // Of two extensions with the same raw id only the first one is replicated.
    if (isStandalone() || !m_context->mExtensionHashMap->isRegistered(extension)) {
        return;
    }
    m_rules->_onExtensionAdded(*extension);
    if (implementationAs<ISlaveDataProducer>(extension)) {
        mSlaveDataProducers.add(extension);
    }
    // The handle stays empty unless the extension implements NetworkConfiguration.
    if (!m_context->mNetworkConfiguration) {
        m_context->mNetworkConfiguration = extension;
    }
}

void QvContentSerialization::_onExtensionRemoved(QvExtension* extension)
{
    m_reader->onContentChanged();
    // An extension that was refused because of its raw id ends here. The one that is registered
    // under that id keeps its place.
    if (!m_context->mExtensionHashMap->isRegistered(extension)) {
        return;
    }
    m_rules->_onExtensionRemoved(*extension);
    m_context->forgetVectors(*extension->getFieldsContainer());
    // The statistics know the extension by its entry in the map. So the entry is read here, and it
    // is removed only at the end of this method.
    m_statistics->_forgetExtension((*m_context->mExtensionHashMap)[extension]);
    mSlaveDataProducers.take(extension);
    // Another configuration that is already in the content does not take over here; the next one
    // to be added does.
    if (m_context->mNetworkConfiguration.getExtension() == extension) {
        m_context->mNetworkConfiguration = {};
    }
    m_context->mExtensionHashMap->unregisterExtension(extension);
}

/// Other threads build content that has not joined the application yet. Its connections are looked at when it joins.
bool QvContentSerialization::isOnSimulationThread() const
{
    // Without an application there is no simulation thread to compare with, and every thread
    // passes.
    return !m_context->mApplication ||
           m_context->mApplication->getApplicationContext().getSimulationThreadID() == Qv::QvThreadGetID();
}

void QvContentSerialization::_addConnection(Qv::QvConnectionBase const* connection)
{
    if (isOnSimulationThread()) {
        m_reader->onConnectionChanged(*connection);
        m_rules->_addConnection(*connection);
    }
}

void QvContentSerialization::_removeConnection(Qv::QvConnectionBase const* connection)
{
    if (isOnSimulationThread()) {
        m_reader->onConnectionChanged(*connection);
        m_rules->_removeConnection(*connection);
    }
}

bool QvContentSerialization::isValid() const
{
    return m_context->mExtensionHashMap->isValid();
}

bool QvContentSerialization::isRegistered(QvSmartInterface<IExtension> const& extension) const
{
    return m_context->mExtensionHashMap->isRegistered(extension.getExtension());
}

void QvContentSerialization::onApplicationModeChange(eApplicationMode previous, eApplicationMode next)
{
    m_reader->onContentChanged();
    m_rules->onApplicationModeChange(previous, next);
}

// Devices

bool QvContentSerialization::enableDeviceTransfer(QvSmartInterface<IDevice> const& device)
{
    // The handle may be empty. This and the cases of a standalone application or a local extension
    // return false silently; only a device outside the application is worth a warning.
    QvExtension* const extension = device.getExtension();
    if (!extension) {
        return false;
    }
    if (!m_context->mExtensionHashMap->isRegistered(extension)) {
        Qv::LogWarn("QvContentSerialization::enableDeviceTransfer: Cannot enable device %s, it is not in the "
                    "application.\n",
            QvContentPath(extension, nullptr).getPath().c_str());
        return false;
    }
    if (isStandalone() || implementationAs<ILocalExtension>(extension)) {
        return false;
    }
    m_rules->enableDeviceTransfer(*extension);
    Qv::LogTrace("QvContentSerialization::enableDeviceTransfer on device %s.\n", extension->getName().c_str());
    return true;
}

bool QvContentSerialization::disableDeviceTransfer(QvSmartInterface<IDevice> const& device)
{
    QvExtension* const extension = device.getExtension();
    // True means that the device is registered, not that its transfer had been enabled before.
    if (!extension || !m_context->mExtensionHashMap->isRegistered(extension)) {
        return false;
    }
    m_rules->disableDeviceTransfer(*extension);
    Qv::LogTrace("QvContentSerialization::disableDeviceTransfer on device %s.\n", extension->getName().c_str());
    return true;
}

// Frames

void QvContentSerialization::saveContentState(SlaveData& frame)
{
    QvApplication const* const application = m_context->mApplication;
    // Without an application the frame tells of frame 0 at time 0, in editing mode and not paused.
    frame.mFrame = application ? application->getFrame() : 0;
    // The cast drops the finer digits of the time. timeOf() recovers them on the receiving side by
    // counting steps.
    frame.mSimulationTime = application ? static_cast<float>(application->getSimulationTime()) : 0;
    frame.mApplicationMode =
        static_cast<std::uint32_t>(application ? application->getApplicationMode() : eApplicationMode::kEditing);
    frame.mPaused = application && application->isPaused();
    // The rules come before the writer, so that the fields they add are already in this frame.
    m_rules->addControlledFields();
    m_writer->write(frame, mSlaveDataProducers);
}

void QvContentSerialization::appendFullVectorFields(SlaveData& frame)
{
    m_writer->appendFullVectorFields(frame);
}

void QvContentSerialization::restoreContentState(SlaveData& frame)
{
    if (QvApplication* const application = m_context->mApplication) {
        // The time must be worked out before setFrame(). timeOf() counts the steps from the frame
        // and the time that the application still has; after setFrame() it would count none.
        double const time = timeOf(frame, *application);
        application->setFrame(frame.mFrame);
        application->setSimulationTime(time);
    }
    m_rules->addControlledFields();
    m_reader->read(frame);
}

void QvContentSerialization::_onDumpSerializationState(std::string const& fileName) const
{
    if (!isStandalone()) {
        // The master lists the fields that it saves into frames, another process those that it has
        // restored from them.
        SerializationStateDump(*m_context, *m_ownership,
            m_context->isMaster() ? m_fields->getSavedFields() : m_reader->getRestoredFields())
            .write(fileName);
    }
}

} // namespace QvSim
