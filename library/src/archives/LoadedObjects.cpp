/*
 * Keeps the tables of classes and objects that the templates in LoadObjects.h use while an archive
 * is read. A class's number is its index in one table, a tracked object's number its index in the
 * other. The pending entry links create() with the later call that reads the object's data.
 */
#include "archives/LoadedObjects.h"

#include "LoadObjects.h"

#include <boost/archive/detail/basic_iserializer.hpp>
#include <boost/serialization/extended_type_info.hpp>
#include <boost/serialization/void_cast.hpp>

#include <algorithm>
#include <functional>
#include <utility>

namespace QvPersistence {

void* LoadedObjects::getPart(void* object, std::size_t classID, TypeInfo const* type)
{
    if (!type) {
        return object;
    }
    ClassEntry& info = m_classes[classID];
    // The offset is the same in each object of a class, so only another part type needs a new
    // cast.
    if (type != info.partType) {
        void const* const part = boost::serialization::void_upcast(info.serializer->get_eti(), *type, object);
        if (!part) {
            refuse(boost::archive::archive_exception::unregistered_class);
        }
        info.partType = type;
        info.partOffset = static_cast<char const*>(part) - static_cast<char const*>(object);
    }
    return static_cast<char*>(object) + info.partOffset;
}

bool LoadedObjects::startPending(void const* object, Class const& serializer)
{
    // A first member can share the object's address, so the class has to match too.
    if (object != m_pending.object || &serializer != m_pending.serializer) {
        return false;
    }
    // From here on `target` says that the object is constructed: if getPart() throws, create() destroys the object.
    m_pending.target = m_pending.object;
    m_pending.target = getPart(m_pending.object, m_pending.classID, m_pending.type);
    return true;
}

std::size_t LoadedObjects::getClassID(Class const& serializer)
{
    // The next free index becomes the number, so the map and the table must grow together.
    auto const [entry, isNew] = m_classIDs.try_emplace(&serializer, m_classes.size());
    if (isNew) {
        m_classes.push_back({&serializer, boost::archive::version_type(), boost::archive::tracking_type()});
    }
    return entry->second;
}

void LoadedObjects::resetObjectAddress(void const* newAddress, void const* oldAddress)
{
    // Starts at the object that was finished last; addresses of earlier ones are not looked for.
    auto const last = m_objects.end();
    auto const moved = std::find_if(m_objects.begin() + static_cast<std::ptrdiff_t>(m_lastObject), last,
        [&](ObjectEntry const& object) { return object.address == oldAddress; });
    if (moved == last) {
        return;
    }
    void const* const holder = moved->holder;
    // Tracked members move along: when an object goes from 1000 to 2000, its member at 1008 goes
    // to 2008.
    for (auto part = moved; part != last; ++part) {
        // Objects behind pointers stay where they are, with their own parts.
        if (!part->isCreated && part->holder == holder && !std::less<void const*>()(part->address, oldAddress)) {
            auto const offset = static_cast<char*>(part->address) - static_cast<char const*>(oldAddress);
            part->address = const_cast<char*>(static_cast<char const*>(newAddress)) + offset;
        }
    }
}

void LoadedObjects::deleteCreatedPointers()
{
    // Empties the list before destroying, so a second call finds nothing to delete.
    for (ObjectEntry const& object : std::exchange(m_objects, {})) {
        if (object.isCreated) {
            m_classes[object.classID].serializer->destroy(object.address);
        }
    }
}

} // namespace QvPersistence
