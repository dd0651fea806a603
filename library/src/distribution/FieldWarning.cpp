/*
 * Logs warnings that name a field by its extension and path, and counts them to stop in time.
 */
#include "FieldWarning.h"

#include "QvPlatform/Log.h"
#include "extensions/QvExtension.h"

#include <string>

namespace QvSim::QvSerializationUtils {

void FieldWarning::log(QvData::FieldBase const& field)
{
    constexpr unsigned kLargestCount = 20;
    if (m_count >= kLargestCount) {
        return;
    }
    QvExtension const* const extension = field.getOwnerExtension();
    std::string const name = (extension ? extension->getName() + "." : "") + field.getPath();
    Qv::LogWarn("%s%s%s", m_start, name.c_str(), m_end);
    // Each increment gives another number, so just one thread sees the limit and logs the closing
    // line.
    if (++m_count == kLargestCount) {
        Qv::LogWarn("%s", m_last);
    }
}

} // namespace QvSim::QvSerializationUtils
