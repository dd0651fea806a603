#pragma once

#include <array>
#include <cstddef>
#include <string>
#include <string_view>

namespace Qv {

/// A version with its marketing name. A plain value; default-constructed it is 0.0 without a name.
class QvVersion
{
public:
    /// The version of this release; ready before any static initialiser runs.
    static QvVersion const QuorinVersion;

    constexpr QvVersion() = default;

    /// Names are cut to 255 characters.
    constexpr QvVersion(int major, int minor, int maintenance, int build, std::string_view marketingName)
        : m_numbers{major, minor, maintenance, build}
    {
        marketingName.copy(m_marketingName.data(), m_marketingName.size() - 1);
    }

    constexpr int getMajor() const { return m_numbers[0]; }

    constexpr int getMinor() const { return m_numbers[1]; }

    constexpr int getMaintenance() const { return m_numbers[2]; }

    constexpr int getBuild() const { return m_numbers[3]; }

    constexpr char const* getMarketingName() const { return m_marketingName.data(); }

    /// Negative when the first is older than the second, 0 when their four numbers are equal, else positive.
    static int compare(QvVersion const& first, QvVersion const& second);

private:
    std::array<int, 4> m_numbers{};
    std::array<char, 256> m_marketingName{};
};

/// The version of this release as text, such as "2020.3.0".
std::string QvGetVersion();

} // namespace Qv
