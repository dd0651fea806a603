#pragma once

#include "QvPlatform/Mutex.h"

#include <cstddef>
#include <memory>
#include <vector>

namespace QvSim {

class QvProfilingSection;

/// The reusable sections of one thread. That thread takes them; any thread may give them back.
class QvProfilingSectionPool
{
public:
    QvProfilingSectionPool();
    ~QvProfilingSectionPool();
    QvProfilingSectionPool(QvProfilingSectionPool const&) = delete;
    QvProfilingSectionPool& operator=(QvProfilingSectionPool const&) = delete;

    /// The section that was given back first, or a new one; never null. The pool goes on owning it.
    QvProfilingSection* get();
    /// Takes the section back, after all those inside it.
    void release(QvProfilingSection* section);

private:
    void takeBack(QvProfilingSection* section);

    std::vector<std::unique_ptr<QvProfilingSection>> m_sections;
    /// The thread's own supply, from m_next on: taking from it needs no lock. When it is used up, it is exchanged for
    /// what has come back since.
    std::vector<QvProfilingSection*> m_supply;
    std::size_t m_next = 0;
    std::vector<QvProfilingSection*> m_returned;
    QvPlatform::Mutex m_lock;
};

} // namespace QvSim
