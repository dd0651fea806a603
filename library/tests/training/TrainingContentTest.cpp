/*
 * Checks the tree of training objects: an equipment holds types of sub-equipment and lists of
 * exercises, and these hold the parts and the exercises. The objects come from the extension
 * factory, as make() shows, and are linked through the add and remove methods of their owners. The
 * tests then look at the order of children, at instances that follow a definition, at which
 * children an owner accepts, at the way back to the parent, and at the names and limits of the
 * fields. The last one covers scenes, whose inputs and outputs count as data of the instance.
 */
#include "QvData/Container.h"
#include "QvData/Metadata.h"
#include "extensions/QvExtension.h"
#include "extensions/RegisterType.h"
#include "objects/IHierarchyView.h"
#include "training/Equipment.h"
#include "training/Scenario.h"
#include "training/Scene.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

using namespace QvContent;
using QvSim::QvSmartInterface;

namespace {

// A hierarchy view that is no training object. It serves to show that the owners accept such an
// extension without listing it among their own children.
class View : public QvSim::IExtension, public QvSim::IHierarchyView
{
public:
    // Used both to register the type and to create it in make(), so the two cannot drift apart.
    static inline QvSim::QvFactoryKey const kFactoryKey{
        QvSim::QvUuid("6d1c7f0e-93c5-4b52-8f5f-1f4f0a4c0b01"), "Test", "View", ""};

    explicit View(QvSim::QvExtension* proxy)
        : IExtension(proxy, 0)
    {
    }
};

/// Made by the foundation plug-in, or here for the types of the test.
template <class T>
QvSmartInterface<T> make(char const* name)
{
    // The result is used without a check, so the key of T has to be registered before the call.
    QvSmartInterface<T> const made(QvSim::QvExtensionFactory::create(T::kFactoryKey));
    made->setName(name);
    return made;
}

// Puts a space after each name, the last one too: two entries give "hooks cabins " and an empty
// list gives an empty string. One comparison thus covers number, names and order.
template <class T>
std::string namesOf(std::vector<QvSmartInterface<T>> const& list)
{
    std::string names;
    for (auto const& entry : list) {
        names += entry->getName() + " ";
    }
    return names;
}

// Keeps the order of the container, so the comparisons below also fail when fields are merely
// rearranged.
std::vector<std::string> fieldNamesOf(QvData::Container const& container)
{
    std::vector<std::string> names;
    for (QvData::FieldBase const* const field : container.getChildren()) {
        names.push_back(field->getID().str());
    }
    return names;
}

} // namespace

TEST(TrainingContent, listsTheChildrenOfEachKindInTheOrderOfTheObject)
{
    auto const equipment = make<Equipment>("crane");
    auto const hooks = make<SubEquipmentType>("hooks");
    auto const lifting = make<ExerciseList>("lifting");
    auto const cabins = make<SubEquipmentType>("cabins");
    auto const driving = make<ExerciseList>("driving");
    // The two kinds are added in turn, so each getter has to pick out its own kind and still keep
    // the relative order.
    EXPECT_TRUE(equipment->addSubEquipmentType(hooks));
    EXPECT_TRUE(equipment->addExerciseList(lifting));
    EXPECT_TRUE(equipment->addSubEquipmentType(cabins));
    EXPECT_TRUE(equipment->addExerciseList(driving));
    EXPECT_EQ(namesOf(equipment->getSubEquipmentTypes()), "hooks cabins ");
    EXPECT_EQ(namesOf(equipment->getExerciseCategories()), "lifting driving ");

    EXPECT_FALSE(equipment->addSubEquipmentType(hooks)) << "it is there already";
    // An empty pointer is refused when adding, and removing one below leaves the list as it was.
    EXPECT_FALSE(equipment->addExerciseList({}));
    equipment->removeSubEquipmentType(hooks);
    equipment->removeExerciseList({});
    EXPECT_EQ(namesOf(equipment->getSubEquipmentTypes()), "cabins ");
    EXPECT_EQ(namesOf(equipment->getExerciseCategories()), "lifting driving ");
}

TEST(TrainingContent, keepsTheOrderOfAnInstanceThatFollowsItsDefinition)
{
    auto const list = make<ExerciseList>("lifting");
    for (char const* const name : {"a", "b", "c"}) {
        list->addExercise(make<Exercise>(name));
    }
    // The instance is made while the list holds a, b and c; later changes to the list are checked
    // only after sync().
    Qv::QvSmartPtr<QvSim::QvObject> const instance = list.getObject()->instantiate();
    auto* const copy = QvSim::implementationAs<ExerciseList>(instance.get());
    ASSERT_TRUE(copy);
    EXPECT_EQ(namesOf(copy->getExercises()), "a b c ");

    // Takes out "b", at index 1, and the next line appends "d". After sync() the copy must read "a
    // c d", so the removal and the addition both arrive in the right places.
    list->removeExercise(list->getExercises()[1]);
    list->addExercise(make<Exercise>("d"));
    instance->sync();
    EXPECT_EQ(namesOf(copy->getExercises()), "a c d ");
}

TEST(TrainingContent, takesOnlyChildrenThatBelongThere)
{
    auto const equipment = make<Equipment>("crane");
    auto const type = make<SubEquipmentType>("hooks");
    auto const part = make<SubEquipment>("big hook");
    auto const list = make<ExerciseList>("lifting");
    auto const exercise = make<Exercise>("first");
    // Has to come before make<View>, which creates the view through this key.
    QvSim::registerType<QvSim::QvExtension, View>(View::kFactoryKey);
    auto const view = make<View>("view");

    // One row for each kind of owner, with the extensions it must accept and those it must refuse.
    // A null extension is among the refused ones, which is why the failure message below tests the
    // pointer before asking for a name.
    struct
    {
        QvSim::IObject const* owner;
        std::vector<QvSim::QvExtension*> accepted;
        std::vector<QvSim::QvExtension*> refused;
    } const cases[] = {
        {equipment.get(), {type.getExtension(), list.getExtension(), view.getExtension()},
            {nullptr, part.getExtension(), exercise.getExtension(), equipment.getExtension()}},
        {type.get(), {part.getExtension(), view.getExtension()}, {nullptr, type.getExtension(), list.getExtension()}},
        {list.get(), {exercise.getExtension(), view.getExtension()},
            {nullptr, list.getExtension(), part.getExtension()}},
    };
    for (auto const& [owner, accepted, refused] : cases) {
        for (auto* const extension : accepted) {
            EXPECT_TRUE(owner->isCompatible(extension)) << owner->getName() << " and " << extension->getName();
        }
        for (auto* const extension : refused) {
            EXPECT_FALSE(owner->isCompatible(extension))
                << owner->getName() << " and " << (extension ? extension->getName() : "nothing");
        }
    }

    // The view becomes an extension of the list's object, as the count of 1 shows, but it is not
    // an exercise and getExercises() stays empty.
    list->add(view);
    EXPECT_TRUE(list->getExercises().empty());
    EXPECT_EQ(list.getObject()->getExtensionCount(), 1u);
}

TEST(TrainingContent, knowsItsParent)
{
    auto const exercise = make<Exercise>("first");
    auto const part = make<SubEquipment>("big hook");
    // Without an owner the parent is empty rather than an error.
    EXPECT_FALSE(exercise->getParentExerciseList());
    EXPECT_FALSE(part->getParentSubEquipmentType());

    auto const list = make<ExerciseList>("lifting");
    auto const type = make<SubEquipmentType>("hooks");
    list->addExercise(exercise);
    type->addSubEquipment(part);
    EXPECT_EQ(exercise->getParentExerciseList(), list);
    EXPECT_EQ(part->getParentSubEquipmentType(), type);

    // The test still holds the part, so it outlives its removal and can be asked for its parent
    // again.
    type->removeSubEquipment(part);
    EXPECT_FALSE(part->getParentSubEquipmentType());
}

TEST(TrainingContent, showsItsOwnNameUntilItHasAnother)
{
    auto const exercise = make<Exercise>("first");
    // The display name has not been set, so the getter falls back to the object's name; once set,
    // it wins.
    EXPECT_EQ(exercise->getDisplayName(), "first");
    exercise->displayName = "Lift a container";
    EXPECT_EQ(exercise->getDisplayName(), "Lift a container");
}

TEST(TrainingContent, hasTheFieldsThatToolsAndFilesKnow)
{
    using Names = std::vector<std::string>;
    auto const exercise = make<Exercise>("first");
    // These names are compared literally and in order, so renaming, adding or moving a field fails
    // here. The fields of the sequence are nested in a container of their own and checked
    // separately.
    EXPECT_EQ(fieldNamesOf(*exercise->getProxy()->getParameterContainer()),
        (Names{"Display Name", "Description", "Thumbnail Image File", "Scene File", "Frame Rate", "Difficulty Level",
            "Sequence"}));
    EXPECT_EQ(fieldNamesOf(exercise->sequence),
        (Names{"Use Sequence Data", "Sequence Image File", "Sequence Folder", "Sequence Path"}));
    EXPECT_EQ(fieldNamesOf(*make<Equipment>("crane")->getProxy()->getParameterContainer()),
        (Names{"Display Name", "Description", "Thumbnail Image File", "Script File"}));
    EXPECT_EQ(fieldNamesOf(*make<SubEquipment>("hook")->getProxy()->getParameterContainer()),
        (Names{"Display Name", "Description", "Thumbnail Image File", "Script File", "Activated Configurations",
            "Deactivated Configurations"}));

    // The frame rate is limited to the range 1 to 1000 on assignment: 0.5 is raised to 1 and 5000
    // is lowered to 1000.
    exercise->frameRate = 0.5;
    EXPECT_EQ(exercise->frameRate.getValue(), 1.0);
    exercise->frameRate = 5000.0;
    EXPECT_EQ(exercise->frameRate.getValue(), 1000.0);
    exercise->difficultyLevel = Exercise::eDifficultyLevel::kHard;
    // Reads the value through its field, where the enumerator kHard appears as the text "Hard".
    EXPECT_EQ(exercise->difficultyLevel.getField()->getValue().toString(), "Hard");
}

TEST(TrainingContent, scenesKeepTheirInputsAndOutputsWhenTheyFollowTheirDefinition)
{
    // Adds one field to the input container, so that the test can ask about a single input as well
    // as about whole containers.
    struct TestScene : Scene
    {
        explicit TestScene(QvSim::QvObject* proxy)
            : Scene(proxy, 1)
            , weather("weather", 0, proxy->getInputContainer())
        {
        }

        QvData::Field<int> weather;
    };
    Qv::QvSmartPtr<QvSim::QvObject> const object(new QvSim::QvObject);
    auto const* const scene = new TestScene(object.get());
    EXPECT_TRUE(QvSim::QvObject::isInstanceData(scene->weather));
    EXPECT_TRUE(QvSim::QvObject::isInstanceData(*object->getOutputContainer()));
    // The counterpart of the two checks above: parameters are not instance data, so they are not
    // set apart from the definition as inputs and outputs are.
    EXPECT_FALSE(QvSim::QvObject::isInstanceData(*object->getParameterContainer()));
    // Pins the identifier as text, so an accidental change to the key is noticed.
    EXPECT_EQ(Scenario::kFactoryKey.uuid.toString(), "28cdbbf7-477a-4ad9-888b-9aec816049c9");
}
