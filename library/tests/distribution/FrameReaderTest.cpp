/*
 * Checks what a slave makes of the frames of a master when the two do not match or when something
 * goes wrong on the way. The tests build content on m_master and m_slave, let a frame go from one
 * to the other, and look at the fields of the slave. Between frames they add and remove extensions
 * and fields or change values on the slave, and some let observers or producers throw. exchange
 * does both halves of the transfer at once; the last two tests save and restore the state
 * themselves, so that they can alter a frame before it is read.
 */
#include "QvData/ExtensionField.h"
#include "QvData/Vector.h"
#include "RecordedLog.h"
#include "TwinContent.h"
#include "application/ISlaveDataProducer.h"
#include "distribution/UnownedChanges.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <memory>
#include <stdexcept>
#include <string>
#include <vector>

using namespace QvData;
using namespace QvSim;

namespace {

class FrameReaderTest : public testing::Test
{
protected:
    void exchange() { transfer(m_master, m_slave); }

    TestApplication m_application;
    Side m_master{QvContentSerialization::kMaster, m_application.get()};
    Side m_slave{QvContentSerialization::kSlave, m_application.get()};
};

template <class T>
Vector<T>& addVector(Side& side, QvExtension& extension, char const* name)
{
    auto* const vector = new Vector<T>(name, extension.getOutputContainer());
    vector->_setDeletable(true);
    // Three items on both sides, so that the vectors of the test below differ only in the type of
    // their items.
    vector->resize(3);
    side.connect(*vector);
    return *vector;
}

} // namespace

TEST_F(FrameReaderTest, WhatASlaveLacksKeepsNothingElseFromIt)
{
    QvExtension& source = m_master.add("pump");
    QvExtension& target = m_slave.add("pump");
    // The same name stands for a string on the master and for an integer on the slave, so the
    // value cannot simply be taken over.
    m_master.addFeeding(source, "other type", Types::kStringType).setValue("text");
    m_slave.addFeeding(target, "other type", Types::kIntegerType);
    addVector<double>(m_master, source, "other items");
    addVector<int>(m_slave, target, "other items");
    // Only the master has this field and the extension in the next line. The slave has to pass
    // over them without losing the fields that both sides share.
    m_master.addFeeding(source, "missing", Types::kTransformType);
    m_master.addFeeding(m_master.add("nowhere else"), "flow", Types::kIntegerType);
    std::vector<std::pair<FieldBase*, FieldBase*>> common;
    // More than one byte can count.
    for (int i = 0; i < 300; ++i) {
        std::string const name = "common" + std::to_string(i);
        common.emplace_back(&m_master.addFeeding(source, name.c_str(), Types::kIntegerType),
            &m_slave.addFeeding(target, name.c_str(), Types::kIntegerType));
    }
    for (int frame = 1; frame < 4; ++frame) {
        for (auto const& [sent, received] : common) {
            sent->setValue(frame);
        }
        exchange();
        for (auto const& [sent, received] : common) {
            EXPECT_EQ(received->toInteger(), frame);
        }
    }
    // The missing field is found when it comes, though it feeds nothing here, and in an extension that may have the
    // address of the former one.
    m_slave.dispatcher->removeExtension(&target);
    QvExtension& next = m_slave.add("pump");
    // The new extension has been given none of the sent fields when this frame is read, so the
    // slave finds nothing to put the values in.
    exchange();
    next.getFieldsContainer()->_setApplicationContext(m_application->getApplicationContext());
    next.getFieldsContainer()->_incrementManageCount();
    source.getOutput("missing").setValue(
        Qv::QvTransform(QvMath::Matrix44T<double>::multiply(QvMath::Matrix44T<double>(), 2)));
    FieldBase const& late = *next.addOutput("missing", Types::kTransformType, QvExtension::kLastIndex);
    m_application->update();
    exchange();
    EXPECT_TRUE(late.isEqual(source.getOutput("missing")));
}

TEST_F(FrameReaderTest, ExtensionsComeAndGoBetweenTheOthers)
{
    std::vector<std::string> const names{"a", "b", "c", "d", "e", "f"};
    auto const addTo = [](Side& side, std::string const& name) {
        QvExtension& extension = side.add(name);
        side.addFeeding(extension, "flow", Types::kIntegerType);
        // This one is there to be removed later, so that an extension stays but has different
        // fields on the two sides.
        side.addFeeding(extension, "spare", Types::kIntegerType);
    };
    auto const find = [](Side const& side, std::string const& name) -> QvExtension* {
        for (QvExtension* const extension : side.dispatcher->getAllExtensions()) {
            if (extension->getName() == name) {
                return extension;
            }
        }
        return nullptr;
    };
    int value = 0;
    auto const expectFollowing = [&] {
        ++value;
        for (QvExtension* const extension : m_master.dispatcher->getAllExtensions()) {
            extension->getOutput("flow").setValue(value);
        }
        exchange();
        for (std::string const& name : names) {
            QvExtension const* const received = find(m_slave, name);
            if (received && find(m_master, name)) {
                EXPECT_EQ(received->getOutput("flow").toInteger(), value) << name;
            }
        }
    };
    for (std::string const& name : names) {
        // Each extension exists on the master alone for one frame before the slave gets it too,
        // and those already on both sides must not suffer from that.
        addTo(m_master, name);
        expectFollowing();
        addTo(m_slave, name);
        expectFollowing();
    }
    // First the master loses something and then the slave, with a frame after each step: the
    // extensions c and a, then a field of d.
    for (Side* const side : {&m_master, &m_slave}) {
        for (char const* const name : {"c", "a"}) {
            side->dispatcher->removeExtension(find(*side, name));
            expectFollowing();
        }
        find(*side, "d")->removeOutput("spare");
        expectFollowing();
    }
    addTo(m_master, "a");
    addTo(m_slave, "a");
    expectFollowing();
}

TEST_F(FrameReaderTest, AFrameLikeTheLastOneBringsBackWhatHasChangedHere)
{
    // The master never changes this again, so each frame repeats the 5. The slave has to notice
    // that its own field no longer matches, although the frame brings nothing new.
    m_master.addFeeding(m_master.add("pump"), "flow", Types::kIntegerType).setValue(5);
    QvExtension* pump = &m_slave.add("pump");
    FieldBase* flow = &m_slave.addFeeding(*pump, "flow", Types::kIntegerType);
    struct Case
    {
        char const* name;
        std::function<void()> change;
    };
    std::vector<Case> const cases{{"nobody has decided on the change",
                                      [&] {
                                          UnownedChanges const scope;
                                          flow->setValue(9);
                                      }},
        {"no observer hears of it, as nobody manages the extension",
            [&] {
                flow->_setApplicationModeIsEditing(false);
                flow->setValue(9);
            }},
        {"another field stands there",
            [&] {
                pump->removeOutput("flow");
                // The new field starts without the 5. flow has to follow it, because the checks
                // and the next cases go through this pointer.
                flow = &m_slave.addFeeding(*pump, "flow", Types::kIntegerType);
            }},
        {"another extension stands there",
            [&] {
                m_slave.dispatcher->removeExtension(pump);
                pump = &m_slave.add("pump");
                flow = &m_slave.addFeeding(*pump, "flow", Types::kIntegerType);
            }},
        {"a recording is played", [&] {
             // At first the slave keeps its own 9 against the frame, and only playback makes it
             // give way. This case stands last, since nothing sets the mode back.
             flow->setValue(9);
             exchange();
             EXPECT_EQ(flow->toInteger(), 9);
             m_application->_setApplicationMode(eApplicationMode::kPlayback);
         }}};
    for (Case const& test : cases) {
        exchange();
        EXPECT_EQ(flow->toInteger(), 5);
        test.change();
        EXPECT_NE(flow->toInteger(), 5) << test.name;
        exchange();
        EXPECT_EQ(flow->toInteger(), 5) << test.name;
    }
}

/// Runs with the same values must go the same way, wherever the fields lie in memory.
TEST_F(FrameReaderTest, ValuesArriveInTheOrderOfTheFields)
{
    QvExtension& source = m_master.add("pump");
    QvExtension& target = m_slave.add("pump");
    std::vector<int> received;
    // Later fields lie at lower addresses as well as at higher ones.
    std::vector<std::unique_ptr<FieldBase>> spare;
    for (int i = 0; i < 40; ++i) {
        spare.push_back(std::make_unique<Field<int>>("spare", nullptr));
    }
    for (int i = 0; i < 20; ++i) {
        std::string const name = "flow" + std::to_string(i);
        // Counts from 1, because a 0 would change nothing in a new field and its observer would
        // stay silent.
        m_master.addFeeding(source, name.c_str(), Types::kIntegerType).setValue(i + 1);
        // A spare field is freed before each field of the target is made, so the new one may take
        // its place in memory. The index jumps about: with i = 1 it is 7 % 39 = 7, with i = 5 it
        // is 35 % 35 = 0.
        spare.erase(spare.begin() + (i * 7) % spare.size());
        m_slave.addFeeding(target, name.c_str(), Types::kIntegerType).addObserver([&, i](FieldBase const&) {
            received.push_back(i);
        });
    }
    exchange();
    ASSERT_EQ(received.size(), 20u);
    EXPECT_TRUE(std::is_sorted(received.begin(), received.end()));
}

TEST_F(FrameReaderTest, APointerFollowsWhatItsFunctionSays)
{
    QvExtension* wanted = nullptr;
    QvExtension* const ships[] = {&m_master.add("first ship"), &m_master.add("second ship")};
    Field<QvExtension*>* pointers[2];
    for (Side* const side : {&m_master, &m_slave}) {
        FieldBase& pointer = side->addFeeding(side->add("radar"), "target", Types::kExtensionType);
        pointers[side == &m_slave] = &static_cast<Field<QvExtension*>&>(pointer);
    }
    m_slave.add("first ship");
    m_slave.add("second ship");
    // Nobody sets the pointer on the master: its value comes from the function, which looks at
    // wanted whenever it is called.
    pointers[0]->setValueFunction([&] { return wanted; });
    for (QvExtension* const next : {ships[0], ships[1], static_cast<QvExtension*>(nullptr), ships[0]}) {
        wanted = next;
        exchange();
        QvExtension const* const shown = pointers[1]->getValue();
        // The two sides have extensions of their own, so names are compared and not addresses.
        EXPECT_EQ(shown ? shown->getName() : "nothing", wanted ? wanted->getName() : "nothing");
    }
}

TEST_F(FrameReaderTest, ObserversMayEndWhatIsBeingRead)
{
    QvExtension& source = m_master.add("pump");
    QvExtension& target = m_slave.add("pump");
    std::function<void()> react;
    int received = 0;
    for (char const* const name : {"a", "b", "c"}) {
        m_master.addFeeding(source, name, Types::kIntegerType);
        m_slave.addFeeding(target, name, Types::kIntegerType).addObserver([&](FieldBase const&) {
            ++received;
            if (react) {
                // Emptied before the call, so that just the first observer to fire reacts, and
                // only once.
                std::exchange(react, nullptr)();
            }
        });
    }
    int value = 0;
    // Arms a reaction for the next frame and gives a, b and c a new value, without which their
    // observers would not be called.
    auto const change = [&](std::function<void()> reaction) {
        received = 0;
        react = std::move(reaction);
        ++value;
        for (char const* const name : {"a", "b", "c"}) {
            source.getOutput(name).setValue(value);
        }
    };
    m_master.addFeeding(source, "text", Types::kStringType).setValue("new");
    m_slave.addFeeding(target, "text", Types::kStringType).addObserver([&](FieldBase const&) {
        throw std::runtime_error("an observer fails");
    });
    QvExtension& last = m_slave.add("valve");
    m_master.addFeeding(m_master.add("valve"), "flow", Types::kIntegerType).setValue(5);
    m_slave.addFeeding(last, "flow", Types::kIntegerType);
    // Two observers throw during this frame, this one and that of the text. The other fields must
    // arrive nevertheless, among them the one of valve, and a runtime_error still has to come out
    // of exchange.
    change([] { throw std::runtime_error("another one fails"); });
    EXPECT_THROW(exchange(), std::runtime_error);
    EXPECT_EQ(received, 3);
    EXPECT_EQ(last.getOutput("flow").toInteger(), 5);
    exchange();
    EXPECT_EQ(received, 3);

    change([&] {
        target.removeOutput("b");
        target.removeOutput("c");
    });
    exchange();
    // Whichever of the three fires first removes b and c, and they may have been reported before
    // or may even be the one that is firing. So up to three calls are fine.
    EXPECT_LE(received, 3);

    change([&] { m_slave.dispatcher->removeExtension(&target); });
    exchange();
    // The whole extension goes with the first call, so the other two fields must not be reported
    // any more.
    EXPECT_EQ(received, 1);

    QvExtension& next = m_slave.add("pump");
    m_slave.addFeeding(next, "a", Types::kIntegerType).addObserver([&](FieldBase const&) {
        m_slave.serialization->setContent(nullptr, nullptr);
        m_slave.serialization = nullptr;
    });
    // Keeps the serialization alive until its own frame is done, as the observer drops the side's
    // reference in the middle of reading.
    auto const held = m_slave.serialization;
    change(nullptr);
    exchange();
    EXPECT_FALSE(m_slave.serialization);
}

TEST_F(FrameReaderTest, AnExtensionMayEndBeforeItsMissingFieldsAreLookedFor)
{
    QvExtension& source = m_master.add("pump");
    QvExtension* target = &m_slave.add("pump");
    // Only the master has this field, so the slave has to look for it in an extension that an
    // observer may have removed by then.
    m_master.addFeeding(source, "missing", Types::kStringType);
    // The hashes of the names give the order: some come before the missing one.
    for (int i = 0; i < 20; ++i) {
        std::string const name = "text" + std::to_string(i);
        m_master.addFeeding(source, name.c_str(), Types::kStringType).setValue("new");
        m_slave.addFeeding(*target, name.c_str(), Types::kStringType).addObserver([&](FieldBase const&) {
            m_slave.dispatcher->removeExtension(std::exchange(target, nullptr));
        });
    }
    exchange();
    EXPECT_FALSE(target);
    exchange();
}

TEST_F(FrameReaderTest, ProducersSendWhatTheyLike)
{
    struct Producer : IExtension, ISlaveDataProducer
    {
        explicit Producer(QvExtension* proxy)
            : IExtension(proxy, 0)
            , ISlaveDataProducer(proxy)
        {
        }

        void publishSlaveData(std::ostream& stream) override
        {
            // Writes before it fails, so a part of the data is already in the stream when the
            // exception comes.
            stream << text;
            if (text == "fails") {
                throw std::runtime_error("no data");
            }
        }

        void receiveSlaveData(std::istream& stream) override
        {
            // Reads to the end of the stream, as the texts contain no null character. If the
            // stream went on into the data of the next producer, the text would show it.
            std::getline(stream, text, '\0');
            if (text == "unwanted") {
                // Not derived from std::exception, so the log can give no reason, unlike with the
                // runtime_error above.
                throw 1;
            }
        }

        std::string text;
    };

    std::vector<Producer*> sent;
    std::vector<Producer*> received;
    for (char const* const text : {"first", "fails", "unwanted", "unknown", "last"}) {
        Qv::QvSmartPtr<QvExtension> const source(new QvExtension);
        sent.push_back(new Producer(source.get()));
        sent.back()->text = text;
        m_master.add(source, text);
        // The slave gets no counterpart of unknown, so received has four entries, and its index 1
        // is the one that fails.
        if (sent.back()->text != "unknown") {
            Qv::QvSmartPtr<QvExtension> const target(new QvExtension);
            received.push_back(new Producer(target.get()));
            m_slave.add(target, text);
        }
    }
    std::vector<std::string> warnings;
    {
        RecordedLog const log(Qv::eLogWarn);
        exchange();
        exchange();
        for (auto const& message : log.messages()) {
            warnings.push_back(message.text);
        }
    }
    EXPECT_EQ(received.front()->text, "first");
    // What the failing producer had already written is not passed on.
    EXPECT_EQ(received[1]->text, "");
    EXPECT_EQ(received.back()->text, "last");
    std::string const publishFault = "ISlaveDataProducer: fatal error in 'fails' publishSlaveData() [no data]\n";
    std::string const receiveFault = "ISlaveDataProducer: unhandled exception in 'unwanted' receiveSlaveData()\n";
    // An unknown producer is reported with the first frame only.
    EXPECT_EQ(warnings, (std::vector{publishFault, receiveFault,
                            std::string("QvContentSerialization: received data for an unkown ISlaveDataProducer."),
                            publishFault, receiveFault}));
}

TEST_F(FrameReaderTest, AForeignVersionIsLeftAloneAndReportedOnce)
{
    FieldBase& sent = m_master.addFeeding(m_master.add("pump"), "flow", Types::kIntegerType);
    FieldBase const& received = m_slave.addFeeding(m_slave.add("pump"), "flow", Types::kIntegerType);
    sent.setValue(5);
    SlaveData frame;
    m_master.serialization->saveContentState(frame);
    std::string payload(frame.mExtensionsBuffer.c_str(), frame.mExtensionsBytes);
    // The first byte stands for the version. The size stays as it was, so mExtensionsBytes still
    // fits.
    payload[0] = 1;
    frame.mExtensionsBuffer.assign(payload.data(), payload.size());
    RecordedLog const log(Qv::eLogWarn);
    m_slave.serialization->restoreContentState(frame);
    m_slave.serialization->restoreContentState(frame);
    EXPECT_EQ(log.messages().size(), 1u);
    EXPECT_EQ(received.toInteger(), 0);
}

TEST_F(FrameReaderTest, CutFramesOfAnotherShapeAreFollowedByWholeOnes)
{
    QvExtension& source = m_master.add("pump");
    QvExtension& target = m_slave.add("pump");
    for (char const* const name : {"a", "b", "c"}) {
        m_master.addFeeding(source, name, Types::kIntegerType);
        m_slave.addFeeding(target, name, Types::kIntegerType);
    }
    // Holds a, b and c, all with 0, and serves again and again to bring the slave back to that
    // state.
    SlaveData whole;
    m_master.serialization->saveContentState(whole);
    source.removeOutput("a");
    source.removeOutput("c");
    SlaveData cut;
    auto const expectNoHarm = [&] {
        // Cuts the frame after 0 bytes, after 1 byte and so on up to its full size, and ends once
        // length exceeds that size. As b is set to length, a frame of 40 bytes would be cut with
        // the values 0 to 40 in turn, and a value left from another round would stand out.
        for (int length = 0;; ++length) {
            source.getOutput("b").setValue(length);
            m_master.serialization->saveContentState(cut);
            if (cut.mExtensionsBytes < static_cast<std::uint64_t>(length)) {
                break;
            }
            m_slave.serialization->restoreContentState(whole);
            EXPECT_EQ(target.getOutput("b").toInteger(), 0);
            // Makes the frame look shorter, while its bytes stay in the buffer. The true size is
            // kept, so that the same frame can be read whole afterwards.
            std::uint64_t const size = std::exchange(cut.mExtensionsBytes, length);
            m_slave.serialization->restoreContentState(cut);
            int const value = target.getOutput("b").toInteger();
            // A cut frame gives b either nothing or its full value, never a part of it.
            EXPECT_TRUE(value == 0 || value == length) << value;
            cut.mExtensionsBytes = size;
            m_slave.serialization->restoreContentState(cut);
            EXPECT_EQ(target.getOutput("b").toInteger(), length);
            EXPECT_EQ(target.getOutput("a").toInteger() + target.getOutput("c").toInteger(), 0);
        }
    };
    expectNoHarm();
    // As many fields as the whole frame has.
    for (char const* const name : {"d", "e"}) {
        // With b, d and e the frame has three fields, like the one with a, b and c, so their
        // number no longer tells the two shapes apart. The slave has neither d nor e.
        m_master.addFeeding(source, name, Types::kIntegerType);
    }
    expectNoHarm();
}
