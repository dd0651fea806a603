#pragma once

#include "QvPlatform/QvMemory.h"

#include <algorithm>
#include <cstddef>
#include <cstring>
#include <functional>
#include <initializer_list>
#include <iterator>
#include <limits>
#include <memory>
#include <new>
#include <type_traits>
#include <utility>

/// The growable array of the system. It owns its elements, but not what pointer elements point to. No operation checks
/// an index or a position, and every position is invalid once the storage is replaced. One thread at a time may change
/// an array; elements of trivial types are copied and shifted as plain memory.
namespace Qv {

/// Assigns a range to existing elements, front to back. Answers the end of the written range.
template <class InIt, class OutIt>
OutIt QvArrayCopy(InIt first, InIt last, OutIt destination)
{
    return std::copy(first, last, destination);
}

/// Assigns a range to the existing elements that end at destinationEnd, back to front, so that the destination may
/// overlap the end of the source. Answers the start of the written range.
template <class InIt, class OutIt>
OutIt QvArrayCopyBackwardPtrs(InIt first, InIt last, OutIt destinationEnd)
{
    return std::copy_backward(first, last, destinationEnd);
}

/// Copy-constructs a range in raw storage. Answers the end of the constructed range.
template <class InIt, class OutIt>
OutIt QvArrayInPlaceFill(InIt first, InIt last, OutIt destination)
{
    return std::uninitialized_copy(first, last, destination);
}

/// Copy-constructs count copies of a value in raw storage. Answers the end of the constructed range.
template <class T, class Size>
T* QvArrayInPlaceFill(T* start, Size count, T const& value)
{
    return std::uninitialized_fill_n(start, count, value);
}

/// Assigns a value to count existing elements. Answers the end of the written range.
template <class OutIt, class Size, class T>
OutIt QvArrayCopyValue(OutIt start, Size count, T const& value)
{
    return std::fill_n(start, count, value);
}

/// Destroys the elements front to back and leaves raw storage. An exception ends the process.
template <class It>
void QvArrayDestroy(It first, It last) noexcept
{
    std::destroy(first, last);
}

template <class T>
class QvArray
{
public:
    using value_type = T;
    using size_type = unsigned long;
    using difference_type = std::ptrdiff_t;
    using reference = T&;
    using const_reference = T const&;
    using iterator = T*;
    using const_iterator = T const*;

    /// Allocates nothing.
    QvArray() noexcept = default;

    QvArray(std::initializer_list<T> elements) { assignToEmpty(elements.begin(), elements.end()); }

    /// Allocates exactly what the elements need.
    QvArray(QvArray const& other) { assignToEmpty(other.m_begin, other.m_end); }

    /// Takes the storage over; the other array is left without any.
    QvArray(QvArray&& other) noexcept { swap(other); }

    ~QvArray()
    {
        QvArrayDestroy(m_begin, m_end);
        freeStorage(m_begin);
    }

    /// Keeps the storage when the other's elements fit into it.
    QvArray& operator=(QvArray const& other);

    QvArray& operator=(QvArray&& other) noexcept
    {
        QvArray(std::move(other)).swap(*this);
        return *this;
    }

    void swap(QvArray& other) noexcept
    {
        std::swap(m_begin, other.m_begin);
        std::swap(m_end, other.m_end);
        std::swap(m_capacityEnd, other.m_capacityEnd);
    }

    T* begin() noexcept { return m_begin; }

    T const* begin() const noexcept { return m_begin; }

    T* end() noexcept { return m_end; }

    T const* end() const noexcept { return m_end; }

    T* data() noexcept { return m_begin; }

    T const* data() const noexcept { return m_begin; }

    unsigned long size() const noexcept { return static_cast<unsigned long>(m_end - m_begin); }

    unsigned long capacity() const noexcept { return static_cast<unsigned long>(m_capacityEnd - m_begin); }

    bool empty() const noexcept { return m_begin == m_end; }

    T& operator[](unsigned long index) noexcept { return m_begin[index]; }

    T const& operator[](unsigned long index) const noexcept { return m_begin[index]; }

    T& front() noexcept { return *m_begin; }

    T const& front() const noexcept { return *m_begin; }

    T& back() noexcept { return m_end[-1]; }

    T const& back() const noexcept { return m_end[-1]; }

    void push_back(T const& value) { emplace_back(value); }

    void push_back(T&& value) { emplace_back(std::move(value)); }

    /// The arguments may refer to elements of this array.
    template <class... Arguments>
    T& emplace_back(Arguments&&... arguments);

    void pop_back() noexcept { truncate(m_end - 1); }

    /// Destroys the elements and keeps the storage.
    void clear() noexcept { truncate(m_begin); }

    /// Makes room for exactly count elements unless there is room already.
    void reserve(unsigned long count)
    {
        if (count > capacity()) {
            reallocate(count, size(), 0, [](T*) {});
        }
    }

    void resize(unsigned long count, T const& value)
    {
        if (count < size()) {
            truncate(m_begin + count);
        } else {
            insert(m_end, count - size(), value);
        }
    }

    void resize(unsigned long count) { resize(count, T()); }

    /// Inserts before the position and answers where the new element stands. The value may be an element of this array.
    T* insert(T* position, T const& value);
    /// As above. When elements have to move up, the value is move-assigned to the one that stands at the position.
    T* insert(T* position, T&& value);
    /// The value may be an element of this array.
    void insert(T* position, unsigned long count, T const& value);
    /// The range must not lie in this array.
    template <std::forward_iterator It>
    void insert(T* position, It first, It last);

    /// Removes the element at the position and answers the position, where its successor stands now.
    T* erase(T* position)
    {
        if constexpr (kMovesAsMemory) {
            alignas(T) std::byte removed[sizeof(T)];
            std::memcpy(removed, static_cast<void*>(position), sizeof(T));
            std::memmove(static_cast<void*>(position), static_cast<void*>(position + 1),
                static_cast<std::size_t>(m_end - position - 1) * sizeof(T));
            std::memcpy(static_cast<void*>(m_end - 1), removed, sizeof(T));
            truncate(m_end - 1);
        } else {
            truncate(std::move(position + 1, m_end, position));
        }
        return position;
    }

    /// Removes the first element that equals the value, which may be an element of this array.
    bool eraseOnce(T const& value)
    {
        T* const found = std::find(m_begin, m_end, value);
        if (found == m_end) {
            return false;
        }
        erase(found);
        return true;
    }

    /// Removes all elements that equal the value, which may be an element of this array. Answers how many there were.
    unsigned long eraseAll(T const& value);

private:
    /// Raw storage that is freed, with the elements made in it so far, unless the array takes it over.
    struct NewStorage
    {
        explicit NewStorage(unsigned long capacity)
            : begin(allocate(capacity))
            , firstMade(begin)
            , lastMade(begin)
        {
        }

        NewStorage(NewStorage const&) = delete;
        NewStorage& operator=(NewStorage const&) = delete;

        ~NewStorage()
        {
            QvArrayDestroy(firstMade, lastMade);
            freeStorage(begin);
        }

        T* begin;
        T* firstMade;
        T* lastMade;
    };

    static T* allocate(unsigned long count)
    {
        static_assert(alignof(T) <= __STDCPP_DEFAULT_NEW_ALIGNMENT__);
        if (count > std::numeric_limits<std::ptrdiff_t>::max() / sizeof(T)) {
            throw std::bad_alloc();
        }
        return static_cast<T*>(QvMemory::create(count * sizeof(T)));
    }

    static void freeStorage(T* storage) noexcept
    {
        if (storage) {
            QvMemory::destroy(storage);
        }
    }

    /// A class says with a member of this name that its objects may be moved as plain bytes.
    static constexpr bool kMovesAsMemory = requires { requires T::kIsRelocatable; };
    static constexpr bool kMovesSafely = std::is_nothrow_move_constructible_v<T>;

    /// Elements whose move cannot fail are moved, so that they keep what a copy does not get (callbacks, counts).
    static T* relocate(T* first, T* last, T* destination)
    {
        if constexpr (kMovesSafely || !std::is_copy_constructible_v<T>) {
            return std::uninitialized_move(first, last, destination);
        } else {
            return std::uninitialized_copy(first, last, destination);
        }
    }

    /// As above, for elements whose storage is given up: those that move safely are destroyed on the way.
    static T* relocateForGood(T* first, T* last, T* destination)
    {
        if constexpr (kMovesSafely && !std::is_trivially_copyable_v<T>) {
            for (; first != last; ++first, ++destination) {
                std::construct_at(destination, std::move(*first));
                std::destroy_at(first);
            }
            return destination;
        } else {
            return relocate(first, last, destination);
        }
    }

    template <class It>
    void assignToEmpty(It first, It last);
    template <class MakeNew>
    T* reallocate(unsigned long newCapacity, unsigned long index, unsigned long newCount, MakeNew makeNew);

    unsigned long capacityForOneMore() const { return size() + size() / 2 + 1; }

    unsigned long capacityForMore(unsigned long count) const
    {
        unsigned long const capacity = size() + std::max(size(), count);
        return capacity >= count ? capacity : std::numeric_limits<unsigned long>::max(); // which nobody can allocate
    }

    unsigned long freePlaces() const { return static_cast<unsigned long>(m_capacityEnd - m_end); }

    /// Moves the elements from the position on up by `count` places, at most by as many as there are elements from
    /// there on. The places in the gap still hold elements: assign to them.
    void openGap(T* position, unsigned long count)
    {
        T* const oldEnd = m_end;
        m_end = relocate(oldEnd - count, oldEnd, oldEnd);
        std::move_backward(position, oldEnd - count, oldEnd);
    }

    bool isElement(T const* address) const noexcept
    {
        return std::less_equal<>()(m_begin, address) && std::less<>()(address, m_end);
    }

    void truncate(T* newEnd) noexcept
    {
        // The array is whole before the elements are destroyed: what they own may use it.
        T* const oldEnd = std::exchange(m_end, newEnd);
        QvArrayDestroy(newEnd, oldEnd);
    }

    T* m_begin = nullptr;
    T* m_end = nullptr;
    T* m_capacityEnd = nullptr;
};

template <class T>
template <class It>
void QvArray<T>::assignToEmpty(It first, It last)
{
    auto const count = static_cast<unsigned long>(std::distance(first, last));
    if (count != 0) {
        reallocate(count, 0, count, [&](T* start) { QvArrayInPlaceFill(first, last, start); });
    }
}

/// Replaces the storage and puts newCount new elements, which makeNew constructs all or none, before the index. The new
/// elements are made while the old ones still stand, so that they may be made of them. Answers where they start.
template <class T>
template <class MakeNew>
T* QvArray<T>::reallocate(unsigned long newCapacity, unsigned long index, unsigned long newCount, MakeNew makeNew)
{
    NewStorage storage(newCapacity);
    T* const start = storage.begin + index;
    makeNew(start);
    storage.firstMade = start;
    storage.lastMade = start + newCount;
    relocateForGood(m_begin, m_begin + index, storage.begin);
    storage.firstMade = storage.begin;
    storage.lastMade = relocateForGood(m_begin + index, m_end, start + newCount);

    T* const oldBegin = std::exchange(m_begin, storage.begin);
    T* const oldEnd = std::exchange(m_end, storage.lastMade);
    m_capacityEnd = m_begin + newCapacity;
    storage.begin = oldBegin;
    storage.firstMade = oldBegin;
    storage.lastMade = kMovesSafely ? oldBegin : oldEnd;
    return start;
}

template <class T>
QvArray<T>& QvArray<T>::operator=(QvArray const& other)
{
    if (this == &other) {
        return *this;
    }
    if (other.size() > capacity()) {
        QvArray(other).swap(*this);
    } else if (other.size() <= size()) {
        truncate(QvArrayCopy(other.m_begin, other.m_end, m_begin));
    } else {
        T* const middle = other.m_begin + size();
        QvArrayCopy(other.m_begin, middle, m_begin);
        m_end = QvArrayInPlaceFill(middle, other.m_end, m_end);
    }
    return *this;
}

template <class T>
template <class... Arguments>
T& QvArray<T>::emplace_back(Arguments&&... arguments)
{
    if (m_end != m_capacityEnd) [[likely]] {
        std::construct_at(m_end, std::forward<Arguments>(arguments)...);
        return *m_end++;
    }
    return *reallocate(capacityForOneMore(), size(), 1,
        [&](T* start) { std::construct_at(start, std::forward<Arguments>(arguments)...); });
}

template <class T>
T* QvArray<T>::insert(T* position, T const& value)
{
    if (position == m_end) {
        return &emplace_back(value);
    }
    if (m_end == m_capacityEnd) {
        return reallocate(
            capacityForOneMore(), position - m_begin, 1, [&](T* start) { std::construct_at(start, value); });
    }
    T copy = value;
    openGap(position, 1);
    *position = std::move(copy);
    return position;
}

template <class T>
T* QvArray<T>::insert(T* position, T&& value)
{
    if (position == m_end) {
        return &emplace_back(std::move(value));
    }
    if (isElement(&value)) {
        return insert(position, std::as_const(value));
    }
    if (m_end == m_capacityEnd) {
        auto const index = position - m_begin;
        reserve(capacityForOneMore());
        position = m_begin + index;
    }
    openGap(position, 1);
    // Brings the old element back first. A type whose move assignment exchanges the contents (QvSmartPtr) then hands
    // this element to the caller in `value`.
    *position = position[1];
    *position = std::move(value);
    return position;
}

template <class T>
void QvArray<T>::insert(T* position, unsigned long count, T const& value)
{
    if (count == 0) {
        return;
    }
    if (freePlaces() < count) {
        reallocate(capacityForMore(count), position - m_begin, count,
            [&](T* start) { QvArrayInPlaceFill(start, count, value); });
        return;
    }
    T const copy = value;
    T* const oldEnd = m_end;
    auto const after = static_cast<unsigned long>(oldEnd - position);
    if (after > count) {
        openGap(position, count);
        QvArrayCopyValue(position, count, copy);
    } else {
        m_end = QvArrayInPlaceFill(oldEnd, count - after, copy);
        m_end = relocate(position, oldEnd, m_end);
        QvArrayCopyValue(position, after, copy);
    }
}

template <class T>
template <std::forward_iterator It>
void QvArray<T>::insert(T* position, It first, It last)
{
    auto const count = static_cast<unsigned long>(std::distance(first, last));
    if (count == 0) {
        return;
    }
    if (freePlaces() < count) {
        reallocate(capacityForMore(count), position - m_begin, count,
            [&](T* start) { QvArrayInPlaceFill(first, last, start); });
        return;
    }
    T* const oldEnd = m_end;
    auto const after = static_cast<unsigned long>(oldEnd - position);
    if (after > count) {
        openGap(position, count);
        QvArrayCopy(first, last, position);
    } else {
        It const middle = std::next(first, after);
        m_end = QvArrayInPlaceFill(middle, last, oldEnd);
        m_end = relocate(position, oldEnd, m_end);
        QvArrayCopy(first, middle, position);
    }
}

template <class T>
unsigned long QvArray<T>::eraseAll(T const& value)
{
    T* const firstFound = std::find(m_begin, m_end, value);
    if (firstFound == m_end) {
        return 0;
    }
    // The value may be one of the elements that are overwritten now.
    T const copy = value;
    T* kept = firstFound;
    for (T* element = firstFound + 1; element != m_end; ++element) {
        if (!(*element == copy)) {
            *kept++ = std::move(*element);
        }
    }
    auto const removed = static_cast<unsigned long>(m_end - kept);
    truncate(kept);
    return removed;
}

} // namespace Qv
