/*
 * Asks the system about the running process: its host, id, program file and memory in use.
 * Failures throw nothing here but show as an empty path or as zero bytes of memory.
 */
#include "QvPlatform/Process.h"

#include "QvPlatform/StringUtils.h"

#include <array>
#include <cstdlib>
#include <fcntl.h>
#include <filesystem>
#include <unistd.h>

namespace QvSim::Process {

std::string getHostName()
{
    // One byte more than the call may fill, so the text ends with a zero even when the name is
    // cut.
    std::array<char, 256> name{};
    ::gethostname(name.data(), name.size() - 1);
    return name.data();
}

std::int32_t getProcessID()
{
    return ::getpid();
}

std::string getHostNameProcessID()
{
    // Host "Node7" and process 412 give "node7:412".
    return StringUtils::toLowerCase(getHostName()) + ":" + std::to_string(getProcessID());
}

std::string getProcessFileName()
{
    std::error_code error;
    return std::filesystem::read_symlink("/proc/self/exe", error).string();
}

std::uint64_t getProcessMemoryInfo()
{
    // Asked for every frame: plain system calls. The text is "<all pages> <pages in memory> ...".
    int const file = ::open("/proc/self/statm", O_RDONLY | O_CLOEXEC);
    if (file < 0) {
        return 0;
    }
    std::array<char, 128> text{};
    ssize_t const length = ::read(file, text.data(), text.size() - 1);
    ::close(file);
    if (length <= 0) {
        return 0;
    }
    char* next = text.data();
    // Skips the first number. With "1000 300 ..." and pages of 4096 bytes, the result is 300 *
    // 4096 = 1228800 bytes.
    std::strtoull(next, &next, 10);
    return std::strtoull(next, nullptr, 10) * static_cast<std::uint64_t>(::sysconf(_SC_PAGESIZE));
}

} // namespace QvSim::Process
