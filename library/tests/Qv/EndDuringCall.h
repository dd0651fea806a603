#pragma once

#include "QvPlatform/QvThread.h"

#include <atomic>
#include <functional>
#include <thread>
#include <utility>

/// Calls `end` on another thread while the calling thread is inside a call to the object that ends: `end` has to wait
/// until that call is over.
class EndDuringCall
{
public:
    explicit EndDuringCall(std::function<void()> end)
        : m_end(std::move(end))
    {
    }

    ~EndDuringCall() { join(); }

    /// Call it in the first call to that object.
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
