/*
 * Tests the profiler itself, without an application around it. The tests open scoped sections
 * between updateProfilingSettings() and notifyDataCollected(), which frame() calls in this order,
 * and compare what a Collector has written down as text. Settings take effect with the first of
 * these calls, finished sections are shown with the second. The profiler is one object for the
 * whole process, so the fixture resets it before and after each test, while registered sections
 * stay. Later tests record from several threads, or let collectors throw, leave and die while data
 * is shown.
 */
#include "monitoring/QvProfiler.h"

#include "CountedAllocations.h"
#include "QvPlatform/Clock.h"
#include "QvPlatform/QvThread.h"
#include "RecordedLog.h"
#include "extensions/IExtension.h"
#include "extensions/QvExtension.h"
#include "monitoring/IProfilingDataCollector.h"
#include "monitoring/QvProfilerImpl.h"
#include "monitoring/QvProfilingSection.h"
#include "monitoring/QvProfilingSectionInfo.h"
#include "monitoring/QvScopedProfilingSection.h"

#include <gtest/gtest.h>

#include <atomic>
#include <cstddef>
#include <functional>
#include <stdexcept>
#include <thread>
#include <utility>
#include <vector>

namespace {

using namespace QvSim;

/// Writes down what it is shown, as "name(inner inner)" for each section.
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
            // The text is written before the test looks at the section, so a collector whose look
            // throws has still noted it.
            text += describe(*section) + " ";
            if (look) {
                look(*section);
            }
        }
    }

    void onAddedToProfiler() override { text += "added "; }

    void onRemovedFromProfiler() override { text += "removed "; }

    // Empties the text, so each call returns only what has come since the one before.
    std::string take() { return std::exchange(text, {}); }

    std::function<void(QvProfilingSection const&)> look;

private:
    // Goes down through the inner sections: Outer with Inner and Plain side by side becomes
    // "Outer(Inner Plain)".
    static std::string describe(QvProfilingSection const& section)
    {
        std::string inner;
        for (QvProfilingSection const* const subSection : section.getSubSections()) {
            inner += (inner.empty() ? "" : " ") + describe(*subSection);
        }
        return section.getName() + (inner.empty() ? "" : "(" + inner + ")");
    }

    std::string text;
};

/// Registrations last until the process ends: a test that looks at its first one needs a name of its own each time.
std::string freshName()
{
    static int sNames = 0;
    return "Fresh" + std::to_string(++sNames);
}

struct QvProfilerTest : testing::Test
{
    QvProfilerTest() { profiler.reset(); }

    ~QvProfilerTest() override
    {
        // The profiler outlives the extensions, so they are taken out before the vector destroys
        // them.
        for (auto const& extension : extensions) {
            profiler.remove(extension.get());
        }
        profiler.reset();
    }

    Collector& addCollector(std::string const& name, bool enabled = true)
    {
        // The vector holds pointers, so the collector stays where it is when more are added, and
        // the returned reference remains good until its extension is taken from the vector.
        QvExtension* const extension = extensions.emplace_back(new QvExtension).get();
        extension->setName(name.c_str());
        auto* const collector = new Collector(extension);
        // The state is set before the collector joins, so the first frame already knows whether it
        // wants data.
        enable(extension, enabled);
        profiler.add(extension);
        EXPECT_EQ(collector->take(), "added ");
        return *collector;
    }

    void enable(QvExtension* extension, bool enabled)
    {
        extension->getInput("Enable Profiling Data Collecting").setValue(enabled);
        profiler.setDirty(); // In an application the collector itself asks for it.
    }

    // One whole frame. Work that changes a setting does so after the settings were read, so the
    // change shows in the next frame only.
    void frame(std::function<void()> const& work = [] {})
    {
        profiler.updateProfilingSettings();
        work();
        profiler.notifyDataCollected();
    }

    void frameWithSection()
    {
        frame([this] { QvScopedProfilingSection const section(outer); });
    }

    QvProfilerImpl& profiler = QvProfilerImpl::instance();
    // Registering the same name and category again returns the same object, so these pointers are
    // equal in all tests.
    QvProfilingSectionInfo* const outer = QvProfiler::registerSection("Outer", "Engine", "");
    QvProfilingSectionInfo* const inner = QvProfiler::registerSection("Inner", "Graphics", "");
    QvProfilingSectionInfo* const plain = QvProfiler::registerSection("Plain", "", "");
    std::vector<Qv::QvSmartPtr<QvExtension>> extensions;
};

} // namespace

TEST_F(QvProfilerTest, ShowsFinishedSectionsWithWhatRanInsideThem)
{
    QvPlatform::ManualClock clock;
    int tag = 0;
    Collector& collector = addCollector("First");
    collector.look = [&](QvProfilingSection const& section) {
        EXPECT_EQ(section.getTag(), &tag);
        // The clock moves by 1 and then by 2 while the section is open, which makes 3. The
        // timestamp is set after the first step and so lies 1 after the start.
        EXPECT_NEAR(section.getStopTime() - section.getStartTime(), 3, 1e-6);
        // The second value for "Count" replaces the first. As the comparison is exact, it also
        // shows that the second frame carries nothing over from the first, although the sections
        // are used again.
        EXPECT_EQ(section.getValues(), (QvProfilingSection::Values{{"Count", 2}}));
        EXPECT_NEAR(section.getTimestamps().at("Late") - section.getStartTime(), 1, 1e-6);
        EXPECT_EQ(section.getCategory(), "Engine");
        // A section without a category belongs to that of the scope around it.
        QvProfilingSection const& deep = *section.getSubSections()[0]->getSubSections()[0];
        EXPECT_EQ(deep.getCategory(), "Graphics");
        EXPECT_EQ(deep.getValues(), (QvProfilingSection::Values{{"Deep", 3}}));
        EXPECT_EQ(section.getSubSections()[1]->getCategory(), "Engine");
    };
    for (int frames = 0; frames < 2; ++frames) { // The second one uses the same sections again.
        frame([&] {
            QvScopedProfilingSection a(outer, nullptr, &tag);
            clock.advance(1);
            a.addValue("Count", 1);
            {
                QvScopedProfilingSection const b(inner);
                QvScopedProfilingSection const c(plain);
                // Goes to the section of this scope, though two others are open inside it. The
                // call on the profiler below goes to the innermost open section instead, which is
                // Plain.
                a.addValue("Count", 2);
                profiler.addValue("Deep", 3);
            }
            {
                QvScopedProfilingSection const d(plain);
            }
            a.addTimestamp("Late");
            clock.advance(2);
        });
        EXPECT_EQ(collector.take(), "Outer(Inner(Plain) Plain) ");
    }
}

TEST_F(QvProfilerTest, SamplesWhileAnyCollectorWantsDataAndEveryNthFrameOnly)
{
    frameWithSection();
    EXPECT_FALSE(profiler.isProfilingEnabled());
    Collector& off = addCollector("Off", false);
    frameWithSection();
    EXPECT_FALSE(profiler.isProfilingEnabled());

    Collector& on = addCollector("On");
    frameWithSection();
    EXPECT_TRUE(profiler.isProfilingEnabled());
    EXPECT_EQ(on.take(), "Outer ");
    // Sampling is on or off for all: one collector that wants data is enough, and the others are
    // shown the same sections.
    EXPECT_EQ(off.take(), "Outer ");

    profiler.enableCollector("On", false, true);
    profiler.setDirty();
    frameWithSection();
    EXPECT_EQ(on.take(), "");
    profiler.enableProfiling(true);
    profiler.setDirty();
    // A period of 0 would divide by zero when the frames are counted, so it becomes 1, which
    // samples each frame.
    profiler.setPeriod(0);
    EXPECT_EQ(profiler.getPeriod(), 1u);
    profiler.setPeriod(3);
    std::string sampled;
    for (int frames = 0; frames < 6; ++frames) {
        frameWithSection();
        sampled += off.take().empty() ? '.' : 'x';
        // The number of the first frame depends on what ran before, so the expected pattern comes
        // from the counter: of six frames in a row, the two whose number is a multiple of 3 are
        // sampled.
        EXPECT_EQ(sampled.back() == 'x', profiler.getCurrentUpdateNumber() % 3 == 0);
    }
    EXPECT_NE(sampled.find('x'), std::string::npos);
}

TEST_F(QvProfilerTest, FiltersByCategoryFromTheNextFrameOn)
{
    Collector& collector = addCollector("First");
    auto const nested = [&] {
        frame([&] {
            QvScopedProfilingSection const a(outer);
            {
                QvScopedProfilingSection const b(inner);
                // Inner is filtered out, and its value has to vanish with it. It must not end up
                // in Outer, which is the section still being recorded around it.
                profiler.addValue("Inner", 1);
            }
            profiler.addValue("Outer", 1);
        });
        return collector.take();
    };
    frame([&] {
        profiler.enableFiltering(true);
        profiler.enableCategory(true, "Engine");
        // The calls above have been made, but the frame goes on with the settings it began with,
        // and so do the getters.
        EXPECT_FALSE(profiler.isFilteringEnabled());
        EXPECT_FALSE(profiler.isCategoryEnabled("Engine"));
    });
    collector.look = [](QvProfilingSection const& section) {
        EXPECT_EQ(section.getValues(), (QvProfilingSection::Values{{"Outer", 1}}));
    };
    EXPECT_EQ(nested(), "Outer ");
    EXPECT_TRUE(profiler.isCategoryEnabled("Engine"));
    EXPECT_FALSE(profiler.getCategoriesStatuses().at("Graphics"));

    collector.look = nullptr;
    profiler.enableAllCategories(false);
    // The filter is still on with no category left to pass. Switching it off brings back both
    // sections, whatever the state of their categories.
    EXPECT_EQ(nested(), "");
    profiler.enableFiltering(false);
    EXPECT_EQ(nested(), "Outer(Inner) ");
}

TEST_F(QvProfilerTest, RecordsACategoryOnlyOnceItIsRegistered)
{
    Collector& collector = addCollector("First");
    // Another test may already have registered a fixed name, and the first run below would then
    // record.
    std::string const category = freshName();
    QvProfilingSectionInfo* const info = QvProfiler::registerSection("Late", category, "the first text");
    auto const run = [&] {
        frame([&] { QvScopedProfilingSection const section(info); });
        return collector.take();
    };
    profiler.enableFiltering(true);
    profiler.enableCategory(true, category);
    {
        RecordedLog const log;
        // Registering a section with a category does not register the category itself, so the
        // filter finds it unknown, says so once and records nothing.
        EXPECT_EQ(run(), "");
        ASSERT_EQ(log.messages().size(), 1u);
        EXPECT_EQ(log.messages()[0].text,
            "QvProfiler: " + category + " category is not registered, no profiling data recorded.");
    }
    EXPECT_TRUE(QvProfiler::registerCategory(category));
    EXPECT_FALSE(QvProfiler::registerCategory(category));
    EXPECT_FALSE(QvProfiler::registerCategory(""));
    EXPECT_EQ(run(), "Late ");
    // The first registration wins: the same object comes back and the new text is ignored.
    EXPECT_EQ(QvProfiler::registerSection("Late", category, "another text"), info);
    EXPECT_EQ(info->getDescription(), "the first text");
    EXPECT_EQ(QvProfiler::getSectionInfo("Late", category), info);
    // The category is part of what identifies a section; the name alone does not find it.
    EXPECT_EQ(QvProfiler::getSectionInfo("Late", ""), nullptr);
}

TEST_F(QvProfilerTest, ReportsASectionUnderTheNameOfEachInstance)
{
    Collector& collector = addCollector("First");
    auto const* const crane = QvProfiler::registerAlternateName(outer, "Crane");
    auto const* const truck = QvProfiler::registerAlternateName(outer, "Truck");
    frame([&] {
        QvScopedProfilingSection const a(outer, crane);
        QvScopedProfilingSection const b(outer, truck);
        // A scope without an alternate name shows the name of the section, not that of the
        // instance around it.
        QvScopedProfilingSection const c(outer);
    });
    EXPECT_EQ(collector.take(), "Crane(Truck(Outer)) ");
    QvProfiler::unregisterAlternateName(outer, crane);
    QvProfiler::unregisterAlternateName(outer, truck);
    EXPECT_EQ(QvProfiler::registerAlternateName(outer, ""), nullptr);
    EXPECT_EQ(QvProfiler::registerAlternateName(nullptr, "Crane"), nullptr);

    QvProfilingSectionInfo const* const info = QvProfiler::registerSection(freshName(), "Engine", "");
    EXPECT_TRUE(QvProfiler::registerValueDescription(info, "Count", "how many"));
    EXPECT_FALSE(QvProfiler::registerValueDescription(info, "Count", "again"));
    EXPECT_EQ(info->getValueDescriptions().at("Count"), "how many");
}

TEST_F(QvProfilerTest, AScopeThatOutlivesTheMeasuringWritesIntoNoOtherSection)
{
    Collector& collector = addCollector("First");
    collector.look = [](QvProfilingSection const& section) { EXPECT_TRUE(section.getValues().empty()); };
    // Each entry ends the measuring that the old scope belongs to, in a different way. Either the
    // only collector is off for one whole frame, or the profiler is reset, after which setDirty()
    // makes it look at its collectors again.
    for (auto const& interrupt : std::vector<std::function<void()>>{[&] { // Sampling stops for a frame and goes on.
                                                                        enable(extensions[0].get(), false);
                                                                        frame();
                                                                        enable(extensions[0].get(), true);
                                                                    },
             [&] {
                 profiler.reset();
                 profiler.setDirty();
             }}) {
        profiler.updateProfilingSettings();
        {
            QvScopedProfilingSection old(outer);
            interrupt();
            profiler.updateProfilingSettings();
            // The section of the old scope is no longer valid here and may be in use again for
            // this one. The stray value must not turn up in it, and Inner has to appear at the
            // top, not inside Outer. The old scope also ends after this one, when there is nothing
            // left for it to finish.
            QvScopedProfilingSection const fresh(inner);
            old.addValue("Stray", 1);
        }
        profiler.notifyDataCollected();
        EXPECT_EQ(collector.take(), "Inner ");
    }
}

TEST_F(QvProfilerTest, GoesOnWhenACollectorThrowsLeavesOrDies)
{
    Collector& thrower = addCollector("Thrower");
    Collector& remover = addCollector("Remover");
    Collector& removed = addCollector("Removed");
    thrower.look = [](QvProfilingSection const&) { throw std::runtime_error("broken"); };
    // Takes out the third collector while the profiler is going through all of them. That one is
    // told of its removal and is shown no section afterwards.
    remover.look = [&](QvProfilingSection const&) { profiler.remove(extensions[2].get()); };
    {
        RecordedLog const log(Qv::eLogWarn);
        frameWithSection();
        ASSERT_EQ(log.messages().size(), 1u);
        EXPECT_EQ(log.messages()[0].text, "QvProfiler: collector Thrower failed: broken\n");
    }
    EXPECT_EQ(remover.take(), "Outer ");
    EXPECT_EQ(removed.take(), "removed ");
    // The thrower had noted the section before it threw. This is dropped so that the last check
    // sees the second frame only.
    thrower.take();

    extensions.pop_back();
    // The remover is destroyed without having been removed, and the profiler must not call it in
    // the next frame. Both references to the destroyed collectors are dead from here on.
    extensions.pop_back(); // still registered
    thrower.look = nullptr;
    frameWithSection();
    EXPECT_EQ(thrower.take(), "Outer ");
}

TEST_F(QvProfilerTest, ThreadsRecordWhileFramesAndSettingsChange)
{
    Collector& collector = addCollector("First");
    std::atomic<bool> stop = false;
    std::vector<std::thread> threads;
    for (int count = 0; count < 3; ++count) {
        threads.emplace_back([&] {
            for (int runs = 0; !stop; ++runs) {
                QvScopedProfilingSection a(outer);
                QvScopedProfilingSection const b(inner);
                a.addValue("Count", 1);
                if (runs % 32 == 0) {
                    Qv::QvThreadMicroSleep(100); // or they finish more than the collector below can take
                }
            }
        });
    }
    std::size_t sections = 0;
    collector.look = [&](QvProfilingSection const& section) {
        // Measuring may begin between the two scopes.
        EXPECT_TRUE(section.getName() == "Outer" || section.getSubSections().empty());
        EXPECT_LE(section.getSubSections().size(), 1u);
        ++sections;
    };
    // Goes on beyond 1000 frames if nothing has been recorded by then, or the test could pass
    // without having checked a section.
    for (int frames = 0; frames < 1000 || sections == 0; ++frames) {
        profiler.enableFiltering(frames % 5 == 0);
        profiler.setPeriod(1 + frames % 2);
        if (frames % 3 == 0) {
            profiler.reset();
        }
        frame([frames] {
            if (frames % 10 == 0) {
                std::this_thread::yield(); // On a busy machine each one takes long.
            }
        });
        // Keeps the text from growing through all the frames.
        collector.take();
    }
    // The threads use the profiler and the stop flag by reference, so they have to end before the
    // test does.
    stop = true;
    for (std::thread& thread : threads) {
        thread.join();
    }
}

TEST_F(QvProfilerTest, ThreadsThatHaveEndedAreForgottenOnceAllHaveSeenTheirSections)
{
    Collector& collector = addCollector("First");
    auto const countAllocations = [this] {
        // Counts the allocations of one empty frame. The frame before the first count lets the
        // profiler set up what it keeps.
        std::size_t const before = sAllocations;
        frame();
        return sAllocations - before;
    };
    frameWithSection();
    std::size_t const usual = countAllocations();
    for (int i = 0; i < 10; ++i) {
        // Each thread has ended before the next one starts, and all of them run between two
        // frames. Their sections wait for the next frame, where they stand side by side, since
        // nesting is kept apart for each thread.
        std::thread([this] { QvScopedProfilingSection const section(inner); }).join();
    }
    collector.take();
    frame();
    EXPECT_EQ(collector.take(), "Inner Inner Inner Inner Inner Inner Inner Inner Inner Inner ");
    // If the profiler kept something for each of the ten threads and went on handling it, a frame
    // would cost more than before.
    EXPECT_EQ(countAllocations(), usual);
}

TEST_F(QvProfilerTest, CollectorsAreSwitchedOnTheirOwnThread)
{
    addCollector("First");
    addCollector("Second");
    std::vector<std::thread::id> switched;
    for (auto const& extension : extensions) {
        extension->addObserver([&](QvData::FieldBase const&) { switched.push_back(std::this_thread::get_id()); });
    }
    std::thread([this] {
        profiler.enableProfiling(false);
        profiler.enableCollector("Second", true, true);
    }).join();
    // The request is only noted on the other thread. Observers may not be made for foreign
    // threads, so the inputs change in the next frame, on the thread that runs it.
    EXPECT_TRUE(switched.empty());
    frame();
    // One change, not three: both requests are settled before the inputs are touched. First goes
    // off, while Second was on and is wanted on, so its observer hears nothing.
    EXPECT_EQ(switched, std::vector{std::this_thread::get_id()});
    EXPECT_FALSE(extensions[0]->getInput("Enable Profiling Data Collecting").toBoolean());
}

TEST_F(QvProfilerTest, NamesAnExtensionByTypeOwnerAndName)
{
    EXPECT_EQ(QvProfiler::generateAlternateName(nullptr), "");
    Qv::QvSmartPtr<QvExtension> const extension(new QvExtension);
    extension->_setCreationKey(QvFactoryKey(QvUuid(), "Simulation", "Crane", ""));
    extension->setName("Big one");
    // Two parts of the creation key and the name of the extension are joined with dots; no
    // extension at all gives an empty name.
    EXPECT_EQ(QvProfiler::generateAlternateName(extension.get()), "Simulation.Crane.Big one");
}
