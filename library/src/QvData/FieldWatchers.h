#pragma once

#include "QvData/Delegate.h"
#include "QvData/FieldBase.h"

#include <cstdint>
#include <memory>
#include <vector>

namespace QvData {

/// Everything that reacts to the changes of one field. The field owns it and makes it for the first observer, listener,
/// proxy or connection: most fields never have any, and stay small.
struct FieldBase::Watchers
{
    std::unique_ptr<Observers> observers;
    std::unique_ptr<Observers> propertyObservers;
    /// Every proxy that links the field. A proxy may stay here after its link has found another field.
    std::vector<Proxy*> proxies;
    std::vector<Qv::QvConnectionBase*> incomingConnections;
    // Callbacks may change these two lists while they are walked: entries that go become null and are erased after the
    // outermost walk.
    std::vector<Qv::QvConnectionBase*> outgoingConnections;
    std::vector<FieldListener*> listeners;
    bool hasGaps = false;
    std::uint16_t walks = 0;
};

} // namespace QvData
