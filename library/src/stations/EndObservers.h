#pragma once

#include "QvData/DelegateConnection.h"

#include <utility>
#include <vector>

namespace QvSim {

/// Ends the registrations and empties the list.
inline void endObservers(std::vector<QvData::DelegateConnection>& observers)
{
    for (QvData::DelegateConnection const& observer : std::exchange(observers, {})) {
        observer.destroy();
    }
}

} // namespace QvSim
