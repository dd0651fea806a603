/*
 * Checks how a simulator and its applications report configuration errors, limit their settings
 * and shut down. Objects come from the extension factory through create, and errorsOf turns an
 * extension's error list into names that can be compared as a whole. The tests change one link or
 * setting at a time and read the errors straight after, so their steps build on each other and
 * can't be reordered.
 */
#include "application/Simulator.h"

#include "RecordedLog.h"
#include "SetupContent.h"

#include <gtest/gtest.h>

#include <algorithm>

using namespace QvSim;
using namespace SetupContent;

namespace {

template <class T>
QvSmartInterface<T> create(char const* name)
{
    QvSmartInterface<T> made(QvExtensionFactory::create(T::kFactoryKey));
    made->setName(name);
    return made;
}

Names errorsOf(QvExtension const* extension)
{
    Names errors;
    for (unsigned long i = 0; i < extension->getErrorCount(); ++i) {
        errors.push_back(extension->getError(i));
    }
    return errors;
}

} // namespace

TEST(Simulator, SaysWhatIsWrongWithIt)
{
    auto const simulator = create<Simulator>("simulator");
    QvExtension* const extension = simulator.getExtension();
    EXPECT_EQ(errorsOf(extension), (Names{"No simulation application has been defined."}));

    auto const motion = create<SimulatorApplication>("motion");
    auto const visual = create<SimulatorApplication>("visual");
    ASSERT_TRUE(simulator->add(motion));
    EXPECT_EQ(errorsOf(extension), Names());
    // The provider is set before it is a child, which gives an error that names it. Adding it
    // afterwards clears the error without a further call.
    simulator->m_dataProvider = visual;
    EXPECT_EQ(errorsOf(extension), (Names{"The Data Provider (visual) is not part of this Simulator"}));
    ASSERT_TRUE(simulator->add(visual));
    EXPECT_EQ(errorsOf(extension), Names());
    simulator->setDataProviderPath("/nowhere/at/all/");
    EXPECT_EQ(errorsOf(extension), (Names{"The Data Provider's Path (/nowhere/at/all/) does not exist"}));

    // Setups are children as instances only. The errors of a setup are shown before others.
    auto const setup = makeSetup("setup");
    EXPECT_FALSE(simulator->add(setup));
    auto const instance = setup.getObject()->instantiate();
    ASSERT_TRUE(simulator->add(instance));
    // The error about the path still stands here, but now the instance has an error of its own, so
    // validation leaves the simulator's list empty. Removing the instance brings one error back.
    instance->addError("broken", false);
    simulator->validateDataProviderPath();
    EXPECT_EQ(errorsOf(extension), Names());
    simulator->remove(instance);
    EXPECT_EQ(errorsOf(extension).size(), 1u);
}

TEST(Simulator, EndsWithoutAWarning)
{
    auto simulator = create<Simulator>("simulator");
    auto const provider = create<SimulatorApplication>("provider");
    ASSERT_TRUE(simulator->add(provider));
    ASSERT_TRUE(simulator->add(create<SimulatorApplication>("other")));
    simulator->m_dataProvider = provider;
    // The log begins after the set-up, so that only the end of the simulator counts. The provider
    // is still held by the test at that point.
    RecordedLog const log(Qv::eLogWarn);
    simulator = nullptr;
    EXPECT_TRUE(log.messages().empty());
}

TEST(Simulator, KnowsWhereItsDataLies)
{
    auto const simulator = create<Simulator>("simulator");
    EXPECT_EQ(simulator->getDataProviderPath(), Simulator::kDefaultDataStorePath);
    simulator->setDataProviderPath("/data/");
    EXPECT_EQ(simulator->getDataProviderPath(), "/data/");
    // The default path is kept as an empty field, for which the getter returns the default.
    simulator->setDataProviderPath(Simulator::kDefaultDataStorePath);
    EXPECT_TRUE(simulator->m_dataProviderPath.getValue().empty());
    // Of 600 characters the first 511 are kept.
    simulator->setDataProviderPath(std::string(600, 'x'));
    EXPECT_EQ(simulator->getDataProviderPath(), std::string(511, 'x'));

    auto& prefix = simulator->m_preferredNetwork.m_netmaskPrefixLength;
    // Values outside -1 to 32 move to the nearer end: 40 becomes 32 and -5 becomes -1.
    prefix = 40;
    EXPECT_EQ(prefix.getValue(), 32);
    prefix = -5;
    EXPECT_EQ(prefix.getValue(), -1);
}

TEST(SimulatorApplication, WantsASetupOfOneProcess)
{
    RecordedLog const log(Qv::eLogWarn);
    auto const application = create<SimulatorApplication>("visual");
    QvExtension* const extension = application.getExtension();
    auto const setup = makeSetup("setup");
    application->m_setup = setup;
    EXPECT_EQ(errorsOf(extension), Names());
    // The same setup is accepted before it has this node and refused afterwards, when the node
    // itself must be chosen.
    auto const node = setup->createNode("node");
    application->m_setup = node;
    EXPECT_EQ(errorsOf(extension), Names());
    application->m_setup = setup;
    EXPECT_EQ(errorsOf(extension), (Names{"The application setup for visual must be a Setup Node."}));
    application->m_setup = nullptr;
    EXPECT_EQ(errorsOf(extension), (Names{"visual has no application setup"}));
    // A wrong setup is logged as a warning, a missing one is not.
    EXPECT_EQ(log.messages().size(), 1u);
}
