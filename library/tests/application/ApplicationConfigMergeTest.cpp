/*
 * Merges one setup into another and checks what the receiver then holds. The tests fill two setups
 * with modules, seats, nodes and extensions, call merge on the first, and look at names, values,
 * pointers and connections. An engine, a sound or a joystick finds its counterpart in spite of
 * another name, while pointers, configurations and machines are told apart by name. References
 * taken before a merge are read after it, so the tests count on merged objects staying where they
 * are.
 */
#include "../objects/TestContent.h"
#include "Qv/QvConnection.h"
#include "QvData/Proxy.h"
#include "SetupContent.h"
#include "TestApplication.h"
#include "connections/ConnectionContainerExtension.h"
#include "modules/Configuration.h"

#include <gtest/gtest.h>

using namespace QvSim;
using namespace SetupContent;

// The setups overlap on purpose: engines and sounds differ in name, the seat "left" is in both,
// and "graphics", "pointer", "right" and "motion" are in the other one alone. The merge has to
// fill the counterparts and add just these four.
TEST(ApplicationConfigMerge, TakesOverChangesAndNewContent)
{
    auto const setup = makeSetup();
    setup->m_simulationFrameRate = 90.0;
    setup->m_profilerPeriod = 7;
    setup->addModule(make<Engine>("engine"));
    setup->addSeat(makeSeat("left"));
    setup->createNode("visual")->addModule(make<Sound>("sound"));
    auto& engine = *implementationAs<Engine>(setup->getModules()[0].getExtension());
    engine.gain = 3.0;
    engine.offset = 4.0;

    auto const other = makeSetup("Other");
    other->m_simulationFrameRate = 30.0;
    other->addModule(make<Engine>("another engine"));
    other->addModule(make<Sound>("another sound"));
    other->addModule(make<Graphics>("graphics"));
    other->addExtension(make<Pointer>("pointer").get());
    other->addSeat(makeSeat("left"));
    other->addSeat(makeSeat("right"));
    other->createNode("motion");
    // Kept to tell the two engines apart later: the merged pointer must lead to the setup's own
    // engine, the other setup's pointer still to this one.
    QvExtension* const otherEngine = other->getModules()[0].getExtension();
    implementationAs<Engine>(otherEngine)->gain = 5.0;
    implementationAs<Sound>(other->getModules()[1].getExtension())->gain = 6.0;
    implementationAs<Pointer>(other->getExtensions()[0].get())->target = otherEngine;

    setup->merge(other);
    EXPECT_EQ(setup->getName(), "Setup");
    // The frame rate was set on both sides, so the incoming 30 replaces 90. The profiler period
    // was set here alone and stays 7.
    EXPECT_EQ(setup->m_simulationFrameRate.getValue(), 30.0);
    EXPECT_EQ(setup->m_profilerPeriod.getValue(), 7u);
    EXPECT_EQ(namesOf(setup->getModules()), (Names{"engine", "graphics"}));
    // The other engine had its gain set but not its offset, so 5.0 replaces 3.0 and 4.0 stays.
    EXPECT_EQ(engine.gain.getValue(), 5.0);
    EXPECT_EQ(engine.offset.getValue(), 4.0);
    // Also what a node has is there already.
    auto const& sound = setup->getNode("visual")->getModules()[0];
    EXPECT_EQ(implementationAs<Sound>(sound.getExtension())->gain.getValue(), 6.0);
    EXPECT_EQ(namesOf(setup->getSeats()), (Names{"left", "right"}));
    EXPECT_EQ(namesOf(setup->getNodes()), (Names{"visual", "motion"}));
    ASSERT_EQ(namesOf(setup->getExtensions()), (Names{"pointer"}));
    // The engine to which it pointed has been merged into this one.
    EXPECT_EQ(implementationAs<Pointer>(setup->getExtensions()[0].get())->target.getValue(), engine.getProxy());

    // Three modules, the pointer, two seats and a node make seven: the merge took nothing out of
    // its source.
    EXPECT_EQ(other.getObject()->getExtensionCount(), 7u);
    EXPECT_EQ(implementationAs<Pointer>(other->getExtensions()[0].get())->target.getValue(), otherEngine);
    // An empty setup is accepted and changes nothing. The receiver's seven are two modules, the
    // pointer, two seats and two nodes; the sound counts with its node.
    setup->merge({});
    EXPECT_EQ(setup.getObject()->getExtensionCount(), 7u);
}

TEST(ApplicationConfigMerge, JoinsTheConnectionsOfBoth)
{
    using Connections = QvContent::ConnectionContainerExtension;
    auto const addConnections = [](ApplicationConfig& setup) -> Connections& {
        auto const connections = QvExtensionFactory::create(Connections::kFactoryKey);
        setup.addExtension(connections.get());
        return *implementationAs<Connections>(connections.get());
    };
    auto const setup = makeSetup();
    setup->addExtension(make<Joystick>("stick").get());
    setup->addModule(make<Engine>("engine"));
    auto& axis = implementationAs<Joystick>(setup->getExtensions()[0].get())->axis;
    auto& gain = implementationAs<Engine>(setup->getModules()[0].getExtension())->gain;
    Connections& connections = addConnections(*setup);
    connections.create(&axis, &gain, false);
    // A second container, empty and inside a node, is a wrong place for the incoming connection.
    // Its count has to stay 0.
    Connections& ofNode = addConnections(*setup->createNode("visual"));

    auto const other = makeSetup("Other");
    other->addExtension(make<Joystick>("another stick").get());
    other->addModule(make<Sound>("sound"));
    addConnections(*other).create(&implementationAs<Joystick>(other->getExtensions()[0].get())->axis,
        &implementationAs<Sound>(other->getModules()[0].getExtension())->gain, false);

    // The second merge must find the connection already there: one of the setup and one of the
    // other make 2, where a repeated copy would give 3.
    setup->merge(other);
    setup->merge(other);
    EXPECT_EQ(connections.getConnections().size(), 2u);
    EXPECT_EQ(ofNode.getConnections().size(), 0u);
    // One write shows that both connections start at the setup's own stick. "another stick" was
    // merged into "stick", so this axis drives the engine's gain and that of the sound that came
    // in.
    axis = 7.0;
    EXPECT_EQ(gain.getValue(), 7.0);
    EXPECT_EQ(implementationAs<Sound>(setup->getModules()[1].getExtension())->gain.getValue(), 7.0);
    EXPECT_EQ(connections.getProxy()->getErrorCount(), 0u);
}

TEST(ApplicationConfigMerge, LeadsPointersAndLinksIntoWhatItTakesOver)
{
    TestApplication application;
    auto const other = makeSetup("Other");
    auto const box = TestContent::makeBox("box");
    auto const pump = TestContent::makePump("pump");
    auto const pointer = make<Pointer>("pointer");
    box->add(pump.get());
    // The pointer comes before the box, and its target lies inside the box, so a reference may
    // lead to nested content that follows later.
    other->addExtension(pointer.get());
    other->addExtension(box.get());
    implementationAs<Pointer>(pointer.get())->target = pump.get();
    // This input is added at run time and is no member of Pointer. The merge has to bring the
    // input itself as well as its link.
    auto* const proxy = pointer->addInput("proxy", QvData::Types::kProxyType, QvExtension::kLastIndex);
    dynamic_cast<QvData::Proxy&>(*proxy).addLink(&box->getInput("lid"));

    // Looks the content up by name in the given setup and compares addresses, so a reference that
    // still leads into the setup it came from fails. The pump is tested first: otherwise a lost
    // pump and an emptied target would be equal as null pointers.
    auto const isWhole = [](ApplicationConfig const& setup) {
        QvObject const& content = *setup.getObjectProxy();
        QvExtension* const pointer = content.findExtensionByName("pointer", false);
        QvExtension* const box = content.findExtensionByName("box", false);
        QvExtension* const pump = box->toObject()->findExtensionByName("pump", false);
        auto const& links = dynamic_cast<QvData::Proxy&>(pointer->getInput("proxy")).getLinks();
        return pump && implementationAs<Pointer>(pointer)->target.getValue() == pump &&
               links[0].getField() == &box->getInput("lid");
    };
    auto const setup = makeSetup();
    // This box has a lid but no pump yet. The merge has to put the pump into it and lead the link
    // to its lid.
    setup->addExtension(TestContent::makeBox("box").get());
    setup->merge(other);
    EXPECT_TRUE(isWhole(*setup));

    other->apply(application.get());
    EXPECT_TRUE(isWhole(*ApplicationConfig::createFromApplication(application.get())));
}

/// A user may choose the same preset twice, and presets may bring more of what the setup has.
TEST(ApplicationConfigMerge, KeepsApartWhatOnlyHasTheSameType)
{
    using QvContent::Configuration;
    auto const addConfiguration = [](ApplicationConfig& setup, char const* name, QvExtension* listed) {
        auto const configuration = QvExtensionFactory::create(Configuration::kFactoryKey);
        configuration->setName(name);
        setup.addExtension(configuration.get());
        implementationAs<Configuration>(configuration.get())
            ->addReference(QvSmartInterface<IExtension>(listed), QvContent::eConfigurationAction::kModify);
    };
    auto const setup = makeSetup();
    auto const pump = TestContent::makePump("pump");
    setup->addExtension(pump.get());
    addConfiguration(*setup, "night", pump.get());

    auto const other = makeSetup("Other");
    other->addSeat(makeSeat("left"));
    for (char const* const name : {"first", "second"}) {
        auto const pointer = make<Pointer>(name);
        other->addExtension(pointer.get());
        // Goes by way of std::string to compare texts instead of addresses. "first" leads to a
        // seat and "second" to itself.
        implementationAs<Pointer>(pointer.get())->target =
            name == std::string("first") ? other->getSeats()[0].getExtension() : pointer.get();
    }
    addConfiguration(*other, "rain", other->getExtensions()[0].get());

    // Two merges must leave five extensions: the setup's own two, then the three that the first
    // merge brought, in their order.
    setup->merge(other);
    setup->merge(other);
    ASSERT_EQ(namesOf(setup->getExtensions()), (Names{"pump", "night", "first", "second", "rain"}));
    auto const& extensions = setup->getExtensions();
    auto const listedBy = [&](std::size_t i) {
        return implementationAs<Configuration>(extensions[i].get())
            ->getReferencedExtensions()[0]
            .extension.getExtension();
    };
    // The setup's own configuration still lists the pump. The one that came in lists "first" at
    // index 2, the setup's pointer and not the one it was made with.
    EXPECT_EQ(listedBy(1), pump.get());
    EXPECT_EQ(listedBy(4), extensions[2].get());
    EXPECT_EQ(implementationAs<Pointer>(extensions[2].get())->target.getValue(), setup->getSeats()[0].getExtension());
    EXPECT_EQ(implementationAs<Pointer>(extensions[3].get())->target.getValue(), extensions[3].get());
}

TEST(ApplicationConfigMerge, LeavesConnectedValuesAndOtherMachinesAlone)
{
    auto const makeCrane = [](char const* name, std::initializer_list<char const*> parts) {
        auto const crane = TestContent::makeBox(name);
        for (char const* const part : parts) {
            crane->add(TestContent::makePump(part));
        }
        return crane;
    };
    auto const setup = makeSetup();
    // Both cranes have a "hook", so the part's name alone does not tell where it belongs. The
    // other "second" must go to the crane of that name, where "hook" is matched and "grab" added:
    // one part in the first, two in the second.
    setup->addExtension(makeCrane("first", {"hook"}).get());
    setup->addExtension(makeCrane("second", {"hook"}).get());
    setup->addModule(make<Engine>("engine"));
    auto& gain = implementationAs<Engine>(setup->getModules()[0].getExtension())->gain;
    auto const lever = make<Joystick>("lever");
    auto& axis = implementationAs<Joystick>(lever.get())->axis;
    axis = 2.0;
    // Lives to the end of the test, so gain is still fed by axis during the merge. The incoming
    // 5.0 must not replace the 2.0 from the connection.
    Qv::QvConnection const connection(&axis, &gain, false);

    auto const other = makeSetup("Other");
    other->addExtension(makeCrane("second", {"hook", "grab"}).get());
    other->addModule(make<Engine>("engine"));
    implementationAs<Engine>(other->getModules()[0].getExtension())->gain = 5.0;
    setup->merge(other);
    EXPECT_EQ(setup->getExtensions()[0]->toObject()->getExtensionCount(), 1u);
    EXPECT_EQ(setup->getExtensions()[1]->toObject()->getExtensionCount(), 2u);
    EXPECT_EQ(gain.getValue(), 2);
}
