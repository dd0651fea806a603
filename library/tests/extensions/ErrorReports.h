#pragma once

#include "extensions/QvExtension.h"

#include <atomic>
#include <string>
#include <thread>

/// Another thread, which reports errors and information texts of an extension and takes them back all the time.
class ErrorReports
{
public:
    explicit ErrorReports(QvSim::QvExtension& extension)
        : m_thread([this, &extension] {
            for (int i = 0; !m_isOver; ++i) {
                extension.addError("broken " + std::to_string(i % 7), false);
                extension.addInfo("repaired " + std::to_string(i % 7), false);
                if (i % 20 == 0) {
                    extension.clearErrors();
                    extension.clearInfos();
                }
            }
        })
    {
    }

    ~ErrorReports()
    {
        m_isOver = true;
        m_thread.join();
    }

private:
    std::atomic<bool> m_isOver = false;
    std::thread m_thread;
};
