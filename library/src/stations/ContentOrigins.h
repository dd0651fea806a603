#pragma once

#include "Qv/QvArray.h"
#include "QvPlatform/Timer.h"
#include "events/QvSimEventListener.h"
#include "extensions/QvSmartInterface.h"
#include "monitoring/QvProcessID.h"
#include "stations/IDevice.h"

#include <cstdint>
#include <map>
#include <optional>
#include <utility>

namespace QvSim {

class QvApplication;
class SystemProcessesMonitor;

/// Takes care of the content of processes that have ended, or have joined anew without it: a process that has applied
/// a setup has given up all that it had sent before.
///
/// The devices of a silent process are removed after a minute, because the process may only be busy. A device is
/// removed at once when another one with the same id has come since: then the process was started again, or has joined
/// anew with it.
///
/// All other content stays. This process then sends it to processes that join later, as the ended one would have done.
///
/// The control-preset module owns it. Belongs to the simulation thread.
class ContentOrigins : public QvSimEventListener
{
public:
    using Devices = Qv::QvArray<QvSmartInterface<IDevice>>;

    explicit ContentOrigins(QvApplication& application);
    ContentOrigins(ContentOrigins const&) = delete;
    ContentOrigins& operator=(ContentOrigins const&) = delete;
    ~ContentOrigins() override;

    /// Notes which process has sent an extension, and which has joined anew.
    void listenEvent(QvSimEvent const& event) override;

    /// Call it in every frame, with the devices of the application in the order of their arrival.
    void followLosses(Devices const& devices);

private:
    /// The process that has sent an extension.
    struct Sender
    {
        Monitoring::QvProcessID process;
        /// When the process has joined since then. It sends the extension once more if it still has it.
        std::optional<Timer::Time> joinedAnew;
        /// Since when this process, which has only a part of the extension, has left it to the others.
        std::optional<Timer::Time> leftToOthers;
    };

    /// By the raw ids of the extensions.
    using Senders = std::map<std::pair<std::uint64_t, std::uint64_t>, Sender>;

    void noteJoin(Monitoring::QvProcessID const& process);
    static bool hasGivenUp(Sender const& sender);
    void removeLost(Devices const& devices, Senders const& senders, SystemProcessesMonitor const& monitor);
    static Sender const* findSender(QvSmartInterface<IDevice> const& device, Senders const& senders);
    static bool hasRenewed(Sender const& sender, Sender const* successor);
    void adoptLost(Senders const& senders, SystemProcessesMonitor const& monitor);
    static bool isMyTurn(Sender& sender, bool isPartial);
    SystemProcessesMonitor const* findMonitor() const;

    QvApplication& m_application;
    Senders m_senders;
    Timer::Time m_lastCheck;
};

} // namespace QvSim
