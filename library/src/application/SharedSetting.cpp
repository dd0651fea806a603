#include "application/SharedSetting.h"

#include "events/EventManagerInternal.h"

namespace QvSim {

bool SharedSetting::takes(EventData const& data, bool isMaster)
{
    bool const isRequest = data._getRemainingSize() < sizeof m_decisionNumber;
    if (isRequest) {
        if (isMaster) {
            m_decision = data;
            m_decision << ++m_decisionNumber;
            tell();
        }
        return isMaster;
    }
    std::uint32_t number = 0;
    data >> number;
    if (number <= m_decisionNumber) {
        return false;
    }
    m_decisionNumber = number;
    m_decision = data;
    return true;
}

void SharedSetting::tell() const
{
    if (m_decisionNumber != 0) {
        EventManagerInternal::sendEventRemotely(m_event, m_decision);
    }
}

} // namespace QvSim
