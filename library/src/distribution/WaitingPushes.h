#pragma once

#include "PushedExtension.h"
#include "Qv/QvSmartPtr.h"
#include "objects/QvContentDispatcher.h"

#include <cstdint>
#include <functional>
#include <optional>
#include <vector>

namespace QvSim {

class QvApplication;

/// Keeps extensions that other processes have pushed into an object which this process is still loading, until the
/// object joins the application. The broadcaster owns it. Belongs to the simulation thread.
class WaitingPushes : public QvContentDispatcher::Listener
{
public:
    using Payload = std::vector<std::uint8_t>;

    /// `receive` gets each push again when its owner has joined the application.
    WaitingPushes(QvApplication& application, std::function<void(Payload const&)> receive);
    WaitingPushes(WaitingPushes const&) = delete;
    WaitingPushes& operator=(WaitingPushes const&) = delete;
    ~WaitingPushes() override;

    /// False when the push need not wait: the pushed extension is here already, or its owner is, or it has no owner.
    /// Either way it takes the place of a former push of the extension that still waits.
    bool keep(Payload const& payload);
    /// Call it when the extension has gone on the other processes: drops its push, and those that wait for it as their
    /// owner.
    void forget(PushedIDs::RawID const& extension);
    /// The extension has another id on the other processes.
    void changeID(PushedIDs::RawID const& previous, PushedIDs::RawID const& next);
    /// Call it before the application ends.
    void clear();

    void onExtensionAdded(QvExtension* extension) override;

private:
    struct Push
    {
        PushedIDs ids;
        Payload payload;
    };

    std::optional<Payload> takeReady();
    void receiveReady();
    void listenWhilePushesWait();

    QvApplication& m_application;
    std::function<void(Payload const&)> m_receive;
    /// In the order in which they came.
    std::vector<Push> m_pushes;
    /// Set while this listens to it.
    Qv::QvSmartPtr<QvContentDispatcher const> m_dispatcher;
    bool m_willReceive = false;
};

} // namespace QvSim
