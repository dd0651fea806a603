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

/// Takes care of the content of processes that have ended.
///
/// Devices of an ended process are removed: as soon as it is silent if a device with the same id has come since, as the
/// process was started again then; else after a minute, because a silent process may only be busy.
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

    /// Notes which process has sent an extension.
    void listenEvent(QvSimEvent const& event) override;

    /// The devices in the order of their arrival.
    void followLosses(Devices const& devices);

private:
    /// Processes, by the raw ids of the extensions that they have sent.
    using Senders = std::map<std::pair<std::uint64_t, std::uint64_t>, Monitoring::QvProcessID>;

    void removeLost(Devices const& devices, Senders const& senders, SystemProcessesMonitor const& monitor);
    void adoptLost(Senders const& senders, SystemProcessesMonitor const& monitor);
    SystemProcessesMonitor const* findMonitor() const;

    QvApplication& m_application;
    Senders m_senders;
    Timer::Time m_lastCheck;
};

} // namespace QvSim
