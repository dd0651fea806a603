#pragma once

#include "QvPlatform/Mutex.h"

#include <compare>
#include <cstdint>
#include <string>
#include <unordered_map>

namespace Qv {

/// A name as a number: fields, events, roles and many others are found and sorted by it. The number is the checksum of
/// the text, of which the process keeps one copy for good, so that the name can still be printed and saved. Files hold
/// the text only. Ids are plain values; any thread may make them.
///
/// Of two texts with the same number the first one made into an id stands for both.
class QvID
{
public:
    static QvID const INVALID;

    /// The invalid id.
    constexpr QvID() noexcept = default;

    /// Null and the empty text give the invalid id.
    QvID(char const* text) { _init(text); }

    QvID(std::string const& text) { _init(text.c_str()); }

    /// The id prints as the text that gave this number before, if there was one.
    explicit QvID(int value)
        : m_value(value)
        , m_text(_get(value))
    {
    }

    void reset(char const* text) { _init(text); }

    constexpr int getValue() const noexcept { return m_value; }

    constexpr bool isValid() const noexcept { return m_value != kInvalidValue; }

    /// Never null, and valid as long as the process runs.
    constexpr char const* str() const noexcept { return m_text ? m_text : ""; }

    /// The text that stands for the number, or null.
    char const* _get(int value) const;

    void _init(char const* text);

    friend constexpr bool operator==(QvID const& left, QvID const& right) noexcept
    {
        return left.m_value == right.m_value;
    }

    friend constexpr auto operator<=>(QvID const& left, QvID const& right) noexcept
    {
        return left.m_value <=> right.m_value;
    }

    template <class Archive>
    void serialize(Archive& archive, unsigned int version);

private:
    static constexpr std::int32_t kInvalidValue = -1;

    std::int32_t m_value = kInvalidValue;
    char const* m_text = nullptr;
};

/// Every text that was made into an id, by its number. Entries are never removed or changed. Hold the mutex meanwhile.
std::unordered_map<int, std::string>& getIDToStringMap();
QvPlatform::Mutex& getIDMapMutex();

} // namespace Qv
