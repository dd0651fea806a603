/*
 * Registers letter callbacks on one archive while two files are nested in it, then compares the
 * order in which they run. A callback belongs to the file that is innermost at its registration,
 * and it runs when that file processes its callbacks, not when its helper leaves scope.
 */
#include "archives/WhenLoaded.h"

#include "Qv/QvSmartPtr.h"
#include "QvData/Field.h"
#include "Toys.h"
#include "archives/FileStackHelper.h"
#include "files/QvFile.h"

#include <gtest/gtest.h>
#include <memory>
#include <sstream>
#include <string>

namespace {

using QvPersistence::FileStackHelper;
using QvPersistence::QvFile;
using QvPersistence::whenLoaded;

TEST(WhenLoadedTest, WaitsForTheInnermostFileAndSkipsFieldsThatAreGone)
{
    std::ostringstream stream;
    QvPersistence::BinaryOutArchive archive(stream, 0);
    QvData::Field<int> field;
    auto passing = std::make_unique<QvData::Field<int>>();
    std::string calls;
    auto const call = [&](char name) { return [&calls, name] { calls += name; }; };

    // With no file in progress whenLoaded refuses, and no 'x' may ever turn up in the calls.
    EXPECT_FALSE(whenLoaded(archive, field, 0, call('x')));
    archive.addPostProcess(call('x'));

    Qv::QvSmartPtr<QvFile> const outer(new QvFile);
    Qv::QvSmartPtr<QvFile> const inner(new QvFile);
    {
        FileStackHelper const outerInProgress(archive, outer.get());
        {
            FileStackHelper const innerInProgress(archive, inner.get());
            archive.addPostProcess(call('c'));
            // Registered as c, d, a, these run as a, c, d: the plain callback falls between the
            // numbers 0 and 1000.
            EXPECT_TRUE(whenLoaded(archive, field, 1000, call('d')));
            EXPECT_TRUE(whenLoaded(archive, field, 0, call('a')));
            EXPECT_TRUE(whenLoaded(archive, *passing, 0, call('b')));
        }
        archive.addPostProcess(call('o'));
    }
    EXPECT_EQ(archive.getCurrentFile(), nullptr);
    // The field of 'b' dies before the inner file is processed, so that callback is dropped.
    passing = nullptr;
    inner->processCallbacks();
    EXPECT_EQ(calls, "acd");
    outer->processCallbacks();
    EXPECT_EQ(calls, "acdo");
}

} // namespace
