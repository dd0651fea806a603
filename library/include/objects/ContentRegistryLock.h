#pragma once

#include "QvPlatform/Mutex.h"

#include <mutex>

namespace QvSim {

/// Keeps the content registry and all content references as they are while it lives, so that a thread which does not
/// change the content can read what they know. The registry stays open to that thread. Nobody is called meanwhile, and
/// no reference that others may know is changed.
class ContentRegistryLock
{
public:
    ContentRegistryLock();

private:
    std::unique_lock<QvPlatform::Mutex> m_lock;
};

} // namespace QvSim
