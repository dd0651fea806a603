/*
 * Keeps an entry for each object added, and a name table that is repaired only on demand. Renaming
 * or removing an object may mark the table as outdated, and the next find() then rebuilds it from
 * the manager's list.
 */
#include "LoadedObjectIndex.h"

#include "objects/QvContentRegistry.h"
#include "objects/QvObject.h"

#include <utility>

namespace QvSim {

LoadedObjectIndex::LoadedObjectIndex(std::vector<LoadedObject> const& objects)
    : m_objects(objects)
{
}

LoadedObjectIndex::~LoadedObjectIndex()
{
    // The observers capture this index and its entries, so they must not outlive them.
    for (auto const& [object, entry] : m_entries) {
        entry.nameObserver.destroy();
    }
}

void LoadedObjectIndex::add(QvObject& object, std::string const& loadName)
{
    // The observer may keep this reference: an unordered_map does not move its elements when it
    // grows.
    Entry& entry = m_entries[&object];
    entry.loadName = loadName;
    entry.name = object.getName();
    entry.nameObserver = object.addPropertyObserver([this, &object, &entry](QvData::FieldBase const&) {
        if (entry.name != object.getName()) {
            entry.name = object.getName();
            m_namesAreOutdated = true;
        }
    });
    // An earlier object with the same name keeps its place.
    m_byName.try_emplace(entry.name, &object);
}

void LoadedObjectIndex::remove(QvObject const& object)
{
    auto const entry = m_entries.find(&object);
    if (entry == m_entries.end()) {
        return;
    }
    entry->second.nameObserver.destroy();
    // This may erase the name of another object. With two objects called 'Car' the table holds one
    // name; removing either leaves 0 names for 1 entry, and the differing sizes force a rebuild.
    m_byName.erase(entry->second.name);
    m_entries.erase(entry);
    m_namesAreOutdated = m_namesAreOutdated || m_byName.size() != m_entries.size();
}

QvObject* LoadedObjectIndex::find(std::string const& name) const
{
    if (m_namesAreOutdated) {
        collectNames();
    }
    auto const found = m_byName.find(name);
    return found == m_byName.end() ? nullptr : found->second;
}

void LoadedObjectIndex::collectNames() const
{
    m_byName.clear();
    for (LoadedObject const& loaded : m_objects) {
        // Going through the list in order, try_emplace lets the first of several equal names win.
        m_byName.try_emplace(loaded.object->getName(), loaded.object.get());
    }
    m_namesAreOutdated = false;
}

QvContentID LoadedObjectIndex::makeID(std::string const& loadName)
{
    return QvContentID::createFromUuid(QvUuid::createFromName(loadName));
}

QvObject* LoadedObjectIndex::findByLoadName(std::string const& name) const
{
    QvExtension* const extension = QvContentRegistry::getExtension(makeID(name));
    QvObject* const object = extension ? extension->toObject() : nullptr;
    return object && contains(*object) ? object : nullptr;
}

void LoadedObjectIndex::addRequest(QvObject const& object, QvUuid const& request)
{
    auto const entry = m_entries.find(&object);
    if (entry != m_entries.end()) {
        entry->second.requests.insert(request);
    }
}

void LoadedObjectIndex::forgetRequests()
{
    for (auto& [object, entry] : m_entries) {
        entry.requests.clear();
    }
}

bool LoadedObjectIndex::startLeaving(QvObject const& object)
{
    // The former value is returned negated: true on the first call, false afterwards. An object
    // without an entry makes at() throw.
    return !std::exchange(m_entries.at(&object).isLeaving, true);
}

LoadedObjectIndex::Requests const& LoadedObjectIndex::getRequests(QvObject const& object) const
{
    static auto const& none = *new Requests;
    auto const entry = m_entries.find(&object);
    return entry == m_entries.end() ? none : entry->second.requests;
}

} // namespace QvSim
