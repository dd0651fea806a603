/*
 * Plays a master and two slaves in one program and checks that a field which several of them
 * change ends with the same value everywhere. A call of set changes the field of one process; the
 * change event comes back through listenEvent and waits in a queue for each other process, while
 * writeFrame queues what the master holds for the slaves. Nothing arrives until a test has it
 * read, so the tests decide on the delays. The first test lets Decisions run through the orders
 * that make permits; the others spell out their own. startAnew has to come before each run,
 * because the processes live on between runs.
 */
#include "FieldOwnership.h"

#include "../application/TestApplication.h"
#include "FrameReader.h"
#include "FrameWriter.h"
#include "ReplicationContext.h"
#include "distribution/SlaveData.h"
#include "events/QvEventDispatcher.h"
#include "events/QvSimEventListener.h"
#include "extensions/QvInputOutputContainer.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <deque>
#include <iterator>
#include <memory>
#include <string>
#include <vector>

using namespace QvSim;

namespace {

/// The replication of one process, whose content is a single field.
struct Process
{
    // All three processes derive the same id from the name and differ only in the file, so the
    // extension of one stands for that of the others. The master adds the field to what its
    // FrameWriter writes, whereas a slave has FieldOwnership observe it.
    Process(QvContentSerialization::eNetworkMode mode, QvApplication* application, std::string const& file)
        : context(mode)
    {
        context.mApplication = application;
        auto id = QvContentID::createFromUuid(QvUuid::createFromName("pump"));
        id.setFile(file);
        extension->_setContentID(id);
        context.mExtensionHashMap->registerExtension(extension.get());
        flow = extension->addOutput("flow", QvData::Types::kIntegerType, QvExtension::kLastIndex);
        if (context.isMaster()) {
            fields._addField(*flow, context.keyOf(*flow), ReplicationReason::kFeedsOthers);
        } else {
            ownership->_addFieldObserver(flow, ReplicationReason::kFeedsOthers);
        }
        flow->addObserver([this](QvData::FieldBase const& field) { heard.push_back(field.toInteger()); });
    }

    ReplicationContext context;
    ReplicatedFields fields;
    std::shared_ptr<FieldOwnership> const ownership = std::make_shared<FieldOwnership>(context);
    FrameStatistics statistics{context};
    FrameReader reader{context, *ownership, statistics};
    FrameWriter writer{context, fields, statistics};
    Qv::QvSmartPtr<QvExtension> const extension{new QvExtension};
    QvData::FieldBase* flow = nullptr;
    std::vector<int> heard;
};

/// Tries all combinations of decisions, one after the other: a test runs once for each.
class Decisions
{
public:
    // Replays the recorded choice while there is one and otherwise records the first of count.
    // This needs a test that goes the same way after the same choices, or a recorded choice may
    // not fit count.
    std::size_t choose(std::size_t count)
    {
        if (m_next == m_made.size()) {
            m_made.push_back({0, count});
        }
        return m_made[m_next++].choice;
    }

    /// False when all combinations were tried.
    bool startNextWay()
    {
        m_next = 0;
        // Counts up like an odometer whose last wheel turns first: two decisions with two choices
        // each give 0 0, then 0 1, then 1 0, then 1 1. A decision that has used up its choices is
        // dropped and the one before it moves on, since what follows may then offer other counts.
        while (!m_made.empty() && ++m_made.back().choice == m_made.back().count) {
            m_made.pop_back();
        }
        return !m_made.empty();
    }

private:
    struct Decision
    {
        std::size_t choice;
        std::size_t count;
    };

    std::vector<Decision> m_made;
    std::size_t m_next = 0;
};

enum
{
    kMaster,
    kSlave,
    kOtherSlave,
    kProcesses
};

/// The first change of a case sets the field to 1, the next one to 2 and so on.
struct Change
{
    int process;
    /// The process makes the change only after it has received the one before.
    bool isAnswer = false;
};

/// A master and two slaves. Events and frames take as long as they like, but keep their order on the way from one
/// process to another one.
class FieldOwnershipTest : public testing::Test, private QvSimEventListener
{
protected:
    FieldOwnershipTest() { QvEventDispatcher::registerListener(FieldOwnership::kChangeEvent, this); }

    ~FieldOwnershipTest() override { QvEventDispatcher::unregisterListener(FieldOwnership::kChangeEvent, this); }

    /// Sets all processes back to 0, so long after the former changes that none of them counts any more.
    void startAnew()
    {
        for (int process = 0; process < kProcesses; ++process) {
            m_frames[process].clear();
            for (int sender = 0; sender < kProcesses; ++sender) {
                m_events[sender][process].clear();
                m_eventsRead[process][sender] = 0;
            }
        }
        constexpr int kLongAgo = 100000;
        m_processes[kMaster].context.mFrame += kLongAgo;
        set(kMaster, 0);
        writeFrame();
        readAllFrames();
        // Comes last, because setting the field back to 0 may itself be heard.
        for (Process& process : m_processes) {
            process.heard.clear();
        }
    }

    /// Makes the changes. The decisions say in which order processes change the field, and read events and frames.
    /// False for an order that need not be tested, because another one leads to the same.
    bool make(std::vector<Change> const& changes, Decisions& decisions)
    {
        // Three changes leave room for one frame at a time of the decisions' choosing, two changes
        // for two. This limits the number of ways.
        constexpr std::size_t kChangesAndFrames = 4;
        std::size_t made = 0;
        std::size_t frames = 0;
        std::vector<Step> former;
        Step last{};
        while (true) {
            std::vector<Step> steps = findSteps();
            // An answer waits for the value of the change before it, which equals the number of
            // changes made so far: the second change, for example, waits until its process shows
            // 1.
            if (made < changes.size() &&
                (!changes[made].isAnswer || valueOf(changes[made].process) == static_cast<int>(made))) {
                steps.push_back({changes[made].process, Step::kChange});
            }
            // Beyond the limit, a frame is written only when nothing else can happen and an answer
            // is still due, as it may wait for a value that only a frame brings.
            if (frames + changes.size() < kChangesAndFrames || (steps.empty() && made < changes.size())) {
                steps.push_back({kMaster, Step::kWriteFrame});
            }
            if (steps.empty()) {
                break;
            }
            // Two steps of different processes that are both possible lead to the same in either
            // order, so only the order with rising process numbers is kept. If kSlave and
            // kOtherSlave can each read an event, kOtherSlave first and kSlave next is dropped. A
            // step of a lower process still counts when it is not in former, because then the last
            // step made it possible.
            std::vector<Step> others;
            std::copy_if(steps.begin(), steps.end(), std::back_inserter(others), [&](Step const& step) {
                return step.process >= last.process || std::find(former.begin(), former.end(), step) == former.end();
            });
            if (others.empty()) {
                return false;
            }
            former = steps;
            last = others[decisions.choose(others.size())];
            switch (last.kind) {
            case Step::kChange:
                set(last.process, static_cast<int>(++made));
                break;
            case Step::kWriteFrame:
                ++frames;
                writeFrame();
                break;
            case Step::kReadFrame:
                readFrame(last.process);
                break;
            case Step::kReadEvent:
                readEvent(last.sender, last.process);
                break;
            }
        }
        writeFrame();
        readAllFrames();
        return true;
    }

    void set(int process, int value)
    {
        // Set before the change, because listenEvent takes the sender from it.
        m_changing = process;
        m_processes[process].flow->setValue(value);
        QvEventDispatcher::dispatchLocalEvents();
    }

    void writeFrame()
    {
        auto const frame = std::make_shared<Frame>();
        FrameWriter::Producers producers;
        m_processes[kMaster].writer.write(*frame, producers);
        std::copy_n(m_eventsRead[kMaster], kProcesses, frame->events);
        m_frames[kSlave].push_back(frame);
        m_frames[kOtherSlave].push_back(frame);
    }

    void readFrame(int process)
    {
        m_processes[process].reader.read(*m_frames[process].front());
        m_frames[process].pop_front();
    }

    // Reads without asking hasHeardWhatIsIn, so a test can show a process a frame ahead of an
    // event.
    void readAllFrames()
    {
        for (int process = 0; process < kProcesses; ++process) {
            while (!m_frames[process].empty()) {
                readFrame(process);
            }
        }
    }

    void missFrames(int process) { m_frames[process].clear(); }

    void readEvent(int from, int to)
    {
        m_processes[to].reader.readChange(m_events[from][to].front());
        m_events[from][to].pop_front();
        ++m_eventsRead[to][from];
    }

    /// The event comes from an older process, which writes no stamps.
    void readEventWithoutStamp(int from, int to)
    {
        QvSimEvent const& sent = m_events[from][to].front();
        // The stamp is the end of the data, so a smaller size cuts it off. sent refers to the
        // front of the queue, hence the pop comes after its last use.
        std::size_t const size = sent.constData().size() - sizeof(FieldOwnership::Stamp);
        m_processes[to].reader.readChange(QvSimEvent(sent.ID(), size, sent.constData().data()));
        m_events[from][to].pop_front();
    }

    Process& at(int process) { return m_processes[process]; }

    int valueOf(int process) const { return m_processes[process].flow->toInteger(); }

    std::vector<int> const& heardBy(int process) const { return m_processes[process].heard; }

private:
    /// What a process may do next.
    struct Step
    {
        enum Kind
        {
            kChange,
            kWriteFrame,
            kReadFrame,
            kReadEvent
        };

        int process;
        Kind kind;
        int sender = 0;

        bool operator==(Step const&) const = default;
    };

    std::vector<Step> findSteps() const
    {
        std::vector<Step> steps;
        for (int process = 0; process < kProcesses; ++process) {
            if (!m_frames[process].empty() && hasHeardWhatIsIn(*m_frames[process].front(), process)) {
                steps.push_back({process, Step::kReadFrame});
            }
            // Each sender has a queue of its own, so events of two senders may be read in either
            // order, but those of one only as they were sent.
            for (int sender = 0; sender < kProcesses; ++sender) {
                if (!m_events[sender][process].empty()) {
                    steps.push_back({process, Step::kReadEvent, sender});
                }
            }
        }
        return steps;
    }

    struct Frame : SlaveData
    {
        /// How many events of each process the master had read when it wrote the frame.
        int events[kProcesses];
    };

    void listenEvent(QvSimEvent const& event) override
    {
        for (int to = 0; to < kProcesses; ++to) {
            if (to != m_changing) {
                m_events[m_changing][to].push_back(event);
            }
        }
    }

    /// Slaves show frames with a delay: an event reaches them before the first frame that the master wrote after it.
    bool hasHeardWhatIsIn(Frame const& frame, int process) const
    {
        for (int from = 0; from < kProcesses; ++from) {
            // A process gets no events from itself, so its own count stays 0. Once the master has
            // read one event of kSlave, its frames say 1 for it, and without this exception kSlave
            // would never read them.
            if (from != process && m_eventsRead[process][from] < frame.events[from]) {
                return false;
            }
        }
        return true;
    }

    TestApplication m_application;
    Process m_processes[kProcesses]{{QvContentSerialization::kMaster, m_application.get(), "master"},
        {QvContentSerialization::kSlave, m_application.get(), "slave"},
        {QvContentSerialization::kSlave, m_application.get(), "other slave"}};
    int m_changing = kMaster;
    // Indexed by sender first and reader second; m_eventsRead is the other way round.
    std::deque<QvSimEvent> m_events[kProcesses][kProcesses];
    int m_eventsRead[kProcesses][kProcesses] = {};
    std::deque<std::shared_ptr<Frame>> m_frames[kProcesses];
};

} // namespace

TEST_F(FieldOwnershipTest, HoweverLongChangesTakeAllProcessesEndWithTheSame)
{
    struct Case
    {
        char const* name;
        std::vector<Change> changes;
    };
    std::vector<Case> const cases{{"a button that a slave presses and lets go", {{kSlave}, {kSlave, true}}},
        {"a lever that a slave moves", {{kSlave}, {kSlave, true}, {kSlave, true}}},
        {"the master answers a slave", {{kSlave}, {kMaster, true}, {kMaster, true}}},
        {"a slave answers the master", {{kMaster}, {kSlave, true}, {kMaster, true}}},
        {"two slaves in turn", {{kSlave}, {kOtherSlave, true}, {kSlave, true}}},
        {"two slaves at once", {{kSlave}, {kOtherSlave}, {kSlave}}},
        {"the master and a slave at once", {{kMaster}, {kSlave}, {kMaster}}},
        {"all at once", {{kSlave}, {kMaster}, {kOtherSlave}}}};
    for (Case const& test : cases) {
        SCOPED_TRACE(test.name);
        // The first change has nothing to answer and is skipped. If all others are answers, the
        // last value must win; of changes made at once any may win, as long as the processes
        // agree.
        bool const isOneAfterTheOther = std::all_of(
            test.changes.begin() + 1, test.changes.end(), [](Change const& change) { return change.isAnswer; });
        Decisions decisions;
        int ways = 0;
        do {
            startAnew();
            if (!make(test.changes, decisions)) {
                // In a do loop, continue goes on to the condition, so startNextWay still moves to
                // the next way.
                continue;
            }
            ++ways;
            for (int process = 0; process < kProcesses; ++process) {
                ASSERT_EQ(valueOf(process), valueOf(kMaster)) << process << " in way " << ways;
                if (isOneAfterTheOther) {
                    ASSERT_EQ(valueOf(process), static_cast<int>(test.changes.size())) << process << " in way " << ways;
                    // No process goes back to a value that was replaced.
                    ASSERT_TRUE(std::is_sorted(heardBy(process).begin(), heardBy(process).end()))
                        << process << " in way " << ways << testing::PrintToString(heardBy(process));
                }
            }
        } while (decisions.startNextWay());
    }
}

/// A process that is killed may have told some of the others only.
TEST_F(FieldOwnershipTest, WhatTheMasterNeverHearsDoesNotLast)
{
    startAnew();
    set(kSlave, 1);
    readEvent(kSlave, kOtherSlave);
    int frames = 0;
    // The master still holds 0, and its frames say so. Both slaves must give up the 1 in the end,
    // but not within the first hundred frames, since a change may take a while to reach the
    // master.
    for (; valueOf(kSlave) == 1 || valueOf(kOtherSlave) == 1; ++frames) {
        ASSERT_LT(frames, 1000);
        writeFrame();
        readAllFrames();
    }
    EXPECT_GT(frames, 100);
}

TEST_F(FieldOwnershipTest, WhatIsHeldSinceTheDaysOfAFormerMasterMayBeTakenOver)
{
    startAnew();
    at(kSlave).ownership->watchDevice(*at(kSlave).extension);
    int value = 0;
    // The next master may start with a higher frame number or with a lower one.
    for (std::uint32_t const distance : {1u << 30, 3u << 30}) {
        set(kSlave, ++value);
        readEvent(kSlave, kMaster);
        // As a signed difference in 32 bits, 1 << 30 is a step ahead, while 3 << 30 equals -(1 <<
        // 30), a step back.
        at(kMaster).context.mFrame += distance;
        writeFrame();
        readAllFrames();
        EXPECT_EQ(valueOf(kSlave), value);
        set(kOtherSlave, ++value);
        readEvent(kOtherSlave, kSlave);
        readEvent(kOtherSlave, kMaster);
        EXPECT_EQ(valueOf(kSlave), value);
    }
}

TEST_F(FieldOwnershipTest, WhoWasHeldUpKeepsWhatItChangesThen)
{
    startAnew();
    for (int frame = 0; frame < 1000; ++frame) {
        writeFrame();
    }
    // kOtherSlave moves on by 1000 frames, while kSlave stays at the one from startAnew. Its
    // change must count at both all the same.
    missFrames(kSlave);
    readAllFrames();
    set(kSlave, 1);
    readEvent(kSlave, kOtherSlave);
    writeFrame(); // The master has not heard of it yet.
    readAllFrames();
    EXPECT_EQ(valueOf(kSlave), 1);
    EXPECT_EQ(valueOf(kOtherSlave), 1);

    // A change that arrives late may be out of date.
    set(kSlave, 2);
    readEvent(kSlave, kMaster);
    readEvent(kSlave, kMaster);
    for (int frame = 0; frame < 1000; ++frame) {
        writeFrame();
    }
    set(kMaster, 3);
    // kOtherSlave misses the thousand frames with the 2, so the event for it comes as news, at a
    // time when the master already has 3. It may show 2 until the next frame puts it right.
    missFrames(kOtherSlave);
    readEvent(kSlave, kOtherSlave);
    EXPECT_EQ(valueOf(kOtherSlave), 2);
    writeFrame();
    readAllFrames();
    EXPECT_EQ(valueOf(kSlave), 3);
    EXPECT_EQ(valueOf(kOtherSlave), 3);
}

TEST_F(FieldOwnershipTest, ChangesWithoutStampsCountInTheOrderInWhichTheyCome)
{
    startAnew();
    // No stamp tells old from new here, and no frame is read in between, so each change has to
    // count as soon as it comes.
    for (int const value : {1, 2, 3}) {
        set(kSlave, value);
        readEventWithoutStamp(kSlave, kMaster);
        readEventWithoutStamp(kSlave, kOtherSlave);
        EXPECT_EQ(valueOf(kMaster), value);
        EXPECT_EQ(valueOf(kOtherSlave), value);
    }
}

/// The next frames were written before the master heard of the change.
TEST_F(FieldOwnershipTest, ChangesCountBeforeAProcessHasReadItsFirstFrame)
{
    struct Case
    {
        char const* name;
        std::vector<int> newcomers;
    };
    for (Case const& test : {Case{"a newcomer hears of a change", {kOtherSlave}}, Case{"a newcomer makes it", {kSlave}},
             Case{"both have just joined", {kSlave, kOtherSlave}}}) {
        SCOPED_TRACE(test.name);
        // Each master starts with a random frame number.
        for (std::uint32_t const masterFrame : {1000000000u, 3000000000u}) {
            // One number lies below 1 << 31 and one above, so that comparing frame numbers meets
            // both halves of the 32-bit range.
            at(kMaster).context.mFrame = masterFrame;
            startAnew();
            for (int const newcomer : test.newcomers) {
                // Set after startAnew, in which the slaves read a frame and so would be no
                // newcomers any more.
                at(newcomer).context.mFrame = ReplicationContext::kNoFrame;
            }
            set(kSlave, 1);
            readEvent(kSlave, kOtherSlave);
            for (int frame = 0; frame < 3; ++frame) {
                writeFrame();
                readAllFrames();
            }
            readEvent(kSlave, kMaster);
            writeFrame();
            readAllFrames();
            for (int process = 0; process < kProcesses; ++process) {
                // The 1 is heard exactly once, although three frames with the old 0 were read in
                // between. A process that fell back would have heard 1, 0, 1.
                EXPECT_EQ(heardBy(process), std::vector<int>{1}) << process;
            }
        }
    }
}
