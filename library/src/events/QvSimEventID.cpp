/*
 * Resolves event names to integer ids through the local names of the one EventIDList. Constructing
 * an id from a known name reuses the listed value, while an unknown name is logged and added on
 * the spot.
 */
#include "events/QvSimEventID.h"

#include "QvPlatform/Log.h"
#include "QvPlatform/QvAssert.h"
#include "events/EventIDList.h"

namespace QvSim {

QvSimEventID::QvSimEventID(std::string const& name)
{
    if (exist(name)) {
        m_id = EventIDList::instance().getLocal(name).getValue();
    } else {
        Qv::LogTrace("EventID: event %s is being created dynamically\n", name.c_str());
        m_id = create(name, true);
    }
}

// The unnamed bool has no effect on the result.
std::int32_t QvSimEventID::create(std::string const& name, bool)
{
    if (name.empty()) {
        Qv::QvAssertImplementation("library/src/events/QvSimEventID", __LINE__, false,
            "Trying to create an event ID with an empty name.\n", 999);
    }
    return EventIDList::instance()._addLocal(name);
}

bool QvSimEventID::exist(std::string const& name)
{
    return EventIDList::instance().existLocally(name);
}

std::string const& QvSimEventID::getName(std::int32_t id)
{
    return EventIDList::instance().getName(id);
}

} // namespace QvSim
