/*
 * Puts its own handler into the log for the lifetime of an object and restores the former handler
 * and level afterwards. The handler is a plain function that knows no object, so the messages lie
 * in a static vector, which each new recorder empties.
 */
#pragma once

#include "QvPlatform/Log.h"

#include <cstdio>
#include <string>
#include <vector>

/// Records every message that passes while it lives, whatever its level. One at a time.
class RecordedLog
{
public:
    struct Message
    {
        Qv::eLogLevel level;
        std::string text;
    };

    explicit RecordedLog(Qv::eLogLevel level = Qv::eLogAll)
        : m_formerLevel(Qv::LogGetLevel())
        , m_formerHandler(Qv::LogSetHandler(&record))
    {
        sMessages.clear();
        Qv::LogSetLevel(level);
    }

    ~RecordedLog()
    {
        Qv::LogSetLevel(m_formerLevel);
        Qv::LogSetHandler(m_formerHandler);
    }

    std::vector<Message> const& messages() const { return sMessages; }

private:
    static void record(Qv::eLogLevel level, char const* format, va_list arguments)
    {
        // Longer messages are cut to 1023 characters and the closing zero.
        char text[1024];
        std::vsnprintf(text, sizeof(text), format, arguments);
        sMessages.push_back({level, text});
    }

    static inline std::vector<Message> sMessages;
    Qv::eLogLevel m_formerLevel;
    Qv::LogHandler m_formerHandler;
};
