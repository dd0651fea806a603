#include "Qv/QvID.h"

#include "QvPlatform/Crc32.h"

#include <atomic>
#include <cstddef>
#include <cstring>
#include <memory>
#include <mutex>
#include <vector>

namespace Qv {
namespace {

/// The known texts by their numbers. A search needs no lock; add() needs the mutex of all ids.
class TextTable
{
public:
    /// The size has to be a power of two. The former table stays: other threads may still search in it.
    TextTable(std::size_t size, TextTable const* former)
        : m_slots(size)
        , m_former(former)
    {
    }

    /// Null for an unknown number, and for 0.
    char const* find(int number) const
    {
        for (std::size_t index = firstIndex(number);; index = nextIndex(index)) {
            Slot const& slot = m_slots[index];
            int const known = slot.number.load(std::memory_order_acquire);
            if (known == kNoNumber) {
                return nullptr;
            }
            if (known == number) {
                return slot.text;
            }
        }
    }

    void add(int number, char const* text)
    {
        if (number == kNoNumber) {
            return;
        }
        std::size_t index = firstIndex(number);
        while (m_slots[index].text) {
            index = nextIndex(index);
        }
        m_slots[index].text = text;
        m_slots[index].number.store(number, std::memory_order_release);
        ++m_count;
    }

    bool isHalfFull() const { return m_count >= m_slots.size() / 2; }

    TextTable* makeLarger() const
    {
        auto* const larger = new TextTable(m_slots.size() * 2, this);
        for (Slot const& slot : m_slots) {
            larger->add(slot.number, slot.text);
        }
        return larger;
    }

private:
    /// The number of a free slot.
    static constexpr int kNoNumber = 0;

    /// Number and text together: with many ids, a search waits for the memory of one slot.
    struct Slot
    {
        std::atomic<int> number = kNoNumber;
        char const* text = nullptr;
    };

    std::size_t firstIndex(int number) const { return static_cast<unsigned int>(number) & (m_slots.size() - 1); }

    std::size_t nextIndex(std::size_t index) const { return (index + 1) & (m_slots.size() - 1); }

    std::vector<Slot> m_slots;
    std::size_t m_count = 0;
    std::unique_ptr<TextTable const> const m_former;
};

constinit std::atomic<TextTable*> sTexts = nullptr;

char const* findText(int value)
{
    TextTable const* const texts = sTexts.load(std::memory_order_acquire);
    return texts ? texts->find(value) : nullptr;
}

/// Call it under the mutex of all ids.
void addText(int value, char const* text)
{
    constexpr std::size_t kFirstSize = 4096;
    TextTable* texts = sTexts;
    if (!texts || texts->isHalfFull()) {
        texts = texts ? texts->makeLarger() : new TextTable(kFirstSize, nullptr);
    }
    texts->add(value, text);
    sTexts.store(texts, std::memory_order_release);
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
    if (char const* const text = findText(value)) {
        return text;
    }
    std::lock_guard const lock(getIDMapMutex());
    auto const& map = getIDToStringMap();
    auto const found = map.find(value);
    return found != map.end() ? found->second.c_str() : nullptr;
}

void QvID::_init(char const* text)
{
    if (!text || *text == '\0') {
        *this = INVALID;
        return;
    }
    std::size_t const length = std::strlen(text);
    m_value = static_cast<std::int32_t>(calculateCRC32(text, length, 0));
    m_text = findText(m_value);
    if (!m_text) {
        std::lock_guard const lock(getIDMapMutex());
        auto const [entry, isNew] = getIDToStringMap().try_emplace(m_value, text, length);
        m_text = entry->second.c_str();
        if (isNew) {
            addText(m_value, m_text);
        }
    }
}

} // namespace Qv
