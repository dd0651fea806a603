#pragma once

#include "Qv/QvArray.h"

#include <algorithm>
#include <array>
#include <memory>

namespace Qv {

/// The subscribers of one object: a list for each event and one for all events, made when they are first needed. Owns
/// no subscriber and looks for no duplicates. Its owner guards it.
template <class Event, class Subscriber, int EventCount>
class QvSubscriberCollection
{
public:
    using List = QvArray<Subscriber*>;

    QvSubscriberCollection() = default;
    QvSubscriberCollection(QvSubscriberCollection const&) = delete;
    QvSubscriberCollection& operator=(QvSubscriberCollection const&) = delete;
    virtual ~QvSubscriberCollection() = default;

    void add(Event event, Subscriber* subscriber)
    {
        if (!m_eventLists) {
            m_eventLists = std::make_unique<std::array<List, EventCount>>();
        }
        (*m_eventLists)[event].push_back(subscriber);
    }

    void add(Subscriber* subscriber)
    {
        if (!m_allEvents) {
            m_allEvents = std::make_unique<List>();
        }
        m_allEvents->push_back(subscriber);
    }

    /// Removes the first registration for the event.
    void remove(Event event, Subscriber* subscriber)
    {
        if (m_eventLists) {
            (*m_eventLists)[event].eraseOnce(subscriber);
        }
    }

    /// Removes the first registration from the list for all events and from that of each single event.
    void remove(Subscriber* subscriber)
    {
        if (m_allEvents) {
            m_allEvents->eraseOnce(subscriber);
        }
        for (int event = 0; event < EventCount; ++event) {
            remove(static_cast<Event>(event), subscriber);
        }
    }

    bool contains(Event event, Subscriber const* subscriber) const
    {
        return m_eventLists && contains((*m_eventLists)[event], subscriber);
    }

    bool contains(Subscriber const* subscriber) const
    {
        if (m_allEvents && contains(*m_allEvents, subscriber)) {
            return true;
        }
        for (int event = 0; event < EventCount; ++event) {
            if (contains(static_cast<Event>(event), subscriber)) {
                return true;
            }
        }
        return false;
    }

    /// Calls the subscribers of the event, then those of all events, each list as it is when its turn comes. A
    /// subscriber that is removed meanwhile is still called.
    template <class Object>
    void notify(Event event, Object* object) const
    {
        if (m_eventLists) {
            notify((*m_eventLists)[event], event, object);
        }
        if (m_allEvents) {
            notify(*m_allEvents, event, object);
        }
    }

private:
    static bool contains(List const& list, Subscriber const* subscriber)
    {
        return std::find(list.begin(), list.end(), subscriber) != list.end();
    }

    template <class Object>
    static void notify(List const& list, Event event, Object* object)
    {
        List const copy = list;
        for (Subscriber* subscriber : copy) {
            subscriber->notify(event, object);
        }
    }

    std::unique_ptr<std::array<List, EventCount>> m_eventLists;
    std::unique_ptr<List> m_allEvents;
};

} // namespace Qv
