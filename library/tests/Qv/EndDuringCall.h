#pragma once

#include "QvPlatform/QvThread.h"

#include <atomic>
#include <functional>
#include <thread>
#include <utility>

/// Ends something on another thread while the calling thread is told of it, or called by it: the end has to wait until
/// that is over.
class EndDuringCall
{
public:
    explicit EndDuringCall(std::function<void()> end)
        : m_end(std::move(end))
    {
    }

    ~EndDuringCall() { join(); }

    /// To be called in the first call.
    void operator()()
    {
        if (!m_thread.joinable()) {
            m_thread = std::thread([this] {
                m_end();
                m_isOver = true;
            });
            Qv::QvThreadSleep(20);
            m_hasWaited = !m_isOver;
        }
    }

    bool hasWaited()
    {
        join();
        return m_hasWaited && m_isOver;
    }

private:
    void join()
    {
        if (m_thread.joinable()) {
            m_thread.join();
        }
    }

    std::function<void()> m_end;
    std::thread m_thread;
    std::atomic<bool> m_isOver = false;
    bool m_hasWaited = false;
};
