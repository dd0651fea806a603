#pragma once

#include "QvPlatform/Mutex.h"

#include <mutex>

namespace QvSim {

/// Holds the notifications of the content registry off while it lives: what a content reference knows can be read, and
/// the reference ended, on a thread that does not change the content. The registry stays open to that thread.
class ContentRegistryLock
{
public:
    ContentRegistryLock();

private:
    std::unique_lock<QvPlatform::Mutex> m_lock;
};

} // namespace QvSim
