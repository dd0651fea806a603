#pragma once

#include "QvPlatform/Mutex.h"

#include <mutex>

namespace QvSim {

/// Locks the content registry and all content references, so that a thread which does not change the content can read
/// them. The thread that holds the lock can go on using the registry. Meanwhile it must not call listeners or
/// callbacks, nor change a reference that other threads may know.
class ContentRegistryLock
{
public:
    ContentRegistryLock();

private:
    std::unique_lock<QvPlatform::Mutex> m_lock;
};

} // namespace QvSim
