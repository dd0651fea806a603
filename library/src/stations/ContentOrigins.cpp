/*
 * Remembers which process has sent which extension, and deals with that content once the process
 * is lost or has joined anew without it. listenEvent() fills m_senders, and followLosses() works
 * through it at intervals of at least kCheckPeriod. Each check moves the map out; removeLost() and
 * adoptLost() then put back the entries that must be watched further, so whatever neither of them
 * puts back is forgotten. Devices are removed from the application, while other content is offered
 * to the broadcaster for adoption.
 */
#include "ContentOrigins.h"

#include "Qv/ByteReader.h"
#include "application/QvApplication.h"
#include "distribution/ExtensionBroadcasterImplementation.h"
#include "events/QvEventDispatcher.h"
#include "events/QvSimEvent.h"
#include "monitoring/SystemProcessesMonitor.h"
#include "objects/QvContentRegistry.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <string>
#include <vector>

namespace QvSim {

namespace {

/// Seconds.
constexpr double kCheckPeriod = 1.0;
/// Seconds after which other processes take over the content of a silent one, or of one that has joined anew without
/// it, and send it to newcomers. If the process was only busy, a newcomer gets the content twice and keeps what it got
/// first.
constexpr double kAdoptionDelay = 5.0;

using Broadcaster = ExtensionBroadcasterImplementation;

/// The events that bring an extension from another process, the one that changes its id, and that of a process that
/// joins.
std::array<std::int32_t, 4> followedEvents()
{
    return {Broadcaster::kPushExtensionEvent.getValue(), Broadcaster::kBringExtensionEvent.getValue(),
        Broadcaster::kUpdateExtensionIdEvent.getValue(), QvApplication::kNewNetworkApplicationAddedEvent.getValue()};
}

/// The sender of an event is a text like "host:4711".
Monitoring::QvProcessID processOf(QvSimEvent const& event)
{
    // "host:4711" has its last colon at 4, which gives "host" and 4711. Without a colon the whole
    // text is the host and the number stays 0; the calls of std::min keep both positions inside
    // the text.
    std::string const& sender = event.sender();
    std::size_t const colon = std::min(sender.rfind(':'), sender.size());
    std::int32_t number = 0;
    std::from_chars(sender.data() + std::min(colon + 1, sender.size()), sender.data() + sender.size(), number);
    return {sender.substr(0, colon), number};
}

bool contains(std::vector<Monitoring::QvProcessID> const& processes, Monitoring::QvProcessID const& process)
{
    return std::find(processes.begin(), processes.end(), process) != processes.end();
}

} // namespace

ContentOrigins::ContentOrigins(QvApplication& application)
    : m_application(application)
{
    // The destructor goes through the same list, so that the dispatcher keeps no pointer to a
    // destroyed listener.
    for (std::int32_t const event : followedEvents()) {
        QvEventDispatcher::registerListener(event, this);
    }
}

ContentOrigins::~ContentOrigins()
{
    for (std::int32_t const event : followedEvents()) {
        QvEventDispatcher::unregisterListener(event, this);
    }
}

void ContentOrigins::listenEvent(QvSimEvent const& event)
{
    if (event.ID() == QvApplication::kNewNetworkApplicationAddedEvent.getValue()) {
        noteJoin(processOf(event));
        return;
    }
    // The payload starts with the raw id of the extension as two 64-bit words. An event that
    // changes an id has the new one in the next two words.
    ByteReader bytes(event.constData().data(), event.constData().size());
    auto const first = bytes.get<std::uint64_t>();
    auto const second = bytes.get<std::uint64_t>();
    if (event.ID() == Broadcaster::kUpdateExtensionIdEvent.getValue()) {
        auto const next = bytes.get<std::array<std::uint64_t, 2>>();
        // The entry moves to its new key with its process and times intact, so a wait that has
        // begun goes on. Ids without an entry are ignored.
        if (auto sender = m_senders.extract({first, second}); sender && !bytes.hasFailed()) {
            sender.key() = {next[0], next[1]};
            m_senders.insert(std::move(sender));
        }
    } else if (!event.isFromMe() && !bytes.hasFailed()) {
        // Overwrites a former entry, which also clears joinedAnew: a process that sends its
        // extension again after joining has not given it up.
        m_senders[{first, second}] = {processOf(event), {}, {}};
    }
}

void ContentOrigins::noteJoin(Monitoring::QvProcessID const& process)
{
    for (auto& [id, sender] : m_senders) {
        if (sender.process == process) {
            // An emplaced time is the present moment, so each further join starts the wait of
            // kAdoptionDelay afresh.
            sender.joinedAnew.emplace();
        }
    }
}

bool ContentOrigins::hasGivenUp(Sender const& sender)
{
    // After a join at second 100, this is false at 104 and true from 105 on, unless the extension
    // has arrived again meanwhile.
    return sender.joinedAnew && Timer::Time() - *sender.joinedAnew >= kAdoptionDelay;
}

void ContentOrigins::followLosses(Devices const& devices)
{
    if (m_senders.empty() || Timer::Time() - m_lastCheck < kCheckPeriod) {
        return;
    }
    m_lastCheck = Timer::Time(); // the present moment
    SystemProcessesMonitor const* const monitor = findMonitor();
    // Without a list of processes each sender would look lost. Returning before m_senders is moved
    // out keeps the entries for a later check.
    if (!monitor || monitor->getProcesses().empty()) {
        return;
    }
    Senders const senders = std::exchange(m_senders, {});
    // The copy keeps the iterators in removeLost() valid even if removing a device changes the
    // caller's array.
    removeLost(Devices(devices), senders, *monitor);
    adoptLost(senders, *monitor);
}

void ContentOrigins::removeLost(Devices const& devices, Senders const& senders, SystemProcessesMonitor const& monitor)
{
    auto const alive = monitor.getProcesses();
    for (auto device = devices.begin(); device != devices.end(); ++device) {
        Sender const* const sender = findSender(*device, senders);
        // Devices without a noted sender, such as those of this process, are left alone.
        if (!sender) {
            continue;
        }
        // Relies on the order of arrival: a later device with the same id is the newer one, so the
        // search starts behind the current device.
        auto const successor = std::find_if(device + 1, devices.end(),
            [&](auto const& later) { return later->m_deviceID.isEqual((*device)->m_deviceID); });
        bool const isReplaced = successor != devices.end();
        // Being absent from the list is enough if a successor has come. Otherwise the monitor must
        // also count the process as lost, which gives a busy one time to return.
        bool const isLost = !contains(alive, sender->process) && (isReplaced || monitor.hasLost(sender->process));
        // isReplaced has to be tested before successor is dereferenced, as it may be the end of
        // the array.
        if (isLost || hasGivenUp(*sender) || (isReplaced && hasRenewed(*sender, findSender(*successor, senders)))) {
            m_application.remove(device->getExtension());
        } else {
            // emplace() leaves an existing entry as it is, so one that listenEvent() has noted
            // during this check is not replaced by the older one.
            m_senders.emplace(device->getExtension()->getContentID().getRawIDAsWords(), *sender);
        }
    }
}

ContentOrigins::Sender const* ContentOrigins::findSender(
    QvSmartInterface<IDevice> const& device, Senders const& senders)
{
    auto const sender = senders.find(device.getExtension()->getContentID().getRawIDAsWords());
    return sender != senders.end() ? &sender->second : nullptr;
}

/// The process has joined anew and has already sent the successor of the device.
bool ContentOrigins::hasRenewed(Sender const& sender, Sender const* successor)
{
    // Spares the wait of hasGivenUp(): the old device can go as soon as its replacement from the
    // same process is there.
    return sender.joinedAnew && successor && successor->process == sender.process;
}

void ContentOrigins::adoptLost(Senders const& senders, SystemProcessesMonitor const& monitor)
{
    auto& broadcaster = *m_application.getApplicationContext().getData()->m_extensionBroadcaster;
    // Each entry is a copy on purpose: isMyTurn() may set leftToOthers in it, and the emplace()
    // below carries that time into the next check.
    for (auto [id, sender] : senders) {
        auto const extensions = QvContentRegistry::getExtensionsFromRawID(id);
        // Extensions that no longer exist are forgotten here. Devices are skipped because
        // removeLost() has already decided about them.
        if (extensions.empty() || implementationAs<IDevice>(extensions.front())) {
            continue;
        }
        // The order matters: isMyTurn() starts its wait only once the sender is lost or has given
        // up, and adoptExtension() is tried last because it acts. If any of the three fails, the
        // entry is kept and tried again at the next check.
        if (!(hasGivenUp(sender) || monitor.hasLost(sender.process, kAdoptionDelay)) ||
            !isMyTurn(sender, broadcaster.isPartial(extensions.front())) ||
            !broadcaster.adoptExtension(extensions.front())) {
            m_senders.emplace(id, sender);
        }
    }
}

/// A process that has only a part of the content leaves it to the others for a while: newcomers would get no more.
bool ContentOrigins::isMyTurn(Sender& sender, bool isPartial)
{
    if (!isPartial) {
        return true;
    }
    // Set once and then kept, so that repeated checks do not prolong the wait. If a sender joins
    // at second 0 and sends nothing, a partial holder starts waiting at 5 and may adopt from 10
    // on.
    if (!sender.leftToOthers) {
        sender.leftToOthers.emplace();
    }
    return Timer::Time() - *sender.leftToOthers >= kAdoptionDelay;
}

SystemProcessesMonitor const* ContentOrigins::findMonitor() const
{
    for (auto const& internal : m_application.getInternals()) {
        if (auto const* const monitor = implementationAs<SystemProcessesMonitor>(internal.getExtension())) {
            return monitor;
        }
    }
    // followLosses() treats null as a reason to postpone its check.
    return nullptr;
}

} // namespace QvSim
