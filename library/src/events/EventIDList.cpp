/*
 * Records which event ids this process has created and which it has learned from others, so that
 * an id can be turned into its name. A new local name joins a queue, from which each publishing
 * call sends a few to the other processes; there listenEvent() enters them as learned. An id is
 * either local or learned, never both. The texts are in the id map of Qv, which has its own mutex;
 * where both are needed, the mutex of the list is locked first.
 */
#include "events/EventIDList.h"

#include "QvPlatform/Log.h"
#include "events/EventData.h"
#include "events/QvEventDispatcher.h"
#include "events/QvSimEvent.h"
#include "events/QvSimEventID.h"

#include <algorithm>
#include <mutex>
#include <vector>

namespace QvSim {

namespace {

constexpr char kPublishEventName[] = "EventID::InternalData::PublishLocalEventIds";
// With 12 names waiting, three calls send 5, 5 and 2.
constexpr std::size_t kNamesPerEvent = 5;

std::int32_t publishEventId()
{
    // Set on first use, so it is ready even if the static initialisation of another file needs the
    // list first.
    static std::int32_t const id = Qv::QvID(kPublishEventName).getValue();
    return id;
}

/// Created here so that this name is published, too, like every other one.
[[maybe_unused]] std::int32_t const kPublishEvent = QvSimEventID::create(kPublishEventName, true);

/// The names that another process has sent, up to the first incomplete one.
std::vector<std::string> readNames(EventData const& data)
{
    std::vector<std::string> names;
    std::int32_t count = 0;
    std::uint64_t length = 0;
    // Sizes are checked before each read, so a short payload ends the list without an error in the
    // log. A negative count gives no names.
    if (data._getRemainingSize() >= sizeof count) {
        data >> count;
    }
    for (; count > 0 && data._getRemainingSize() >= sizeof length; --count) {
        data >> length;
        // Compared before the text is created, so a damaged length cannot claim much memory.
        if (length > data._getRemainingSize()) {
            break;
        }
        std::string& name = names.emplace_back(length, '\0');
        data._getData(name.data(), length);
    }
    return names;
}

/// The text of an id. It stays valid for the life of the process, also when the list has forgotten the id.
std::string const& textOf(std::int32_t id)
{
    static std::string const& empty = *new std::string;
    // Covers only the lookup. Callers use the reference afterwards, so entries of the map must
    // neither move nor vanish.
    std::lock_guard const lock(Qv::getIDMapMutex());
    auto const& texts = Qv::getIDToStringMap();
    auto const entry = texts.find(id);
    return entry == texts.end() ? empty : entry->second;
}

} // namespace

EventIDList::EventIDList()
{
    QvEventDispatcher::registerListener(publishEventId(), this);
}

EventIDList& EventIDList::instance()
{
    static EventIDList& list = *new EventIDList;
    return list;
}

bool EventIDList::existLocally(std::string const& name) const
{
    std::lock_guard const lock(m_mutex);
    return m_localNames.contains(Qv::QvID(name));
}

Qv::QvID EventIDList::getLocal(std::string const& name) const
{
    std::lock_guard const lock(m_mutex);
    auto const entry = m_localNames.find(Qv::QvID(name));
    // A name that was only learned from another process gives INVALID, too.
    return entry == m_localNames.end() ? Qv::QvID::INVALID : *entry;
}

std::string const& EventIDList::getName(std::int32_t id) const
{
    {
        // The block ends the lock before the message is logged.
        std::lock_guard const lock(m_mutex);
        Qv::QvID const key(id);
        if (m_localNames.contains(key) || m_learnedNames.contains(key)) {
            return textOf(id);
        }
    }
    Qv::LogDebug("Cannot get the name from an unknown ID (%d).\n", id);
    static std::string const& unknown = *new std::string("Unknown ID");
    return unknown;
}

void EventIDList::cleanup()
{
    // The queue is left alone: names that still wait in it are published later.
    std::lock_guard const lock(m_mutex);
    m_localNames.clear();
    m_learnedNames.clear();
}

std::int32_t EventIDList::_addLocal(std::string const& name)
{
    Qv::QvID const id(name);
    std::lock_guard const lock(m_mutex);
    // Only the first addition queues the name; a repeated one just returns the same id.
    if (m_localNames.insert(id).second) {
        m_learnedNames.erase(id);
        m_pendingNames.push_back(id);
        m_hasPendingNames = true;
    }
    return id.getValue();
}

void EventIDList::_publishLocalEventIDs()
{
    // A quick look without the mutex, as dispatchRemotely() comes here each time. The check under
    // the mutex decides.
    if (!m_hasPendingNames) {
        return;
    }
    EventData data;
    {
        std::lock_guard const lock(m_mutex);
        if (m_pendingNames.empty()) {
            return;
        }
        std::size_t const count = std::min(m_pendingNames.size(), kNamesPerEvent);
        data << static_cast<std::int32_t>(count);
        for (std::size_t i = 0; i < count; ++i) {
            std::string const& name = textOf(m_pendingNames.front().getValue());
            // The length has 8 bytes, as readNames() expects; operator<< for texts would write 4.
            data << std::uint64_t(name.size());
            data._insertData(name.data(), name.size());
            m_pendingNames.pop_front();
        }
        m_hasPendingNames = !m_pendingNames.empty();
    }
    // Sent after unlocking, so that whatever this sets off may use the list.
    QvEventDispatcher::sendEventRemotely(QvSimEvent(publishEventId(), data._takeData()));
}

void EventIDList::listenEvent(QvSimEvent const& event)
{
    if (event.ID() != publishEventId()) {
        return;
    }
    for (std::string const& name : readNames(EventData(event.constData()))) {
        Qv::QvID const id(name);
        std::lock_guard const lock(m_mutex);
        // Learned names are not queued, so they are not sent round again.
        if (!m_localNames.contains(id)) {
            m_learnedNames.insert(id);
        }
    }
}

} // namespace QvSim
