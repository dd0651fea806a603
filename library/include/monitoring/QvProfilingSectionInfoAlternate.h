#pragma once

#include <cstddef>
#include <functional>
#include <string>

namespace QvSim {

/// Another name for a registered section: that of one module or extension which runs it. The address identifies the
/// handle; QvProfiler makes and frees it.
class QvProfilingSectionInfoAlternate
{
public:
    explicit QvProfilingSectionInfoAlternate(std::string const& name)
        : m_id(std::hash<std::string>()(name))
    {
    }

    std::size_t getId() const { return m_id; }

private:
    std::size_t m_id;
};

} // namespace QvSim
