/*
 * Checks the setup object on its own, without applying it to an application. All children lie in
 * one object, from which modules, extensions, seats and nodes are listed by kind; a node is itself
 * a setup, one level deep at most. As long as a setup has nodes, the parameters shown are divided
 * between it and them, and its changes are passed on to the nodes. The last test loads stored
 * parameters and checks how a former flag is turned into a synchronization mode.
 */
#include "application/ApplicationConfigImplementation.h"

#include "RecordedLog.h"
#include "SetupContent.h"
#include "TestApplication.h"
#include "application/ApplicationObject.h"
#include "extensions/QvInputOutputContainer.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <sstream>

using namespace QvSim;
using namespace SetupContent;

namespace {

bool isVisible(QvData::FieldBase const& field)
{
    return !field.getMetadataAsBool(QvData::kMetadataHidden);
}

/// Whether each parameter is shown: first those that the main setup decides on, then those that its nodes decide on.
std::vector<bool> shownParameters(ApplicationConfig::Handle const& setup)
{
    std::vector<bool> shown;
    for (char const* const id : {"LoggingLevel", "LogFile", "LogConsole", "SimulationFrameRate", "ApplicationMode",
             "Global Key Frame Lists Path", "CommunicationModel", "Synchronization Mode"}) {
        shown.push_back(isVisible(setup.getExtension()->getParameter(id)));
    }
    return shown;
}

// These lists have one entry for each of the eight parameters named in shownParameters, in the
// same order: the first six belong to the main setup, the last two to the nodes. A parameter added
// there needs an entry in all three.
std::vector<bool> const kAll(8, true);
std::vector<bool> const kOfMain{true, true, true, true, true, true, false, false};
std::vector<bool> const kOfNode{false, false, false, false, false, false, true, true};

} // namespace

TEST(ApplicationConfigImplementation, ListsItsChildrenByTheirKind)
{
    auto const setup = makeSetup();
    QvFactoryKey const hierarchyView{QvUuid("0D8917B9-8F87-4C7D-BA11-A384FD8CE2ED"), "UI", "HierarchyView", ""};
    Qv::QvSmartPtr<QvExtension> const view(new QvExtension);
    view->_setCreationKey(hierarchyView);
    // Accepted as a child, but none of the lists checked below contains it.
    EXPECT_TRUE(setup->addExtension(view.get()));
    EXPECT_TRUE(setup->addModule(make<Engine>("engine")));
    EXPECT_TRUE(setup->addExtension(make<Joystick>("stick").get()));
    EXPECT_TRUE(setup->addSeat(makeSeat("left")));
    EXPECT_TRUE(setup->createNode("visual"));
    EXPECT_TRUE(setup->addModule(make<Sound>("sound")));

    EXPECT_EQ(namesOf(setup->getModules()), (Names{"engine", "sound"}));
    EXPECT_EQ(namesOf(setup->getExtensions()), (Names{"stick"}));
    EXPECT_EQ(namesOf(setup->getSeats()), (Names{"left"}));
    EXPECT_EQ(namesOf(setup->getNodes()), (Names{"visual"}));
    // Six children: the five listed above and the view.
    EXPECT_EQ(setup.getObject()->getExtensionCount(), 6u);

    EXPECT_EQ(setup->getSeat("left"), setup->getSeats()[0]);
    // Names are compared with their case and in full: neither "Left" nor "visual2" finds anything.
    EXPECT_FALSE(setup->getSeat("Left"));
    EXPECT_EQ(setup->getNode("visual"), setup->getNodes()[0]);
    EXPECT_FALSE(setup->getNode("visual2"));

    // Removes the first of each kind. The engine was added before the sound, so the sound remains.
    setup->removeModule(setup->getModules()[0]);
    setup->removeSeat(setup->getSeats()[0]);
    setup->removeNode(setup->getNodes()[0]);
    setup->removeExtension(setup->getExtensions()[0].get());
    EXPECT_EQ(namesOf(setup->getModules()), (Names{"sound"}));
    EXPECT_EQ(setup->getSeats().size() + setup->getNodes().size() + setup->getExtensions().size(), 0u);
}

TEST(ApplicationConfigImplementation, RefusesWhatLiesTooDeepOrIsThereAlready)
{
    TestApplication application;
    auto const setup = makeSetup();
    auto const node = setup->createNode("node");
    ASSERT_TRUE(node);
    ASSERT_TRUE(setup->addSeat(makeSeat("left")));

    auto const withNode = makeSetup();
    withNode->createNode("inner");
    auto const withSeat = makeSetup();
    withSeat->addSeat(makeSeat("right"));
    // A setup that has a node or a seat of its own cannot become a node, and neither can an empty
    // handle.
    EXPECT_FALSE(setup->addNode(withNode));
    EXPECT_FALSE(setup->addNode(withSeat));
    EXPECT_FALSE(setup->addNode({}));
    // The same limit seen from below: once a setup is a node, it takes neither nodes nor seats.
    // Modules are still welcome, as the engine shows.
    EXPECT_FALSE(node->addNode(makeSetup()));
    EXPECT_FALSE(node->createNode("inner"));
    EXPECT_FALSE(node->addSeat(makeSeat("right")));
    // Another seat with a name that is already taken is refused.
    EXPECT_FALSE(setup->addSeat(makeSeat("left")));
    EXPECT_FALSE(setup->addExtension(application->getInternals()[0].getExtension()));
    EXPECT_TRUE(node->addModule(make<Engine>("engine")));
    // Only the node and the first seat have been added; the engine lies within the node.
    EXPECT_EQ(setup.getObject()->getExtensionCount(), 2u);
}

TEST(ApplicationConfigImplementation, WarnsWhenASeatGetsAnotherName)
{
    TestApplication const application;
    auto const setup = makeSetup();
    // Takes the name first, so the seat of the same name has to get another one.
    EXPECT_TRUE(setup->addModule(make<Engine>("Cabin")));
    // Starts after the module was added, so the single warning expected stems from the seat. It
    // must mention the new name.
    RecordedLog const log(Qv::eLogWarn);
    auto const seat = makeSeat("Cabin");
    EXPECT_TRUE(setup->addSeat(seat));
    EXPECT_NE(seat->getName(), "Cabin");
    ASSERT_EQ(log.messages().size(), 1u);
    EXPECT_NE(log.messages()[0].text.find(seat->getName()), std::string::npos);
}

TEST(ApplicationConfigImplementation, ShowsParametersWhereTheyHaveAnEffect)
{
    auto const setup = makeSetup();
    // Set before any node exists: nodes created later must start with these values.
    setup->m_simulationFrameRate = 90.0;
    setup->m_communicationModel = eCommunicationModel::kSlave;
    EXPECT_EQ(shownParameters(setup), kAll);
    auto const first = setup->createNode("first");
    auto const second = setup->createNode("second");
    EXPECT_EQ(shownParameters(setup), kOfMain);
    for (auto const& node : {first, second}) {
        EXPECT_EQ(shownParameters(node), kOfNode) << node->getName();
        EXPECT_EQ(node->m_simulationFrameRate.getValue(), 90.0);
        EXPECT_EQ(node->m_communicationModel.getValue(), eCommunicationModel::kSlave);
    }
    setup->removeNode(first);
    // One node is enough to keep the division. The node taken out stands alone again and shows all
    // its parameters.
    EXPECT_EQ(shownParameters(setup), kOfMain);
    EXPECT_EQ(shownParameters(first), kAll);
    setup->removeNode(second);
    EXPECT_EQ(shownParameters(setup), kAll);
}

TEST(ApplicationConfigImplementation, KeepsItsNodesInStep)
{
    auto const setup = makeSetup();
    // The braces make a std::initializer_list, whose elements live as long as this variable.
    auto const nodes = {setup->createNode("first"), setup->createNode("second")};
    auto const directories = [](ApplicationConfig const& of) {
        Names names;
        for (auto const* const directory : of.m_pluginDirectories.items()) {
            names.emplace_back(directory->getValue().c_str());
        }
        return names;
    };
    auto& list = setup->m_pluginDirectories;
    for (char const* const name : {"a/", "b/", "c/"}) {
        list.add() = Qv::QvString<512>(name);
    }
    setup->m_remoteAccess.m_listeningPort = 4711;
    // Takes the entry at 0 to position 2: a, b, c becomes b, c, a. The nodes must repeat the move,
    // and later the removal of b, which leaves c, a.
    list.move(0, 2);
    for (auto const& node : nodes) {
        EXPECT_EQ(directories(*node), (Names{"b/", "c/", "a/"}));
        EXPECT_EQ(node->m_remoteAccess.m_listeningPort.getValue(), 4711);
    }
    list.remove(0);
    for (auto const& node : nodes) {
        EXPECT_EQ(directories(*node), (Names{"c/", "a/"}));
    }

    // What a node changes is its own, also in copies.
    (*nodes.begin())->m_simulationFrameRate = 30.0;
    ApplicationConfig::Handle const copy(setup.getObject()->clone());
    // The node's 30 reached neither the main setup nor the other node: both keep the 60 that
    // nobody has changed.
    EXPECT_EQ(copy->m_simulationFrameRate.getValue(), 60.0);
    EXPECT_EQ(copy->getNode("first")->m_simulationFrameRate.getValue(), 30.0);
    EXPECT_EQ(copy->getNode("second")->m_simulationFrameRate.getValue(), 60.0);
}

/// Formerly a flag told whether the simulation waits for its frame rate.
TEST(ApplicationConfigImplementation, LoadsTheFormerSynchronization)
{
    // For the older version, the result keeps the lowest bit of the stored value and adds 2 unless
    // the simulation ran free: 2 with the flag becomes 0, 1 without it becomes 3. If nothing is
    // stored, 1 is taken. The newer version uses the stored value as it is, so 3 stays 3 despite
    // the flag.
    struct
    {
        int version;
        bool isFreeRunning;
        int stored; ///< -1: none
        int expected;
    } const cases[] = {{20180925, true, 0, 0}, {20180925, true, 1, 1}, {20180925, true, 2, 0}, {20180925, true, 3, 1},
        {20180925, false, 0, 2}, {20180925, false, 1, 3}, {20180925, false, 2, 2}, {20180925, false, 3, 3},
        {20180925, true, -1, 1}, {20180926, true, 3, 3}};
    for (auto const& test : cases) {
        auto const setup = makeSetup();
        auto const node = setup->createNode("node");
        Qv::QvInputOutputContainer stored(nullptr);
        QvData::Container& parameters = stored.getParameters();
        parameters.addField("IsFreeRunningSimulation", QvData::Types::kBooleanType)->setValue(test.isFreeRunning);
        parameters.addField("SimulationFrameRate", QvData::Types::kDoubleType)->setValue(25.0);
        if (test.stored >= 0) {
            parameters.addField("Synchronization Mode", QvData::Types::kIntegerType)->setValue(test.stored);
        }
        // Has to come before the loading, which decides by this version whether the former flag
        // counts.
        setup.getExtension()->_setLoadedVersion(test.version);
        setup.getExtension()->_loadImplementation(&stored);

        EXPECT_EQ(static_cast<int>(setup->m_synchronizationMode.getValue()), test.expected)
            << test.version << ' ' << test.isFreeRunning << ' ' << test.stored;
        EXPECT_EQ(setup->m_simulationFrameRate.getValue(), 25.0);
        // The stored node brings its own values.
        EXPECT_EQ(node->m_simulationFrameRate.getValue(), 60.0);
        // The loaded 25 was not passed on to the node, but a change made after the loading is.
        setup->m_simulationFrameRate = 50.0;
        EXPECT_EQ(node->m_simulationFrameRate.getValue(), 50.0);
    }
}
