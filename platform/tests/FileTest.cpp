/*
 * Checks how a file path is taken apart and when a file counts as existing. Backslashes become
 * slashes, so both spellings compare equal.
 */
#include "QvPlatform/File.h"

#include "TemporaryFolder.h"

#include <gtest/gtest.h>

using QvPlatform::File;

// The last dot of the last name starts the extension, which keeps its dot and its case. The dot in
// "/data.d/program" belongs to a folder and gives none.
TEST(File, TakesItsPathApart)
{
    struct
    {
        char const *path, *native, *baseName, *extension;
    } const cases[] = {
        {"/data/Truck.QVO", "/data/Truck.QVO", "Truck", ".QVO"},
        {"models\\truck.v2.qvo", "models/truck.v2.qvo", "truck.v2", ".qvo"},
        {"/data.d/program", "/data.d/program", "program", ""},
        {"", "", "", ""},
    };

    for (auto const& expected : cases) {
        File const file(expected.path);
        EXPECT_EQ(file.toNativePath(), expected.native);
        EXPECT_EQ(file.toUniversalPath(), expected.native);
        EXPECT_EQ(file.getBaseName(), expected.baseName);
        EXPECT_EQ(file.getExtension(), expected.extension);
    }
    EXPECT_EQ(File("a\\b"), File("a/b"));
    EXPECT_LT(File("a"), File("b"));
}

TEST(File, ExistsOnlyAsAFile)
{
    TemporaryFolder folder;
    EXPECT_TRUE(folder.write("there").exists());
    EXPECT_FALSE(folder.directory().file("missing").exists());
    // Something exists at this path, but it is a folder.
    EXPECT_FALSE(File(folder.directory().toNativePath()).exists());
    EXPECT_FALSE(File().exists());
}
