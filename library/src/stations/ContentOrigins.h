#pragma once

#include "Qv/QvArray.h"
#include "QvPlatform/Timer.h"
#include "events/QvSimEventListener.h"
#include "extensions/QvSmartInterface.h"
#include "monitoring/QvProcessID.h"
#include "stations/IDevice.h"

#include <cstdint>
#include <map>
#include <utility>

namespace QvSim {

class QvApplication;
class SystemProcessesMonitor;

/// Looks after what other processes have brought, once these have gone.
///
/// Devices leave. A process that starts again brings its devices again: the former ones make room for these as soon as
/// the former process is silent. All others wait for a minute: it may only be busy.
///
/// All else stays, and whoever has it brings it to processes that come later, as the former process would have done.
/// The first process that misses the former one tells all others by that.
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

    /// Notes who has sent an extension.
    void listenEvent(QvSimEvent const& event) override;

    /// The devices in the order of their arrival.
    void followLosses(Devices const& devices);

private:
    /// By the raw ids of what they have sent.
    using Senders = std::map<std::pair<std::uint64_t, std::uint64_t>, Monitoring::QvProcessID>;

    void removeLost(Devices const& devices, Senders const& senders, SystemProcessesMonitor const& monitor);
    void adoptLost(Senders const& senders, SystemProcessesMonitor const& monitor);
    SystemProcessesMonitor const* findMonitor() const;

    QvApplication& m_application;
    Senders m_senders;
    Timer::Time m_lastCheck;
};

} // namespace QvSim
