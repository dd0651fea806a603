/*
 * Loads resource files into the resource manager, turns the records found there into equipment
 * with its exercise lists and sub-equipment, and saves the result as new files in the resource
 * folder. Records refer to each other by text: an equipment record names the group that holds its
 * exercise lists and, if it has any, the group of its sub-equipment types, and both are looked up
 * in the manager. So the files have to be loaded before the first record is read. Records that
 * lack a required entry are skipped without a message, and image, scene and script paths are
 * resolved against a separate root folder.
 */
#include "training/ResourceConverter.h"

#include "QvPlatform/Filesystem.h"
#include "QvPlatform/Log.h"
#include "extensions/QvExtensionFactory.h"
#include "files/QvObjectSerializer.h"
#include "files/QvResourceManager.h"
#include "objects/QvRestrictedCharacters.h"

#include <algorithm>
#include <map>

namespace QvContent {

using QvData::Container;
using QvData::FieldBase;
using QvPlatform::Directory;
using QvSim::QvSmartInterface;

namespace {

/// The entry of a record; null when it has none of that name.
FieldBase const* find(Container const& record, char const* name)
{
    // The lookup yields a reference even for a name that is not there, so absence shows only in
    // isValid().
    FieldBase const& entry = record[Qv::QvID(name)];
    return entry.isValid() ? &entry : nullptr;
}

// Null both when the entry is missing and when it is no container, since dynamic_cast passes null
// through. forEachRecord takes that null as an empty list.
Container const* findContainer(Container const& record, char const* name)
{
    return dynamic_cast<Container const*>(find(record, name));
}

std::string readText(FieldBase const& entry)
{
    return entry.getValue<std::string>();
}

// A missing entry counts as a mismatch, so callers need no check of their own.
bool reads(Container const& record, char const* name, char const* text)
{
    FieldBase const* const entry = find(record, name);
    return entry && readText(*entry) == text;
}

// Tests presence only, not type or content. The create functions dereference find() without a test
// for the names that were checked here, so a name they newly require has to be added to the
// matching call.
bool hasAll(Container const& record, std::initializer_list<char const*> names)
{
    return std::all_of(names.begin(), names.end(), [&](char const* name) { return find(record, name) != nullptr; });
}

// A null list is treated as empty, and children that are not containers are passed over.
template <class Call>
void forEachRecord(Container const* list, Call const& call)
{
    if (!list) {
        return;
    }
    for (FieldBase const* const child : list->getChildren()) {
        if (auto const* const record = dynamic_cast<Container const*>(child)) {
            call(*record);
        }
    }
}

Qv::QvString<512> resolve(FieldBase const& entry, Directory const& root)
{
    return Qv::QvString<512>(root.file(readText(entry)).toNativePath().c_str());
}

/// Both the name of the extension and the name that it shows.
template <class Content>
void setNames(Content& content, FieldBase const& name)
{
    // Only the extension name loses its line breaks: "Pump\nA" becomes the name "Pump A", while
    // displayName keeps the text as it was read.
    content.setName(_extensionName(readText(name)));
    content.displayName = readText(name);
}

// The result can be empty, which is why the callers test it before they fill it in.
template <class T>
QvSmartInterface<T> create()
{
    return QvSmartInterface<T>(QvSim::QvExtensionFactory::create(T::kFactoryKey));
}

// Needs a non-empty interface, as the object behind it is what gets written. Both callers pass
// content that has already been tested.
template <class T>
void save(QvSmartInterface<T> const& content, Directory const& folder, std::string const& fileName)
{
    QvSim::QvObjectSerializer(content.getObject()).save(folder.file(fileName).toNativePath(), 0);
}

// The match is exact and case-sensitive: "Hard" and "Difficult" both give kHard, but "easy" ends
// up as kUnspecified.
Exercise::eDifficultyLevel readDifficulty(std::string const& text)
{
    if (text == "Easy") {
        return Exercise::eDifficultyLevel::kEasy;
    }
    if (text == "Medium") {
        return Exercise::eDifficultyLevel::kMedium;
    }
    return text == "Hard" || text == "Difficult" ? Exercise::eDifficultyLevel::kHard
                                                 : Exercise::eDifficultyLevel::kUnspecified;
}

// Handles the children of "FacultativeAttributes". A name that is not listed here is ignored and
// leaves the exercise unchanged.
void readOptionalAttribute(Exercise& exercise, FieldBase const& entry, Directory const& root)
{
    std::string const name = entry.getID().str();
    if (name == "Difficulty") {
        exercise.difficultyLevel = readDifficulty(readText(entry));
    } else if (name == "Use Sequence Data") {
        // Only the exact text "Yes" switches this on; "yes" or "true" switch it off.
        exercise.sequence.useSequenceData = readText(entry) == "Yes";
    } else if (name == "Sequence Image") {
        exercise.sequence.imageFile = resolve(entry, root);
    } else if (name == "Sequence Folder") {
        // Stored as written, unlike the image above, which is resolved against the root.
        exercise.sequence.folder = readText(entry);
    }
}

// Dispatches on the name of the entry, so the order of entries does not matter, a missing one
// leaves the field at its default, and of two with the same name the later one wins.
void readAttribute(Exercise& exercise, FieldBase const& entry, Directory const& root)
{
    std::string const name = entry.getID().str();
    if (name == "Name") {
        setNames(exercise, entry);
    } else if (name == "Image") {
        exercise.thumbnail = resolve(entry, root);
    } else if (name == "Scene") {
        exercise.sceneFile = resolve(entry, root);
    } else if (name == "Description") {
        exercise.description = readText(entry);
    } else if (name == "frameRate") {
        exercise.frameRate = entry.getValue<double>();
    } else if (name == "FacultativeAttributes") {
        for (FieldBase const* const attribute : entry.getChildren()) {
            readOptionalAttribute(exercise, *attribute, root);
        }
    }
}

// The record must hold all four entries read here, because find() is dereferenced without a test;
// createSubEquipmentType checks that first.
QvSmartInterface<SubEquipment> createSubEquipment(Container const& record, Directory const& root)
{
    auto const part = create<SubEquipment>();
    if (part) {
        setNames(*part, *find(record, "Script Name"));
        part->description = readText(*find(record, "Description"));
        part->thumbnail = resolve(*find(record, "Image"), root);
        part->scriptFile = resolve(*find(record, "Script File Name"), root);
    }
    return part;
}

// Needs a "Name" entry. If "Scripts" is not a container, the type is still returned, just without
// sub-equipment.
QvSmartInterface<SubEquipmentType> createSubEquipmentType(Container const& record, Directory const& root)
{
    auto const type = create<SubEquipmentType>();
    if (type) {
        setNames(*type, *find(record, "Name"));
        forEachRecord(findContainer(record, "Scripts"), [&](Container const& script) {
            if (hasAll(script, {"Script Name", "Script File Name", "Image", "Description"})) {
                // The part may be empty if it could not be created; addSubEquipment turns an empty
                // one down.
                type->addSubEquipment(createSubEquipment(script, root));
            }
        });
    }
    return type;
}

/// The records of the one resource in which a group describes its content.
Container const* findList(std::string const& group, char const* type, char const* name, char const* list)
{
    QvSim::QvResource const* const resource =
        QvSim::QvResourceManager::getResourceGroup(group)->getResource(type, name);
    // A missing resource and a missing list both become null, which forEachRecord reads as no
    // records.
    return resource ? findContainer(resource->getResourceData(), list) : nullptr;
}

/// Equipment that names the same group shares the exercise lists in it: they are made and saved once.
class ExerciseLists
{
public:
    // Keeps references to both folders, so they have to outlive this object.
    ExerciseLists(Directory const& resources, Directory const& root)
        : m_resources(resources)
        , m_root(root)
    {
    }

    // The returned reference stays valid while further groups are added, because a std::map does
    // not move its elements.
    std::vector<QvSmartInterface<ExerciseList>> const& get(std::string const& group)
    {
        // The empty entry goes in first and is filled only when the group is new. A group without
        // any list is remembered as well and not read again.
        auto const [entry, isNew] = m_lists.try_emplace(group);
        if (isNew) {
            entry->second = _createAllExerciseListsFromResourceGroup(group, m_root);
            // The name of the group comes from a file and might lead out of the folder. The name of an extension
            // cannot.
            std::string const prefix = QvSim::replaceRestrictedCharacters(group, '_');
            // A list "Basic" of the group "Pumps" is saved as "Pumps Basic.qvexercise". The lists
            // hold no empty interface, since those are dropped when they are collected.
            for (auto const& list : entry->second) {
                save(list, m_resources, prefix + " " + list->getName() + ".qvexercise");
            }
        }
        return entry->second;
    }

private:
    Directory const& m_resources;
    Directory const& m_root;
    std::map<std::string, std::vector<QvSmartInterface<ExerciseList>>> m_lists;
};

// Expects a record that passed the hasAll check in _createAllEquipmentsFromResources; only the
// entries outside that check are tested for null here.
QvSmartInterface<Equipment> createEquipment(
    Container const& record, ExerciseLists& exerciseLists, Directory const& root)
{
    auto const equipment = create<Equipment>();
    if (!equipment) {
        return equipment;
    }
    // Equipment has separate entries for its name and its displayed name, so setNames, which takes
    // both from one entry, does not fit.
    equipment->setName(_extensionName(readText(*find(record, "Name"))));
    equipment->displayName = readText(*find(record, "Displayed Name"));
    equipment->description = readText(*find(record, "Description"));
    equipment->thumbnail = resolve(*find(record, "Image"), root);
    if (FieldBase const* const script = find(record, "Script File Name")) {
        equipment->scriptFile = resolve(*script, root);
    }
    for (auto const& list : exerciseLists.get(readText(*find(record, "Scenario Resource Group Name")))) {
        // The lists in the cache serve every equipment that names the group, so each equipment is
        // given an instance made from the list instead of the cached list itself.
        equipment->addExerciseList(QvSmartInterface<ExerciseList>(list.getObject()->instantiate()));
    }
    if (FieldBase const* const group = find(record, "Sub-Equipment Resource Group Name")) {
        // These types are created anew for each equipment and not cached, so they can be added
        // directly.
        for (auto const& type : _createAllSubEquipmentTypesFromResourceGroup(readText(*group), root)) {
            equipment->addSubEquipmentType(type);
        }
    }
    return equipment;
}

} // namespace

// Checks both folders before it loads anything; if one is missing it logs a warning and returns an
// empty vector.
std::vector<QvSmartInterface<Equipment>> createEquipmentsFromResources(
    std::string const& resourcePath, std::string const& root)
{
    Directory const resourceDirectory(resourcePath);
    Directory const rootDirectory(root);
    if (!resourceDirectory.exists()) {
        Qv::LogWarn(
            "createEquipmentsFromResources: Provided resourcepath \" %s \" does not exists.", resourcePath.c_str());
        return {};
    }
    if (!rootDirectory.exists()) {
        Qv::LogWarn("createEquipmentsFromResources: Provided root \" %s \" does not exists.", root.c_str());
        return {};
    }
    // All files are loaded before any record is read, because a group named in one file may be
    // defined in another.
    for (QvPlatform::File const& file : QvPlatform::Filesystem::glob(resourceDirectory, "*.qvr", false)) {
        QvSim::QvResourceManager::load(file.toNativePath());
    }
    return _createAllEquipmentsFromResources(resourceDirectory, rootDirectory);
}

// Replaces each '\n' by a space and leaves all other characters, '\r' included, as they are.
std::string _extensionName(std::string const& text)
{
    std::string name = text;
    std::replace(name.begin(), name.end(), '\n', ' ');
    return name;
}

std::vector<QvSmartInterface<Equipment>> _createAllEquipmentsFromResources(
    Directory const& resourceDirectory, Directory const& rootDirectory)
{
    std::vector<QvSmartInterface<Equipment>> equipments;
    // Lives for this call only, so a second conversion makes and saves the exercise lists again.
    ExerciseLists exerciseLists(resourceDirectory, rootDirectory);
    for (auto const* const resource :
        QvSim::QvResourceManager::getResourceGroup("Equipments List")->getAllResources("EquipmentsList")) {
        forEachRecord(findContainer(resource->getResourceData(), "Equipments"), [&](Container const& record) {
            // The script file and the sub-equipment group are not in this check because
            // createEquipment treats them as optional.
            if (!hasAll(record, {"Name", "Displayed Name", "Scenario Resource Group Name", "Image", "Description"})) {
                return;
            }
            auto const equipment = createEquipment(record, exerciseLists, rootDirectory);
            if (equipment) {
                // Saved only once createEquipment has added the lists and types, so that the file
                // is written from the finished equipment.
                save(equipment, resourceDirectory, equipment->getName() + ".qvequipment");
                equipments.push_back(equipment);
            }
        });
    }
    return equipments;
}

std::vector<QvSmartInterface<ExerciseList>> _createAllExerciseListsFromResourceGroup(
    std::string const& groupName, Directory const& rootDirectory)
{
    std::vector<QvSmartInterface<ExerciseList>> lists;
    forEachRecord(findList(groupName, "ScenariosDefinition", "Scenarios Definition", "Categories"),
        [&](Container const& category) {
            // The empty interface stands for a record of another type, so the one test below drops
            // both those and lists that could not be created.
            auto const list = reads(category, "Type", "Category") ? _createExerciseList(&category, rootDirectory)
                                                                  : QvSmartInterface<ExerciseList>();
            if (list) {
                lists.push_back(list);
            }
        });
    return lists;
}

// The record must not be null. A missing "Name" is accepted and leaves the names of the list
// unset.
QvSmartInterface<ExerciseList> _createExerciseList(Container const* record, Directory const& rootDirectory)
{
    auto const list = create<ExerciseList>();
    if (!list) {
        return list;
    }
    if (FieldBase const* const name = find(*record, "Name")) {
        setNames(*list, *name);
    }
    // Only direct children of type "Scenario" become exercises; a category nested in here is not
    // descended into.
    forEachRecord(findContainer(*record, "Children"), [&](Container const& scenario) {
        if (reads(scenario, "Type", "Scenario")) {
            list->addExercise(_createExercise(&scenario, rootDirectory));
        }
    });
    return list;
}

// No entry is required: an exercise is returned even for a record in which readAttribute
// recognises nothing.
QvSmartInterface<Exercise> _createExercise(Container const* record, Directory const& rootDirectory)
{
    auto const exercise = create<Exercise>();
    if (exercise) {
        for (FieldBase const* const entry : record->getChildren()) {
            readAttribute(*exercise, *entry, rootDirectory);
        }
    }
    return exercise;
}

std::vector<QvSmartInterface<SubEquipmentType>> _createAllSubEquipmentTypesFromResourceGroup(
    std::string const& groupName, Directory const& rootDirectory)
{
    std::vector<QvSmartInterface<SubEquipmentType>> types;
    forEachRecord(findList(groupName, "EquipmentsDefinition", "Equipments Definition", "Equipments"),
        [&](Container const& record) {
            // "Name" has to be checked here, because createSubEquipmentType dereferences it.
            auto const type = hasAll(record, {"Name", "Scripts"}) ? createSubEquipmentType(record, rootDirectory)
                                                                  : QvSmartInterface<SubEquipmentType>();
            if (type) {
                types.push_back(type);
            }
        });
    return types;
}

} // namespace QvContent
