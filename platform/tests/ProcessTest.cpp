/*
 * Checks what the process reports about itself against the system's answers and a known
 * allocation.
 */
#include "QvPlatform/Process.h"

#include "QvPlatform/StringUtils.h"

#include <gtest/gtest.h>

#include <cstring>
#include <unistd.h>
#include <vector>

namespace Process = QvSim::Process;

TEST(Process, NamesItselfByHostAndId)
{
    EXPECT_FALSE(Process::getHostName().empty());
    EXPECT_EQ(Process::getProcessID(), ::getpid());
    EXPECT_EQ(Process::getHostNameProcessID(),
        QvSim::StringUtils::toLowerCase(Process::getHostName()) + ":" + std::to_string(::getpid()));
}

TEST(Process, MeasuresItsMemoryInBytes)
{
    constexpr std::size_t kSize = 64 << 20;
    std::uint64_t const before = Process::getProcessMemoryInfo();
    // Filling 64 MiB with ones touches every page, so the system must really provide them. Asking
    // for half leaves room for other changes.
    std::vector<char> const touched(kSize, 1);
    EXPECT_GE(Process::getProcessMemoryInfo(), before + kSize / 2);
}
