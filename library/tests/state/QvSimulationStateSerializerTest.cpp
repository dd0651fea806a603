/*
 * Saves simulation states to files and streams, loads them again and checks that restoring brings
 * back the same values. The first test does so with a running application, whose module carries
 * hidden state, and compares the frames that follow. The others fill a state by hand and look at
 * the order of its entries, at content that has moved to another file, at sizes that promise too
 * much, at former versions and at files without a state. Save and load go through separate
 * serializers in most cases, so that nothing survives except by way of the file.
 */
#include "state/QvSimulationStateSerializer.h"

#include "../application/TestApplication.h"
#include "../objects/TestContent.h"
#include "Qv/QvConnection.h"
#include "RecordedLog.h"
#include "TemporaryFolder.h"
#include "application/QvSimulatorModule.h"
#include "archives/QvArchive.h"
#include "extensions/ISimulatorModule.h"
#include "extensions/QvInputOutputContainer.h"
#include "files/QvObjectSection.h"
#include "files/QvObjectSerializer.h"
#include "objects/IContent.h"
#include "state/QvExtensionState.h"
#include "state/QvSimulationStateSection.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <regex>
#include <sstream>
#include <vector>

namespace {

using namespace QvSim;
using namespace TestContent;
using QvPersistence::QvArchive;
using QvPersistence::QvFile;
using testing::ElementsAre;

/// Lets the flow of every pump swing. Each frame depends on the one before, and on a velocity that no field shows.
class Swing : public ISimulatorModule
{
public:
    explicit Swing(QvSimulatorModule* proxy)
        : ISimulatorModule(proxy, 0)
    {
    }

    void onExtensionAdded(QvExtension* extension) override
    {
        if (implementationAs<Pump>(extension)) {
            _addManagedExtension(extension);
        }
    }

    void onUpdate(eApplicationMode) override
    {
        double const step = getApplication()->getSimulationTimeStep();
        // The pumps share one velocity, so their order counts. With a step of 0.1 and flow, speed
        // and velocity at 0, the first pump raises the velocity to 0.1 and its flow to 0.01 plus
        // the time; the second raises them to 0.2 and 0.02 plus the time.
        for (auto const& extension : getModuleProxy()->getManagedExtensions()) {
            Pump& pump = pumpOf(extension.get());
            m_velocity += (1 - pump.flow.getValue() + pump.speed.getValue()) * step;
            pump.flow = pump.flow.getValue() + m_velocity * step + getApplication()->getSimulationTime();
        }
    }

    // Writes the eight bytes of the double as they are, so that not even the last digit is lost;
    // onStateRestore() must read just as many.
    void onStateSave(std::ostream& stream) override { stream.write(reinterpret_cast<char*>(&m_velocity), 8); }

    void onStateRestore(std::istream& stream) override { stream.read(reinterpret_cast<char*>(&m_velocity), 8); }

private:
    double m_velocity = 0;
};

/// What holds it is content, which the application captures.
class Plant : public Box, public IContent
{
public:
    using Box::Box;
    ~Plant() override = default;
};

class QvSimulationStateSerializerTest : public testing::Test
{
protected:
    QvSimulationStateSerializerTest()
    {
        // 0.1 has no exact binary form. The tests compare it for equality, so a text format must
        // write enough digits to get the same double back.
        m_state->setSimulationTime(0.1);
        m_state->setFrameNumber(7);
    }

    std::string path(char const* name) const { return m_folder.directory().file(name).toNativePath(); }

    // The flags choose the format: 0 is the default, eXml and eJson give text.
    bool save(std::string const& path, int flags = 0)
    {
        return QvSimulationStateSerializer(m_state.get()).save(path, flags, "");
    }

    // Returns null if loading fails. Otherwise the smart pointer keeps the state alive when the
    // serializer goes at the end of this function.
    static Qv::QvSmartPtr<QvSimulationState> load(std::string const& path)
    {
        QvSimulationStateSerializer serializer;
        return serializer.load(path, 0, "") ? serializer.getSimulationState() : nullptr;
    }

    TemporaryFolder m_folder;
    Qv::QvSmartPtr<QvSimulationState> m_state{new QvSimulationState};
};

TEST_F(QvSimulationStateSerializerTest, TheFramesAfterARestoredStateAreThoseOfTheFirstRun)
{
    TestApplication application;
    Qv::QvSmartPtr<QvObject> const plant(new QvObject);
    new Plant(plant.get());
    auto const first = makePump("first");
    auto const second = makePump("second");
    plant->add(second);
    plant->add(first);
    application->add(plant.get());
    // Passes the flow of the first pump on to the speed of the second, so the restored values also
    // have to agree with a connection that may write to them.
    Qv::QvConnection const pipe(&pumpOf(first.get()).flow, &pumpOf(second.get()).speed, false);
    // What the first pass sets off undoes a part of it.
    pumpOf(first.get()).size.addObserver([&](QvData::FieldBase const&) { pumpOf(second.get()).flow = 0.0; });
    auto* const node = new QvSimulatorModule(100, 100, 100);
    QvSmartInterface<ISimulatorModule> const module(new Swing(node));
    application->insertModule(module);

    auto const run = [&] {
        std::vector<double> values;
        for (int frame = 0; frame < 10; ++frame) {
            application->update();
            values.insert(values.end(), {pumpOf(first.get()).flow.getValue(), pumpOf(second.get()).flow.getValue(),
                                            pumpOf(second.get()).speed.getValue(), application->getSimulationTime()});
        }
        return values;
    };
    // Ten frames in advance, so that the saved state differs from the initial one and the velocity
    // is no longer 0.
    run();
    application->fillSimulationState(m_state);
    std::vector<double> const expected = run();
    // The frames must not repeat by themselves; otherwise the comparison after the restore would
    // prove nothing.
    EXPECT_NE(run(), expected);
    for (int const flags : {0, int(QvArchive::eXml)}) {
        ASSERT_TRUE(save(path("state"), flags));
        auto const state = load(path("state"));
        ASSERT_TRUE(state);
        // Moves size away from its saved value, so that restoring it is a change and can set off
        // the observer above, which puts the flow of the second pump to 0.
        pumpOf(first.get()).size = 2.0;
        // Time and frame are not set by restore(), and the module adds the time to each flow, so
        // they have to be set here.
        application->setSimulationTime(state->getSimulationTime());
        application->setFrame(state->getFrameNumber());
        state->restore();
        state->restorePositionsAndOutputs();
        EXPECT_EQ(run(), expected);
    }
}

TEST_F(QvSimulationStateSerializerTest, AFileKeepsTheStatesInTheirOrder)
{
    auto const late = makePump("late");
    auto const early = makePump("early");
    pumpOf(early.get()).speed = 2.0;
    for (QvExtension* const extension : {late.get(), early.get()}) {
        m_state->add(std::make_unique<QvExtensionState>(extension));
    }
    // A state without an extension must keep its place as well, and comes back with a null
    // pointer.
    m_state->add(std::make_unique<QvExtensionState>());
    // The states took their values when they were made, so these changes do not reach them. They
    // make it visible whether restore() writes anything.
    pumpOf(early.get()).speed = 0.0;
    pumpOf(early.get()).temperature = 0;
    for (int const flags : {0, int(QvArchive::eXml), int(QvArchive::eJson)}) {
        // Made anew for each format, so that it holds only the messages of this round.
        RecordedLog const log(Qv::eLogError);
        ASSERT_TRUE(save(path("state"), flags));
        EXPECT_EQ(QvFile::GetFileType(path("state")), QvFile::eSimulationState);
        auto const state = load(path("state"));
        ASSERT_TRUE(state);
        EXPECT_EQ(state->getSimulationTime(), 0.1);
        EXPECT_EQ(state->getFrameNumber(), 7u);
        std::vector<QvExtension*> extensions;
        for (auto const& extension : state->getExtensionStates()) {
            extensions.push_back(extension->getExtension());
        }
        EXPECT_THAT(extensions, ElementsAre(late.get(), early.get(), nullptr));

        // JSON has no place for the values, and says so.
        bool const hasValues = flags != QvArchive::eJson;
        EXPECT_EQ(log.messages().empty(), hasValues);
        state->restore();
        EXPECT_EQ(pumpOf(early.get()).speed.getValue(), hasValues ? 2.0 : 0.0);
        EXPECT_EQ(pumpOf(early.get()).temperature, hasValues ? 20 : 0);
        // Undoes the restore, so that the next format cannot pass on the values of this one.
        pumpOf(early.get()).speed = 0.0;
        pumpOf(early.get()).temperature = 0;
    }
}

TEST_F(QvSimulationStateSerializerTest, PartsOfAnInstanceAreFoundWhereverTheirDefinitionLies)
{
    auto const definition = makeBox("Tank");
    definition->add(makePump("Pump").get());
    auto const instance = definition->instantiate();
    pumpOf(instance->getExtension(0)).speed = 2.0;
    m_state->add(std::make_unique<QvExtensionState>(instance->getExtension(0)));
    ASSERT_TRUE(save(path("state")));

    QvContentID id = definition->getContentID();
    // The definition now counts as part of another file, while the saved state still refers to the
    // old place. After sync() the pump must be found all the same.
    id.setFile("scene");
    definition->_setContentID(id);
    ASSERT_TRUE(instance->sync());
    pumpOf(instance->getExtension(0)).speed = 0.0;
    load(path("state"))->restore();
    EXPECT_EQ(pumpOf(instance->getExtension(0)).speed.getValue(), 2.0);
}

TEST_F(QvSimulationStateSerializerTest, ContentIsFoundWhenItWasSavedToAnotherFileSince)
{
    auto const box = makeBox("Box");
    auto const pump = makePump("Pump");
    box->add(pump.get());
    ASSERT_TRUE(QvObjectSerializer(box.get()).save(path("box"), 0));
    // The state is to hold 5.0, taken between the two saves of the box; the 6.0 set later must
    // give way to it.
    pumpOf(pump.get()).speed = 5.0;
    m_state->add({pump.get()});
    ASSERT_TRUE(save(path("state")));
    ASSERT_TRUE(QvObjectSerializer(box.get()).save(path("other box"), 0));
    pumpOf(pump.get()).speed = 6.0;
    QvSimulationStateSerializer stored;
    ASSERT_TRUE(stored.load(path("state"), 0, ""));
    stored.getSimulationState()->restore();
    EXPECT_EQ(pumpOf(pump.get()).speed.getValue(), 5.0);
}

TEST_F(QvSimulationStateSerializerTest, SizesWithoutBytesTakeLittleMemory)
{
    for (int i = 0; i < 50; ++i) {
        m_state->add(std::make_unique<QvExtensionState>());
    }
    std::ostringstream written;
    // JSON, because there the sizes stand as text and can be changed without touching anything
    // else.
    ASSERT_TRUE(QvSimulationStateSerializer(m_state.get()).save(written, "x", QvArchive::eJson));
    std::istringstream stream(
        std::regex_replace(written.str(), std::regex("(FieldBufferSize|PluginDataSize)\" : 0"), "$1\" : 1000000000"));
    QvSimulationStateSerializer serializer;
    ASSERT_TRUE(serializer.load(stream, "x", 0));
    std::size_t bytes = 0;
    for (auto const& state : serializer.getSimulationState()->getExtensionStates()) {
        bytes += state->getFieldBufferSize() + state->getAdditionalData().size();
    }
    // More than 0 shows that the changed sizes were really read. The upper bound is 64 MiB for all
    // 50 states together, a little over 1.3 MB for each.
    EXPECT_GT(bytes, 0u);
    EXPECT_LT(bytes, 1u << 26);
}

TEST_F(QvSimulationStateSerializerTest, FormerVersionsHaveNoTime)
{
    std::ostringstream written;
    ASSERT_TRUE(QvSimulationStateSerializer(m_state.get()).save(written, "x", QvArchive::eXml));
    std::string text = written.str();
    // Removes everything from the time to the end of the state, and with it the frame number,
    // since the former versions had neither.
    text.erase(text.find("<SimulationTime>"), text.find("</SimulationState>") - text.find("<SimulationTime>"));
    auto const loadVersion = [&](char const* version) {
        std::string former = text;
        former.replace(former.find("620190903"), 9, version);
        std::istringstream stream(former);
        QvSimulationStateSerializer serializer;
        return serializer.load(stream, "x", 0) ? Qv::QvSmartPtr<QvSimulationState>(serializer.getSimulationState())
                                               : nullptr;
    };
    // The lowest version that is still read; one less is refused below. The missing time and frame
    // become 0 instead of the 0.1 and 7 of the fixture.
    auto const state = loadVersion("620150828");
    ASSERT_TRUE(state);
    EXPECT_EQ(state->getSimulationTime(), 0.0);
    EXPECT_EQ(state->getFrameNumber(), 0u);

    // Begins only after the successful load, so that the single message can come from nothing but
    // the refusal.
    RecordedLog const log(Qv::eLogError);
    EXPECT_FALSE(loadVersion("620150827"));
    ASSERT_EQ(log.messages().size(), 1u);
    EXPECT_EQ(log.messages()[0].text, "This file is too old to be readable.\n");
}

TEST_F(QvSimulationStateSerializerTest, OnlyAStateIsLoaded)
{
    ASSERT_TRUE(save(path("state")));
    ASSERT_TRUE(QvObjectSerializer(makeBox("box").get()).save(path("object"), 0));
    // Saving without a state succeeds; it is only the loading of such a file that fails.
    ASSERT_TRUE(QvSimulationStateSerializer().save(path("empty"), 0, ""));
    for (char const* const name : {"object", "empty", "missing"}) {
        QvSimulationStateSerializer serializer;
        // Loads a good state first: a failed load must drop it, lest the caller take the former
        // state for the new one.
        ASSERT_TRUE(serializer.load(path("state"), 0, ""));
        EXPECT_FALSE(serializer.load(path(name), 0, "")) << name;
        EXPECT_EQ(serializer.getSimulationState(), nullptr) << name;
    }
}

TEST_F(QvSimulationStateSerializerTest, TheStateStandsBeforeTheOtherSectionsOfTheFile)
{
    Qv::QvSmartPtr<QvFile> const file(new QvFile);
    auto* const other = new QvObjectSection(makeBox("box").get());
    file->addSection(other);
    QvSimulationStateSerializer serializer(file.get());
    // The file has a section, but none with a state, and that is what makes a serializer valid.
    EXPECT_FALSE(serializer.isValid());
    serializer.setSimulationState(m_state.get());
    ASSERT_TRUE(serializer.save(path("state"), 0, ""));
    // The second save must use the section of the first again; if it added another, there would be
    // three below.
    ASSERT_TRUE(serializer.save(path("state"), 0, ""));
    ASSERT_EQ(file->getSections().size(), 2u);
    // The other section was there first but now comes second, so the state has been put before it.
    EXPECT_EQ(file->getSections()[1], other);
    EXPECT_TRUE(load(path("state")));
}

} // namespace
