/*
 * Checks how folder paths are normalized, split, joined and compared, and what is found in real
 * folders. The tests of paths work on text, so the folders they name need not exist; the listing
 * test builds its own in a temporary folder. Expected folder paths end with a slash, except for
 * the empty path.
 */
#include "QvPlatform/Directory.h"

#include "QvPlatform/Process.h"
#include "TemporaryFolder.h"

#include <gtest/gtest.h>

#include <filesystem>

using QvPlatform::Directory;
using QvPlatform::File;

// A parent is found without asking the disk. After "." and ".." another "../" is appended, since
// cutting off the last name of "/a/../" would give "/a/", which lies below that folder and not
// above it. The root is its own parent.
TEST(Directory, TakesItsPathApart)
{
    struct
    {
        char const *path, *native, *name, *parent;
    } const cases[] = {
        {"/data/lists", "/data/lists/", "lists", "/data/"},
        {"data\\lists\\", "data/lists/", "lists", "data/"},
        {"data", "data/", "data", "./"},
        {"./", "./", ".", "./../"},
        {"/a/..", "/a/../", "..", "/a/../../"},
        {"/", "/", "", "/"},
        {"", "", "", ""},
    };

    for (auto const& expected : cases) {
        Directory const directory(std::string(expected.path));
        EXPECT_EQ(directory.toNativePath(), expected.native);
        EXPECT_EQ(directory.toUniversalPath(), expected.native);
        EXPECT_EQ(directory.getName(), expected.name);
        EXPECT_EQ(directory.parent().toNativePath(), expected.parent);
    }
}

TEST(Directory, JoinsNamesAndFindsTheFolderOfAFile)
{
    Directory const data(std::string("/data"));
    EXPECT_EQ(data.directory("Documents/Ostrim/").toNativePath(), "/data/Documents/Ostrim/");
    EXPECT_EQ(data.file("a.qvo").toNativePath(), "/data/a.qvo");
    // A file name that begins with a slash is taken as it is, not put behind the folder.
    EXPECT_EQ(data.file("/other/a.qvo").toNativePath(), "/other/a.qvo");
    EXPECT_EQ(Directory().file("a.qvo").toNativePath(), "a.qvo");
    EXPECT_EQ(Directory(File("/data/a.qvo")), data);
    // A bare file name lies in the current folder, while the empty file has no folder at all.
    EXPECT_EQ(Directory(File("a.qvo")).toNativePath(), "./");
    EXPECT_EQ(Directory(File()).toNativePath(), "");
}

TEST(Directory, KnowsTheFoldersOfTheSystem)
{
    EXPECT_TRUE(Directory(Directory::kHome).toNativePath().ends_with('/'));
    EXPECT_TRUE(Directory(Directory::kTemporary).exists());
    File const program(QvSim::Process::getProcessFileName());
    // Holds only as long as the test program is built under this name.
    EXPECT_EQ(program.getBaseName(), "QvPlatformTests");
    EXPECT_EQ(Directory(Directory::kProgram).file("QvPlatformTests"), program);
}

// "/data/trucks" and "/data/trains" have the letters "/data/tr" in common, but their root is
// "/data/". One empty path among the others leaves no root.
TEST(Directory, FindsTheCommonRootByWholeNames)
{
    struct
    {
        std::vector<std::string> paths;
        std::string root; ///< empty for none
    } const cases[] = {
        {{"/data/trucks", "/data/trains", "/data/trucks/red"}, "/data/"},
        {{"/data/trucks"}, "/data/trucks/"},
        {{"/data", "/data/trucks"}, "/data/"},
        {{"/a", "/b"}, "/"},
        {{"a", "b"}, ""},
        {{"/a", ""}, ""},
        {{}, ""},
    };

    for (auto const& expected : cases) {
        std::vector<Directory> directories;
        for (std::string const& path : expected.paths) {
            directories.emplace_back(path);
        }
        auto const root = Directory::commonRootOf(directories);
        EXPECT_EQ(root ? root->toNativePath() : "", expected.root);
    }
}

TEST(Directory, ListsFilesAndFoldersApartAndSorted)
{
    TemporaryFolder folder;
    for (char const* name : {"b", "c", "a", "y/inner", "x/inner"}) {
        folder.write(name);
    }
    Directory const& directory = folder.directory();
    // Editors leave such links beside an open file.
    std::filesystem::create_symlink("nowhere", directory.file("link").toNativePath());
    // The files were written in the order b, c, a, so the order here comes from files(). The link
    // leads nowhere and is in neither list.
    EXPECT_EQ(directory.files(), (std::vector{directory.file("a"), directory.file("b"), directory.file("c")}));
    EXPECT_EQ(directory.directories(), (std::vector{directory.directory("x"), directory.directory("y")}));
    EXPECT_TRUE(directory.directory("missing").files().empty());
    // An empty path lists nothing, rather than the current folder.
    EXPECT_TRUE(Directory().directories().empty());
}
