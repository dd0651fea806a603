#pragma once

#include "QvData/DelegateConnection.h"
#include "QvPlatform/QvUuid.h"
#include "state/QvSimulationFileManager.h"

#include <set>
#include <string>
#include <unordered_map>
#include <vector>

namespace QvSim {

/// Finds the loaded objects of the file manager by their present names, and knows the requests that each was loaded by:
/// several when processes asked for the same object. Looks at the manager's list, which has to outlive it.
class LoadedObjectIndex
{
public:
    using LoadedObject = QvSimulationFileManager::LoadedObject;
    using Requests = std::set<QvUuid>;

    explicit LoadedObjectIndex(std::vector<LoadedObject> const& objects);
    ~LoadedObjectIndex();
    LoadedObjectIndex(LoadedObjectIndex const&) = delete;
    LoadedObjectIndex& operator=(LoadedObjectIndex const&) = delete;

    /// For an object that has just come to the end of the list. `loadName` is the name from which the object's id is
    /// derived.
    void add(QvObject& object, std::string const& loadName);
    /// For an object that has just left the list.
    void remove(QvObject const& object);

    /// The first in the list that has the name; null when there is none.
    QvObject* find(std::string const& name) const;
    bool contains(QvObject const& object) const { return m_entries.contains(&object); }

    /// Finds the object by its load name, which is the same on all processes even when the object is renamed on one.
    /// Null when there is none.
    QvObject* findByLoadName(std::string const& name) const;
    /// Only for an object in the list.
    std::string const& getLoadName(QvObject const& object) const { return m_entries.at(&object).loadName; }

    /// The id of the object that is loaded under a name.
    static QvContentID makeID(std::string const& loadName);

    /// Does nothing for an object that is not in the list.
    void addRequest(QvObject const& object, QvUuid const& request);
    /// Only for an object in the list.
    void removeRequest(QvObject const& object, QvUuid const& request) { m_entries.at(&object).requests.erase(request); }
    /// Empty for an object that is not in the list.
    Requests const& getRequests(QvObject const& object) const;
    void forgetRequests();

    /// Notes that the object is being unloaded. False when that was noted before.
    bool startLeaving(QvObject const& object);
    bool isLeaving(QvObject const& object) const { return m_entries.at(&object).isLeaving; }

private:
    struct Entry
    {
        std::string loadName;
        std::string name;
        QvData::DelegateConnection nameObserver;
        Requests requests;
        bool isLeaving = false;
    };

    void collectNames() const;

    std::vector<LoadedObject> const& m_objects;
    std::unordered_map<QvObject const*, Entry> m_entries;
    mutable std::unordered_map<std::string, QvObject*> m_byName;
    /// An object was renamed, or the first of several with one name has left.
    mutable bool m_namesAreOutdated = false;
};

} // namespace QvSim
