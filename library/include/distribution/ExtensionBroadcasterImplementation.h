#pragma once

#include "Qv/QvArray.h"
#include "Qv/QvSmartPtr.h"
#include "events/EventId.h"
#include "events/EventListenerList.h"
#include "objects/QvContentReference.h"
#include "objects/QvContentRegistry.h"

#include <cstdint>
#include <vector>

namespace QvSim {

class EventData;
class QvApplication;
class QvExtension;

/// Copies extensions to the other processes of the simulation, takes their copies away again and keeps the content ids
/// of both sides the same, by events. A process that joins is sent everything that this one has pushed.
///
/// The application owns it. Belongs to the simulation thread.
class ExtensionBroadcasterImplementation : public QvContentRegistry::Listener
{
public:
    static EventId const kPushExtensionEvent;
    static EventId const kPopExtensionEvent;
    static EventId const kUpdateExtensionIdEvent;

    explicit ExtensionBroadcasterImplementation(QvApplication* application);
    ExtensionBroadcasterImplementation(ExtensionBroadcasterImplementation const&) = delete;
    ExtensionBroadcasterImplementation& operator=(ExtensionBroadcasterImplementation const&) = delete;
    ~ExtensionBroadcasterImplementation() override;

    void onExtensionIDChanged(QvExtension* extension, QvContentID const& previousID) override;

    /// See ExtensionBroadcaster.
    bool pushExtension(QvExtension* extension);
    bool popExtension(QvExtension* extension);
    /// Forgets all extensions; those on the other processes stay.
    void clear();

    /// The extension was made here from what another process pushed.
    bool _isReplicated(QvExtension const* extension) const;
    std::vector<std::uint8_t> _getPushData(QvExtension* extension) const;
    std::vector<std::uint8_t> _getPopData(QvExtension const* extension) const;
    /// The extension that the payload describes, made or brought up to date; null when it cannot be made.
    Qv::QvSmartPtr<QvExtension> _processPushEvent(std::vector<std::uint8_t> const& payload);
    /// The extension that was taken from its owner; null when there is none.
    Qv::QvSmartPtr<QvExtension> _processPopEvent(std::vector<std::uint8_t> const& payload);
    void _sendPushExtensionEvent(QvExtension* extension) const;
    void _pushAllExtensions() const;
    void _onPushExtension(EventData const& data);
    void _onPopExtension(EventData const& data);
    void _onUpdateId(EventData const& data);
    void _onNewNetworkApplicationAdded(EventData const& data);

private:
    using References = Qv::QvArray<QvContentReference>;

    void listenToTree(QvExtension* extension);
    void forgetTree(QvExtension* extension);

    QvApplication* m_application;
    References m_pushed;
    /// Changes of their ids are told to the other processes.
    References m_listened;
    References m_replicated;
    EventListenerList m_eventListeners;
    /// Set while an id is changed that another process has told: it goes to nobody.
    bool m_applyingReceivedId = false;
};

} // namespace QvSim
