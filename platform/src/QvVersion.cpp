/*
 * Holds the program's version, compares versions and gives the current one as text with three
 * numbers.
 */
#include "QvPlatform/QvVersion.h"

namespace Qv {

// Set up before any code runs, so static objects elsewhere can read it during their own
// construction.
constinit QvVersion const QvVersion::QuorinVersion(2020, 3, 0, 0, "2020.3");

int QvVersion::compare(QvVersion const& first, QvVersion const& second)
{
    auto const order = first.m_numbers <=> second.m_numbers;
    return order < 0 ? -1 : order > 0 ? 1 : 0;
}

std::string QvGetVersion()
{
    QvVersion const& version = QvVersion::QuorinVersion;
    return std::to_string(version.getMajor()) + "." + std::to_string(version.getMinor()) + "." +
           std::to_string(version.getMaintenance());
}

} // namespace Qv
