/*
 * Appends text to one log file for the whole process. Setting a file opens the new one first and
 * then swaps it in under a mutex, which printing and asking for the path take too. While no file
 * is open the descriptor is -1, and printing does nothing.
 */
#include "QvPlatform/LogFile.h"

#include "QvPlatform/Log.h"

#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <mutex>
#include <unistd.h>

namespace Qv {
namespace {

constexpr char kLogExtension[] = ".log";

struct OpenLogFile
{
    std::mutex mutex;
    std::string path;
    int descriptor = -1;
};

OpenLogFile& logFile()
{
    // Never deleted, so static objects that log while the program exits still find a living mutex.
    static auto& file = *new OpenLogFile;
    return file;
}

} // namespace

void setLogFile(std::string const& prefix)
{
    std::string path = prefix;
    // "run" becomes "run.log", while "run.log" stays as it is. An empty prefix opens nothing and
    // just closes the current file.
    if (!path.empty() && !path.ends_with(kLogExtension)) {
        path += kLogExtension;
    }
    int const descriptor = path.empty() ? -1
                                        : ::open(path.c_str(), O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC,
                                              S_IRUSR | S_IWUSR | S_IRGRP | S_IROTH);
    // Saved at once, since later calls such as close may change errno.
    int const error = errno;
    bool const failed = !path.empty() && descriptor < 0;
    {
        OpenLogFile& file = logFile();
        std::lock_guard const lock(file.mutex);
        if (file.descriptor >= 0) {
            ::close(file.descriptor);
        }
        file.descriptor = descriptor;
        file.path = failed ? std::string() : path;
    }
    if (failed) {
        // Logged after the lock is released: a log handler that prints to this file would
        // otherwise wait for a mutex its own thread holds.
        LogWarn("Unable to write the log file %s: %s\n", path.c_str(), std::strerror(error));
    }
}

std::string getLogFile()
{
    OpenLogFile& file = logFile();
    std::lock_guard const lock(file.mutex);
    return file.path;
}

void printToLogFile(std::string const& text)
{
    OpenLogFile& file = logFile();
    std::lock_guard const lock(file.mutex);
    std::size_t written = 0;
    while (file.descriptor >= 0 && written < text.size()) {
        ssize_t const count = ::write(file.descriptor, text.data() + written, text.size() - written);
        if (count < 0 && errno != EINTR) {
            return; // A full disk must not stop the simulation, and there is no better place to say so.
        }
        // A write may take only a part of the text, and the loop goes on behind it. An interrupted
        // one counts as zero bytes and is repeated.
        written += count > 0 ? static_cast<std::size_t>(count) : 0;
    }
}

} // namespace Qv
