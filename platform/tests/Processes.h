#pragma once

#include <gtest/gtest.h>
#include <sys/mman.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <functional>
#include <new>
#include <string>

/// Runs a part of a test in a process of its own, from construction on. Its failures are those of the test.
///
/// The test itself must have no threads, since a new process has only the thread that starts it. So everything that
/// starts threads runs in such processes.
class Process
{
public:
    explicit Process(std::function<void()> const& run)
    {
        std::fflush(nullptr);
        m_id = fork();
        if (m_id == 0) {
            prctl(PR_SET_PDEATHSIG, SIGKILL); // Otherwise it may wait for a killed test for ever.
            run();
            std::exit(testing::Test::HasFailure() ? EXIT_FAILURE : EXIT_SUCCESS);
        }
    }

    ~Process()
    {
        if (m_id > 0) {
            int status = 0;
            waitpid(m_id, &status, 0);
            EXPECT_EQ(status, 0) << "in process " << m_id;
        }
    }

    Process(Process const&) = delete;
    Process& operator=(Process const&) = delete;

    void kill()
    {
        ::kill(m_id, SIGKILL);
        waitpid(m_id, nullptr, 0);
        m_id = 0;
    }

private:
    pid_t m_id;
};

/// A value that the processes which start after it have in common.
template <class T>
class Shared
{
public:
    Shared()
        : m_value(new (mmap(nullptr, sizeof(std::atomic<T>), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0))
                  std::atomic<T>(T()))
    {
    }

    ~Shared() { munmap(m_value, sizeof *m_value); }

    Shared(Shared const&) = delete;
    Shared& operator=(Shared const&) = delete;

    std::atomic<T>& operator*() const { return *m_value; }

private:
    std::atomic<T>* m_value;
};

/// Runs the calling test again in a new process, in which no other test has run. Returns true there, and false here
/// when that process has ended. For tests that start processes in a program whose other tests leave threads behind.
inline bool runsAlone()
{
    constexpr char kMark[] = "TEST_RUNS_ALONE";
    if (std::getenv(kMark)) {
        return true;
    }
    testing::TestInfo const& test = *testing::UnitTest::GetInstance()->current_test_info();
    std::string const filter = std::string("--gtest_filter=") + test.test_suite_name() + "." + test.name();
    Process const alone([&] {
        setenv(kMark, "1", 1);
        execl("/proc/self/exe", "alone", filter.c_str(), nullptr);
        _exit(EXIT_FAILURE);
    });
    return false;
}

/// Tells all processes that one of them has reached a point of the test.
class Milestone
{
public:
    void reach() { *m_isReached = true; }

    bool isReached() const { return *m_isReached; }

    /// Only for the test itself: the processes have frames to run meanwhile.
    void wait() const
    {
        for (int milliseconds = 0; !isReached(); milliseconds += 10) {
            ASSERT_LT(milliseconds, 120'000);
            usleep(10'000);
        }
    }

private:
    Shared<bool> m_isReached;
};
