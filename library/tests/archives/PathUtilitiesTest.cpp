/*
 * Checks how file names become relative to the file that stores them, and how they become full
 * paths again. The tests work on a small tree of real files and symbolic links, built anew for
 * each test, because the results depend on what exists on disk and where links lead. Tables hold a
 * path, a base and the expected result, in which "@" is replaced just before a row is checked.
 */
#include "archives/PathUtilities.h"

#include "RecordedLog.h"
#include "TemporaryFolder.h"

#include <gmock/gmock.h>

#include <filesystem>

using namespace QvSim;
using testing::ElementsAre;
using testing::Field;

namespace {

/// "@" in the cases' texts stands for the folder that holds:
class PathUtilitiesTest : public testing::Test
{
protected:
    PathUtilitiesTest()
    {
        for (char const* file : {"proj/scene.dat", "proj/tex.png", "proj/models/arm.dat", "shared/tex.png"}) {
            m_folder.write(file);
        }
        // The name "arms" lies one level below the root but leads to a folder two levels below, so
        // ".." differs between the text and the disk.
        std::filesystem::create_directory_symlink(at("@/shared"), at("@/link"));
        std::filesystem::create_directory_symlink(at("@/proj/models"), at("@/arms"));
    }

    std::string at(std::string text) const
    {
        std::string root = m_folder.directory().toNativePath();
        // The texts bring their own "/" after "@", so the last character of the folder's path
        // goes.
        root.pop_back();
        // Each search starts from the front again, so the folder's path itself must hold no "@".
        for (std::size_t i; (i = text.find('@')) != std::string::npos;) {
            text.replace(i, 1, root);
        }
        return text;
    }

    TemporaryFolder m_folder;
};

struct Case
{
    char const *path, *base, *result;
};

} // namespace

TEST_F(PathUtilitiesTest, FileNamesAreStoredRelativeToTheFileThatHoldsThem)
{
    // A base that does not exist, such as new.dat, still counts as a file in its folder. Seen from
    // "@/arms/new.dat", which really lies in proj/models, two steps up reach the root:
    // "../../shared/tex.png".
    Case const cases[] = {
        {"@/proj/models/arm.dat", "@/proj/scene.dat", "models/arm.dat"},
        {"@/proj/tex.png", "@/proj/scene.dat", "./tex.png"},
        {"@/proj/scene.dat", "@/proj/scene.dat", "./scene.dat"},
        {"@/shared/tex.png", "@/proj/scene.dat", "../shared/tex.png"},
        {"@/shared/missing.png", "@/proj/scene.dat", "../shared/missing.png"},
        {"@/proj/models/arm.dat", "@/proj/new.dat", "models/arm.dat"},
        {"@/proj/models/arm.dat", "@/proj/", "models/arm.dat"},
        {"@/proj/models", "@/proj/scene.dat", "models"},
        {"@/proj", "@/proj/scene.dat", "."},
        {"@/proj", "@/proj/models/arm.dat", ".."},
        {"@/proj/models/", "@/proj/scene.dat", "models/."},
        {"models\\arm.dat", "@/proj/scene.dat", "models/arm.dat"},
        {"D:\\data\\x.dat", "@/proj/scene.dat", "D:/data/x.dat"},
        {"@/proj/x.dat", "relative/base.dat", "@/proj/x.dat"},
        {"", "@/proj/scene.dat", ""},
        {"*Current File*", "@/proj/scene.dat", "*Current File*"},
        // ".." leads out of the real folder, whatever the texts say.
        {"@/shared/tex.png", "@/./proj/../proj/scene.dat", "../shared/tex.png"},
        {"@/shared/tex.png", "@/arms/new.dat", "../../shared/tex.png"},
        {"@/link/tex.png", "@/shared/scene.dat", "./tex.png"},
        // Another machine may link to another folder.
        {"@/proj/arms/arm.dat", "@/proj/scene.dat", "arms/arm.dat"},
        {"@/link/tex.png", "@/proj/scene.dat", "../link/tex.png"},
    };
    RecordedLog log;
    for (Case const& c : cases) {
        EXPECT_EQ(absolutePathToRelative(at(c.path), at(c.base)), at(c.result)) << c.path << " from " << c.base;
    }
    EXPECT_TRUE(log.messages().empty());

    // With the base's folder missing, the path comes back unchanged and one message is logged; the
    // rows above must log none.
    EXPECT_EQ(absolutePathToRelative("/data/x.dat", "/missing/folder/new.dat"), "/data/x.dat");
    EXPECT_THAT(log.messages(), ElementsAre(Field(&RecordedLog::Message::text,
                                    "QvSim::absolutePathToRelative: cannot find a relative path from '/data/x.dat' to "
                                    "'/missing/folder/new.dat'.\n")));
}

TEST_F(PathUtilitiesTest, StoredNamesBecomeFullPathsAgain)
{
    // An existing base loses its file name here, but a missing one is taken for a folder:
    // "models/arm.dat" from "@/proj/new.dat" keeps new.dat in the middle.
    Case const cases[] = {
        {"models/arm.dat", "@/proj/scene.dat", "@/proj/models/arm.dat"},
        {"./tex.png", "@/proj/scene.dat", "@/proj/tex.png"},
        {"../shared/tex.png", "@/proj/scene.dat", "@/shared/tex.png"},
        {"missing.png", "@/proj/scene.dat", "@/proj/missing.png"},
        {"models/arm.dat", "@/proj/new.dat", "@/proj/new.dat/models/arm.dat"},
        {"@/proj/../shared/tex.png", "", "@/shared/tex.png"},
        {"D:/data/x.dat", "@/proj/scene.dat", "D:/data/x.dat"},
        {"*Current File*", "@/proj/scene.dat", "*Current File*"},
        {"", "@/proj/scene.dat", ""},
        // A file has the same name before and after it is written.
        {"../link/new.dat", "@/proj/scene.dat", "@/shared/new.dat"},
        {"../link/tex.png", "@/proj/scene.dat", "@/shared/tex.png"},
        // Written on another system.
        {"..\\link\\tex.png", "@/proj/scene.dat", "@/shared/tex.png"},
    };
    for (Case const& c : cases) {
        EXPECT_EQ(relativePathToAbsolute(at(c.path), at(c.base)), at(c.result)) << c.path << " from " << c.base;
    }
}

TEST_F(PathUtilitiesTest, ARelativeBaseStandsInTheWorkingDirectory)
{
    // The working directory belongs to the whole process, so it is put back before the result is
    // checked.
    std::filesystem::path const before = std::filesystem::current_path();
    std::filesystem::current_path(at("@/proj"));
    std::string const full = relativePathToAbsolute("arm.dat", "models");
    std::filesystem::current_path(before);
    EXPECT_EQ(full, at("@/proj/models/arm.dat"));
}

TEST_F(PathUtilitiesTest, DrivesAreAbsoluteToo)
{
    // One letter before the colon makes a drive, with or without a slash after it; "ab:c" below
    // has two and is relative.
    for (char const* path : {"/a", "D:x", "D:/x"}) {
        EXPECT_TRUE(isPathAbsolute(path)) << path;
    }
    for (char const* path : {"a/b", "ab:c", ""}) {
        EXPECT_FALSE(isPathAbsolute(path)) << path;
    }
}
