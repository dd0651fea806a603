/*
 * Builds a small set of resource files in a temporary folder, runs createEquipmentsFromResources
 * on them and checks both the objects it returns and the files it leaves behind. The equipment
 * list refers to the scenario and part definitions by group name, so the three resources have to
 * agree on those names. Incomplete records are mixed in with good ones, and the expected counts
 * show which are skipped. The resource manager is shared by the tests and is emptied between
 * writing and converting, and again after each test.
 */
#include "training/ResourceConverter.h"

#include "QvData/Container.h"
#include "RecordedLog.h"
#include "TemporaryFolder.h"
#include "files/QvObjectSerializer.h"
#include "files/QvResourceManager.h"

#include <gtest/gtest.h>

#include <initializer_list>
#include <string>
#include <utility>

using namespace QvContent;
using QvData::Container;

namespace {

using Texts = std::initializer_list<std::pair<char const*, char const*>>;

// Returns the new container by reference so that callers can nest further records in it. The
// downcast holds because the field is created with kContainerType; the texts become string fields
// in the order given.
Container& addRecord(Container& parent, char const* name, Texts texts = {})
{
    auto& record = static_cast<Container&>(*parent.addField(name, QvData::Types::kContainerType));
    for (auto const& [entry, text] : texts) {
        record.addField(entry, QvData::Types::kStringType)->setValue(std::string(text));
    }
    return record;
}

/// The resource files of an old installation.
class ResourceConverterTest : public testing::Test
{
protected:
    // Runs before the two folder members are destroyed, so the manager lets go of its resources
    // while their files still exist, and the next test starts with none of them.
    ~ResourceConverterTest() override { QvSim::QvResourceManager::clear(); }

    // The file is named after the type alone, for example EquipmentsList.qvr, so two groups of one
    // type would go to the same file.
    template <class Fill>
    void write(char const* group, char const* type, char const* name, Fill const& fill)
    {
        QvSim::QvResource resource(type, name);
        fill(resource.getResourceData());
        EXPECT_TRUE(QvSim::QvResourceManager::save(
            resource, group, folder.directory().file(std::string(type) + ".qvr").toNativePath()));
    }

    // The scenarios argument is used twice: as the link in equipments 1 and 2 and as the group
    // under which the scenario definitions are saved. Both equipments therefore lead to the same
    // exercises.
    void writeEquipments(char const* scenarios)
    {
        write("Equipments List", "EquipmentsList", "List", [&](Container& data) {
            auto& equipments = addRecord(data, "Equipments");
            // The line break in the name is deliberate: the converted name has a space in its
            // place, while the displayed name keeps the break.
            addRecord(equipments, "1",
                {{"Name", "Tower\ncrane"}, {"Displayed Name", "Tower\ncrane"}, {"Description", "High"},
                    {"Image", "crane.png"}, {"Scenario Resource Group Name", scenarios},
                    {"Sub-Equipment Resource Group Name", "Parts"}});
            // An empty description and no group of parts must not keep this equipment from being
            // converted.
            addRecord(equipments, "2",
                {{"Name", "Truck"}, {"Displayed Name", "Truck"}, {"Description", ""}, {"Image", "truck.png"},
                    {"Scenario Resource Group Name", scenarios}});
            // Has a name only and is expected to be left out, which is why three records give two
            // equipments.
            addRecord(equipments, "3", {{"Name", "Incomplete"}});
        });
        write(scenarios, "ScenariosDefinition", "Scenarios Definition", [](Container& data) {
            auto& categories = addRecord(data, "Categories");
            auto& lifting = addRecord(categories, "1", {{"Type", "Category"}, {"Name", "Lifting"}});
            auto& exercises = addRecord(lifting, "Children");
            auto& first =
                addRecord(exercises, "1", {{"Type", "Scenario"}, {"Name", "First"}, {"Scene", "port.qvscene"}});
            // Added by hand because addRecord makes string fields only.
            first.addField("frameRate", QvData::Types::kDoubleType)->setValue(30.0);
            // The test expects "Difficult" to become kHard, and "yes" to leave the use of sequence
            // data off although the folder is still taken over.
            addRecord(first, "FacultativeAttributes",
                {{"Difficulty", "Difficult"}, {"Use Sequence Data", "yes"}, {"Sequence Folder", "clips"}});
            addRecord(exercises, "2", {{"Type", "Folder"}, {"Name", "No exercise"}});
            // The type is in lower case and there are no children; the crane must still end up
            // with one category.
            addRecord(categories, "2", {{"Type", "category"}, {"Name", "No category"}});
        });
        write("Parts", "EquipmentsDefinition", "Equipments Definition", [](Container& data) {
            auto& types = addRecord(data, "Equipments");
            auto& hooks = addRecord(types, "1", {{"Name", "Hooks"}});
            auto& scripts = addRecord(hooks, "Scripts");
            addRecord(scripts, "1",
                {{"Script Name", "Big hook"}, {"Description", ""}, {"Image", "hook.png"},
                    {"Script File Name", "hook.py"}});
            // Neither this script nor the type without scripts below may appear among the crane's
            // parts.
            addRecord(scripts, "2", {{"Script Name", "Without an image"}});
            addRecord(types, "2", {{"Name", "Without scripts"}});
        });
        // Makes the conversion start from the files instead of from resources still held since
        // they were written.
        QvSim::QvResourceManager::clear();
    }

    std::vector<QvSim::QvSmartInterface<Equipment>> convert()
    {
        // The first folder holds the resources and receives the converted files; the second is the
        // one that image and scene paths are resolved against.
        return createEquipmentsFromResources(folder.directory().toNativePath(), root.directory().toNativePath());
    }

    TemporaryFolder folder;
    TemporaryFolder root;
};

} // namespace

TEST_F(ResourceConverterTest, makesEquipmentWithItsPartsAndExercises)
{
    writeEquipments("Port");
    auto const equipments = convert();
    ASSERT_EQ(equipments.size(), 2u);
    Equipment const& crane = *equipments[0];
    EXPECT_EQ(crane.getName(), "Tower crane");
    EXPECT_EQ(crane.getDisplayName(), "Tower\ncrane");
    EXPECT_EQ(crane.thumbnail.getValue(), root.directory().file("crane.png").toNativePath().c_str());

    ASSERT_EQ(crane.getExerciseCategories().size(), 1u);
    auto const& exercises = crane.getExerciseCategories()[0]->getExercises();
    ASSERT_EQ(exercises.size(), 1u);
    EXPECT_EQ(exercises[0]->sceneFile.getValue(), root.directory().file("port.qvscene").toNativePath().c_str());
    EXPECT_EQ(exercises[0]->frameRate.getValue(), 30);
    EXPECT_EQ(exercises[0]->difficultyLevel.getValue(), Exercise::eDifficultyLevel::kHard);
    EXPECT_FALSE(exercises[0]->sequence.useSequenceData.getValue());
    EXPECT_EQ(exercises[0]->sequence.folder.getValue(), "clips");

    ASSERT_EQ(crane.getSubEquipmentTypes().size(), 1u);
    auto const& parts = crane.getSubEquipmentTypes()[0]->getSubEquipments();
    ASSERT_EQ(parts.size(), 1u);
    EXPECT_EQ(parts[0]->getName(), "Big hook");

    // Both equipments name the same scenario group, yet the lists must be separate objects.
    EXPECT_NE(equipments[1]->getExerciseCategories()[0], crane.getExerciseCategories()[0]) << "each has its own";
    // The file name is the group, a space and the category.
    EXPECT_TRUE(folder.directory().file("Port Lifting.qvexercise").exists());
    QvSim::QvObjectSerializer file;
    // Reads a written equipment back to show that its link to the exercises survives saving.
    ASSERT_TRUE(file.load(folder.directory().file("Truck.qvequipment").toNativePath(), 0));
    EXPECT_EQ(QvSim::implementationAs<Equipment>(file.getObject())->getExerciseCategories().size(), 1u);
}

TEST_F(ResourceConverterTest, writesIntoItsFolderOnly)
{
    // The slashes of the group name become underscores, so "../../out" with the category "Lifting"
    // gives the plain file name ".._.._out Lifting.qvexercise".
    writeEquipments("../../out");
    EXPECT_EQ(convert().size(), 2u);
    EXPECT_TRUE(folder.directory().file(".._.._out Lifting.qvexercise").exists());
}

TEST_F(ResourceConverterTest, saysWhichFolderIsMissing)
{
    RecordedLog const log(Qv::eLogWarn);
    // Both folders are missing here, but only the first is reported: two calls give two messages
    // in all. The second call passes an existing resource folder to get as far as the check of the
    // root.
    EXPECT_TRUE(createEquipmentsFromResources("/missing", "/missing too").empty());
    EXPECT_TRUE(createEquipmentsFromResources(folder.directory().toNativePath(), "/missing too").empty());
    ASSERT_EQ(log.messages().size(), 2u);
    EXPECT_EQ(
        log.messages()[0].text, "createEquipmentsFromResources: Provided resourcepath \" /missing \" does not exists.");
    EXPECT_EQ(
        log.messages()[1].text, "createEquipmentsFromResources: Provided root \" /missing too \" does not exists.");
}
