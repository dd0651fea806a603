#include "SetupContent.h"

#include <gtest/gtest.h>

using namespace QvSim;
using namespace SetupContent;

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
    QvExtension* const otherEngine = other->getModules()[0].getExtension();
    implementationAs<Engine>(otherEngine)->gain = 5.0;
    implementationAs<Sound>(other->getModules()[1].getExtension())->gain = 6.0;
    implementationAs<Pointer>(other->getExtensions()[0].get())->target = otherEngine;

    setup->merge(other);
    EXPECT_EQ(setup->getName(), "Setup");
    EXPECT_EQ(setup->m_simulationFrameRate.getValue(), 30.0);
    EXPECT_EQ(setup->m_profilerPeriod.getValue(), 7u);
    EXPECT_EQ(namesOf(setup->getModules()), (Names{"engine", "graphics"}));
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

    EXPECT_EQ(other.getObject()->getExtensionCount(), 7u);
    EXPECT_EQ(implementationAs<Pointer>(other->getExtensions()[0].get())->target.getValue(), otherEngine);
    setup->merge({});
    EXPECT_EQ(setup.getObject()->getExtensionCount(), 7u);
}
