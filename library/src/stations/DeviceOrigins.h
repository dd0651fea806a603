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

/// Takes out the devices that other processes have brought, once these have gone.
///
/// A process that starts again brings its devices again. The former ones make room for these as soon as the former
/// process is silent. All others wait for a minute: it may only be busy.
///
/// The control-preset module owns it. Belongs to the simulation thread.
class DeviceOrigins : public QvSimEventListener
{
public:
    using Devices = Qv::QvArray<QvSmartInterface<IDevice>>;

    explicit DeviceOrigins(QvApplication& application);
    DeviceOrigins(DeviceOrigins const&) = delete;
    DeviceOrigins& operator=(DeviceOrigins const&) = delete;
    ~DeviceOrigins() override;

    /// Notes who has sent an extension.
    void listenEvent(QvSimEvent const& event) override;

    /// The devices in the order of their arrival.
    void removeLost(Devices const& devices);

private:
    /// By the raw ids of what they have sent.
    using Senders = std::map<std::pair<std::uint64_t, std::uint64_t>, Monitoring::QvProcessID>;

    SystemProcessesMonitor const* findMonitor() const;

    QvApplication& m_application;
    Senders m_senders;
    Timer::Time m_lastCheck;
};

} // namespace QvSim
