/*
 * Tests lists of key frames in a running application, in memory and in files, across restarts,
 * damaged files, lack of room and a killed process. A test makes a request, runs frames until the
 * Diary has heard the answer, and compares the entries. The Filling module changes the pump's flow
 * in each frame, so a wrong restore also shows in the frames that follow. The fixture's restart
 * replaces the application and keeps the folder, which plays the next run of the program on the
 * same files.
 */
#include "modules/KeyFrameModule.h"

#include "../application/TestApplication.h"
#include "../objects/TestContent.h"
#include "RecordedLog.h"
#include "TemporaryFolder.h"
#include "application/QvSimulatorModule.h"
#include "events/EventManagerInternal.h"
#include "extensions/RegisterType.h"
#include "files/QvObjectSerializer.h"
#include "modules/KeyFrameEvents.h"
#include "objects/IContent.h"
#include "state/QvSimulationFileManagerImpl.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <thread>

using namespace QvContent;
using QvSim::QvUuid;
using testing::ElementsAre;
using testing::UnorderedElementsAre;

namespace {

/// Writes down what a list tells.
class Diary : public KeyFrameList::Listener
{
public:
    void onKeyFrameSaved(KeyFrameList::eErrorCode error, KeyFrame const& keyFrame) override
    {
        // The number in an entry is the error or status as the listener got it: "saved 0" is a
        // success, as the save helper below expects.
        write("saved", error);
        saved = keyFrame;
    }

    void onKeyFrameRestored(KeyFrameList::eErrorCode error, KeyFrame const&, std::string const&) override
    {
        write("restored", error);
    }

    void onKeyFrameRemoved(KeyFrameList::eErrorCode error, KeyFrame const&) override { write("removed", error); }

    void onCleared() override { entries.push_back("cleared"); }

    void onStatusChanged(KeyFrameList::eStatus status) override { write("status", status); }

    // Leaves the diary empty, so the next look at it shows just what came since.
    std::vector<std::string> take() { return std::exchange(entries, {}); }

    // The key frame of the latest answer to a save, also when that answer was an error.
    KeyFrame saved;
    std::vector<std::string> entries;

private:
    // The inner brackets make a string first; without them two character pointers would be added,
    // which does not compile.
    void write(char const* what, int number) { entries.push_back(what + (" " + std::to_string(number))); }
};

/// What holds it is content, which the application captures.
class Plant : public TestContent::Box, public QvSim::IContent
{
public:
    static inline QvSim::QvFactoryKey const kKey{QvUuid("0a4c62a1-0d4b-4e54-8f3c-5b3a1e1f7a03"), "Test", "Plant", ""};

    using Box::Box;
    ~Plant() override = default;
};

/// With a pump.
void writePlant(std::string const& path)
{
    // A test writes several plants in one process, but the key is registered once.
    if (!QvSim::QvExtensionFactory::isValid(Plant::kKey)) {
        QvSim::registerType<QvSim::QvObject, Plant>(Plant::kKey);
    }
    auto const plant = QvSim::QvExtensionFactory::create(Plant::kKey);
    plant->toObject()->add(TestContent::makePump("pump").get());
    QvPlatform::Filesystem::create(QvPlatform::Directory(QvPlatform::File(path)));
    EXPECT_TRUE(QvSim::QvObjectSerializer(plant->toObject()).save(path, 0));
}

/// Each frame depends on the one before.
class Filling : public QvSim::ISimulatorModule
{
public:
    explicit Filling(QvSim::QvSimulatorModule* proxy)
        : ISimulatorModule(proxy, 0)
    {
    }

    void onExtensionAdded(QvSim::QvExtension* extension) override
    {
        // Other extensions are left out, so onUpdate can take whatever it manages for a pump.
        if (QvSim::implementationAs<TestContent::Pump>(extension)) {
            _addManagedExtension(extension);
        }
    }

    void onUpdate(QvSim::eApplicationMode) override
    {
        for (auto const& extension : getModuleProxy()->getManagedExtensions()) {
            auto& pump = TestContent::pumpOf(extension.get());
            // The flow is a running sum: with speed 5, a flow of 7 becomes 12 and then 17. To
            // repeat the same frames, a restore has to bring back both flow and speed.
            pump.flow = pump.flow.getValue() + pump.speed.getValue();
        }
    }
};

class KeyFrameModuleTest : public testing::Test
{
protected:
    // By now the members below are initialised, so the IDs and the folder are ready for use.
    KeyFrameModuleTest() { restart(); }

    // Lets go of the lists before the application they came from. The pump is a new object
    // afterwards, so a reference from pumpOf must not be kept across this call.
    void restart()
    {
        lists.clear();
        application.reset();
        application.emplace();
        Qv::QvSmartPtr<QvSim::QvSimulatorModule> const module(new QvSim::QvSimulatorModule(1, 1, 1));
        (*application)->insertModule(QvSim::QvSmartInterface<QvSim::ISimulatorModule>(new Filling(module.get())));
        // The same content in every run.
        Qv::QvSmartPtr<QvSim::QvObject> const plant(new QvSim::QvObject);
        new Plant(plant.get());
        // With fixed IDs, the content made after a restart can be matched with a state that was
        // saved before it.
        plant->_setContentID(plantID);
        pump = TestContent::makePump("pump");
        pump->_setContentID(pumpID);
        plant->add(pump.get());
        (*application)->add(plant.get());
        manager().setGlobalPath(folder.directory().toNativePath());
        runFrames(2);
    }

    // Belongs to the present application, so it has to be fetched again after a restart.
    KeyFrameManager& manager() { return *(*application)->getApplicationContext().getKeyFrameManager(); }

    void runFrames(int count)
    {
        for (int frame = 0; frame < count; ++frame) {
            (*application)->update();
        }
    }

    /// Runs frames until the list has told something new.
    std::vector<std::string> nextEntries(Diary& diary)
    {
        // Returns at once, without running a frame, if entries are waiting already. A test
        // therefore has to take the answer to one request before it makes the next, or it would
        // mistake the one for the other.
        runUntil([&] { return !diary.entries.empty(); });
        return diary.take();
    }

    template <class Condition>
    void runUntil(Condition const& condition)
    {
        // A steady clock, so that setting the system time neither shortens nor prolongs the wait.
        auto const deadline = std::chrono::steady_clock::now() + std::chrono::seconds(60);
        while (!condition() && std::chrono::steady_clock::now() < deadline) {
            (*application)->update();
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
        // Asks the condition once more, so it must not have side effects. After a timeout this
        // notes a failure and the test continues.
        EXPECT_TRUE(condition());
    }

    /// Opened, with its first entry taken.
    KeyFrameList& open(std::string const& name, bool persisted, Qv::QvSmartPtr<Diary> const& diary)
    {
        // Keeping the handle here makes the returned reference last until lists is cleared, by the
        // test or by restart. Growth of the vector moves the handles, not the lists they point to.
        lists.push_back(manager().createKeyFrameList(name, persisted));
        lists.back()->registerListener(diary.get());
        nextEntries(*diary);
        return *lists.back();
    }

    // The request itself returns just the UUID. Frame and time come with the answer, which is why
    // the key frame is taken from the diary.
    KeyFrame save(KeyFrameList& list, Diary& diary)
    {
        QvUuid const uuid = list.saveKeyFrame();
        EXPECT_THAT(nextEntries(diary), ElementsAre("saved 0"));
        EXPECT_EQ(diary.saved.getUuid(), uuid);
        return diary.saved;
    }

    std::string readIndex()
    {
        // If there is no index the stream does not open, and the result is an empty string. The
        // test that kills a process relies on this in its first round.
        std::ifstream stream(folderOf("lessons").file("index").toNativePath(), std::ios::binary);
        return std::string(std::istreambuf_iterator<char>(stream), {});
    }

    QvPlatform::Directory folderOf(char const* list) { return folder.directory().directory(list); }

    /// The flow in the next frames.
    std::vector<double> record()
    {
        std::vector<double> flows;
        // With speed 5 and a flow of 100 the result is 105, 110, 115, 120, 125.
        for (int frame = 0; frame < 5; ++frame) {
            runFrames(1);
            flows.push_back(TestContent::pumpOf(pump.get()).flow.getValue());
        }
        return flows;
    }

    QvSim::QvContentID const plantID = QvSim::QvContentID::createFromUuid(QvUuid::createFromName("plant"));
    QvSim::QvContentID const pumpID = QvSim::QvContentID::createFromUuid(QvUuid::createFromName("pump"));
    // Declared before the application and so destroyed after it: the folder is still there while
    // the application shuts down.
    TemporaryFolder folder;
    std::optional<TestApplication> application;
    Qv::QvSmartPtr<QvSim::QvExtension> pump;
    std::vector<Qv::QvSmartPtr<KeyFrameList>> lists;
};

} // namespace

TEST_F(KeyFrameModuleTest, bringsValuesFrameAndTimeBack)
{
    for (bool const persisted : {false, true}) {
        Qv::QvSmartPtr<Diary> const diary(new Diary);
        KeyFrameList& list = open(persisted ? "disk" : "memory", persisted, diary);
        EXPECT_EQ(list.getStatus(), KeyFrameList::kValid);

        TestContent::pumpOf(pump.get()).speed = 5;
        TestContent::pumpOf(pump.get()).temperature = 80;
        KeyFrame const keyFrame = save(list, *diary);
        EXPECT_EQ(list.getKeyFrame(keyFrame.getUuid()).getFrame(), keyFrame.getFrame());
        // Leaves a distance between the saved frame and the recorded ones. Waiting for the answer
        // to the restore may run some frames, and the counter must not have passed start by then.
        runFrames(20);
        std::uint32_t const start = (*application)->getFrame();
        auto const flows = record();

        // Moves the values away from the saved ones, so that finding 5 and 80 again proves the
        // restore.
        TestContent::pumpOf(pump.get()).speed = 1;
        TestContent::pumpOf(pump.get()).temperature = 20;
        std::uint32_t const frame = (*application)->getFrame();
        EXPECT_GT(frame, keyFrame.getFrame());
        std::uint32_t restoredAt = 0;
        double restoredTime = -1;
        // Frame and time are read inside the callback, because later frames would move them on
        // before the test could look.
        auto const listener = manager().registerKeyFrameRestoredListener([&](auto const&, auto, auto const&) {
            restoredAt = (*application)->getFrame();
            restoredTime = (*application)->getSimulationTime();
        });
        list.restore(keyFrame);
        EXPECT_THAT(nextEntries(*diary), ElementsAre("restored 0"));
        EXPECT_EQ(restoredAt, keyFrame.getFrame());
        EXPECT_EQ(restoredTime, keyFrame.getTime());
        EXPECT_EQ(TestContent::pumpOf(pump.get()).speed.getValue(), 5);
        EXPECT_EQ(TestContent::pumpOf(pump.get()).temperature, 80);
        // The restore has set the frame counter back, so running up to start makes the second
        // recording begin at the same frame as the first.
        while ((*application)->getFrame() < start) {
            runFrames(1);
        }
        EXPECT_EQ(record(), flows) << "the same next frames as the first time";
    }
}

TEST_F(KeyFrameModuleTest, keepsPersistedListsForTheNextRun)
{
    Qv::QvSmartPtr<Diary> const diary(new Diary);
    KeyFrameList& list = open("lessons", true, diary);
    TestContent::pumpOf(pump.get()).speed = 5;
    KeyFrame const first = save(list, *diary);
    KeyFrame const second = save(list, *diary);
    list.remove(first);
    EXPECT_THAT(nextEntries(*diary), ElementsAre("removed 0"));
    EXPECT_THAT(list.getKeyFrames(), ElementsAre(second));

    restart();
    // Asks for a list in memory, but the files of the former run decide: the list is a persisted
    // one.
    KeyFrameList& again = open("lessons", false, diary);
    EXPECT_TRUE(again.isPersisted());
    ASSERT_THAT(again.getKeyFrames(), ElementsAre(second));
    EXPECT_EQ(again.getKeyFrames()[0].getTime(), second.getTime());
    again.restore(second);
    EXPECT_THAT(nextEntries(*diary), ElementsAre("restored 0"));
    // The pump was made anew by restart, so the 5 comes from the file.
    EXPECT_EQ(TestContent::pumpOf(pump.get()).speed.getValue(), 5);

    again.clear();
    EXPECT_THAT(nextEntries(*diary), ElementsAre("cleared"));
    // Clearing deletes the states but keeps the index, so the empty list still exists for a later
    // run.
    EXPECT_THAT(folderOf("lessons").files(), ElementsAre(folderOf("lessons").file("index")));
}

TEST_F(KeyFrameModuleTest, findsItsContentWhateverElseIsLoadedAndWhereverThatWasCopied)
{
    Qv::QvSmartPtr<Diary> const diary(new Diary);
    std::string const plant = "lines/first/plant";
    std::string const other = "other";
    std::string project = folderOf("project").toNativePath();
    writePlant(project + plant);
    writePlant(project + other);
    using Files = QvSim::QvSimulationFileManagerImpl;
    // Asks the application each time, because restart replaces it.
    auto const files = [&] { return Files::getFrom((*application)->getApplicationContext()); };
    auto const load = [&](std::string const& name) {
        return files()->loadObject(project + name, name, Files::Matrix::kIdentity);
    };
    auto const expectToRestore = [&](char const* list, QvSim::QvObject* loaded, KeyFrame const& keyFrame) {
        auto& content = TestContent::pumpOf(loaded->getExtension(0));
        // Anything but the saved 5, so that the 5 expected below has to come from the key frame.
        content.speed = 1;
        // Drops the handles and runs a frame, so that the list is opened anew and not just used
        // further.
        lists.clear();
        runFrames(1);
        open(list, true, diary).restore(keyFrame);
        EXPECT_THAT(nextEntries(*diary), ElementsAre("restored 0")) << list;
        EXPECT_EQ(content.speed.getValue(), 5) << list;
    };

    QvSim::QvObject* loaded = load(plant);
    TestContent::pumpOf(loaded->getExtension(0)).speed = 5;
    // Saved while the other object is not loaded yet. The restore that follows finds it loaded, so
    // additional content must not confuse the search.
    KeyFrame const alone = save(open("alone", true, diary), *diary);
    load(other);
    expectToRestore("alone", loaded, alone);
    KeyFrame const both = save(open("both", true, diary), *diary);

    // In this run, and in the next one.
    for (char const* const copy : {"copy", "other copy"}) {
        // The second copy is made from the first, since project moves along. File paths differ
        // from the saved ones each time, while the names given to load stay the same.
        std::filesystem::copy(project, folderOf(copy).toNativePath(), std::filesystem::copy_options::recursive);
        project = folderOf(copy).toNativePath();
        // A copy of the list, because the loop unloads the very objects it goes through.
        auto const former = files()->getAllObjects();
        for (auto const& object : former) {
            files()->unloadObject(object.object->getName());
        }
        // The other object stays unloaded here, so "both" is restored with a part of its content
        // missing.
        loaded = load(plant);
        expectToRestore("both", loaded, both);
        expectToRestore("alone", loaded, alone);
        restart();
        loaded = load(plant);
        load(other);
    }
    // The last round ended with a restart and both objects loaded, a combination the loop itself
    // does not check.
    expectToRestore("alone", loaded, alone);
}

/// Long lists would fill the memory.
TEST_F(KeyFrameModuleTest, letsGoOfStatesThatAreInFilesWhenTheContentChanges)
{
    Qv::QvSmartPtr<Diary> const diary(new Diary);
    KeyFrameList& list = open("lessons", true, diary);
    KeyFrame const keyFrame = save(list, *diary);
    (*application)->add(TestContent::makePump("other").get());
    runFrames(1);
    save(list, *diary); // When this is done, the former states are no longer in memory.
    // With the file gone, a restore could succeed only from a copy in memory. The answer 1 shows
    // that there is none left.
    QvPlatform::Filesystem::remove(folderOf("lessons").file(keyFrame.getUuid().toString()));
    list.restore(keyFrame);
    EXPECT_THAT(nextEntries(*diary), ElementsAre("restored 1"));
}

TEST_F(KeyFrameModuleTest, servesWheneverItsProcessIsTheMaster)
{
    using QvSim::eCommunicationModel;
    (*application)->_reset();
    (*application)->setCommunicationModel(eCommunicationModel::kSlave);
    auto const unanswered = manager().createKeyFrameList("slave", false);
    // In a slave nobody answers the request, so the status stays unknown however the frames go on.
    runFrames(2);
    EXPECT_EQ(unanswered->getStatus(), KeyFrameList::kUnknown);

    (*application)->setCommunicationModel(eCommunicationModel::kMaster);
    Qv::QvSmartPtr<Diary> const diary(new Diary);
    save(open("master", false, diary), *diary);

    // The master tells that it has joined: the earlier handle follows it, and forgets what a former master had.
    auto& events = *(*application)->getApplicationContext().getEventManager();
    // Made by hand, this event plays the answer of another master that saved a key frame in the
    // list "slave".
    KeyFrameEventData former;
    former.command = kKeyFrameSave;
    former.error = KeyFrameManager::kNoError;
    former.name = "slave";
    events.sendEvent(KeyFrameEvent, toEventData(former));
    // Has to be seen first: without a key frame in the handle, the empty list at the end would
    // prove nothing.
    runUntil([&] { return unanswered->getKeyFrames().size() == 1; });
    events.sendEvent(QvSim::QvApplication::kNewNetworkApplicationAddedEvent, QvSim::EventData() << 1u);
    runUntil([&] { return unanswered->getStatus() == KeyFrameList::kValid; });
    EXPECT_TRUE(unanswered->getKeyFrames().empty());
}

// A folder called index.temp stands in for the full disk, because it occupies the name under which
// a new index is written.
TEST_F(KeyFrameModuleTest, makesRoomOnAFullDisk)
{
    Qv::QvSmartPtr<Diary> const diary(new Diary);
    KeyFrameList& list = open("lessons", true, diary);
    KeyFrame const first = save(list, *diary);
    save(list, *diary);
    // There is no room for a new index as long as the state is there: the first attempt to write one fails.
    auto const takeRoom = [&] { QvPlatform::Filesystem::create(folderOf("lessons").directory("index.temp")); };
    takeRoom();
    list.remove(first);
    EXPECT_THAT(nextEntries(*diary), ElementsAre("removed 0"));
    // The index and the second state; the removed one had to make room.
    EXPECT_EQ(folderOf("lessons").files().size(), 2u);
    takeRoom();
    list.clear();
    EXPECT_THAT(nextEntries(*diary), ElementsAre("cleared"));
    // The size of an index without key frames. Other tests compare with it too.
    EXPECT_EQ(readIndex().size(), 8u);
    EXPECT_EQ(folderOf("lessons").files().size(), 1u);
}

TEST_F(KeyFrameModuleTest, writesStatesAsSoonAsThereIsRoom)
{
    Qv::QvSmartPtr<Diary> const diary(new Diary);
    KeyFrameList& list = open("lessons", true, diary);
    std::string const name = list.saveKeyFrame().toString();
    // Blocks the file of this one state. It has to come after the request, which yields the name,
    // and before the first frame that could answer it.
    QvPlatform::Filesystem::create(folderOf("lessons").directory(name + ".temp"));
    EXPECT_THAT(nextEntries(*diary), ElementsAre("saved 6"));
    EXPECT_FALSE(folderOf("lessons").file(name).exists());
    // The index does not name a state that has no file, so a later run would not find an entry
    // that cannot be restored.
    EXPECT_EQ(readIndex().size(), 8u);
    // This save succeeds, and the state that was kept back gets its file along with it.
    save(list, *diary);
    EXPECT_TRUE(folderOf("lessons").file(name).exists());
    EXPECT_GT(readIndex().size(), 8u);
}

TEST_F(KeyFrameModuleTest, saysWhyItRefuses)
{
    Qv::QvSmartPtr<Diary> const diary(new Diary);
    KeyFrameList& list = open("list", false, diary);
    // A key frame that this list has not saved: both requests are answered with 1, and nothing
    // else is told.
    list.restore(KeyFrame(QvUuid()));
    EXPECT_THAT(nextEntries(*diary), ElementsAre("restored 1"));
    list.remove(KeyFrame(QvUuid()));
    EXPECT_THAT(nextEntries(*diary), ElementsAre("removed 1"));

    KeyFrame const keyFrame = save(list, *diary);
    (*application)->_setApplicationMode(QvSim::eApplicationMode::kPlayback);
    // Playback refuses saving and restoring alike, even for a key frame that exists.
    list.saveKeyFrame();
    EXPECT_THAT(nextEntries(*diary), ElementsAre("saved 8"));
    list.restore(keyFrame);
    EXPECT_THAT(nextEntries(*diary), ElementsAre("restored 8"));
    (*application)->_setApplicationMode(QvSim::eApplicationMode::kSimulating);

    bool isGone = false;
    manager().removeKeyFramesList(
        "list", [&](auto error, auto const&) { isGone = error == 0; }, 0);
    // The handle outlives its list. It hears of the removal as status 4, and later requests
    // through it are answered with 2.
    EXPECT_THAT(nextEntries(*diary), ElementsAre("status 4"));
    EXPECT_TRUE(isGone);
    list.saveKeyFrame();
    EXPECT_THAT(nextEntries(*diary), ElementsAre("saved 2"));
}

TEST_F(KeyFrameModuleTest, tellsAllListenersWhenOneFails)
{
    // Inherits from Diary, so the callbacks it does not override keep writing entries as usual.
    struct Failing : Diary
    {
        void onKeyFrameSaved(KeyFrameList::eErrorCode, KeyFrame const&) override { Qv::LogError("No picture of it."); }

        void onCleared() override { Qv::LogError("Nothing to show."); }

        void onStatusChanged(KeyFrameList::eStatus) override { Qv::LogError("No colour for this one."); }
    };
    struct Paths : KeyFrameManager::Listener
    {
        void onKeyFrameListCreated(std::string const& name, bool) override { note(name); }

        void onGlobalPathChanged(std::string const&) override { note("path"); }

        void note(std::string const& what)
        {
            // Noted before the error is raised, so the call counts although the listener fails.
            heard.push_back(what);
            Qv::LogError("Nobody may hear of it.");
        }

        std::vector<std::string> heard;
    };
    // Two that both fail: whichever is told first, the other one shows whether the telling went
    // on.
    Qv::QvSmartPtr<Paths> const paths[] = {new Paths, new Paths};
    for (auto const& listener : paths) {
        manager().registerListener(listener.get());
    }
    lists.push_back(manager().createKeyFrameList("list", false));
    KeyFrameList& list = *lists.back();
    Qv::QvSmartPtr<Diary> const failing(new Failing);
    Qv::QvSmartPtr<Diary> const diary(new Diary);
    // Registered before the diary, so its failure would stand in the way if listeners are told in
    // this order.
    list.registerListener(failing.get());
    list.registerListener(diary.get());
    EXPECT_THAT(nextEntries(*diary), ElementsAre("status 1"));
    save(list, *diary);

    // One event with two messages, a new status and the clearing. The diary has to hear both, the
    // status first.
    ListEventData cleared;
    cleared.command = kListClear;
    cleared.status = KeyFrameList::kInvalidFolder;
    cleared.name = "list";
    (*application)->getApplicationContext().getEventManager()->sendEvent(KeyFrameListEvent, toEventData(cleared));
    EXPECT_THAT(nextEntries(*diary), ElementsAre("status 3", "cleared"));
    EXPECT_TRUE(list.getKeyFrames().empty());

    // The same path as before, yet the listeners are told again.
    manager().setGlobalPath(folder.directory().toNativePath());
    runFrames(1);
    for (auto const& listener : paths) {
        EXPECT_THAT(listener->heard, ElementsAre("list", "path"));
    }
}

TEST_F(KeyFrameModuleTest, listsAllListsAndFollowsAChangeOfTheirFolder)
{
    Qv::QvSmartPtr<Diary> const diary(new Diary);
    open("memory", false, diary);
    KeyFrameList const& list = open("disk", true, diary);
    // A folder without an index, which must not be taken for a list.
    folder.write("no list/file");

    auto const names = [&] {
        // Empty means that no answer has come yet, which differs from an answer without names.
        std::optional<std::vector<std::string>> answer;
        manager().getKeyFramesLists([&](auto, auto const& listed) { answer = listed; }, 0);
        runUntil([&] { return answer.has_value(); });
        return answer.value_or(std::vector<std::string>());
    };
    EXPECT_THAT(names(), UnorderedElementsAre("disk", "memory"));

    TemporaryFolder other;
    // A folder that does not exist is refused. The diary gets one entry further down, from the
    // valid change.
    EXPECT_FALSE(manager().setGlobalPath(other.directory().directory("missing").toNativePath()));
    EXPECT_TRUE(manager().setGlobalPath(other.directory().toNativePath()));
    // Both lists write into this diary, so the single entry also shows that the list in memory is
    // not affected by the change.
    EXPECT_THAT(nextEntries(*diary), ElementsAre("status 2"));
    EXPECT_TRUE(list.getKeyFrames().empty());
    EXPECT_THAT(names(), ElementsAre("memory"));
    // The change of folder leaves the files in the old one as they were.
    EXPECT_TRUE(folderOf("disk").file("index").exists());
}

TEST_F(KeyFrameModuleTest, tellsWhoeverWaitsForAnAnswerThatNeverComes)
{
    std::vector<int> errors;
    auto const note = [&](auto error, auto const&) { errors.push_back(error); };
    // Nobody answers for a list that does not exist.
    std::time_t const start = std::time(nullptr);
    manager().removeKeyFramesList("missing", note, 1);
    runUntil([&] { return !errors.empty(); });
    EXPECT_THAT(errors, ElementsAre(KeyFrameManager::kTimeout));
    // The clock counts whole seconds. Started at 10.9 it reads 10, so a reading of 11 could come
    // after a tenth of a second. Demanding 12 proves that more than one second has passed.
    EXPECT_GT(std::time(nullptr), start + 1);
}

TEST_F(KeyFrameModuleTest, touchesNothingOutsideItsOwnFiles)
{
    // A file of somebody else, in the folder that the list "lessons" will use further down.
    auto const kept = folder.write("lessons/notes.txt");
    auto const outside = folder.write("outside/file");
    QvPlatform::Filesystem::create(folderOf("lists"));
    manager().setGlobalPath(folderOf("lists").toNativePath());

    Qv::QvSmartPtr<Diary> const diary(new Diary);
    // Names that lead out of the folder, mean the folder itself, or lie deeper than one level.
    // "../outside" would hit the file written above.
    for (char const* const name : {"../outside", "", ".", "..", "a/b"}) {
        KeyFrameList& list = open(name, true, diary);
        EXPECT_EQ(list.getStatus(), KeyFrameList::kInvalidFolder) << name;
        list.saveKeyFrame();
        EXPECT_THAT(nextEntries(*diary), ElementsAre("saved 6")) << "kept in memory only";
        EXPECT_EQ(list.getKeyFrames().size(), 1u);
        // Must drop the list from memory without deleting what its name would point to on disk.
        manager().removeKeyFramesList(name);
        EXPECT_THAT(nextEntries(*diary), ElementsAre("status 4"));
    }
    EXPECT_TRUE(outside.exists());
    EXPECT_TRUE(folderOf("lists").files().empty());
    EXPECT_TRUE(folderOf("lists").directories().empty());

    manager().setGlobalPath(folder.directory().toNativePath());
    // The folder exists already and holds a foreign file, which does not hinder the list from
    // using it.
    save(open("lessons", true, diary), *diary);
    manager().removeKeyFramesList("lessons");
    // Waits, because the answer comes before the files are removed.
    runUntil([&] { return folderOf("lessons").files().size() == 1; });
    EXPECT_THAT(folderOf("lessons").files(), ElementsAre(kept));
}

TEST_F(KeyFrameModuleTest, setsADamagedIndexAside)
{
    Qv::QvSmartPtr<Diary> const diary(new Diary);
    KeyFrameList& list = open("lessons", true, diary);
    KeyFrame const first = save(list, *diary);
    save(list, *diary);
    auto const index = folderOf("lessons").file("index").toNativePath();
    std::string const whole = readIndex();

    // The number is how many key frames can still be read: whole ones in front of the damage
    // count. The last case overwrites bytes 4 to 7 with a huge value and leaves both key frames
    // intact, so both are expected.
    struct
    {
        std::string bytes;
        std::size_t keyFrames;
    } const cases[] = {
        {whole.substr(0, whole.size() - 1), 1}, // cut in the second one
        {whole.substr(0, 2), 0},
        {"other version" + whole, 0},
        {whole.substr(0, 4) + "\xff\xff\xff\x7f" + whole.substr(8), 2},
    };
    for (auto const& [bytes, keyFrames] : cases) {
        // Comes before the index is overwritten, so the list is read from the damaged file and not
        // from what the former application knew.
        restart();
        // The unnamed stream closes at the end of the statement, so the bytes are in the file
        // before the list is opened.
        std::ofstream(index, std::ios::binary) << bytes;
        RecordedLog const log;
        KeyFrameList& damaged = open("lessons", true, diary);
        EXPECT_EQ(damaged.getKeyFrames().size(), keyFrames);
        // Saving has to work after the damage. The bytes found at the start are kept unchanged
        // beside the new index, for whoever wants to rescue them.
        save(damaged, *diary);
        std::ifstream aside(index + ".bak", std::ios::binary);
        EXPECT_EQ(std::string(std::istreambuf_iterator<char>(aside), {}), bytes);
    }
}

TEST_F(KeyFrameModuleTest, answersWhenAStateIsDamagedOrTheContentFails)
{
    Qv::QvSmartPtr<Diary> const diary(new Diary);
    KeyFrame const keyFrame = save(open("lessons", true, diary), *diary);
    {
        // Set before the observer exists, so that the restore is what sets it off. The error
        // raised there turns into the answer 4.
        TestContent::pumpOf(pump.get()).speed = 5;
        auto const observer =
            TestContent::pumpOf(pump.get()).speed.addObserver([](double) { Qv::LogError("The pump is broken."); });
        lists.back()->restore(keyFrame);
        EXPECT_THAT(nextEntries(*diary), ElementsAre("restored 4"));
    }
    auto const file = folderOf("lessons").file(keyFrame.getUuid().toString()).toNativePath();
    // Half a state remains while the index is whole: the key frame is still listed, but restoring
    // it is answered with 1.
    std::filesystem::resize_file(file, std::filesystem::file_size(file) / 2);
    // Without a new application the state might still come from memory, and the damaged file would
    // not be read.
    restart();
    open("lessons", true, diary).restore(keyFrame);
    EXPECT_THAT(nextEntries(*diary), ElementsAre("restored 1"));
}

TEST_F(KeyFrameModuleTest, writesStatesWhileTheirContentGetsNewIDs)
{
    Qv::QvSmartPtr<Diary> const diary(new Diary);
    KeyFrameList& list = open("lessons", true, diary);
    for (int count = 0; count < 10; ++count) {
        // Does not wait for the answer, so the content gets its new IDs below while the state may
        // still be on its way to the file.
        list.saveKeyFrame();
        for (int change = 0; change < 10; ++change) {
            runFrames(1);
            pump->_setContentID(QvSim::QvContentID::createFromUuid(QvUuid()));
        }
        list.clear();
    }
    // The diary is not emptied in the loop, so it can be counted: one entry for each of the ten
    // rounds.
    runUntil([&] { return std::count(diary->entries.begin(), diary->entries.end(), "cleared") == 10; });
}

TEST_F(KeyFrameModuleTest, storesOneStateInAFileOfItsOwn)
{
    auto const file = folder.directory().file("state").toNativePath();
    TestContent::pumpOf(pump.get()).speed = 5;
    ASSERT_TRUE(manager().storeKeyFrameToFile(file));
    // No frame runs in this loop, so storing has to finish without the application's updates.
    while (manager().getStoredKeyFrameStatus() == KeyFrameManager::kStoreInProgress) {
        std::this_thread::yield();
    }
    EXPECT_EQ(manager().getStoredKeyFrameStatus(), KeyFrameManager::kStoreDone);

    // An existing file is not overwritten. Further down it still restores the speed of 5.
    EXPECT_FALSE(manager().storeKeyFrameToFile(file));
    EXPECT_EQ(manager().getStoredKeyFrameStatus(), KeyFrameManager::kStoreFileExists);
    EXPECT_FALSE(manager().storeKeyFrameToFile("state"));
    EXPECT_EQ(manager().getStoredKeyFrameStatus(), KeyFrameManager::kStorePathNotAbsolute);
    // The missing folder is not created; storing fails instead.
    EXPECT_FALSE(manager().storeKeyFrameToFile(folder.directory().file("missing/state").toNativePath()));
    EXPECT_EQ(manager().getStoredKeyFrameStatus(), KeyFrameManager::kStoreFailed);

    TestContent::pumpOf(pump.get()).speed = 1;
    EXPECT_FALSE(manager().restoreKeyFrameFromFile(folder.write("text", "no state").toNativePath()));
    EXPECT_TRUE(manager().restoreKeyFrameFromFile(file));
    // Holds without a frame in between: the restore is complete when the call returns.
    EXPECT_EQ(TestContent::pumpOf(pump.get()).speed.getValue(), 5);
}

TEST_F(KeyFrameModuleTest, restoresTheInternalKeyFrame)
{
    auto const send = [&](auto const&... values) {
        QvSim::EventData data;
        (data << ... << values);
        // Takes effect before the call returns, so the tests below can look at the values without
        // running a frame.
        QvSim::EventManagerInternal::sendEventLocallyImmediately(KeyFrameInternalEvent, data);
    };
    auto& content = TestContent::pumpOf(pump.get());
    // A restore would set the frame to 0, as the loop below shows. The frames run by the fixture
    // still count, so nothing was restored.
    send(int(kInternalRestore), 1); // nothing is captured yet
    EXPECT_GT((*application)->getFrame(), 0u);

    content.speed = 5;
    content.flow = 7;
    send(int(kInternalCapture));
    // Both rounds use the same capture, so restoring does not use it up.
    for (bool const all : {false, true}) {
        content.speed = 1;
        content.flow = 1;
        // Moves the frame counter off 0 and the flow from 1 to 2, so that both have something to
        // come back from.
        runFrames(1);
        // With the additional 1 the speed returns to 5 as well. Without it just the flow does, and
        // the speed stays 1.
        all ? send(int(kInternalRestore), 1) : send(int(kInternalRestore));
        EXPECT_EQ(content.flow.getValue(), 7);
        EXPECT_EQ(content.speed.getValue(), all ? 5 : 1);
        EXPECT_EQ((*application)->getFrame(), 0u);
        EXPECT_EQ((*application)->getSimulationTime(), 0);
    }
}

/// No test of its own: the next one runs it as a process and kills that.
TEST_F(KeyFrameModuleTest, DISABLED_savesUntilItIsKilled)
{
    // The folder of the test that started this process, in place of the fixture's own. The
    // variable has to be set.
    manager().setGlobalPath(std::getenv("KEY_FRAMES"));
    Qv::QvSmartPtr<Diary> const diary(new Diary);
    KeyFrameList& list = open("lessons", true, diary);
    for (;;) {
        list.saveKeyFrame();
        // From six key frames on the first one goes, so the kill can hit a removal as well as a
        // save.
        if (list.getKeyFrames().size() > 5) {
            list.remove(list.getKeyFrames()[0]);
        }
        runFrames(1);
    }
}

TEST_F(KeyFrameModuleTest, keepsTheOldListOrTheNewOneWhenItsProcessIsKilled)
{
    Qv::QvSmartPtr<Diary> const diary(new Diary);
    for (int round = 0; round < 20; ++round) {
        std::string const before = readIndex();
        pid_t const process = fork();
        if (process == 0) {
            prctl(PR_SET_PDEATHSIG, SIGKILL); // also when the test is killed itself
            // The environment survives execl, and so tells the new process which folder to use.
            setenv("KEY_FRAMES", folder.directory().toNativePath().c_str(), 1);
            std::freopen("/dev/null", "w", stdout);
            // Starts this same test program again. The filter matches just the disabled test
            // above, which needs the other flag to run at all.
            execl("/proc/self/exe", "keyframes", "--gtest_also_run_disabled_tests", "--gtest_filter=*UntilItIsKilled",
                nullptr);
            // Reached if execl fails. Leaves without running the exit handlers or flushing the
            // buffers copied from the parent.
            _exit(1);
        }
        // Waits until the other process has changed the index, so the kill does not come before
        // its first write.
        runUntil([&] { return readIndex() != before; });
        // From 0 to 57 ms over the rounds, so that the kill hits different moments of the writing.
        std::this_thread::sleep_for(std::chrono::milliseconds(3 * round));
        kill(process, SIGKILL);
        // Once this returns the process has ended, and nobody else changes the files that are read
        // next.
        waitpid(process, nullptr, 0);

        restart();
        KeyFrameList& list = open("lessons", true, diary);
        for (KeyFrame const& keyFrame : list.getKeyFrames()) {
            // A key frame in the index promises a whole state in its file, even if the process
            // died in the middle of its work.
            list.restore(keyFrame);
            EXPECT_THAT(nextEntries(*diary), ElementsAre("restored 0"));
        }
        EXPECT_FALSE(folderOf("lessons").file("index.bak").exists()) << "there was a damaged list";
    }
    // Makes sure that the loop above had something to restore.
    EXPECT_FALSE(lists.back()->getKeyFrames().empty());
}
