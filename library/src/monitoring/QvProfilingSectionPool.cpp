/*
 * Recycles section objects: release() collects them under the lock, and get() works through its
 * own supply without locking until that runs out. One thread at a time may therefore call get().
 */
#include "monitoring/QvProfilingSectionPool.h"

#include "monitoring/QvProfilingSection.h"

#include <mutex>

namespace QvSim {

QvProfilingSectionPool::QvProfilingSectionPool()
{
    m_sections.reserve(200);
}

QvProfilingSectionPool::~QvProfilingSectionPool() = default;

QvProfilingSection* QvProfilingSectionPool::get()
{
    if (m_next == m_supply.size()) {
        // Emptied before the swap, or sections already handed out would land in m_returned.
        m_supply.clear();
        m_next = 0;
        std::lock_guard const lock(m_lock);
        m_supply.swap(m_returned);
    }
    if (m_next < m_supply.size()) {
        return m_supply[m_next++];
    }
    return m_sections.emplace_back(std::make_unique<QvProfilingSection>()).get();
}

void QvProfilingSectionPool::release(QvProfilingSection* section)
{
    std::lock_guard const lock(m_lock);
    takeBack(section);
}

void QvProfilingSectionPool::takeBack(QvProfilingSection* section)
{
    // Must precede _clear(), which empties this list.
    for (QvProfilingSection* const inner : section->getSubSections()) {
        takeBack(inner);
    }
    section->_clear();
    m_returned.push_back(section);
}

} // namespace QvSim
