#include "application/SharedSetting.h"

#include "events/EventManagerInternal.h"

#include <utility>
#include <vector>

namespace QvSim {

namespace {

EventData renumber(EventData const& decision, std::uint32_t number)
{
    std::vector<std::uint8_t> value = decision.data();
    value.resize(value.size() - sizeof number);
    EventData renumbered(std::move(value));
    renumbered << number;
    return renumbered;
}

} // namespace

bool SharedSetting::take(EventData const& data, bool isMaster)
{
    bool const isRequest = data._getRemainingSize() < sizeof m_decisionNumber;
    if (isRequest) {
        if (!isMaster && m_decisionNumber != 0) {
            return false;
        }
        m_decision = data;
        if (isMaster) {
            m_decision << ++m_decisionNumber;
            tell();
        }
        return true;
    }
    std::uint32_t number = 0;
    data >> number;
    bool const isKnown = number < m_decisionNumber || data.data() == m_decision.data();
    if (!isKnown && isMaster && m_decisionNumber != 0) {
        // A master that has started again may decide before it gets the former master's last decision. The other
        // processes keep the former decision until they get a higher number.
        m_decisionNumber = number + 1;
        m_decision = renumber(m_decision, m_decisionNumber);
        tell();
        return false;
    }
    if (isKnown || number == m_decisionNumber) {
        return false;
    }
    m_decisionNumber = number;
    m_decision = data;
    return true;
}

void SharedSetting::tell() const
{
    if (!m_decision.data().empty()) {
        EventManagerInternal::sendEventRemotely(m_event, m_decision);
    }
}

} // namespace QvSim
