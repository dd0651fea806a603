/*
 * Runs configuration presets through a real folder beside the program, from missing folder to
 * listing to merging. A preset is a saved setup that is applied onto an existing one. Failed
 * attempts must leave that setup as it was, and the test removes what it created.
 */
#include "files/ApplicationConfigPreset.h"

#include "../application/SetupContent.h"
#include "QvPlatform/Directory.h"
#include "QvPlatform/Filesystem.h"
#include "files/ApplicationConfigSerializer.h"

#include <gtest/gtest.h>

#include <fstream>

using namespace QvSim;
using namespace SetupContent;

TEST(ApplicationConfigPreset, ListsAndMergesTheFilesOfItsFolder)
{
    QvPlatform::Directory const resources =
        QvPlatform::Directory(QvPlatform::Directory::kProgram).parent().directory("resources");
    QvPlatform::Directory const folder = resources.directory("configPresets");
    // Clears what an aborted run may have left, since the first two checks need the folder to be
    // missing.
    QvPlatform::Filesystem::remove(folder);
    auto const setup = makeSetup();
    setup->m_simulationFrameRate = 90.0;
    setup->m_profilerPeriod = 7;
    EXPECT_TRUE(ApplicationConfigPreset::getAvailablePresets().empty());
    EXPECT_FALSE(ApplicationConfigPreset::applyPreset("slow", setup));

    ASSERT_TRUE(QvPlatform::Filesystem::create(folder));
    auto const preset = makeSetup();
    preset->m_simulationFrameRate = 30.0;
    ASSERT_TRUE(ApplicationConfigSerializer(preset).save(folder.file("slow.qvc").toNativePath()));
    // A readable setup outside the folder: "../outside" must then fail because of its name and not
    // for want of a file.
    ASSERT_TRUE(ApplicationConfigSerializer(makeSetup()).save(resources.file("outside.qvc").toNativePath()));
    std::ofstream(folder.file("notes.txt").toNativePath()) << "no preset";
    std::ofstream(folder.file("broken.qvc").toNativePath()) << "no setup";

    // Listing goes by file extension and does not read the files, so "broken" is listed but cannot
    // be applied.
    EXPECT_EQ(ApplicationConfigPreset::getAvailablePresets(), (Names{"broken", "slow"}));
    for (char const* const name : {"fast", "broken", "../outside", ""}) {
        EXPECT_FALSE(ApplicationConfigPreset::applyPreset(name, setup)) << name;
    }
    EXPECT_EQ(setup->m_simulationFrameRate.getValue(), 90.0);
    EXPECT_TRUE(ApplicationConfigPreset::applyPreset("slow", setup));
    EXPECT_EQ(setup->m_simulationFrameRate.getValue(), 30.0);
    // The preset did not set the profiler period, so merging keeps the 7 of the target.
    EXPECT_EQ(setup->m_profilerPeriod.getValue(), 7u);
    QvPlatform::Filesystem::remove(folder);
    QvPlatform::Filesystem::remove(resources.file("outside.qvc"));
}
