/*
 * Checks what an application looks like after a setup has been applied to it. The setup keeps its
 * content and the application receives copies, so a setup can be applied again and again, each
 * time replacing what came from the last one. Applying a node brings the content of its main setup
 * together with its own, while the settings are divided between the two. Further tests cover a
 * setup that cannot be copied, the choice of the master, the profiled categories and a request
 * made by a module during an update.
 */
#include "QvPlatform/Directory.h"
#include "QvPlatform/Process.h"
#include "SetupContent.h"
#include "TestApplication.h"
#include "application/ApplicationObject.h"
#include "events/QvRuntimeError.h"
#include "monitoring/Profiler.h"

#include <gtest/gtest.h>

#include <functional>
#include <utility>

using namespace QvSim;
using namespace SetupContent;

namespace {

/// Neither waits between the frames nor fills the console.
ApplicationConfig::Handle makeQuickSetup()
{
    auto const setup = makeSetup();
    setup->m_synchronizationMode = eSynchronizationMode::kSyncOff;
    setup->m_loggingLevel = Qv::eLogWarn;
    setup->m_logConsole = false;
    return setup;
}

class ApplyingSetup : public testing::Test
{
protected:
    // Lists names by index, so that a comparison checks both the content and its order.
    Names modules() const
    {
        Names names;
        for (std::size_t i = 0; i < m_application->getModuleCount(); ++i) {
            names.push_back(m_application->getModule(i)->getName());
        }
        return names;
    }

    Names extensions() const
    {
        Names names;
        for (std::size_t i = 0; i < m_application->getExtensionCount(); ++i) {
            names.push_back(m_application->getExtension(i)->getName());
        }
        return names;
    }

    TestApplication m_application;
    ApplicationConfig::Handle const m_setup = makeQuickSetup();
};

} // namespace

TEST_F(ApplyingSetup, GivesTheApplicationItsContentInOrder)
{
    // The order of adding differs from the expected one on purpose: the stick is added first and
    // ends up last, the graphics move ahead of the sound.
    m_setup->addExtension(make<Joystick>("stick").get());
    m_setup->addModule(make<Sound>("sound"));
    m_setup->addModule(make<Graphics>("graphics"));
    m_setup->addModule(make<Engine>("engine"));
    m_setup->addExtension(make<Pointer>("pointer").get());
    m_setup->addSeat(makeSeat("seat"));
    auto const node = m_setup->createNode("visual");
    node->addModule(make<Sound>("echo"));
    node->addExtension(make<Pointer>("arrow").get());
    // Index 1 is the pointer, because the stick was added before it and modules are listed apart.
    // Module 0 is the sound.
    implementationAs<Pointer>(m_setup->getExtensions()[1].get())->target = m_setup->getModules()[0].getExtension();

    // Again and again: the setup keeps its content. Somebody may keep the former copies.
    Qv::QvSmartPtr<QvExtension> former;
    QvContentReference sound;
    for (int i = 0; i < 2; ++i) {
        m_setup->apply(m_application.get());
        EXPECT_EQ(modules(), (Names{"graphics", "sound", "engine"}));
        EXPECT_EQ(extensions(), (Names{"pointer", "seat", "stick"}));
        // Pointers between what is copied lead to the copies.
        EXPECT_EQ(implementationAs<Pointer>(m_application->getExtension(0))->target.getValue(),
            m_application->getModule(1).getExtension());
        // From the second round on, the variable sound still refers to the copy of the round
        // before, yet its target must be the new copy.
        former = m_application->getModule(1).getExtension();
        if (sound.isSet()) {
            EXPECT_EQ(sound.getTarget(), former.get());
        }
        // Remembers this round's copy for the check in the next one.
        sound = former;
    }
    // Seven children: stick, sound, graphics, engine, pointer, seat and node. What lies within the
    // node is not counted.
    EXPECT_EQ(m_setup.getObject()->getExtensionCount(), 7u);

    // Brings the main setup's content too. The echo lands behind all its modules, while the arrow
    // is sorted in next to the other pointer.
    node->apply(m_application.get());
    EXPECT_EQ(modules(), (Names{"graphics", "sound", "engine", "echo"}));
    EXPECT_EQ(extensions(), (Names{"pointer", "arrow", "seat", "stick"}));
    EXPECT_EQ(m_setup.getObject()->getExtensionCount(), 7u);
    EXPECT_EQ(node.getObject()->getExtensionCount(), 2u);
}

TEST_F(ApplyingSetup, ChangesNothingWhenTheSetupCannotBeCopied)
{
    m_setup->addModule(make<Sound>("sound"));
    // Gives the application some content first, which the failing attempt below must leave alone.
    m_setup->apply(m_application.get());

    // Its type makes something else than an object.
    Qv::QvSmartPtr<QvObject> const mistaken(new QvObject);
    mistaken->_setCreationKey(make<Pointer>("pointer")->getCreationKey());
    m_setup->addExtension(mistaken.get());
    m_setup->addModule(make<Engine>("engine"));
    // The engine could be copied, but must not arrive either: all copies have to succeed before
    // the application changes.
    EXPECT_THROW(m_setup->apply(m_application.get()), QvRuntimeError);
    EXPECT_EQ(modules(), (Names{"sound"}));
}

TEST_F(ApplyingSetup, TakesSomeSettingsFromTheNode)
{
    auto const node = m_setup->createNode("visual");
    std::string const log = testing::TempDir() + "ApplyingSetup";
    m_setup->m_logFile = log;
    m_setup->m_simulationFrameRate = 25.0;
    m_setup->m_applicationMode = eApplicationMode::kEditing;
    m_setup->m_communicationModel = eCommunicationModel::kSlave;
    m_setup->m_profilerPeriod = 3;
    // Each value set here differs from that of the main setup, so the checks show whose value was
    // taken. These lines come second because a change in the main setup can be passed on to its
    // nodes.
    node->m_simulationFrameRate = 50.0;
    node->m_applicationMode = eApplicationMode::kSimulating;
    node->m_synchronizationMode = eSynchronizationMode::kVSync;
    node->m_communicationModel = eCommunicationModel::kMaster;
    node->m_profilerPeriod = 5;

    m_setup->apply(m_application.get());
    ApplicationContext const& context = m_application->getApplicationContext();
    EXPECT_EQ(m_application->getSimulationFrameRate(), 25.0);
    EXPECT_EQ(m_application->getApplicationMode(), eApplicationMode::kEditing);
    EXPECT_EQ(m_application->getSyncMode(), eSynchronizationMode::kSyncOff);
    EXPECT_TRUE(m_application->isSlave());
    // The main setup itself gives the application no node name.
    EXPECT_EQ(context.getNodeName(), "");
    EXPECT_EQ(context.getProfiler()->getPeriod(), 3u);
    EXPECT_EQ(Qv::LogGetLevel(), Qv::eLogWarn);
    // The name in use may go on after the configured text, so only its beginning is compared.
    EXPECT_TRUE(m_application->getLogFilename().starts_with(log)) << m_application->getLogFilename();

    // Frame rate and application mode stay those of the main setup, 25 and editing.
    // Synchronization, communication model and profiler period, now 5 instead of 3, come from the
    // node.
    node->apply(m_application.get());
    EXPECT_EQ(m_application->getSimulationFrameRate(), 25.0);
    EXPECT_EQ(m_application->getApplicationMode(), eApplicationMode::kEditing);
    EXPECT_EQ(m_application->getSyncMode(), eSynchronizationMode::kVSync);
    EXPECT_TRUE(m_application->isMaster());
    EXPECT_EQ(context.getNodeName(), "visual");
    EXPECT_EQ(context.getProfiler()->getPeriod(), 5u);
}

TEST_F(ApplyingSetup, FindsOutWhoIsTheMaster)
{
    using Model = eCommunicationModel;
    // An explicit model decides alone. With the automatic one, the application is a slave only if
    // it has a network but no engine.
    struct
    {
        bool hasNetwork;
        bool hasEngine;
        Model model;
        bool isMaster;
    } const cases[] = {{true, false, Model::kAutomatic, false}, {true, true, Model::kAutomatic, true},
        {false, false, Model::kAutomatic, true}, {true, false, Model::kMaster, true},
        {false, false, Model::kSlave, false}};
    for (auto const& test : cases) {
        auto const setup = makeQuickSetup();
        setup->m_communicationModel = test.model;
        if (test.hasNetwork) {
            setup->addExtension(make<Network>("network").get());
        }
        if (test.hasEngine) {
            setup->addModule(make<Engine>("engine"));
        }
        // All cases share one application. The third expects a master without any network, so the
        // network of the second must be gone by then.
        setup->apply(m_application.get());
        EXPECT_EQ(m_application->isMaster(), test.isMaster) << test.hasNetwork << test.hasEngine;
    }
}

TEST_F(ApplyingSetup, SelectsWhatIsProfiled)
{
    Profiler& profiler = *m_application->getApplicationContext().getProfiler();
    auto const isOn = [&](char const* category) {
        m_application->update(); // Changes take effect with the next frame.
        return profiler.isCategoryEnabled(category);
    };
    // Naming a category as disabled turns off that one and leaves the others on.
    m_setup->m_profilerDisabledCategories.add() = "Application";
    m_setup->apply(m_application.get());
    EXPECT_FALSE(isOn("Application"));
    EXPECT_TRUE(isOn("Network"));

    // What is named to be on is all that is on.
    profiler.enableAllCategories(false);
    // Everything has just been switched off, so the network category can be on only because it is
    // named here.
    m_setup->m_profilerEnabledCategories.add() = "Network";
    m_setup->apply(m_application.get());
    EXPECT_FALSE(isOn("Application"));
    EXPECT_TRUE(isOn("Network"));
}

/// The modules cannot leave while they are called: the application changes afterwards.
TEST_F(ApplyingSetup, MayBeAskedForByAModule)
{
    // Runs one action during its update and another when it leaves the application, so that setups
    // can be applied from within both calls.
    struct Switch : ISimulatorModule
    {
        explicit Switch(QvSimulatorModule* proxy)
            : ISimulatorModule(proxy, 0)
        {
        }

        void onUpdate(eApplicationMode) override { act(duringUpdate); }

        void onRemoveFromApplication(QvApplication*) override { act(whenRemoved); }

        static void act(std::function<void()>& action)
        {
            // Empties the member before the call, so the action runs once even if it leads back
            // here, and the local copy keeps it alive meanwhile.
            if (auto const once = std::exchange(action, nullptr)) {
                once();
            }
        }

        std::function<void()> duringUpdate;
        std::function<void()> whenRemoved;
    };
    Qv::QvSmartPtr<QvSimulatorModule> const node(new QvSimulatorModule);
    auto* const module = new Switch(node.get());
    // Nobody else holds the setups until then.
    module->duringUpdate = [&] {
        auto const setup = makeQuickSetup();
        setup->addModule(make<Sound>("sound"));
        auto const visual = setup->createNode("visual");
        visual->addModule(make<Graphics>("graphics"));
        visual->apply(m_application.get());
        // Still the switch alone: applying from within an update does not change the application
        // on the spot.
        EXPECT_EQ(modules().size(), 1u);
    };
    // Called while the first request is being carried out, and so makes a second request in the
    // middle of the first.
    module->whenRemoved = [&] {
        auto const setup = makeQuickSetup();
        setup->addModule(make<Engine>("engine"));
        setup->apply(m_application.get());
    };
    m_application->insertModule(node);
    m_application->update();
    // The first request took effect after the modules were called. The one made on removal waits
    // for the next update, so this content is seen in between.
    EXPECT_EQ(modules(), (Names{"graphics", "sound"}));
    m_application->update();
    EXPECT_EQ(modules(), (Names{"engine"}));
}
