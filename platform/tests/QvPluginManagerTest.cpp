/*
 * Tests how plug-ins are found, run once and refused, both from files and from functions added
 * under a name. Every test works on the single manager of the process, so what one test adds could
 * reach the next; the fixture therefore resets the search directories at its end. Log messages
 * serve as evidence, since a plug-in can report through them and a refusal must leave exactly one.
 */
#include "QvPlatform/QvPluginManager.h"

#include "RecordedLog.h"
#include "TemporaryFolder.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <stdexcept>
#include <thread>

using QvPluginSystem::QvPluginManager;

namespace {

struct QvPluginManagerTest : testing::Test
{
    // Runs before the members go, so the manager has dropped the folder's path by the time the
    // folder is deleted.
    ~QvPluginManagerTest() override { manager.resetPluginSearchDirs(); }

    // The fresh RecordedLog starts empty, so the one message expected belongs to this load;
    // isLoaded() must add none. A level greater than eLogError is a milder one.
    void expectQuietRefusal(std::string const& name)
    {
        RecordedLog const log;
        EXPECT_FALSE(manager.load(name)) << name;
        EXPECT_FALSE(manager.isLoaded(name)) << name;
        ASSERT_EQ(log.messages().size(), 1u) << name;
        EXPECT_GT(log.messages()[0].level, Qv::eLogError) << name;
    }

    QvPluginManager& manager = QvPluginManager::instance();
    TemporaryFolder folder;
};

} // namespace

TEST_F(QvPluginManagerTest, LoadsAFileBesideTheProgramOnceAndLetsItRegister)
{
    RecordedLog const log;
    EXPECT_FALSE(manager.isLoaded("QvPlatformTestPlugin"));
    EXPECT_TRUE(manager.load("QvPlatformTestPlugin"));
    EXPECT_TRUE(manager.load("QvPlatformTestPlugin"));
    EXPECT_TRUE(manager.isLoaded("QvPlatformTestPlugin"));
    // Two loads but one message: the second finds the plug-in there and does not initialize it
    // again. The 1 in the text shows that isLoaded() already answers true while the plug-in
    // registers.
    ASSERT_EQ(log.messages().size(), 1u);
    EXPECT_EQ(log.messages()[0].text, "QvPlatformTestPlugin registers, loaded: 1");
}

TEST_F(QvPluginManagerTest, RefusesWhatItCannotLoadWithoutAnError)
{
    QvPlatform::Directory const program(QvPlatform::Directory::kProgram);
    expectQuietRefusal(program.toNativePath() + "QvPlatformTestPlugin");
    for (char const* name : {"", ".", "..", "../QvPlatformTestPlugin", "a\\b", "NotInstalled"}) {
        expectQuietRefusal(name);
    }
    // The explicit length of 25 keeps the zero byte after the 24 characters. A system call would
    // stop reading there and find the real file, so the name has to be refused as a whole.
    expectQuietRefusal(std::string("QvPlatformTestPlugin.qvp\0", 25));

    manager.addPluginSearchDir(folder.directory().toNativePath());
    folder.write("Broken.qvp", "no library");
    expectQuietRefusal("Broken");
    // A genuine library under a plug-in's file name, so the refusal must have another reason than
    // the unreadable text in Broken.qvp.
    std::filesystem::create_symlink(
        program.file("libQvPlatform.so").toNativePath(), folder.directory().file("NoEntryPoint.qvp").toNativePath());
    expectQuietRefusal("NoEntryPoint");
}

TEST_F(QvPluginManagerTest, SearchesTheAddedDirectoriesFirstAndInOrder)
{
    std::vector<std::string> const added{
        folder.directory().toNativePath() + "first", folder.directory().toNativePath()};
    // Four additions leave two entries: the repeated directory keeps its first place and the empty
    // one is ignored.
    for (std::string const& directory : {added[0], added[1], added[0], std::string()}) {
        manager.addPluginSearchDir(directory);
    }
    EXPECT_EQ(manager.getAddedPluginsSearchDirs(), added);

    folder.write("Twice.qvp", "no library");
    folder.write("first/Twice.qvp", "no library");
    RecordedLog const log;
    EXPECT_FALSE(manager.load("Twice"));
    // Both files are broken, yet only the one in the directory added first is reported: the search
    // ends at the first file found, even if it does not load.
    ASSERT_EQ(log.messages().size(), 1u);
    EXPECT_NE(log.messages()[0].text.find("first/Twice.qvp"), std::string::npos);

    manager.resetPluginSearchDirs();
    EXPECT_TRUE(manager.getAddedPluginsSearchDirs().empty());
    expectQuietRefusal("Twice");
}

TEST_F(QvPluginManagerTest, RunsBuiltInPluginsByName)
{
    int runs = 0;
    manager.addBuiltInPlugin("BuiltIn", [&] {
        ++runs;
        EXPECT_TRUE(manager.load("BuiltIn")); // as a plug-in's types do that make one of their own
        // Asks from a second thread while the plug-in still runs; join() would hang if the manager
        // held a lock that isLoaded() needs.
        std::thread([&] { EXPECT_TRUE(manager.isLoaded("BuiltIn")); }).join();
    });
    EXPECT_TRUE(manager.load("BuiltIn"));
    EXPECT_TRUE(manager.load("BuiltIn"));
    EXPECT_EQ(runs, 1);

    // Adding a function under a name already loaded replaces the former one, and the next load
    // runs it.
    manager.addBuiltInPlugin("BuiltIn", [&] {
        ++runs;
        throw std::runtime_error("half of the types");
    });
    expectQuietRefusal("BuiltIn");
    EXPECT_FALSE(manager.load("BuiltIn"));
    // One run from before and one that threw: the second load after the exception refuses without
    // running the function again.
    EXPECT_EQ(runs, 2);
}
