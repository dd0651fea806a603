/*
 * Keeps an append-only log in an anonymous shared mapping, which child processes inherit when they
 * are forked after its construction. A writer claims room by moving the shared end, fills in the
 * entry and stores its size last. A reader walks on from a position of its own and stops at the
 * first entry that is not complete, so it meets the entries in the order in which their room was
 * claimed.
 */
#pragma once

#include <gtest/gtest.h>
#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <new>
#include <vector>

/// All events and frames between the processes of a test, in one order, in shared memory.
class Tape
{
public:
    enum Kind : std::uint32_t
    {
        kEvent,
        kFrame
    };

    struct Entry
    {
        /// The number of bytes and 1; 0 until the entry is complete.
        std::atomic<std::uint32_t> size;
        Kind kind;
        pid_t writer;
        std::int32_t eventID;
    };

    // The end itself lies at the start of the mapping, so the entries begin right behind it.
    Tape()
        : m_memory(static_cast<char*>(
              mmap(nullptr, kCapacity, PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0)))
        , m_end(new (m_memory) std::atomic<std::size_t>(sizeof(std::atomic<std::size_t>)))
    {
    }

    ~Tape() { munmap(m_memory, kCapacity); }

    Tape(Tape const&) = delete;
    Tape& operator=(Tape const&) = delete;

    std::size_t getEnd() const { return *m_end; }

    void write(Kind kind, std::int32_t eventID, void const* bytes, std::size_t count)
    {
        // The atomic addition gives concurrent writers separate ranges without a lock.
        std::size_t const position = m_end->fetch_add(sizeOf(count));
        ASSERT_LE(position + sizeOf(count), kCapacity);
        auto* const entry = new (m_memory + position) Entry{0, kind, getpid(), eventID};
        std::copy_n(static_cast<char const*>(bytes), count, m_memory + position + sizeof(Entry));
        entry->size = static_cast<std::uint32_t>(count) + 1;
    }

    /// Calls the reader with each entry that other processes have written since `position`, and with its bytes.
    template <class Reader>
    void read(std::size_t& position, Reader const& reader) const
    {
        while (position < *m_end) {
            auto const& entry = *reinterpret_cast<Entry const*>(m_memory + position);
            std::size_t const size = entry.size;
            if (size == 0) {
                // The position stays here, so the next call tries this entry again.
                return;
            }
            auto const* const bytes = reinterpret_cast<std::uint8_t const*>(&entry + 1);
            if (entry.writer != getpid()) {
                reader(entry, std::vector<std::uint8_t>(bytes, bytes + size - 1));
            }
            position += sizeOf(size - 1);
        }
    }

private:
    static constexpr std::size_t kCapacity = std::size_t(1) << 30;

    // Rounds up to 8 so that the next Entry is aligned: a header of 16 bytes and 5 bytes of data
    // take 24.
    static std::size_t sizeOf(std::size_t count) { return (sizeof(Entry) + count + 7) / 8 * 8; }

    char* m_memory;
    std::atomic<std::size_t>* m_end;
};
