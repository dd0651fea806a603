/*
 * Applies a setup to an application, reads a setup back from it and compares the two. The round
 * trip through apply and createFromApplication is made three times on the same application: as a
 * slave, as a master, and with a fresh setup that has to clear what the former one brought. A
 * separate test pins the shape of the build information.
 */
#include "application/ApplicationConfig.h"

#include "SetupContent.h"
#include "TestApplication.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <string_view>

using namespace QvSim;
using namespace SetupContent;

namespace {

// Takes the text form of each field, so one helper serves the arrays of directories and those of
// categories.
template <class Array>
Names textsOf(Array const& array)
{
    Names texts;
    for (auto const* const field : array.items()) {
        texts.push_back(field->toString());
    }
    return texts;
}

bool contains(Names const& names, char const* name)
{
    return std::find(names.begin(), names.end(), name) != names.end();
}

} // namespace

TEST(ApplicationConfig, DescribesTheApplicationThatItWasAppliedTo)
{
    EXPECT_FALSE(ApplicationConfig::createFromApplication(nullptr));
    TestApplication application;
    auto const setup = makeSetup("Harbour");
    setup->m_loggingLevel = Qv::eLogError;
    setup->m_logConsole = false;
    setup->m_simulationFrameRate = 25.0;
    setup->m_applicationMode = eApplicationMode::kSimulating;
    setup->m_synchronizationMode = eSynchronizationMode::kVSync;
    setup->m_profilerPeriod = 3;
    setup->m_profilerDisabledCategories.add() = "Network";
    setup->m_communicationModel = eCommunicationModel::kSlave;
    setup->m_pluginDirectories.add() = Qv::QvString<512>("/opt/plugins/");
    setup->m_resourcesDirectories.add() = Qv::QvString<512>("/opt/resources/");
    setup->addModule(make<Sound>("sound"));
    setup->addExtension(make<Pointer>("pointer").get());
    implementationAs<Pointer>(setup->getExtensions()[0].get())->target = setup->getModules()[0].getExtension();
    setup->apply(application.get());
    application->update();

    auto const copy = ApplicationConfig::createFromApplication(application.get());
    ASSERT_TRUE(copy);
    // The name is not carried along: "Harbour" stays with the original.
    EXPECT_EQ(copy->getName(), "Config");
    EXPECT_EQ(namesOf(copy->getModules()), (Names{"sound"}));
    EXPECT_EQ(namesOf(copy->getExtensions()), (Names{"pointer"}));
    // Pointers in the copy lead to the copy's own content.
    EXPECT_EQ(implementationAs<Pointer>(copy->getExtensions()[0].get())->target.getValue(),
        copy->getModules()[0].getExtension());
    EXPECT_EQ(application->getModuleCount(), 1u);
    // Directories are searched for instead of compared as a list, so others beside them do no
    // harm.
    EXPECT_TRUE(contains(textsOf(copy->m_pluginDirectories), "/opt/plugins/"));
    EXPECT_TRUE(contains(textsOf(copy->m_resourcesDirectories), "/opt/resources/"));
    EXPECT_EQ(textsOf(copy->m_profilerDisabledCategories), (Names{"Network"}));
    EXPECT_TRUE(contains(textsOf(copy->m_profilerEnabledCategories), "Application"));
    // The id goes into the message because a failure inside the loop would not tell which
    // parameter differs.
    for (char const* const id : {"LoggingLevel", "LogConsole", "SimulationFrameRate", "ApplicationMode",
             "Synchronization Mode", "IsProfilerFilteringEnabled", "ProfilerPeriod", "CommunicationModel"}) {
        EXPECT_TRUE(copy.getExtension()->getParameter(id).isEqual(setup.getExtension()->getParameter(id))) << id;
    }

    // Only a master has key frames.
    setup->m_communicationModel = eCommunicationModel::kMaster;
    setup->m_globalKeyFrameListsPath = Qv::QvString<512>(testing::TempDir());
    // The application was a slave when this copy was read. Once the setup is applied again as a
    // master, the path can be read back.
    EXPECT_TRUE(copy->m_globalKeyFrameListsPath.getValue().empty());
    setup->apply(application.get());
    EXPECT_STREQ(
        ApplicationConfig::createFromApplication(application.get())->m_globalKeyFrameListsPath.getValue().c_str(),
        testing::TempDir().c_str());

    // The next setup brings its own directories only.
    makeSetup()->apply(application.get());
    auto const next = ApplicationConfig::createFromApplication(application.get());
    EXPECT_TRUE(textsOf(next->m_pluginDirectories).empty());
    EXPECT_FALSE(contains(textsOf(next->m_resourcesDirectories), "/opt/resources/"));
}

TEST(ApplicationConfig, TellsHowTheLibraryWasBuilt)
{
    std::string_view const text = GetPluginBuildInfo();
    // Pins the length and the number of line breaks, not the words. An edit that changes either
    // needs new numbers here.
    EXPECT_EQ(text.size(), 141u);
    EXPECT_EQ(std::count(text.begin(), text.end(), '\n'), 6);
}
