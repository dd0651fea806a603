#include "events/EventIDList.h"

#include "QvPlatform/Log.h"
#include "events/QvEventDispatcher.h"
#include "events/QvSimEvent.h"
#include "events/QvSimEventID.h"

#include <algorithm>
#include <cstring>
#include <mutex>
#include <optional>
#include <vector>

namespace QvSim {

namespace {

constexpr char kPublishEventName[] = "EventID::InternalData::PublishLocalEventIds";
constexpr std::size_t kNamesPerEvent = 5;

std::int32_t publishEventId()
{
    static std::int32_t const id = Qv::QvID(kPublishEventName).getValue();
    return id;
}

/// The name takes part in the publishing like every other one.
[[maybe_unused]] std::int32_t const kPublishEvent = QvSimEventID::create(kPublishEventName, true);

template <class T>
void append(std::vector<std::uint8_t>& bytes, T const& value)
{
    auto const* const first = reinterpret_cast<std::uint8_t const*>(&value);
    bytes.insert(bytes.end(), first, first + sizeof value);
}

/// Reads the names that another process sent, as far as they are there.
class PublishedNames
{
public:
    explicit PublishedNames(std::vector<std::uint8_t> const& bytes)
        : m_next(bytes.data())
        , m_left(bytes.size())
    {
        if (!read(m_count)) {
            m_count = 0;
        }
    }

    std::optional<std::string> next()
    {
        std::uint64_t length = 0;
        if (m_count <= 0 || !read(length) || length > m_left) {
            m_count = 0;
            return std::nullopt;
        }
        --m_count;
        std::string name(reinterpret_cast<char const*>(m_next), length);
        skip(length);
        return name;
    }

private:
    template <class T>
    bool read(T& value)
    {
        if (m_left < sizeof value) {
            return false;
        }
        std::memcpy(&value, m_next, sizeof value);
        skip(sizeof value);
        return true;
    }

    void skip(std::size_t count)
    {
        m_next += count;
        m_left -= count;
    }

    std::uint8_t const* m_next;
    std::size_t m_left;
    std::int32_t m_count = 0;
};

/// Ids print for as long as the process runs, also after the list has forgotten them.
std::string const& textOf(std::int32_t id)
{
    static std::string const& empty = *new std::string;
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
    return entry == m_localNames.end() ? Qv::QvID::INVALID : *entry;
}

std::string const& EventIDList::getName(std::int32_t id) const
{
    {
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
    std::lock_guard const lock(m_mutex);
    m_localNames.clear();
    m_learnedNames.clear();
}

std::int32_t EventIDList::_addLocal(std::string const& name)
{
    Qv::QvID const id(name);
    std::lock_guard const lock(m_mutex);
    if (m_localNames.insert(id).second) {
        m_learnedNames.erase(id);
        m_pendingNames.push_back(id);
    }
    return id.getValue();
}

void EventIDList::_publishLocalEventIDs()
{
    std::vector<std::uint8_t> payload;
    {
        std::lock_guard const lock(m_mutex);
        if (m_pendingNames.empty()) {
            return;
        }
        std::size_t const count = std::min(m_pendingNames.size(), kNamesPerEvent);
        append(payload, static_cast<std::int32_t>(count));
        for (std::size_t i = 0; i < count; ++i) {
            std::string const& name = textOf(m_pendingNames.front().getValue());
            append(payload, std::uint64_t(name.size()));
            payload.insert(payload.end(), name.begin(), name.end());
            m_pendingNames.pop_front();
        }
    }
    QvEventDispatcher::sendEventRemotely(QvSimEvent(publishEventId(), std::move(payload)));
}

void EventIDList::listenEvent(QvSimEvent const& event)
{
    if (event.ID() != publishEventId()) {
        return;
    }
    PublishedNames names(event.constData());
    while (auto const name = names.next()) {
        Qv::QvID const id(*name);
        std::lock_guard const lock(m_mutex);
        if (!m_localNames.contains(id)) {
            m_learnedNames.insert(id);
        }
    }
}

} // namespace QvSim
