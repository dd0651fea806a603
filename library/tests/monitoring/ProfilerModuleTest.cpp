/*
 * Tests the profiler as part of a running application: which sections reach a collector, and how
 * collectors and other extensions are switched on and off. A test changes a setting through the
 * profiler, the input of the extension or an event, and then calls measure(), which runs two
 * frames and returns the names seen in the second. An empty set means that nothing was sampled.
 */
#include "monitoring/ProfilerModule.h"

#include "../application/TestApplication.h"
#include "events/EventData.h"
#include "events/QvEventDispatcher.h"
#include "modules/Configuration.h"
#include "monitoring/IProfilingDataCollector.h"
#include "monitoring/QvProfilerImpl.h"
#include "monitoring/QvProfilingSection.h"

#include <gtest/gtest.h>

#include <set>
#include <string>

namespace {

using namespace QvSim;

class Collector : public IExtension, public IProfilingDataCollector
{
public:
    explicit Collector(QvExtension* extension)
        : IExtension(extension, 0)
        , IProfilingDataCollector(extension)
    {
    }

    void collectProfilingData(std::uint64_t, Qv::QvArray<QvProfilingSection*> const& sections) override
    {
        for (QvProfilingSection const* const section : sections) {
            // Names add up over frames until measure() clears them.
            names.insert(section->getName());
        }
    }

    void onAddedToProfiler() override { callHook(); }

    void onRemovedFromProfiler() override { callHook(); }

    void callHook() const
    {
        // Qv::LogError() throws here, so this plays a collector whose hooks fail while it is added
        // or removed.
        if (fails) {
            Qv::LogError("The window does not answer.");
        }
    }

    std::set<std::string> names;
    bool fails = false;
};

struct ProfilerModuleTest : testing::Test
{
    ProfilerModuleTest()
    {
        // Requests by name, such as enableCollector("Recorder", true), find the collector by this
        // name of its extension.
        extension->setName("Recorder");
        collector = new Collector(extension.get());
    }

    Profiler& profiler() { return *application->getApplicationContext().getProfiler(); }

    /// The sections that the collector gets in the second of two frames: changes take effect only after the first.
    std::set<std::string> measure()
    {
        application->update();
        collector->names.clear();
        application->update();
        return collector->names;
    }

    TestApplication application;
    Qv::QvSmartPtr<QvExtension> const extension{new QvExtension};
    Collector* collector;
};

} // namespace

TEST_F(ProfilerModuleTest, MeasuresTheFramesOfAnApplicationForItsCollectors)
{
    application->add(extension.get());
    std::set<std::string> const names = measure();
    EXPECT_TRUE(names.contains("ApplicationUpdate"));
    EXPECT_TRUE(names.contains("ApplicationUpdate.Update Profiler Settings"));
    EXPECT_TRUE(names.contains("ApplicationUpdate.Notify Data Collectors"));

    extension->getInput("Enable Profiling Data Collecting").setValue(false);
    EXPECT_TRUE(measure().empty());
    EXPECT_FALSE(profiler().isProfilingEnabled());
    profiler().enableCollector("Recorder", true);
    EXPECT_FALSE(measure().empty());

    // Another process asks.
    EventData request;
    // The request is a name followed by the state wanted. It has the same effect as
    // enableCollector().
    request << "Recorder" << false;
    QvEventDispatcher::sendEventLocallyImmediately(QvSimEvent(getEnableCollectorEventID(), request.data()));
    EXPECT_TRUE(measure().empty());

    // Switched on again first, so that the empty result below comes from the removal and not from
    // the last request.
    profiler().enableProfiling(true);
    application->remove(extension.get());
    EXPECT_TRUE(measure().empty());
}

TEST_F(ProfilerModuleTest, CollectorsThatFailComeAndGoLikeOthers)
{
    application->add(extension.get());
    Qv::QvSmartPtr<QvExtension> failing(new QvExtension);
    auto* const failingCollector = new Collector(failing.get());
    failingCollector->fails = true;
    application->add(failing.get());
    EXPECT_FALSE(measure().empty());
    // A hook that throws does not cost the collector its place: it still gets data.
    EXPECT_FALSE(failingCollector->names.empty());

    application->remove(failing.get());
    // Nothing may refer to the failed collector any more, or the frames below would use a
    // destroyed object.
    failing = nullptr;
    EXPECT_FALSE(measure().empty());
}

TEST_F(ProfilerModuleTest, SwitchesAllCollectorsWhateverHappensToThoseWhoFollowOne)
{
    Qv::QvSmartPtr<QvExtension> const last(new QvExtension);
    new Collector(last.get());
    application->add(extension.get());
    application->add(last.get());
    auto const observer =
        extension->getInput("Enable Profiling Data Collecting").addObserver([](QvData::FieldBase const&) {
            Qv::LogError("Nobody can show this.");
        });
    // The observer of the first collector throws and the caller gets to see it, but only after the
    // second one has been switched as well. The empty result proves that: a single collector left
    // on would keep the sampling going for both.
    EXPECT_ANY_THROW(profiler().enableProfiling(false));
    EXPECT_TRUE(measure().empty());
}

/// Other processes may send anything.
TEST_F(ProfilerModuleTest, AWrongRequestChangesNothingAndEndsNoFrame)
{
    application->add(extension.get());
    EventData name;
    name << "Recorder";
    EventData tooLong;
    tooLong << "Recorder" << false << false;
    std::uint32_t frames = 0;
    // In turn: nothing at all, two bytes that are too short for a request, a name without its
    // state, and a request with one value too many.
    for (auto const& payload : {std::vector<std::uint8_t>(), {8, 0}, name.data(), tooLong.data()}) {
        QvEventDispatcher::sendEventLocally(QvSimEvent(getEnableCollectorEventID(), payload));
        EXPECT_FALSE(measure().empty()) << payload.size();
        // Each measure() runs two frames, so the number goes 2, 4, 6, 8 if no request cuts a frame
        // short.
        EXPECT_EQ(application->getFrame(), frames += 2);
    }
}

TEST_F(ProfilerModuleTest, SwitchesExtensionsOffAndOnWithoutRemovingThem)
{
    application->add(extension.get());
    EXPECT_FALSE(measure().empty());
    // The second argument is the state wanted, and the answer is whether a change to it is
    // possible. An active extension can be switched off but not on, and after the change it is the
    // other way round.
    EXPECT_TRUE(profiler().canDeactivateExtension(extension.get(), false));
    EXPECT_FALSE(profiler().canDeactivateExtension(extension.get(), true));

    profiler().deactivateExtension(extension.get(), false);
    EXPECT_TRUE(measure().empty());
    // The extension is still in the application, so it can be switched on again without being
    // added anew.
    EXPECT_EQ(application->getExtensionCount(), 1u);
    EXPECT_FALSE(profiler().canDeactivateExtension(extension.get(), false));
    EXPECT_TRUE(profiler().canDeactivateExtension(extension.get(), true));

    profiler().deactivateExtension(extension.get(), true);
    EXPECT_FALSE(measure().empty());
}

TEST_F(ProfilerModuleTest, KeepsWhatASimulatorCannotDoWithout)
{
    EXPECT_FALSE(profiler().canDeactivateExtension(nullptr, false));
    Qv::QvSmartPtr<QvExtension> const configuration(new QvExtension);
    // The creation key alone marks this extension as a configuration; it is not part of the
    // application here.
    configuration->_setCreationKey(QvContent::Configuration::kFactoryKey);
    EXPECT_FALSE(profiler().canDeactivateExtension(configuration.get(), false));
    QvExtension* const module = application->getInternals()[0].getExtension();
    EXPECT_FALSE(profiler().canDeactivateExtension(module, false));
}
