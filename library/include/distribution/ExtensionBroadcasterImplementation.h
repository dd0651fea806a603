#pragma once

#include "Qv/QvSmartPtr.h"
#include "QvPlatform/Timer.h"
#include "events/EventId.h"
#include "events/EventListenerList.h"
#include "objects/QvContentRegistry.h"

#include <cstdint>
#include <map>
#include <unordered_map>
#include <utility>
#include <vector>

namespace QvSim {

class EventData;
class QvApplication;
class QvExtension;
class QvObject;
class WaitingPushes;

/// Copies extensions to the other processes of the simulation, takes their copies away again and keeps the content ids
/// of both sides the same, by events. A process that joins is sent everything that this one has pushed; the others keep
/// what they have.
///
/// The application owns it. Belongs to the simulation thread.
class ExtensionBroadcasterImplementation : public QvContentRegistry::Listener
{
public:
    static EventId const kPushExtensionEvent;
    /// Brings an extension to a process that has joined. The payload is that of a push, followed by the number of the
    /// process.
    static EventId const kBringExtensionEvent;
    static EventId const kPopExtensionEvent;
    static EventId const kUpdateExtensionIdEvent;
    /// In place of the number of a process that has joined, when none has: whoever has an extension keeps it as it is.
    static constexpr std::uint32_t kNoNewcomer = 0;

    explicit ExtensionBroadcasterImplementation(QvApplication* application);
    ExtensionBroadcasterImplementation(ExtensionBroadcasterImplementation const&) = delete;
    ExtensionBroadcasterImplementation& operator=(ExtensionBroadcasterImplementation const&) = delete;
    ~ExtensionBroadcasterImplementation() override;

    void onExtensionIDChanged(QvExtension* extension, QvContentID const& previousID) override;
    void onExtensionReplaced(QvExtension* replaced, QvExtension* replacing) override;

    /// See ExtensionBroadcaster.
    bool pushExtension(QvExtension* extension);
    bool popExtension(QvExtension* extension);
    /// For an extension whose sender has gone: from now on this process brings it to processes that join, and may pop
    /// it.
    bool adoptExtension(QvExtension* extension);
    /// Sends the extension to a process that has joined. Other processes that lack it take it too; those that have it
    /// keep theirs as it is.
    void bringExtension(QvExtension& extension, std::uint32_t newcomer) const;
    /// Forgets all extensions; those on the other processes stay.
    void clear();
    /// Pops what this process has pushed into the object. Call it when all processes unload the object: a push that
    /// arrives after that would wait for the next object of the same id.
    void popAllBelow(QvObject& object);
    /// The other processes have unloaded an object that this process does not have: drops the pushes that wait for it.
    void _forgetOwner(QvContentID const& id);
    /// Call it when this process announces itself: the others then push everything again, with its present values.
    void forgetWaitingPushes();
    /// Call it when two processes meet again that were cut off from each other: one of them may bring back, for all,
    /// what the others have popped meanwhile.
    void forgetPops();

    /// The extension was made here from what another process pushed.
    bool _isReplicated(QvExtension const* extension) const;
    bool isShared(QvExtension const* extension) const;
    /// Other processes may have more of the extension: this one lacks a plug-in.
    bool isPartial(QvExtension const* extension) const;

    /// True while a push from another process is being applied: values that change meanwhile are no decisions of this
    /// process.
    bool isReceiving() const { return m_isReceiving; }

    /// Notes that the extension with this raw id was removed. A process that has not heard of it may still bring it.
    void notePopped(std::pair<std::uint64_t, std::uint64_t> const& rawID);
    /// For a minute, unless the extension was pushed again.
    bool wasPopped(std::pair<std::uint64_t, std::uint64_t> const& rawID) const;

    std::vector<std::uint8_t> _getPushData(QvExtension* extension) const;
    std::vector<std::uint8_t> _getPopData(QvExtension const* extension) const;
    /// The raw id of the extension that the payload of a push describes.
    static QvContentID getPushedID(std::vector<std::uint8_t> const& payload);
    /// The extension that the payload describes, made or brought up to date; null when it cannot be made.
    Qv::QvSmartPtr<QvExtension> _processPushEvent(std::vector<std::uint8_t> const& payload);
    /// The extension that was taken from its owner; null when there is none.
    Qv::QvSmartPtr<QvExtension> _processPopEvent(std::vector<std::uint8_t> const& payload);
    void _sendPushExtensionEvent(QvExtension* extension) const;
    void _pushAllExtensions(std::uint32_t newcomer) const;
    void _onPushExtension(EventData const& data);
    void onBringExtension(EventData const& data);
    void _onPopExtension(EventData const& data);
    void _onUpdateId(EventData const& data);
    void _onNewNetworkApplicationAdded(EventData const& data);

private:
    /// What this process has to do with an extension that it has pushed or received.
    struct Entry
    {
        /// This process sends its extensions in this order to a process that joins. 0 for an extension that it does not
        /// send.
        std::uint64_t pushNumber = 0;
        /// The other processes have the extension, too: they are told when its id changes.
        bool isFollowed = false;
        /// The extension was made from another process's push. Stays set when it is removed, in case it comes back.
        bool isReplicated = false;
        /// The process that had pushed the extension has gone.
        bool isAdopted = false;
        /// Some of what was pushed could not be made here: a plug-in is missing.
        bool isPartial = false;
    };

    static bool canBePushed(QvExtension const* extension);
    /// From now on this process sends the extension to processes that join.
    void answerFor(QvExtension* extension);
    Entry& entryOf(QvExtension const* extension);
    void moveEntry(QvContentID const& previousID, QvContentID const& id);
    void forgetTree(QvExtension* extension);

    QvApplication* m_application;
    /// The key is the present id. For each of them this listens to the registry.
    std::unordered_map<QvContentID, Entry> m_entries;
    std::uint64_t m_lastPushNumber = 0;
    EventListenerList m_eventListeners;
    bool m_isReceiving = false;
    /// Set while an id from another process is applied, which must not be sent back.
    bool m_applyingReceivedId = false;
    Qv::QvSmartPtr<WaitingPushes> m_waitingPushes;
    /// The raw ids of extensions that were popped lately. A process that had not heard of it may still bring them.
    std::map<std::pair<std::uint64_t, std::uint64_t>, Timer::Time> m_popped;
    Timer::Time m_lastPoppedCheck;
};

} // namespace QvSim
