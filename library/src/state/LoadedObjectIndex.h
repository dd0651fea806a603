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

    /// For an object that has just come to the end of the list. The load name is the one that its id follows from.
    void add(QvObject& object, std::string const& loadName);
    /// For one that has just left it.
    void remove(QvObject const& object);

    /// The first in the list that has the name; null when there is none.
    QvObject* find(std::string const& name) const;
    bool contains(QvObject const& object) const { return m_entries.contains(&object); }

    /// The same on all processes, whatever the objects are called there. Null when there is no such object.
    QvObject* findByLoadName(std::string const& name) const;
    /// Of an object in the list.
    std::string const& getLoadName(QvObject const& object) const { return m_entries.at(&object).loadName; }

    /// The id of the object that is loaded under a name.
    static QvContentID makeID(std::string const& loadName);

    /// Does nothing for an object that is not in the list.
    void addRequest(QvObject const& object, QvUuid const& request);
    /// Empty for an object that is not in the list.
    Requests const& getRequests(QvObject const& object) const;
    void forgetRequests();

    /// The object is being unloaded. False when it was so before.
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
