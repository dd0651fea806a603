// The training content of the examples, from its file to the running exercise.

#include "../application/TestApplication.h"
#include "QvPlatform/Directory.h"
#include "files/QvObjectSerializer.h"
#include "state/QvSimulationFileManager.h"
#include "training/Equipment.h"

#include <gtest/gtest.h>

using namespace QvSim;

// Loads the equipment, follows it down to its first exercise and runs that exercise's scene. The
// assertions stop the test before a failed load or a wrong type would be dereferenced.
TEST(ShippedExercise, startsWithWhatItsEquipmentSays)
{
    // Declared before the serializer, so it is destroyed after it.
    TestApplication application;
    QvObjectSerializer file;
    auto const path = QvPlatform::Directory(QvPlatform::Directory::kProgram).file("telescope.qvequipment");
    ASSERT_TRUE(file.load(path.toNativePath(), 0)) << file.getLastErrorMessage();
    auto const* const telescope = implementationAs<QvContent::Equipment>(file.getObject());
    ASSERT_TRUE(telescope);
    // With at(), an empty list ends the test with an exception instead of an invalid access.
    auto const& lenses = telescope->getSubEquipmentTypes().at(0)->getSubEquipments();
    EXPECT_EQ(lenses.at(0)->getDisplayName(), "Wide lens");
    EXPECT_EQ(lenses.at(0)->activatedConfigurations[0].getValue(), "Wide view");

    auto const& exercises = telescope->getExerciseCategories().at(0)->getExercises();
    ASSERT_EQ(exercises.size(), 2u);
    QvContent::Exercise const& month = *exercises[0];
    EXPECT_EQ(month.difficultyLevel.getValue(), QvContent::Exercise::eDifficultyLevel::kEasy);
    application->setSimulationFrameRate(month.frameRate.getValue());
    EXPECT_TRUE(application->getSimulationFileManager()->loadObject(
        month.sceneFile.getValue().c_str(), "", QvMath::Matrix44T<double>::kIdentity));
    // Lets the loaded scene go through ten updates before the search, which must find exactly one
    // Moon.
    for (int frame = 0; frame < 10; ++frame) {
        application->update();
    }
    EXPECT_EQ(application->findExtensionsByName("Moon", true).size(), 1u);
}
