#pragma once

#include "QvData/FieldBase.h"

#include <atomic>

namespace QvSim::QvSerializationUtils {

/// One kind of warning about fields whose values cannot be read. A frame may hold thousands of them: only the first
/// twenty are logged. Any thread may warn.
class FieldWarning
{
public:
    /// What stands before and behind the name of the field.
    FieldWarning(char const* start, char const* end)
        : m_start(start)
        , m_end(end)
    {
    }

    void log(QvData::FieldBase const& field);

private:
    char const* m_start;
    char const* m_end;
    std::atomic<unsigned> m_count = 0;
};

} // namespace QvSim::QvSerializationUtils
