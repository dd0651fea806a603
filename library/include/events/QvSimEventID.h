#pragma once

#include <cstdint>
#include <string>

namespace QvSim {

/// Makes event ids of names and finds names by id. Any thread may call.
class QvSimEventID
{
public:
    explicit QvSimEventID(std::string const& name);

    std::int32_t getValue() const { return m_id; }

    /// Registers the name as one of this process, if it is new, and answers its id. The flag changes nothing.
    static std::int32_t create(std::string const& name, bool flag);
    /// Whether this process created the name.
    static bool exist(std::string const& name);
    static std::string const& getName(std::int32_t id);

private:
    std::int32_t m_id;
};

} // namespace QvSim
