/*
 * Notes who has pushed extensions from other processes, and later takes devices out of the
 * application when their sender has fallen silent. listenEvent() fills m_senders by raw content
 * id, and removeLost() looks these ids up for the devices it is given. A check that gets a list of
 * live processes rebuilds the map, and only devices that stay get their entry back.
 */
#include "DeviceOrigins.h"

#include "Qv/ByteReader.h"
#include "application/QvApplication.h"
#include "distribution/ExtensionBroadcasterImplementation.h"
#include "events/QvEventDispatcher.h"
#include "events/QvSimEvent.h"
#include "monitoring/SystemProcessesMonitor.h"

#include <algorithm>
#include <charconv>
#include <string>
#include <vector>

namespace QvSim {

namespace {

/// Seconds.
constexpr double kCheckPeriod = 1.0;

std::int32_t pushEvent()
{
    return ExtensionBroadcasterImplementation::kPushExtensionEvent.getValue();
}

/// From a text as "host:4711".
Monitoring::QvProcessID processOf(QvSimEvent const& event)
{
    std::string const& sender = event.sender();
    // Without a colon the whole text becomes the name and the number stays 0. "host:4711" gives
    // "host" and 4711.
    std::size_t const colon = std::min(sender.rfind(':'), sender.size());
    std::int32_t number = 0;
    std::from_chars(sender.data() + std::min(colon + 1, sender.size()), sender.data() + sender.size(), number);
    return {sender.substr(0, colon), number};
}

} // namespace

DeviceOrigins::DeviceOrigins(QvApplication& application)
    : m_application(application)
{
    QvEventDispatcher::registerListener(pushEvent(), this);
}

DeviceOrigins::~DeviceOrigins()
{
    QvEventDispatcher::unregisterListener(pushEvent(), this);
}

void DeviceOrigins::listenEvent(QvSimEvent const& event)
{
    ByteReader bytes(event.constData().data(), event.constData().size());
    auto const first = bytes.get<std::uint64_t>();
    auto const second = bytes.get<std::uint64_t>();
    // Data too short for both words leaves no entry, and neither does an event of this process.
    if (!event.isFromMe() && !bytes.hasFailed()) {
        m_senders[{first, second}] = processOf(event);
    }
}

void DeviceOrigins::removeLost(Devices const& devices)
{
    if (m_senders.empty() || Timer::Time() - m_lastCheck < kCheckPeriod) {
        return;
    }
    m_lastCheck = {};
    SystemProcessesMonitor const* const monitor = findMonitor();
    auto const alive = monitor ? monitor->getProcesses() : std::vector<Monitoring::QvProcessID>();
    // Without this return, a missing monitor or an empty list would make every sender look silent.
    if (alive.empty()) {
        return;
    }
    // Most of what is sent is no device, and needs no entry.
    Senders const senders = std::exchange(m_senders, {});
    // The copy keeps the iterators valid even if remove() changes the caller's array.
    Devices const present = devices;
    for (auto device = present.begin(); device != present.end(); ++device) {
        auto const sender = senders.find(device->getExtension()->getContentID().getRawIDAsWords());
        if (sender == senders.end()) {
            continue;
        }
        bool const isSilent = std::find(alive.begin(), alive.end(), sender->second) == alive.end();
        // Only later devices count: the former device goes, its successor with the same ID stays.
        bool const isReplaced = std::any_of(device + 1, present.end(),
            [&](auto const& later) { return later->m_deviceID.isEqual((*device)->m_deviceID); });
        // A replaced device goes on silence alone, any other also needs hasLost().
        if (isSilent && (isReplaced || monitor->hasLost(sender->second))) {
            m_application.remove(device->getExtension());
        } else {
            m_senders.insert(*sender);
        }
    }
}

SystemProcessesMonitor const* DeviceOrigins::findMonitor() const
{
    for (auto const& internal : m_application.getInternals()) {
        if (auto const* const monitor = implementationAs<SystemProcessesMonitor>(internal.getExtension())) {
            return monitor;
        }
    }
    return nullptr;
}

} // namespace QvSim
