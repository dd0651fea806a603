// A slave keeps the states of a simulation that the master runs.

#include "../objects/TestContent.h"
#include "JoinedApplications.h"
#include "TemporaryFolder.h"
#include "modules/KeyFrameList.h"
#include "objects/IContent.h"

#include <algorithm>
#include <string>
#include <vector>

using namespace QvContent;

namespace {

/// An object that is content: key frames hold such an object with all that is below it.
class Plant : public TestContent::Box, public QvSim::IContent
{
public:
    using Box::Box;
    ~Plant() override = default;
};

// The test reads the status and the key frames from the list itself, so of these callbacks just
// the one for a restore keeps something.
struct LastRestore : KeyFrameList::Listener
{
    void onKeyFrameSaved(KeyFrameList::eErrorCode, KeyFrame const&) override {}

    void onKeyFrameRestored(KeyFrameList::eErrorCode error, KeyFrame const&, std::string const&) override
    {
        result = error;
    }

    void onKeyFrameRemoved(KeyFrameList::eErrorCode, KeyFrame const&) override {}
    void onCleared() override {}
    void onStatusChanged(KeyFrameList::eStatus) override {}

    // Starts as something other than kNoError, so that waiting for kNoError cannot end before a
    // restore has been reported.
    int result = KeyFrameManager::kNotSet;
};

// The fixture is built before run() forks, so each process works on its own copy of plant and
// pump. A speed set in process 0 does not reach process 1 through memory.
class JoinedKeyFramesTest : public testing::Test
{
protected:
    JoinedKeyFramesTest()
    {
        new Plant(m_plant.get());
        m_plant->add(m_pump.get());
    }

    /// The master's answers come from a thread of its own, so all wait for them together.
    void runUntil(JoinedApplications& processes, std::function<bool()> const& condition)
    {
        // A condition that stays false ends the wait after 10,000 frames with a sleep of 1 ms in
        // each, which is at least 10 seconds.
        for (int frame = 0; frame < 10'000; ++frame) {
            processes.frame();
            // The conditions are local to the processes, so the file "waits" serves as the vote:
            // one process whose condition fails is enough to create it.
            processes.everywhere([&] {
                if (!condition()) {
                    m_folder.write("waits");
                }
            });
            bool isDone = false;
            // All look at the file before process 0 removes it. So they come to the same answer
            // and leave the loop in the same round; otherwise their counts of turns would differ,
            // and one would wait for the other until awaitTurn() aborts.
            processes.everywhere([&] { isDone = !m_folder.directory().file("waits").exists(); });
            processes.in(0, [&] { QvPlatform::Filesystem::remove(m_folder.directory().file("waits")); });
            if (isDone) {
                return;
            }
            usleep(1000);
        }
        ADD_FAILURE() << "There was no answer.";
    }

    TemporaryFolder m_folder;
    Qv::QvSmartPtr<QvSim::QvObject> m_plant{new QvSim::QvObject};
    Qv::QvSmartPtr<QvSim::QvExtension> m_pump = TestContent::makePump("pump");
    TestContent::Pump& m_content = TestContent::pumpOf(m_pump.get());
};

TEST_F(JoinedKeyFramesTest, slaveSavesAndRestoresWhatTheMasterHas)
{
    JoinedApplications::run(2, [&](JoinedApplications& processes) {
        processes.in(0, [&] { processes.application().add(m_plant.get()); });
        processes.joinAll(2);
        KeyFrameManager& manager = *processes.application().getApplicationContext().getKeyFrameManager();
        auto const lists = m_folder.directory().directory("lists");
        processes.in(1, [&] {
            QvPlatform::Filesystem::create(lists);
            EXPECT_TRUE(manager.setGlobalPath(lists.toNativePath()));
        });
        runUntil(processes, [&] { return manager.getGlobalPath() == lists.toNativePath(); });

        Qv::QvSmartPtr<KeyFrameList> list;
        Qv::QvSmartPtr<LastRestore> const restore(new LastRestore);
        processes.everywhere([&] {
            list = manager.createKeyFrameList("lessons", true);
            list->registerListener(restore.get());
        });
        runUntil(processes, [&] { return list->getStatus() == KeyFrameList::kValid; });
        // The key frame has to hold 5. The speed is 1 before the restore, so the 5 expected
        // afterwards must come from the key frame.
        processes.in(0, [&] { m_content.speed = 5; });
        processes.in(1, [&] { list->saveKeyFrame(); });
        runUntil(processes, [&] { return list->getKeyFrames().size() == 1; });

        processes.in(0, [&] { m_content.speed = 1; });
        processes.in(1, [&] { list->restore(list->getKeyFrames()[0]); });
        runUntil(processes, [&] { return restore->result == KeyFrameManager::kNoError; });
        processes.in(0, [&] { EXPECT_EQ(m_content.speed.getValue(), 5); });

        std::vector<std::string> names;
        processes.in(1, [&] { manager.getKeyFramesLists([&](auto, auto const& listed) { names = listed; }, 0); });
        // Process 0 has not asked for the names, so its own stay empty and it must not hold up the
        // wait.
        runUntil(processes, [&] { return processes.is(0) || names == std::vector<std::string>{"lessons"}; });
        bool isRemoved = false;
        processes.in(1, [&] {
            manager.removeKeyFramesList(
                "lessons", [&](auto error, auto const&) { isRemoved = error == KeyFrameManager::kNoError; }, 0);
        });
        runUntil(
            processes, [&] { return list->getStatus() == KeyFrameList::kRemoved && (processes.is(0) || isRemoved); });
    });
}

} // namespace
