/*
 * Gives classes and objects their numbers, in the order in which they are first met, and remembers
 * the pointer class found for a pair of types. Objects lie in a hash table with open addressing,
 * keyed by address and class together, since an object and its first member can share an address.
 * insertObject grows the table before it looks for a place, and findPlace relies on that.
 */
#include "archives/SavedObjects.h"

#include <boost/archive/detail/basic_oserializer.hpp>

#include <algorithm>
#include <utility>

namespace QvPersistence {

std::size_t SavedObjects::getClassID(Class const& serializer)
{
    auto const [entry, isNew] = m_classIDs.try_emplace(&serializer, m_classes.size());
    if (isNew) {
        constexpr unsigned int kNoFlags = 0; // No class looks at them.
        m_classes.push_back({&serializer, serializer.class_info(), serializer.tracking(kNoFlags)});
    }
    return entry->second;
}

std::pair<SavedObjects::ObjectEntry*, bool> SavedObjects::insertObject(void const* address, std::size_t classID)
{
    // At most half of the places are taken, so findPlace meets a free one and its loop ends. With
    // 64 places the 33rd object grows the table: 2 * 33 > 64.
    if (2 * (m_objectCount + 1) > m_objects.size()) {
        growTable();
    }
    ObjectEntry& entry = findPlace(address, classID);
    bool const isNew = !entry.address;
    if (isNew) {
        entry = {address, static_cast<std::uint32_t>(m_objectCount++), static_cast<std::uint16_t>(classID)};
    }
    // The pointer holds only until an insertion makes the table grow.
    return {&entry, isNew};
}

SavedObjects::ObjectEntry& SavedObjects::findPlace(void const* address, std::size_t classID)
{
    // Objects that lie side by side in memory are mostly written one after the other. Their entries lie side by side,
    // too, so that the processor's cache holds them.
    constexpr std::size_t kSpread = 0x9E3779B97F4A7C15;
    auto const position = reinterpret_cast<std::uintptr_t>(address);
    // The size is 64 or a doubling of it, so the mask keeps each place in range.
    std::size_t const mask = m_objects.size() - 1;
    std::size_t place = ((position >> 4) + (position >> 16) * kSpread + classID) & mask;
    while (m_objects[place].address && (m_objects[place].address != address || m_objects[place].classID != classID)) {
        place = (place + 1) & mask;
    }
    return m_objects[place];
}

void SavedObjects::growTable()
{
    std::vector<ObjectEntry> const former = std::exchange(m_objects, {});
    m_objects.resize(std::max<std::size_t>(64, 2 * former.size()));
    for (ObjectEntry const& entry : former) {
        if (entry.address) {
            findPlace(entry.address, entry.classID) = entry;
        }
    }
}

SavedObjects::PointerClass const* SavedObjects::findPointerClass(
    std::type_info const& declared, std::type_info const& type) const
{
    auto const known = std::find_if(m_pointerTypes.begin(), m_pointerTypes.end(),
        [&](PointerType const& entry) { return entry.type == &type && entry.declared == &declared; });
    return known == m_pointerTypes.end() ? nullptr : known->pointerClass;
}

void SavedObjects::rememberPointerClass(
    std::type_info const& declared, std::type_info const& type, PointerClass const& pointerClass)
{
    if (!findPointerClass(declared, type)) {
        m_pointerTypes.push_back({&declared, &type, &pointerClass});
    }
}

} // namespace QvPersistence
