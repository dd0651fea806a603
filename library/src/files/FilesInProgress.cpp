#include "FilesInProgress.h"

#include "QvPlatform/Log.h"
#include "archives/PathUtilities.h"

#include <algorithm>
#include <cstdint>
#include <vector>

namespace QvSim {
namespace {

/// Half of a thread's stack. The objects of one file, nested as deep as archives allow, take a part of the other half.
constexpr std::uintptr_t kMostStack = 4 << 20;

struct File
{
    std::string path;
    /// An address on the stack when the file was begun. The stack grows towards lower addresses.
    std::uintptr_t stack;
};

thread_local std::vector<File> sFiles;

std::uintptr_t getStack()
{
    return reinterpret_cast<std::uintptr_t>(__builtin_frame_address(0));
}

} // namespace

FilesInProgress::Entry::Entry(std::string const& path)
{
    sFiles.push_back({makeFullPath(path), getStack()});
}

FilesInProgress::Entry::~Entry()
{
    sFiles.pop_back();
}

bool FilesInProgress::canBegin(std::string const& path)
{
    auto const isSame = [canonical = makeFullPath(path)](File const& file) { return file.path == canonical; };
    if (std::any_of(sFiles.begin(), sFiles.end(), isSame)) {
        Qv::LogWarn(
            "QvObjectSerializer: file '%s' needs itself as a definition, it is not loaded there.\n", path.c_str());
        return false;
    }
    if (!sFiles.empty() && sFiles.front().stack - getStack() > kMostStack) {
        Qv::LogWarn("QvObjectSerializer: file '%s' is not loaded, too many files need each other as definitions.\n",
            path.c_str());
        return false;
    }
    return true;
}

} // namespace QvSim
