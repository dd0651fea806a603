/*
 * Sends and receives events through the channel's implementation methods and, while debugging is
 * on, counts events and bytes in total and per event ID. The counts gather in m_info under m_mutex
 * until getDebugInfo takes them, so each report covers the time since the previous one. The
 * implementation calls run outside that lock.
 */
#include "distribution/QvSharedEventChannel.h"

#include "events/QvSimEvent.h"

#include <cstdlib>
#include <ctime>
#include <mutex>
#include <utility>

namespace QvSim {

namespace {

/// Read once, when the library is loaded.
bool const kShowsEvents = std::getenv("QVSIM_SHOW_EVENTS") != nullptr;

void count(Monitoring::SingleEventTypeInfo& info, std::uint32_t& byteCount, QvSimEvent const& event)
{
    auto const size = static_cast<std::uint32_t>(event.constData().size());
    ++info.eventCount;
    info.byteCount += size;
    byteCount += size;
}

} // namespace

QvSharedEventChannel::QvSharedEventChannel()
    : m_debugging(kShowsEvents)
{
}

QvSharedEventChannel::~QvSharedEventChannel() = default;

void QvSharedEventChannel::setDebugging(bool debugging)
{
    std::lock_guard const lock(m_mutex);
    m_debugging = debugging;
    // Switching off drops the counts not yet collected, so a later session starts from zero.
    if (!debugging) {
        m_info = {};
    }
}

Monitoring::EventChannelInfo QvSharedEventChannel::getDebugInfo() const
{
    std::lock_guard const lock(m_mutex);
    // Reading empties the counters in the same locked step, so no event is lost or reported twice
    // between two calls.
    return std::exchange(m_info, {});
}

void QvSharedEventChannel::sendEvent(QvSimEvent const& event)
{
    if (m_debugging) {
        std::lock_guard const lock(m_mutex);
        ++m_info.sentEventCount;
        count(m_info.sentByEventId[event.ID()], m_info.sentByteCount, event);
    }
    sendEventImplementation(event);
}

void QvSharedEventChannel::sendEvents(std::vector<QvSimEvent> const& events)
{
    if (m_debugging) {
        std::lock_guard const lock(m_mutex);
        m_info.sentEventCount += static_cast<std::uint32_t>(events.size());
        for (QvSimEvent const& event : events) {
            count(m_info.sentByEventId[event.ID()], m_info.sentByteCount, event);
        }
    }
    sendEventsImplementation(events);
}

void QvSharedEventChannel::receiveEvents(std::vector<QvSimEvent>& events)
{
    // The vector may already hold events, and only those appended count. With 3 before and 5
    // after, 2 are counted, starting at index 3. If nothing was appended, the last receive time
    // stays as it was.
    std::size_t const before = events.size();
    receiveEventsImplementation(events);
    if (events.size() <= before) {
        return;
    }
    mLastReceiveTime = std::time(nullptr);
    if (m_debugging) {
        std::lock_guard const lock(m_mutex);
        m_info.receivedEventCount += static_cast<std::uint32_t>(events.size() - before);
        for (std::size_t i = before; i < events.size(); ++i) {
            count(m_info.receivedByEventId[events[i].ID()], m_info.receivedByteCount, events[i]);
        }
    }
}

} // namespace QvSim
