/*
 * Checks how files and folders are created, removed, found and replaced on a real disk. The tests
 * that touch it work in temporary folders of their own and compare each result with what is there
 * afterwards. Links, a pipe and a device that refuses data stand for the cases where a simple
 * implementation would harm something else or report success wrongly.
 */
#include "QvPlatform/Filesystem.h"

#include "TemporaryFolder.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>
#include <sys/stat.h>

using QvPlatform::Directory;
using QvPlatform::File;
namespace Filesystem = QvPlatform::Filesystem;

TEST(Filesystem, CreatesFoldersOnceAndSaysWhenItCannot)
{
    TemporaryFolder folder;
    Directory const deep = folder.directory().directory("a/b/c");
    EXPECT_TRUE(Filesystem::create(deep));
    EXPECT_TRUE(deep.exists());
    // The folder is there already, which counts as success, so callers need not look first.
    EXPECT_TRUE(Filesystem::create(deep));
    File const file = folder.write("file");
    // A file occupies the path, so no folder can be made there.
    EXPECT_FALSE(Filesystem::create(Directory(file.toNativePath())));
    EXPECT_FALSE(Filesystem::create(Directory()));
}

TEST(Filesystem, RemovesAFolderButNotWhatALinkLeadsTo)
{
    TemporaryFolder folder;
    File const kept = folder.write("kept/file");
    folder.write("lists/deep/file");
    // One link lies inside a folder that is removed, the other is itself the path to remove. In
    // both cases only the link may go.
    std::filesystem::create_directory_symlink(
        folder.directory().directory("kept").toNativePath(), folder.directory().file("lists/link").toNativePath());
    std::filesystem::create_directory_symlink(
        folder.directory().directory("kept").toNativePath(), folder.directory().file("link").toNativePath());
    for (char const* name : {"lists", "link", "missing"}) {
        EXPECT_TRUE(Filesystem::remove(folder.directory().directory(name))) << name;
        EXPECT_FALSE(folder.directory().directory(name).exists()) << name;
    }
    // The file would be gone if either removal had followed its link.
    EXPECT_TRUE(kept.exists());
}

TEST(Filesystem, TellsFilesFromFoldersWhenItRemovesThem)
{
    TemporaryFolder folder;
    File const file = folder.write("folder/file");
    // There is no folder at this path, which counts as removed, but the file must survive the
    // call.
    EXPECT_TRUE(Filesystem::remove(Directory(file.toNativePath())));
    EXPECT_TRUE(file.exists());
    EXPECT_TRUE(Filesystem::remove(file));
    EXPECT_FALSE(file.exists());
    EXPECT_TRUE(Filesystem::remove(file));
    // The other way round it is a failure, and the folder stays.
    EXPECT_FALSE(Filesystem::remove(folder.directory().file("folder")));
    EXPECT_TRUE(folder.directory().directory("folder").exists());
}

TEST(Filesystem, FindsFilesByPatternInOrder)
{
    TemporaryFolder folder;
    for (char const* name : {"b.qvc", "a.qvc", "a.qvr", ".qvc", "sub/c.qvc", "folder.qvc/x"}) {
        folder.write(name);
    }
    Directory const& directory = folder.directory();
    std::filesystem::create_symlink("nowhere", directory.file("link.qvc").toNativePath());
    // Left out are "a.qvr" for its ending, ".qvc" although "*" could stand for nothing, the folder
    // "folder.qvc", and the link that leads to no file.
    std::vector<File> expected{directory.file("a.qvc"), directory.file("b.qvc")};
    EXPECT_EQ(Filesystem::glob(directory, "*.qvc", false), expected);
    expected.push_back(directory.file("sub/c.qvc"));
    EXPECT_EQ(Filesystem::glob(directory, "*.qvc", true), expected);
    EXPECT_TRUE(Filesystem::glob(directory.directory("missing"), "*", true).empty());
}

TEST(Filesystem, RemovesAnEmptyFolderOnly)
{
    TemporaryFolder folder;
    File const file = folder.write("list/file");
    Directory const list = folder.directory().directory("list");
    EXPECT_FALSE(Filesystem::removeEmpty(list));
    EXPECT_TRUE(file.exists());
    Filesystem::remove(file);
    EXPECT_TRUE(Filesystem::removeEmpty(list));
    EXPECT_FALSE(list.exists());
    EXPECT_TRUE(Filesystem::removeEmpty(list));
}

TEST(Filesystem, KnowsNamesThatCannotLeadElsewhere)
{
    for (char const* const name : {"list", "my list.qvc", "..."}) {
        EXPECT_TRUE(Filesystem::isPlainName(name)) << name;
    }
    for (char const* const name : {"", ".", "..", "../list", "a/b", "a\\b", "/etc"}) {
        EXPECT_FALSE(Filesystem::isPlainName(name)) << name;
    }
    // The length 5 takes the zero byte into the string. A system call would read only "list", a
    // different name from the one checked.
    EXPECT_FALSE(Filesystem::isPlainName(std::string("list\0", 5)));
}

TEST(Filesystem, ReplacesAFileOnlyByAWholeOne)
{
    TemporaryFolder folder;
    File const file = folder.directory().file("list");
    // Makes a writer for replace(): its result says whether the text is complete.
    auto const write = [](char const* text, bool isWhole) {
        return [text, isWhole](std::ostream& stream) {
            stream << text;
            return isWhole;
        };
    };
    auto const read = [&] {
        std::ifstream stream(file.toNativePath());
        return std::string(std::istreambuf_iterator<char>(stream), {});
    };
    EXPECT_TRUE(Filesystem::replace(file, write("old", true)));
    // The writer has already put out "half" when it returns false, and still the old text must
    // remain.
    EXPECT_FALSE(Filesystem::replace(file, write("half", false)));
    EXPECT_EQ(read(), "old");
    EXPECT_TRUE(Filesystem::replace(file, write("new", true)));
    EXPECT_EQ(read(), "new");
    EXPECT_EQ(folder.directory().files().size(), 1u) << "nothing is left beside it";
    EXPECT_FALSE(Filesystem::replace(folder.directory().file("missing/list"), write("new", true)));

    // A link stays, and the file behind it keeps its rights.
    std::string const path = file.toNativePath();
    // With the usual umask of 022 a new file would get 0644, so 0660 shows that the rights were
    // carried over.
    std::filesystem::permissions(path, std::filesystem::perms(0660));
    File const link = folder.directory().file("link");
    // This makes "lists" a link to the folder itself, so "lists/list" reaches the file through a
    // second link and by a relative path.
    std::filesystem::create_directory_symlink(folder.directory().toNativePath(), path + "s");
    std::filesystem::create_symlink("lists/list", link.toNativePath());
    EXPECT_TRUE(Filesystem::replace(link, [&](std::ostream& stream) {
        // Looks while the writer runs: the new text lies in "list.temp" beside the real file, not
        // beside the link, and has the final rights already.
        EXPECT_EQ(std::filesystem::status(path + ".temp").permissions(), std::filesystem::perms(0660));
        return write("new again", true)(stream);
    }));
    EXPECT_TRUE(std::filesystem::is_symlink(link.toNativePath()));
    EXPECT_EQ(read(), "new again");
    EXPECT_EQ(std::filesystem::status(path).permissions(), std::filesystem::perms(0660));

    // A pipe is no file, and stays.
    File const pipe = folder.directory().file("pipe");
    ASSERT_EQ(::mkfifo(pipe.toNativePath().c_str(), 0600), 0);
    // Moving a new file over the pipe would turn it into an ordinary file.
    EXPECT_FALSE(Filesystem::replace(pipe, write("new", true)));
    EXPECT_TRUE(std::filesystem::is_fifo(pipe.toNativePath()));

    // A full disk.
    std::filesystem::create_symlink("/dev/full", file.toNativePath() + ".temp");
    // /dev/full takes the place of the temporary file: it can be opened, but writing fails. A
    // short text may wait in the stream's buffer, so the error can show as late as the flush,
    // after the writer has returned true.
    EXPECT_FALSE(Filesystem::replace(file, write("newer", true)));
    EXPECT_EQ(read(), "new again");
}
