#pragma once

#include "events/EventData.h"
#include "events/EventId.h"
#include "events/EventListener.h"

#include <functional>
#include <string>

namespace QvSim {

/// Where extensions and hosts register for events and send them: ApplicationContext::getEventManager() answers it.
///
/// Any thread may call. Callbacks run on the simulation thread at the start of a frame; what they throw is logged.
class EventManager
{
public:
    using Callback = std::function<void(EventData const&)>;

    virtual ~EventManager();

    /// The registration lives as long as the handle that this answers.
    [[nodiscard]] virtual EventListener registerListener(EventId id, Callback callback) = 0;
    /// Sends to the listeners of this process and of all others, queued.
    virtual bool sendEvent(EventId id, EventData const& data) = 0;

    template <class T, class Member>
    [[nodiscard]] EventListener registerListener(EventId id, T* object, Member member)
    {
        return registerListener(id, Callback([object, member](EventData const& data) { (object->*member)(data); }));
    }

    /// The id of a host's or plug-in's event. Framework events have names of their own, so that the two never meet.
    static EventId createEventId(std::string const& name);
    static void createEventId(EventId& id, std::string const& name);
};

} // namespace QvSim
