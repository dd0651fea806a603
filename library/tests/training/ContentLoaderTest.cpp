/*
 * Tests that a ContentLoader brings its files into an application while it is part of it, and
 * takes them away afterwards. The fixture saves a small scene to a temporary folder and lists it
 * in the loader's parameters. The tests add or remove the loader and then run frames, because the
 * work is done during updates. The result is read from the application's extensions and from the
 * loader's status output.
 */
#include "training/ContentLoader.h"

#include "../application/TestApplication.h"
#include "../objects/TestContent.h"
#include "TemporaryFolder.h"
#include "extensions/QvExtensionFactory.h"
#include "files/QvObjectSerializer.h"

#include <gtest/gtest.h>

#include <string>

using namespace QvSim;
using QvContent::ContentLoader;

namespace {

class ContentLoaderTest : public testing::Test
{
protected:
    ContentLoaderTest()
    {
        // The initialisers of the members below run before this body, so the folder and the loader
        // exist already.
        EXPECT_TRUE(QvObjectSerializer(TestContent::makeBox("Port").get()).save(path("port.qvscene"), 0));
        auto* const parameters = loader->getParameterContainer();
        auto& files =
            static_cast<QvData::FieldArray<QvData::Field<Qv::QvString<512>>>&>((*parameters)["Content Files"]);
        // An absent file, a good one and an empty name: the good one must load despite its
        // neighbours.
        for (std::string const& file : {path("missing.qvscene"), path("port.qvscene"), std::string()}) {
            files.add() = Qv::QvString<512>(file.c_str());
        }
    }

    std::string path(char const* name) const { return folder.directory().file(name).toNativePath(); }

    void runFrames(int count)
    {
        for (int frame = 0; frame < count; ++frame) {
            application->update();
        }
    }

    bool isLoaded() const { return !application->findExtensionsByName("Port", false).empty(); }

    std::string getStatus() const { return loader->getOutput("Loading Status").toString(); }

    TemporaryFolder folder;
    TestApplication application;
    Qv::QvSmartPtr<QvExtension> loader = QvExtensionFactory::create(ContentLoader::kFactoryKey);
};

} // namespace

TEST_F(ContentLoaderTest, bringsItsFilesWhileItIsThere)
{
    EXPECT_EQ(getStatus(), "Unloaded");
    // The second round shows that a loader can be used again and that its errors do not pile up.
    for (int round = 0; round < 2; ++round) {
        application->add(loader.get());
        runFrames(10);
        EXPECT_TRUE(isLoaded());
        EXPECT_EQ(getStatus(), "Loaded");
        // The absent file is reported, the empty name is not.
        ASSERT_EQ(loader->getErrorCount(), 1u);
        EXPECT_EQ(loader->getError(0), "File not found " + path("missing.qvscene"));

        application->remove(loader.get());
        runFrames(10);
        EXPECT_FALSE(isLoaded());
        EXPECT_EQ(getStatus(), "Unloaded");
        EXPECT_EQ(loader->getErrorCount(), 0u);
    }
}

TEST_F(ContentLoaderTest, isForgottenWhenItGoesBeforeItsTurn)
{
    application->add(loader.get());
    application->remove(loader.get());
    // Drops the test's own reference before a frame has run, so the updates below must cope with a
    // loader that has left.
    loader = nullptr;
    runFrames(10);
    EXPECT_FALSE(isLoaded());
}

TEST_F(ContentLoaderTest, worksWhateverHappensToThoseWhoFollowItsStatus)
{
    auto const observer = loader->getOutput("Loading Status").addObserver([](QvData::FieldBase const&) {
        Qv::LogError("Nobody can show this status.");
    });
    application->add(loader.get());
    runFrames(10);
    EXPECT_TRUE(isLoaded());
    application->remove(loader.get());
    runFrames(10);
    EXPECT_FALSE(isLoaded());
    EXPECT_EQ(getStatus(), "Unloaded");
}
