/*
 * Captures the values of extensions in a simulation state, changes the live objects, and checks
 * what a restore brings back, in which order and under which conditions. Prioritized sets its own
 * place in the order, ManyPumps starts with 200 pumps that are already captured, and
 * ConfiguredContent has a box whose configuration refers to two pumps. The usual path is add(), a
 * change to the live fields, restore() and a comparison. The tests own the extensions, not the
 * state, so an extension can go while the state stays.
 */
#include "state/QvSimulationState.h"

#include "../objects/TestContent.h"
#include "RecordedLog.h"
#include "extensions/IExtensionState.h"
#include "extensions/QvInputOutputContainer.h"
#include "extensions/RegisterType.h"
#include "modules/Configuration.h"
#include "objects/QvContentRegistry.h"
#include "state/QvExtensionState.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <functional>
#include <stdexcept>
#include <thread>

namespace {

using namespace QvSim;
using namespace TestContent;
using QvContent::Configuration;
using QvContent::eConfigurationAction;
using testing::ElementsAre;

// A pump that picks its own restore priority and notes which thread captured it.
class Prioritized : public Pump, public IExtensionState
{
public:
    Prioritized(QvExtension* proxy, int priority)
        : Pump(proxy)
        , m_priority(priority)
    {
    }

    ~Prioritized() override = default;

    // Writes nothing to the stream; the thread id is the trace that the test looks at.
    void onStateSave(std::ostream&) override { captureThread = std::this_thread::get_id(); }

    int getRestoreStatePriority() const override { return m_priority; }

    std::thread::id captureThread;

private:
    int m_priority;
};

// No pointer to the implementation is kept here: it is reached through its proxy later, as
// implementationAs() does below.
Qv::QvSmartPtr<QvExtension> makePrioritized(int priority)
{
    Qv::QvSmartPtr<QvExtension> extension(new QvExtension);
    new Prioritized(extension.get(), priority);
    return extension;
}

// Turns the states into plain extension pointers, in the order the state holds them. The pointers
// are borrowed, so the owners have to outlive the comparison.
std::vector<QvExtension*> restoreOrder(QvSimulationState const& state)
{
    std::vector<QvExtension*> extensions;
    for (auto const& extension : state.getExtensionStates()) {
        extensions.push_back(extension->getExtension());
    }
    return extensions;
}

// Priority 0 comes first and 9 last, although the one with 9 is passed first. Of the two with 8,
// scripted precedes first although it is passed after it. The pump held comes from an earlier call
// and still lands in between, so add() sorts across calls and does not just append.
TEST(QvSimulationState, CapturesExtensionsInTheOrderOfTheirPriorities)
{
    auto const late = makePrioritized(9);
    auto const first = makePrioritized(8);
    Qv::QvSmartPtr<QvExtension> const second(new QvExtension);
    auto const early = makePrioritized(0);
    auto const scripted = makePrioritized(8);
    // This creation key is all that sets scripted apart from first, so it must be what decides
    // between equal priorities.
    scripted->_setCreationKey({QvUuid("723526ba-8f84-54e7-84a9-1be34d842ef3"), "Any", "Script", ""});

    QvSimulationState state;
    state.add(Qv::QvArray<QvExtension*>());
    EXPECT_TRUE(state.getExtensionStates().empty());
    auto const held = makePump("held");
    state.add(std::make_unique<QvExtensionState>(held.get()));
    state.add({late.get(), first.get(), second.get(), early.get(), scripted.get()});
    EXPECT_THAT(restoreOrder(state),
        ElementsAre(early.get(), held.get(), scripted.get(), first.get(), second.get(), late.get()));
    // onStateSave() has to run on the thread that called add().
    EXPECT_EQ(implementationAs<Prioritized>(scripted.get())->captureThread, std::this_thread::get_id());

    // The log starts after the valid additions, so the refusal of the null state is its single
    // message. The six states stay as they were.
    RecordedLog const log;
    state.add(std::unique_ptr<QvExtensionState>());
    EXPECT_EQ(state.getExtensionStates().size(), 6);
    ASSERT_EQ(log.messages().size(), 1);
    EXPECT_EQ(log.messages()[0].text, "QvSimulationState::add: state can't be nullptr.\n");
}

class ManyPumps : public testing::Test
{
protected:
    // The values are 1 to 200 while the state is captured and 0 afterwards, so a restore that does
    // nothing is noticed.
    ManyPumps()
    {
        for (int i = 0; i < 200; ++i) {
            m_pumps.push_back(makePump("pump"));
            m_extensions.push_back(m_pumps.back().get());
        }
        setValues(1);
        m_state.add(m_extensions);
        m_state.setFrameNumber(7);
        m_state.setSimulationTime(0.5);
        setValues(0);
    }

    // Factor 1 gives the pump at index i the value i + 1, which makes each pump distinct; factor 0
    // clears them all.
    void setValues(int factor)
    {
        for (std::size_t i = 0; i < m_pumps.size(); ++i) {
            Pump& pump = pumpOf(m_pumps[i].get());
            pump.speed = pump.flow = static_cast<double>(factor * (i + 1));
            pump.temperature = static_cast<int>(factor * (i + 1));
        }
    }

    // Derives the expected value from the index, so pumps may be taken from the end of m_pumps
    // only: erasing one in the middle would shift all after it.
    void expectCapturedValues()
    {
        for (std::size_t i = 0; i < m_pumps.size(); ++i) {
            Pump const& pump = pumpOf(m_pumps[i].get());
            EXPECT_EQ(pump.speed.getValue(), i + 1);
            EXPECT_EQ(pump.flow.getValue(), i + 1);
            EXPECT_EQ(pump.temperature, i + 1);
        }
    }

    std::vector<Qv::QvSmartPtr<QvExtension>> m_pumps;
    // Plain pointers to what m_pumps owns, used for the capture in the constructor. They must not
    // be followed once pumps have been erased.
    Qv::QvArray<QvExtension*> m_extensions;
    QvSimulationState m_state;
};

TEST_F(ManyPumps, AreCapturedSideBySideAndRestored)
{
    // Brings back the output flow but leaves the input speed at 0; the full restore after it
    // brings back both.
    m_state.restorePositionsAndOutputs();
    EXPECT_EQ(pumpOf(m_pumps[0].get()).flow.getValue(), 1);
    EXPECT_EQ(pumpOf(m_pumps[0].get()).speed.getValue(), 0);
    m_state.restore();
    expectCapturedValues();

    // A destroyed extension does not keep the others from being restored.
    setValues(0);
    // The last one is taken, so the indices of the other 199 still match their values.
    m_pumps.erase(m_pumps.begin() + 199);
    m_state.restore();
    expectCapturedValues();
}

TEST_F(ManyPumps, KeepValuesThatAreRightAlready)
{
    m_state.restore();
    Pump& first = pumpOf(m_pumps[0].get());
    Pump& last = pumpOf(m_pumps[199].get());
    int reports = 0;
    // Pump 100 already has its captured speed, so restoring must not report a change to its
    // observers.
    auto const listener = pumpOf(m_pumps[100].get()).speed.addObserver([&](QvData::FieldBase const&) { ++reports; });
    // The first pump is right at first, and not after the last one was restored.
    auto const follower =
        last.speed.addObserver([&](QvData::FieldBase const&) { first.speed = last.speed.getValue(); });
    // This order matters: clearing the last speed makes the follower clear the first one too, so
    // the first is set to 1 afterwards. During the restore the last speed goes from 0 to 200 and
    // the follower writes 200 into the first pump, which had been right until then. It must still
    // end at 1.
    last.speed = 0;
    first.speed = 1;
    last.temperature = first.temperature = 0;
    m_state.restore();
    expectCapturedValues();
    EXPECT_EQ(reports, 0);
}

/// Stops its target when it gets its private data back.
class Brake : public Pump
{
public:
    using Pump::Pump;
    ~Brake() override = default;

    // Writes to another extension in the middle of a restore.
    void onStateRestore(std::istream&) override { pumpOf(target.getValue()).speed = 0; }
};

TEST_F(ManyPumps, KeepTheirValuesWhenAPluginThatIsRestoredChangesThem)
{
    m_state.restore();
    Qv::QvSmartPtr<QvExtension> const brake(new QvExtension);
    (new Brake(brake.get()))->target = m_pumps[0].get();
    QvSimulationState state;
    // Captured while the first pump has speed 1. The brake sets it to 0 during the restore, and
    // the captured 1 has to win.
    state.add({brake.get(), m_pumps[0].get()});
    state.restore();
    expectCapturedValues();
}

TEST_F(ManyPumps, AreRestoredBesideOneThatCannotBeRead)
{
    // This copy of the pointer keeps the broken pump alive when it is erased from m_pumps below.
    auto const broken = m_pumps[100];
    pumpOf(broken.get()).flow.setValueFunction([]() -> double { throw std::runtime_error("out of order"); });
    EXPECT_NO_THROW(m_state.restore());
    // Leaves the 100 pumps before the broken one. Reading the broken flow would throw, and erasing
    // that pump alone would shift the indices behind it.
    m_pumps.erase(m_pumps.begin() + 100, m_pumps.end());
    expectCapturedValues();
}

TEST_F(ManyPumps, AreRestoredFromCopies)
{
    QvSimulationState copy;
    // Gives the copy a state of its own, without an extension, which the assignment has to
    // replace.
    copy.add(std::make_unique<QvExtensionState>());
    copy = m_state;
    QvSimulationState moved(std::move(copy));
    EXPECT_TRUE(copy.getExtensionStates().empty());
    EXPECT_EQ(restoreOrder(moved), restoreOrder(m_state));
    EXPECT_EQ(moved.getFrameNumber(), 7);
    EXPECT_EQ(moved.getSimulationTime(), 0.5);

    // Clearing the source must not touch the copy, which still restores every pump afterwards.
    m_state.reset();
    EXPECT_TRUE(m_state.getExtensionStates().empty());
    EXPECT_EQ(m_state.getFrameNumber(), 0);
    EXPECT_EQ(m_state.getSimulationTime(), 0);
    moved.restore();
    expectCapturedValues();
}

TEST(QvSimulationState, BringsBackAPointerAtAPartWhoseNameAnotherHasGot)
{
    auto const box = makeBox("Port");
    auto const pump = makePump("Pump");
    auto const crane = makePump("Crane");
    box->add(pump.get());
    box->add(crane.get());
    auto& target = pumpOf(pump.get()).target;
    target = crane.get();
    QvSimulationState state;
    state.add({pump.get()});
    // The old name passes to a new pump before the restore. Looking the target up by name would
    // find the newcomer, so the saved pointer has to identify the crane by something else.
    crane->setName("Old crane");
    box->add(makePump("Crane").get());
    state.restore();
    EXPECT_EQ(target.getValue(), crane.get());
}

/// An object with a configuration that modifies the first of two pumps and removes the second.
class ConfiguredContent : public testing::Test
{
protected:
    ConfiguredContent()
    {
        // The registration outlives the fixture, so the second test finds the key in place and
        // must not register it again.
        if (!QvExtensionFactory::isValid(Configuration::kFactoryKey)) {
            registerType<QvExtension, Configuration>(Configuration::kFactoryKey);
        }
        m_extension = QvExtensionFactory::create(Configuration::kFactoryKey);
        m_extension->setName("Night");
        m_box->add(m_extension);
        m_box->add(m_pump);
        // The order gives the indices used later: 0 is the pump to modify, 1 the one to remove.
        refer(m_pump.get(), eConfigurationAction::kModify);
        refer(m_second.get(), eConfigurationAction::kRemoveOnActivation);
    }

    Configuration& configuration() { return *implementationAs<Configuration>(m_extension.get()); }

    // Appends a reference, so calling it again for the same extension adds another entry.
    void refer(QvExtension* extension, eConfigurationAction action)
    {
        auto& container = configuration().getExtensionConfigurations().add();
        container.getExtensionField() = extension;
        container.getActionField() = action;
    }

    Qv::QvSmartPtr<QvObject> m_box = makeBox("Crane");
    Qv::QvSmartPtr<QvExtension> m_pump = makePump("first");
    Qv::QvSmartPtr<QvExtension> m_second = makePump("second");
    Qv::QvSmartPtr<QvExtension> m_extension;
};

// Each case captures the current content, changes it and tries to restore. The changes add up: the
// first toggle activates the configuration, so it needs to be deactivated, and the second one
// turns that round. A mere change of order is no obstacle.
TEST_F(ConfiguredContent, IsRestoredOnlyWhileItsConfigurationsAreAsTheyWere)
{
    auto const changeAction = [&] {
        configuration().getExtensionConfigurations()[0].getActionField() = eConfigurationAction::kAddOnActivation;
    };
    auto const toggle = [&] {
        auto& activate = configuration().getActivateField();
        activate = !activate.getValue();
    };
    struct Case
    {
        std::function<void()> change;
        char const* reason;
    };
    Case const cases[] = {
        {[] {}, ""},
        {[&] { configuration().getExtensionConfigurations().move(0, 1); }, ""},
        {toggle, "Night ( in Crane ) needs to be deactivated."},
        {toggle, "Night ( in Crane ) needs to be activated."},
        {changeAction, "Night ( in Crane ) has changed."},
        {[&] { refer(m_box.get(), eConfigurationAction::kModify); }, "Night ( in Crane ) has changed."},
        {[&] {
             toggle();
             changeAction();
         },
            "Night ( in Crane ) needs to be deactivated."},
        {[&] {
             // Drops the references from the box and the fixture, which leaves the state without
             // its configuration. It has to be the last case, as the others use m_extension.
             m_box->remove(m_extension);
             m_extension = nullptr;
         },
            "A configuration has been removed from the content."},
    };
    for (Case const& step : cases) {
        QvSimulationState state;
        // Captured as 1.0 and then set to 2.0, so the speed tells whether the restore took place.
        pumpOf(m_pump.get()).speed = 1.0;
        state.add({m_extension.get(), m_pump.get()});
        pumpOf(m_pump.get()).speed = 2.0;
        step.change();

        std::string reasons;
        bool const fits = *step.reason == '\0';
        EXPECT_EQ(state.canRestore(&reasons), fits);
        EXPECT_EQ(reasons, step.reason);
        // Called even when canRestore() has refused; restore() then has to leave the 2.0 alone.
        state.restore();
        EXPECT_EQ(pumpOf(m_pump.get()).speed.getValue(), fits ? 1.0 : 2.0) << step.reason;
    }
}

TEST_F(ConfiguredContent, GivesAReasonForEachConfiguration)
{
    QvSimulationState state;
    // The same configuration is passed twice, which gives two entries and so two lines of reasons.
    state.add({m_extension.get(), m_extension.get()});
    configuration().getActivateField() = true;
    // Text that is there already is kept, and each reason follows on a line of its own.
    std::string reasons = "No.";
    EXPECT_FALSE(state.canRestore(&reasons));
    EXPECT_EQ(reasons, "No.\nNight ( in Crane ) needs to be deactivated.\nNight ( in Crane ) needs to be deactivated.");
    EXPECT_FALSE(state.canRestore(nullptr));
}

TEST_F(ConfiguredContent, MayHoldTheSameContentFromTwoFiles)
{
    QvContentID id = m_pump->getContentID();
    // The clone differs from the pump in the file part of its id only, so a comparison that
    // ignores the file would take the two references for one.
    id.setFile("copy.object");
    auto const copy = m_pump->clone(id);
    refer(copy.get(), eConfigurationAction::kModify);
    QvSimulationState state;
    state.add({m_extension.get()});
    std::string reasons;
    EXPECT_TRUE(state.canRestore(&reasons)) << reasons;
}

} // namespace
