#pragma once

#include "QvData/FieldBase.h"

#include <atomic>

namespace QvSim::QvSerializationUtils {

/// One kind of warning about fields whose values cannot be read. A frame may hold thousands of them: only the first
/// twenty are logged. Any thread may warn.
class FieldWarning
{
public:
    /// What stands before and behind the name of the field, and what follows the last warning.
    FieldWarning(char const* start, char const* end,
        char const* last = "QvContentSerialization: suppressing further field type warnings.\n")
        : m_start(start)
        , m_end(end)
        , m_last(last)
    {
    }

    void log(QvData::FieldBase const& field);

private:
    char const* m_start;
    char const* m_end;
    char const* m_last;
    std::atomic<unsigned> m_count = 0;
};

} // namespace QvSim::QvSerializationUtils
