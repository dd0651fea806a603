/*
 * Checks that a feature offered by two content dispatchers is managed once, and stays managed
 * until the second of them lets it go. The test runs for three kinds of extension, which count the
 * calls they get in a frame. Both seats offer the same extension to the application's module and
 * withdraw it one after the other.
 */
#include "application/ApplicationModule.h"

#include "TestApplication.h"
#include "application/ApplicationObject.h"
#include "extensions/IApplicationSequence.h"
#include "extensions/IAutoManaged.h"
#include "objects/QvContentDispatcher.h"

#include <gtest/gtest.h>

namespace {

using namespace QvSim;

// Has no hook to count, so its calls stay 0 and isActive alone shows whether it is managed.
struct Plain : IExtension, IAutoManaged
{
    explicit Plain(QvExtension* proxy)
        : IExtension(proxy, 0)
    {
    }

    int calls = 0;
};

struct Hooked : IExtension, IApplicationExtension
{
    explicit Hooked(QvExtension* proxy)
        : IExtension(proxy, 0)
    {
    }

    void onPreUpdate() override { ++calls; }

    int calls = 0;
};

// Hears of changes of the pause, not of frames, which is why the test has to flip the pause.
struct Sequence : IExtension, IApplicationSequence
{
    explicit Sequence(QvExtension* proxy)
        : IExtension(proxy, 0)
        , IApplicationSequence(proxy)
    {
    }

    void onSimulationPauseChanged(bool) override { ++calls; }

    int calls = 0;
};

template <class T>
class ApplicationModuleOfSeats : public testing::Test
{
};

using Features = testing::Types<Plain, Hooked, Sequence>;
TYPED_TEST_SUITE(ApplicationModuleOfSeats, Features);

} // namespace

/// Each seat has a content dispatcher of its own. All of them offer to this module, instead of the application's.
TYPED_TEST(ApplicationModuleOfSeats, ManageAFeatureUntilTheLastLetsItGo)
{
    TestApplication application;
    QvSmartInterface<ISimulatorModule> const module(application->getApplicationObject()->getApplicationModule());
    Qv::QvSmartPtr<QvContentDispatcher> const seats[] = {new QvContentDispatcher, new QvContentDispatcher};
    Qv::QvSmartPtr<QvExtension> const extension(new QvExtension);
    auto& feature = *new TypeParam(extension.get());
    application->add(extension.get());
    // Keeps the application's own dispatcher out, so that the seats alone decide how long the
    // feature is managed.
    application->getContentDispatcher()->ignoreExtension(extension.get(), false);
    for (auto const& seat : seats) {
        seat->registerModule(module);
        seat->addExtension(extension.get());
    }
    auto const callsInAFrame = [&] {
        feature.calls = 0;
        // Flips the pause before the update, so that a Sequence has something to hear in each
        // measured frame.
        application->getApplicationObject()->setPauseImmediately(!application->isPaused());
        application->update();
        return feature.calls;
    };
    // One call and not two, although both seats have offered the feature.
    int const expected = std::is_same_v<TypeParam, Plain> ? 0 : 1;
    EXPECT_EQ(callsInAFrame(), expected);

    seats[0]->removeExtension(extension.get());
    EXPECT_TRUE(extension->isActive());
    EXPECT_EQ(callsInAFrame(), expected);
    seats[1]->removeExtension(extension.get());
    EXPECT_FALSE(extension->isActive());
    EXPECT_EQ(callsInAFrame(), 0);
    for (auto const& seat : seats) {
        seat->unRegisterModule(module);
    }
}
