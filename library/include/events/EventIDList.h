#pragma once

#include "Qv/QvID.h"
#include "QvPlatform/Mutex.h"
#include "events/EventId.h"
#include "events/QvSimEventListener.h"

#include <atomic>
#include <cstdint>
#include <deque>
#include <set>
#include <string>

namespace QvSim {

/// The names behind the event ids, for display: those that this process created, which it publishes to the others a few
/// at a time, and those that it learned from them. One per process. Any thread may call.
class EventIDList : public QvSimEventListener
{
public:
    static EventIDList& instance();

    bool existLocally(std::string const& name) const;
    /// The stored id of a name of this process; the invalid id for any other name.
    Qv::QvID getLocal(std::string const& name) const;

    /// "Unknown ID" for an id whose name this process does not know.
    std::string const& getName(std::int32_t id) const;

    std::string const& getName(EventId id) const { return getName(id.getValue()); }

    /// Forgets all names, but not those that are still to be published.
    void cleanup();

    std::int32_t _addLocal(std::string const& name);
    /// Sends the oldest unpublished names, at most five, with the next events that go to the other processes.
    void _publishLocalEventIDs();

    void listenEvent(QvSimEvent const& event) override;

private:
    EventIDList();

    std::set<Qv::QvID> m_localNames;
    std::set<Qv::QvID> m_learnedNames;
    std::deque<Qv::QvID> m_pendingNames;
    /// True while m_pendingNames is not empty. Written under m_mutex and read without it, so that most frames need no
    /// lock.
    std::atomic<bool> m_hasPendingNames = false;
    mutable QvPlatform::Mutex m_mutex;
};

} // namespace QvSim
