#include "Qv/QvID.h"

#include "QvPlatform/Crc32.h"

#include <array>
#include <atomic>
#include <cstddef>
#include <cstring>
#include <mutex>
#include <utility>

namespace Qv {
namespace {

using Entry = std::pair<int const, std::string>;

/// The entry found last for each group of numbers, so that known texts need no lock. Entries live for good.
constinit std::array<std::atomic<Entry const*>, 4096> sRecentEntries{};

std::atomic<Entry const*>& recentEntry(int value)
{
    return sRecentEntries[static_cast<unsigned>(value) % sRecentEntries.size()];
}

char const* findRecentText(int value)
{
    Entry const* const entry = recentEntry(value).load(std::memory_order_acquire);
    return entry && entry->first == value ? entry->second.c_str() : nullptr;
}

char const* rememberText(Entry const& entry)
{
    recentEntry(entry.first).store(&entry, std::memory_order_release);
    return entry.second.c_str();
}

} // namespace

constinit QvID const QvID::INVALID;

std::unordered_map<int, std::string>& getIDToStringMap()
{
    static auto& map = *new std::unordered_map<int, std::string>(10);
    return map;
}

QvPlatform::Mutex& getIDMapMutex()
{
    static auto& mutex = *new QvPlatform::Mutex;
    return mutex;
}

char const* QvID::_get(int value) const
{
    if (char const* const text = findRecentText(value)) {
        return text;
    }
    std::lock_guard const lock(getIDMapMutex());
    auto const& map = getIDToStringMap();
    auto const found = map.find(value);
    return found != map.end() ? rememberText(*found) : nullptr;
}

void QvID::_init(char const* text)
{
    if (!text || *text == '\0') {
        *this = INVALID;
        return;
    }
    std::size_t const length = std::strlen(text);
    m_value = static_cast<std::int32_t>(calculateCRC32(text, length, 0));
    m_text = findRecentText(m_value);
    if (!m_text) {
        std::lock_guard const lock(getIDMapMutex());
        m_text = rememberText(*getIDToStringMap().try_emplace(m_value, text, length).first);
    }
}

} // namespace Qv
