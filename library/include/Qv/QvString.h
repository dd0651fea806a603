#pragma once

#include <algorithm>
#include <cstddef>
#include <cstring>
#include <string>

namespace Qv {

/// A text of at most N-1 bytes held in place, without allocation. Longer texts are cut, wherever that falls.
template <std::size_t N>
class QvString
{
    static_assert(N > 0);

public:
    QvString() noexcept = default;

    /// Null gives the empty text.
    QvString(char const* text) noexcept { assign(text); }

    QvString(std::string const& text) noexcept { assign(text.c_str()); }

    QvString& operator=(char const* text) noexcept
    {
        assign(text);
        return *this;
    }

    QvString& operator=(std::string const& text) noexcept { return *this = text.c_str(); }

    char const* c_str() const noexcept { return m_text; }

    bool empty() const noexcept { return m_text[0] == '\0'; }

    friend bool operator==(QvString const& left, QvString const& right) noexcept
    {
        return std::strcmp(left.m_text, right.m_text) == 0;
    }

    template <class Archive>
    void serialize(Archive& archive, unsigned int version);

private:
    /// All bytes behind the text become zero. The text may lie in this buffer.
    void assign(char const* text) noexcept
    {
        std::size_t const length = text ? strnlen(text, N - 1) : 0;
        if (length != 0) {
            std::memmove(m_text, text, length);
        }
        std::fill(m_text + length, m_text + N, '\0');
    }

    char m_text[N] = {};
};

} // namespace Qv
