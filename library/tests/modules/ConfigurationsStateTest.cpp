/*
 * Exercises configurations of extensions within one application: which of several that touch the
 * same pump may be active, how one switches another, and what is left after pauses, changes of
 * mode, removals and restored states. The tests write requests into Activate fields, let an
 * update, a change of mode or the arrival of an extension carry them out, and compare the
 * Activated fields, the error texts and the values of the pump. Conflicts are settled by who is
 * active already, by ids, and by who switches whom, so the order of requests and updates is part
 * of what is tested. Many tests repeat their body in a loop, and each round has to leave the
 * configurations as it found them.
 */
#include "ConfiguredApplication.h"
#include "QvData/ContainerDiff.h"
#include "QvData/FieldUtilities.h"
#include "StoredState.h"
#include "modules/ConfigurationsPause.h"
#include "objects/QvContentDispatcher.h"
#include "stations/QvSeat.h"

#include <cstdint>
#include <string>
#include <utility>
#include <vector>

using QvSim::eApplicationMode;

namespace {

// The members are made after the base class has put the application into editing mode, and both
// configurations start without references and inactive. What a test adds to them stays until the
// test removes it.
class ConfigurationsStateTest : public ConfiguredApplication
{
protected:
    static std::string errorsOf(Configuration const& configuration)
    {
        // The texts are joined without a separator, so comparing the result with one complete
        // message also proves that there is no second one.
        std::string errors;
        for (unsigned long i = 0; i < configuration.extension->getErrorCount(); ++i) {
            errors += configuration.extension->getError(i);
        }
        return errors;
    }

    /// By their ids, which are the same in all processes.
    void putInOrder(std::vector<Configuration> const& configurations)
    {
        // The counter goes on from call to call: two configurations get 1 and 2, the next two 3
        // and 4. A later call therefore puts its configurations behind those of earlier calls. Who
        // is not in the list keeps the id it had.
        for (Configuration const& configuration : configurations) {
            configuration.extension->_setContentID(QvSim::QvContentID::createFromWords(++m_lastID, 0));
        }
    }

    /// What switches the other configuration.
    void recordSwitch(Configuration const& parent, Configuration const& other, bool on)
    {
        // The order matters: the other configuration has to be switched while the parent is active
        // and the application is in editing mode, because only then does the change become the
        // parent's own. Deactivating the parent at the end takes the switch back but keeps it
        // recorded.
        parent->addReference(other.extension, Action::kModify);
        activate(parent);
        activate(other, on);
        activate(parent, false);
        // A failed assertion leaves only this helper, and the test that called it goes on.
        ASSERT_FALSE(parent.isActivated());
    }

    /// The same, as a file may say it.
    static void storeSwitch(Configuration const& parent, Configuration const& other, bool on)
    {
        parent->addReference(other.extension, Action::kModify);
        // Both copies come from the same fields and then differ in Activate alone, so the
        // difference holds this one switch. For a switch to on it runs from false to true. The
        // parent is not activated for this, so no update is needed.
        auto const before = QvData::FieldUtilities::cloneAsData(*other.extension->getInputContainer());
        auto const after = QvData::FieldUtilities::cloneAsData(*before);
        (*before)["Activate"].setValue(!on);
        (*after)["Activate"].setValue(on);
        // The reference must have been added before, since the result of the search is
        // dereferenced at once. The cast to a reference throws if the field is of another type.
        QvContent::ConfigurationContainer& reference = *parent->_findExtension(other);
        dynamic_cast<QvData::ContainerDiff&>(reference["ApplyInputsData"]).diff(*before, *after);
    }

    Pump m_pump = makePump("Pump");
    Configuration m_day = makeConfiguration("Day");
    Configuration m_night = makeConfiguration("Night");
    std::uint64_t m_lastID = 0;
};

} // namespace

TEST_F(ConfigurationsStateTest, OverlappingConfigurationsConflict)
{
    constexpr auto kModify = Action::kModify;
    constexpr auto kRemove = Action::kRemoveOnActivation;
    constexpr auto kAdd = Action::kAddOnActivation;
    // Day takes the first action and Night the second. In the third row Day is the one refused:
    // while Night is inactive, its wish to add the pump keeps the pump out, so Day has nothing to
    // modify. Two removals want the same, so both may be active.
    struct
    {
        Action first;
        Action second;
        /// Of the first to be activated, and of the second.
        std::string errors[2];
    } const cases[] = {
        {kModify, kModify, {"", "'Modify' is in conflict with action 'Modify'"}},
        {kModify, kRemove, {"", "'Remove on activation' is in conflict with action 'Modify'"}},
        {kModify, kAdd, {"'Modify' is in conflict with action 'Add on activation'", ""}},
        {kRemove, kModify, {"", "'Modify' is in conflict with action 'Remove on activation'"}},
        {kRemove, kRemove, {"", ""}},
        {kRemove, kAdd, {"", "'Add on activation' is in conflict with action 'Remove on activation'"}},
        {kAdd, kModify, {"", "'Modify' is in conflict with action 'Add on activation'"}},
        {kAdd, kRemove, {"", "'Remove on activation' is in conflict with action 'Add on activation'"}},
        {kAdd, kAdd, {"", "'Add on activation' is in conflict with action 'Add on activation'"}},
    };
    for (auto const& [first, second, errors] : cases) {
        SCOPED_TRACE(errors[0] + errors[1]);
        m_day->addReference(m_pump.extension, first);
        m_night->addReference(m_pump.extension, second);
        // Puts the part that differs between the rows into the whole message. In the first row
        // Night gets "Error activating configuration 'Night' : Extension 'Pump' with action
        // 'Modify' is in conflict with action 'Modify' in configuration 'Day'." and a line break.
        // An empty part stands for no message at all.
        auto const expected = [](std::string const& name, std::string const& error, std::string const& other) {
            return error.empty() ? ""
                                 : "Error activating configuration '" + name + "' : Extension 'Pump' with action " +
                                       error + " in configuration '" + other + "'.\n";
        };
        // Day and Night are asked in separate updates, so Day is first in time and its id plays no
        // part here.
        activate(m_day);
        EXPECT_EQ(errorsOf(m_day), expected("Day", errors[0], "Night"));
        EXPECT_EQ(m_day.isActivated(), errors[0].empty());
        activate(m_night);
        EXPECT_EQ(errorsOf(m_night), expected("Night", errors[1], "Day"));
        EXPECT_EQ(m_night.isActivated(), errors[1].empty());

        // Who was refused has waited for this, but what another one would add stays out for him.
        activate(m_day, false);
        // This is false for one row only, where Day adds and Night modifies: with Day switched off
        // the pump is out again. Where both add, Night becomes active, because it brings the pump
        // itself.
        EXPECT_EQ(m_night.isActivated(), first != kAdd || second != kModify);
        activate(m_night, false);
        EXPECT_EQ(errorsOf(m_day) + errorsOf(m_night), "");
        // The next row uses the same pump with other actions, so both references must go. After
        // that nothing may keep the pump out, not even in the rows with an inactive configuration
        // that adds it.
        m_day->removeReference(m_pump.extension);
        m_night->removeReference(m_pump.extension);
        EXPECT_TRUE(isPresent(m_pump));
    }
}

TEST_F(ConfigurationsStateTest, AllProcessesActivateTheSameOfTwoThatConflict)
{
    m_day->addReference(m_pump.extension, Action::kModify);
    m_night->addReference(m_pump.extension, Action::kModify);
    // Each of the two has the lower id once. If the order of creation or of the requests decided,
    // one of the rounds would fail.
    for (auto const& [first, second] : {std::pair(&m_day, &m_night), std::pair(&m_night, &m_day)}) {
        putInOrder({*first, *second});
        (*second)->getActivateField() = true;
        // The rival's request was written without an update, so this single update sees both
        // requests together. The rival asked earlier and still has to lose, because its id is
        // higher.
        activate(*first);
        EXPECT_TRUE(first->isActivated());
        EXPECT_FALSE(second->isActivated());
        (*second)->getActivateField() = false;
        // The rival's request was taken back just before, without an update in between. Otherwise
        // the rival would become active as soon as this one makes way.
        activate(*first, false);
    }
}

TEST_F(ConfigurationsStateTest, SlavesActivateTheSameThoughTheyHearOfAllAtOnce)
{
    m_day->addReference(m_pump.extension, Action::kModify);
    m_night->addReference(m_pump.extension, Action::kModify);
    Configuration const shift = makeConfiguration("Shift");
    recordSwitch(shift, m_night, true);
    // Night must have no request of its own when the rounds begin, so that in the first round
    // nothing but Shift asks for it.
    activate(m_night, false);
    // Night gets the lowest id of the three and would win against Day if ids alone decided. As it
    // is only switched on by Shift, it has to come after Day, which was asked for directly.
    putInOrder({m_night, shift, m_day});
    // The rounds differ in what Night's Activate field says before the update. In the second it is
    // already true, as in a process that receives the result of Shift's switch together with the
    // requests. Both rounds must end alike.
    for (bool const isSlave : {false, true}) {
        // The master has been asked for two, and one of these switches on the third.
        m_night->getActivateField() = isSlave;
        shift->getActivateField() = true;
        activate(m_day);
        EXPECT_TRUE(shift.isActivated());
        EXPECT_TRUE(m_day.isActivated());
        EXPECT_FALSE(m_night.isActivated());
        // Shift goes first. If Day went first, Shift would still ask for Night, and Night could
        // take the free pump.
        activate(shift, false);
        activate(m_day, false);
        EXPECT_FALSE(m_night.isActivated());
    }

    Pump const other = makePump("Other");
    Configuration const dusk = makeConfiguration("Dusk");
    dusk->addReference(other.extension, Action::kModify);
    m_day->addReference(other.extension, Action::kModify);
    // Day now has two rivals: Night because of the first pump, and Dusk because of the other one.
    // Day has a lower id than Dusk.
    putInOrder({m_day, dusk});
    for (bool const isSlave : {false, true}) {
        activate(shift);
        // Shift has already brought Night, so Day is refused and its request waits.
        activate(m_day);
        EXPECT_TRUE(m_night.isActivated());
        m_night->getActivateField() = !isSlave;
        shift->getActivateField() = false;
        // This one update has to take away Shift and Night, and to choose between Day, which
        // waits, and Dusk, which is new. Day has the lower id and wins, but only if Night is gone
        // before anybody is asked. In the second round Night's field is already false, as a slave
        // may find it.
        activate(dusk);
        EXPECT_TRUE(m_day.isActivated()) << "all that was in its way has gone first";
        EXPECT_FALSE(dusk.isActivated());
        activate(dusk, false);
        activate(m_day, false);
    }
}

TEST_F(ConfigurationsStateTest, WhatIsSwitchedOnComesAfterWhatSwitchesIt)
{
    Configuration const shift = makeConfiguration("Shift");
    Configuration const dusk = makeConfiguration("Dusk");
    Configuration const dawn = makeConfiguration("Dawn");
    storeSwitch(shift, m_night, true);
    storeSwitch(shift, dusk, true);
    storeSwitch(m_night, dawn, true);
    dusk->addReference(m_pump.extension, Action::kModify);
    dawn->addReference(m_pump.extension, Action::kModify);
    // The ids run against the order of switching: Dawn has the lowest and Shift the highest. Shift
    // switches Night and Dusk directly, and Dawn comes only through Night. Dusk must therefore get
    // the pump before Dawn, although Dawn's id is lower.
    putInOrder({dawn, dusk, m_night, shift});
    for (bool const isSlave : {false, true}) {
        // In the second round the fields of all three are true before Shift is active, and it must
        // still be found out that they depend on Shift.
        for (Configuration const& configuration : {m_night, dusk, dawn}) {
            configuration->getActivateField() = isSlave;
        }
        activate(shift);
        EXPECT_TRUE(dusk.isActivated());
        EXPECT_FALSE(dawn.isActivated()) << "the night starts it, when the dusk is there already";
        activate(shift, false);
        EXPECT_FALSE(dusk.isActivated());
    }
}

TEST_F(ConfigurationsStateTest, NewReferencesOfAnActiveConfigurationMustNotConflict)
{
    m_day->addReference(m_pump.extension, Action::kModify);
    activate(m_day);
    // Night is inactive, but a reference that adds would take the pump out at once, while Day
    // modifies it. That is why this is refused now and not when Night is activated.
    EXPECT_EQ(m_night->addReference(m_pump.extension, Action::kAddOnActivation)[0].toString(),
        "Error adding extension 'Pump' with action 'Add on activation' to configuration 'Night' : Extension is in "
        "conflict with action 'Modify' in configuration 'Day'.\n");
    // A reference that modifies has no effect while Night is inactive, so it is allowed beside
    // Day's. Once Night is active the same question gets the opposite answer.
    EXPECT_TRUE(m_night->canAddReference(m_pump.extension, Action::kModify, nullptr));
    activate(m_night);
    EXPECT_FALSE(m_night->canAddReference(m_pump.extension, Action::kModify, nullptr));

    activate(m_day, false);
    // Night is active already, so the new reference takes effect at once and the pump is gone
    // without another update.
    m_night->addReference(m_pump.extension, Action::kRemoveOnActivation);
    EXPECT_FALSE(isPresent(m_pump));
    m_day->changeAction(m_pump.extension, Action::kRemoveOnActivation);
    activate(m_day);
    // Both are active and both remove the pump, which is no conflict. Going over to modifying
    // would end this agreement, so Day's action stands against it.
    EXPECT_EQ(m_night->changeAction(m_pump.extension, Action::kModify)[0].toString(),
        "Error changing action to Modify on extension 'Pump' in configuration 'Night' : Extension is in conflict with "
        "action Remove on activation in configuration 'Day'.\n");
}

TEST_F(ConfigurationsStateTest, ExtensionsStayOutAsLongAsOneConfigurationWantsIt)
{
    Pump const spare = makePump("Spare");
    for (auto const& configuration : {m_day, m_night}) {
        configuration->addReference(m_pump.extension, Action::kRemoveOnActivation);
        configuration->addReference(spare.extension, Action::kAddOnActivation);
    }
    EXPECT_TRUE(isPresent(m_pump));
    EXPECT_FALSE(isPresent(spare));
    // Two inactive configurations keep the spare pump out. Taking back the wish of one must not
    // bring it in while the other still has its own.
    m_day->removeReference(spare.extension);
    EXPECT_FALSE(isPresent(spare));
    activate(m_night);
    EXPECT_FALSE(isPresent(m_pump));
    EXPECT_TRUE(isPresent(spare));
    activate(m_day);
    // Now the two have changed roles. The pump stays out because Day removes it, and the spare one
    // goes because the only configuration that adds it is inactive.
    activate(m_night, false);
    EXPECT_FALSE(isPresent(m_pump));
    EXPECT_FALSE(isPresent(spare));
    // Removing a configuration has to take back its effects as well, whether it was active, as
    // Day, or inactive, as Night.
    m_application->remove(m_day);
    m_application->remove(m_night);
    EXPECT_TRUE(isPresent(m_pump));
    EXPECT_TRUE(isPresent(spare));
}

/// A seat may be added before or after the configurations change.
TEST_F(ConfigurationsStateTest, ExtensionsStayOutOfSeatsToo)
{
    for (auto const& configuration : {m_day, m_night}) {
        configuration->addReference(m_pump.extension, Action::kAddOnActivation);
    }
    std::vector<Qv::QvSmartPtr<QvSim::QvExtension>> seats;
    // The seats are kept from round to round, so the later rounds check seats that were there
    // before the change together with one that came after it.
    for (bool const isActive : {false, true, false}) {
        activate(m_day, isActive);
        seats.emplace_back(new QvSim::QvExtension);
        new QvSim::QvSeat(seats.back().get());
        m_application->add(seats.back().get());
        for (auto const& seat : seats) {
            auto const* const dispatcher = QvSim::implementationAs<QvSim::QvSeat>(seat.get())->getContentDispatcher();
            // The count is 1 although two inactive configurations would add the pump, and it falls
            // to 0 as soon as one of them does so. It may not be raised once for each
            // configuration.
            EXPECT_EQ(dispatcher->getIgnoreCount(m_pump), isActive ? 0u : 1u);
        }
    }
}

TEST_F(ConfigurationsStateTest, OutsideEditingModeRequestsWait)
{
    record(m_night, m_pump, 2);
    m_application->_setApplicationMode(eApplicationMode::kSimulating);
    activate(m_night);
    EXPECT_EQ(errorsOf(m_night), "Configuration 'Night' can only be modified in Editing mode.\n");
    // Day has no references. Its request brings about one more update in this mode, which must not
    // carry out what Night waits for.
    activate(m_day);
    EXPECT_FALSE(m_night.isActivated());
    m_application->_setApplicationMode(eApplicationMode::kEditing);
    m_application->update();
    EXPECT_TRUE(m_night.isActivated());
    EXPECT_EQ(errorsOf(m_night), "");

    // What was asked for last in editing mode still counts.
    m_night->getActivateField() = false;
    // There is no update between the request and this change of mode, so the change itself has to
    // carry out what is still open.
    m_application->_setApplicationMode(eApplicationMode::kSimulating);
    EXPECT_FALSE(m_night.isActivated());

    Configuration const late = makeUnusedConfiguration("Late");
    late->getActivateField() = true;
    // The request was written before the configuration belonged to the application. It refers to
    // nothing that would be modified, so it becomes active when it is added, even while
    // simulating.
    m_application->add(late);
    EXPECT_TRUE(late.isActivated());

    // What stood against a request that was taken back is forgotten with the next start.
    activate(m_night);
    // The application still simulates, so the request before was refused. Taking it back leaves
    // the text in place, and only removing and adding the configuration clears it.
    activate(m_night, false);
    EXPECT_NE(errorsOf(m_night), "");
    m_application->remove(m_night);
    m_application->add(m_night);
    m_application->update();
    EXPECT_EQ(errorsOf(m_night), "");
}

TEST_F(ConfigurationsStateTest, APauseLeavesTheSameOnesActive)
{
    Configuration const all = makeConfiguration("All");
    Configuration const early = makeConfiguration("Early");
    Configuration const late = makeConfiguration("Late");
    // Day has the lowest id and waits for the pump that Night changes. If the end of a pause
    // decided anew by ids, Day would take Night's place.
    putInOrder({m_day, m_night, all, early, late});
    record(m_day, m_pump, 1);
    record(m_night, m_pump, 2);
    recordSwitch(all, m_night, true);
    activate(early);
    activate(all);
    activate(m_day);
    EXPECT_FALSE(m_day.isActivated());
    auto const expectSameAfterPause = [&] {
        double const speed = m_pump.speed();
        {
            // The pause lasts as long as this object lives. Within the braces the changes of the
            // configurations are taken back, which is why the speed is 0, and at their end
            // everything has to be as before.
            QvContent::ConfigurationsPause const pause(m_pump.extension->getOwner());
            EXPECT_EQ(m_pump.speed(), 0);
            EXPECT_FALSE(m_day->getActivateField().getValue()) << "It would be active in what is saved now.";
        }
        // The first round looks at the state right after the pause, the second one after an
        // update, which might still find something to carry out.
        for (int i = 0; i < 2; ++i) {
            EXPECT_EQ(m_pump.speed(), speed);
            EXPECT_TRUE(m_night.isActivated() && all.isActivated() && !m_day.isActivated());
            EXPECT_TRUE(m_day->getActivateField().getValue());
            EXPECT_EQ(errorsOf(m_night), "");
            m_application->update();
        }
    };
    expectSameAfterPause();
    m_application->_setApplicationMode(eApplicationMode::kSimulating);
    m_pump->speed = 5.0; // The simulation goes on from what the configuration has set.
    expectSameAfterPause();

    // Both requests are written without an update while the application simulates. The pause has
    // to keep them as requests: Early stays active and Late inactive.
    early->getActivateField() = false;
    late->getActivateField() = true;
    expectSameAfterPause();
    EXPECT_TRUE(early.isActivated() && !late.isActivated()) << "Their requests wait for the editing mode.";
}

/// All switches Day on, which its own change of the pump prevents. So Night could become active, but All no longer
/// could.
TEST_F(ConfigurationsStateTest, APauseAsksNoneAgainWhetherItMayBeActive)
{
    Pump const other = makePump("Other pump");
    Configuration const all = makeConfiguration("All");
    record(m_day, m_pump, 1);
    record(m_day, other, 1);
    record(m_night, other, 2);
    record(all, m_pump, 3);
    // This is stored only after record() has activated All for its own change. Stored earlier,
    // that activation would already have switched Day.
    storeSwitch(all, m_day, true);
    activate(all);
    activate(m_night);
    // Day is in conflict with All on the first pump and with Night on the other one. All may be
    // active without Day as long as only its own change stands against Day, but if it were asked
    // again now, Night would stand against Day too.
    ASSERT_TRUE(all.isActivated() && m_night.isActivated() && !m_day.isActivated());
    m_application->_setApplicationMode(eApplicationMode::kSimulating);
    {
        QvContent::ConfigurationsPause const pause(m_pump.extension->getOwner());
    }
    EXPECT_TRUE(all.isActivated() && m_night.isActivated() && !m_day.isActivated());
    m_application->_setApplicationMode(eApplicationMode::kEditing);
    activate(all, false);
    // With All gone the first pump is free, but Day was asked for only by All and must not set the
    // speed to 1.
    EXPECT_EQ(m_pump.speed(), 0);
}

/// A pause may neither add to what a configuration records nor change what it will record.
TEST_F(ConfigurationsStateTest, APauseIsNoEdit)
{
    auto const pause = [&] {
        {
            QvContent::ConfigurationsPause const pause(m_pump.extension->getOwner());
        }
        // The update gives a change that the pause has left behind the chance to be recorded, so
        // that it would show in the checks that follow.
        m_application->update();
    };
    storeSwitch(m_day, m_night, false);
    activate(m_day);
    pause();
    // This is an edit while Day is active, so Day now switches Night on instead of off. Night was
    // off before Day, and it has to be off again when Day ends.
    activate(m_night);
    activate(m_day, false);
    EXPECT_FALSE(m_night.isActivated()) << "Day has recorded that it switches Night on.";

    activate(m_day);
    ASSERT_TRUE(m_night.isActivated());
    m_application->_setApplicationMode(eApplicationMode::kSimulating);
    activate(m_night, false); // Not recorded in this mode.
    m_application->_setApplicationMode(eApplicationMode::kEditing);
    // Night is off here, against what Day has recorded. If the pause took this for an edit, Day
    // would leave Night off when it is activated again.
    pause();
    activate(m_day, false);
    activate(m_day);
    EXPECT_TRUE(m_night.isActivated());

    Configuration const refused = makeConfiguration("Refused");
    record(refused, m_pump, 1);
    Configuration const blocking = makeConfiguration("Blocking");
    blocking->addReference(m_pump.extension, Action::kRemoveOnActivation);
    Configuration const all = makeConfiguration("All");
    recordSwitch(all, refused, true);
    activate(all);
    activate(refused, false);
    activate(blocking);
    // Blocking has removed the pump, so this request cannot be fulfilled, but it stays in the
    // field. It was made while All is active and has to end with All, even though a pause lies
    // between.
    activate(refused);
    ASSERT_TRUE(all.isActivated() && !refused.isActivated());
    pause();
    activate(all, false);
    EXPECT_FALSE(refused->getActivateField().getValue()) << "All no longer switches it.";
}

/// Day, which waits to be switched off, no longer switches Night.
TEST_F(ConfigurationsStateTest, APauseCarriesOutNoWaitingRequest)
{
    record(m_day, m_pump, 1);
    storeSwitch(m_day, m_night, false);
    activate(m_day);
    m_application->_setApplicationMode(eApplicationMode::kSimulating);
    activate(m_night);
    // Day changes the pump, so its request to end has to wait for the editing mode. Night has no
    // references and follows its requests at once.
    activate(m_day, false);
    activate(m_night, false);
    ASSERT_TRUE(m_day.isActivated());
    {
        QvContent::ConfigurationsPause const pause(m_pump.extension->getOwner());
    }
    // The difference stored in Day runs from on to off, so ending Day would switch Night on. Night
    // would be found active here if the pause had really ended Day.
    m_application->update();
    EXPECT_TRUE(m_day.isActivated() && !m_night.isActivated());
    EXPECT_EQ(m_pump.speed(), 1);
}

TEST_F(ConfigurationsStateTest, OneConfigurationSwitchesOthers)
{
    Configuration const week = makeConfiguration("Week");
    record(m_night, m_pump, 2);
    recordSwitch(m_day, m_night, true);
    EXPECT_FALSE(m_night.isActivated());
    // This makes a chain: Week switches Day, Day switches Night, and Night changes the pump. One
    // request for Week has to bring all three in the same update.
    recordSwitch(week, m_day, true);
    activate(week);
    EXPECT_TRUE(m_day.isActivated());
    EXPECT_EQ(m_pump.speed(), 2);

    Configuration const other = makeConfiguration("Other");
    other->addReference(m_pump.extension, Action::kRemoveOnActivation);
    activate(other);
    // The message names Week, the configuration at the top of the chain, although the reference to
    // the pump is Night's.
    EXPECT_EQ(errorsOf(other),
        "Error activating configuration 'Other' : Extension 'Pump' with action 'Remove on activation' is in conflict "
        "with action 'Modify' in configuration 'Week'.\n");
    activate(other, false);

    // Configurations that another one has switched on may be deactivated in every mode, together with that one.
    m_application->_setApplicationMode(eApplicationMode::kSimulating);
    activate(week, false);
    EXPECT_FALSE(week.isActivated() || m_day.isActivated() || m_night.isActivated());
    EXPECT_EQ(m_pump.speed(), 0);
    m_application->_setApplicationMode(eApplicationMode::kEditing);

    // A conflict below keeps all of them from becoming active.
    activate(other);
    // Here the message names Night instead, the one whose change cannot be made, and it is found
    // at Week, which was asked for.
    activate(week);
    EXPECT_FALSE(week.isActivated() || m_day.isActivated() || m_night.isActivated());
    EXPECT_EQ(errorsOf(week),
        "Error activating configuration 'Night' : Extension 'Pump' with action 'Modify' is in conflict with action "
        "'Remove on activation' in configuration 'Other'.\n");
    // Week's request has been waiting, so the end of Other brings the whole chain without a new
    // request.
    activate(other, false);
    EXPECT_TRUE(week.isActivated() && m_day.isActivated() && m_night.isActivated());
}

TEST_F(ConfigurationsStateTest, ConfigurationsMayNameEachOther)
{
    record(m_night, m_pump, 2);
    // Following the switches leads from Day to Night and back, and Other even names itself, so the
    // search must notice whom it has visited. The switches are stored after record(), which would
    // otherwise activate both.
    storeSwitch(m_day, m_night, true);
    storeSwitch(m_night, m_day, true);
    Configuration const other = makeConfiguration("Other");
    other->addReference(m_pump.extension, Action::kRemoveOnActivation);
    storeSwitch(other, other, true);
    for (auto const& first : {m_day, m_night}) {
        activate(first);
        EXPECT_TRUE(m_day.isActivated() && m_night.isActivated());
        EXPECT_EQ(m_pump.speed(), 2);
        activate(other);
        EXPECT_NE(errorsOf(other), "");
        // Taking back the one that was asked for has to end both, although each is still named by
        // the other. The same update then lets in Other, which has been waiting for the pump.
        activate(first, false);
        EXPECT_FALSE(m_day.isActivated() || m_night.isActivated());
        EXPECT_EQ(m_pump.speed(), 0);
        EXPECT_TRUE(other.isActivated());
        activate(other, false);
    }
}

/// Each configuration switches the other one when it is activated, and back when it is deactivated.
TEST_F(ConfigurationsStateTest, ConfigurationsThatNeverAgreeStopNobody)
{
    storeSwitch(m_day, m_night, true);
    storeSwitch(m_night, m_day, false);
    activate(m_day);
    // Nothing is expected of the two that disagree. What counts is that each update returns, and
    // that a third configuration can still be activated, record its change and be deactivated.
    record(makeConfiguration("Other"), m_pump, 2);
    // Without Day the circle is broken, so Night can follow its own request.
    m_application->remove(m_day);
    activate(m_night);
    EXPECT_TRUE(m_night.isActivated());
}

/// What the simulation does to an extension is no change of the user's.
TEST_F(ConfigurationsStateTest, OneThatArrivesDuringTheSimulationRecordsNothing)
{
    record(m_night, m_pump, 2);
    m_application->remove(m_night);
    m_application->_setApplicationMode(eApplicationMode::kSimulating);
    m_night->getActivateField() = true;
    m_application->add(m_night);
    EXPECT_EQ(m_pump.speed(), 2);
    // In editing mode an active configuration would record such a change. Here Night has to give
    // back the 0 from before when it is removed, and set 2 and not 7 when it returns.
    m_pump->speed = 7;
    m_application->update();
    m_application->remove(m_night);
    EXPECT_EQ(m_pump.speed(), 0);
    m_application->add(m_night);
    EXPECT_EQ(m_pump.speed(), 2);
}

/// As in the data that another process sends.
TEST_F(ConfigurationsStateTest, OneThatArrivesActiveFindsItsChangesInPlace)
{
    Pump const removed = makePump("Removed");
    record(m_night, m_pump, 2);
    m_night->addReference(removed.extension, Action::kRemoveOnActivation);
    m_application->remove(m_night);
    // The pump gets by hand just what Night would set, and both fields of Night are true. So Night
    // arrives as active, with its change already made.
    m_pump->speed = 2;
    m_pump->size = 2;
    m_night->getActivateField() = true;
    m_night->getActivatedField() = true;
    m_application->add(m_night);
    m_application->update();
    EXPECT_FALSE(isPresent(removed));
    // Day's refusal shows that Night counts as active with all its references, not only by its
    // field.
    m_day->addReference(m_pump.extension, Action::kModify);
    activate(m_day);
    EXPECT_FALSE(m_day.isActivated());
    // The speed was 2 when Night arrived, so the 0 can only come from what Night has stored about
    // the time before its change.
    activate(m_night, false);
    EXPECT_EQ(m_pump.speed(), 0);
    EXPECT_TRUE(isPresent(removed));
}

/// As an editor does that undoes a deletion, or a file that is loaded late.
TEST_F(ConfigurationsStateTest, ExtensionsMayGoAndComeBackAsOthers)
{
    record(m_night, m_pump, 2);
    // The order of the three references is used below: the first is the pump that is modified, the
    // second is added and the third removed.
    m_night->addReference(makePump("Added").extension, Action::kAddOnActivation);
    m_night->addReference(makePump("Removed").extension, Action::kRemoveOnActivation);
    for (bool const isActive : {true, false, true}) {
        // An extension may come back without the change of the active configuration, with speed 0,
        // or with the change already in it, with speed 2. Both have to end at 2 while Night is
        // active.
        for (double const speed : {0.0, 2.0}) {
            SCOPED_TRACE(std::to_string(isActive) + " " + std::to_string(speed));
            activate(m_night, isActive);
            std::vector<QvSim::QvContentID> ids;
            for (auto const* const reference : m_night->getExtensionConfigurations().items()) {
                QvSim::QvExtension* const extension = reference->getExtensionField().getValue();
                // The ids are taken before the extensions go, because they are all that ties the
                // new pumps to the references. The names change to "Back".
                ids.push_back(extension->getContentID());
                m_application->remove(extension);
            }
            // The fixture must let go of the old pump as well, or the extension would live on
            // outside the application.
            m_pump = {};
            m_application->update();
            EXPECT_EQ(errorsOf(m_night), "One or more extensions referenced are invalid.");

            std::vector<Pump> pumps;
            for (QvSim::QvContentID const& id : ids) {
                // The pump is made without being added, since it needs the old id before the
                // application sees it.
                pumps.emplace_back(TestContent::makePump("Back"));
                pumps.back().extension->_setContentID(id);
                m_application->add(pumps.back());
            }
            m_pump = pumps[0];
            m_pump->speed = isActive ? speed : 0;
            m_application->update();
            EXPECT_EQ(errorsOf(m_night), "");
            EXPECT_EQ(m_pump.speed(), isActive ? 2 : 0);
            EXPECT_EQ(isPresent(pumps[1]), isActive);
            EXPECT_EQ(isPresent(pumps[2]), !isActive);
            activate(m_night, false);
            EXPECT_EQ(m_pump.speed(), 0);
        }
    }
}

TEST_F(ConfigurationsStateTest, ARestoredStateHasActiveWhatWasActiveThen)
{
    Pump const removed = makePump("Removed");
    record(m_night, m_pump, 2);
    m_night->addReference(removed.extension, Action::kRemoveOnActivation);
    for (auto const mode : {eApplicationMode::kEditing, eApplicationMode::kSimulating}) {
        for (bool const wasActive : {true, false}) {
            SCOPED_TRACE(std::to_string(int(mode)) + " " + std::to_string(wasActive));
            activate(m_night, wasActive);
            auto const state = captureStoredState({m_night, m_pump, removed});
            // The opposite state is set up first, so that restoring has something to change in
            // each round.
            activate(m_night, !wasActive);
            m_application->_setApplicationMode(mode);
            state->restorePositionsAndOutputs();
            EXPECT_EQ(m_night.isActivated(), !wasActive) << "its changes are neither outputs nor positions";

            state->restore();
            // The extension is in or out right after the restoring, and the update is needed only
            // for the rest. This holds while simulating too, where a mere request of Night would
            // have to wait.
            EXPECT_EQ(isPresent(removed), !wasActive);
            m_application->update();
            EXPECT_EQ(m_night.isActivated(), wasActive);
            EXPECT_EQ(m_pump.speed(), wasActive ? 2 : 0);
            EXPECT_EQ(errorsOf(m_night), "");

            // What the user changes belongs to the configuration again.
            m_application->_setApplicationMode(eApplicationMode::kEditing);
            activate(m_night);
            // One more than the recorded size gives each round a new value: 3 in the first, after
            // the 2 from record(), then 4, 5 and 6. An old recording could not pass for the new
            // one.
            double const size = m_pump->size.getValue() + 1;
            m_pump->size = size;
            m_application->update();
            activate(m_night, false);
            EXPECT_EQ(m_pump.speed(), 0);
            EXPECT_EQ(m_pump->size.getValue(), 0);
            activate(m_night);
            EXPECT_EQ(m_pump->size.getValue(), size);
            activate(m_night, false);
        }
    }

    m_night->getActivateField() = true;
    // The state is taken between the request and its fulfilment. Restoring it brings back an open
    // request, which the next update has to carry out once more.
    auto const state = captureStoredState({m_night, m_pump});
    m_application->update();
    state->restore();
    m_application->update();
    EXPECT_TRUE(m_night.isActivated()) << "as it was asked for";
    EXPECT_EQ(m_pump.speed(), 2);
}

/// Each pump station has a configuration that would add the next one: none can be, and none can stay away.
TEST_F(ConfigurationsStateTest, ConfigurationsMayTakeEachOtherOut)
{
    std::vector<Qv::QvSmartPtr<QvSim::QvObject>> stations;
    std::vector<Configuration> configurations;
    for (char const* const name : {"First", "Second", "Third"}) {
        stations.push_back(TestContent::makeBox(name));
        configurations.push_back(makeUnusedConfiguration(name));
        // The configuration lies within its station, so it comes and goes with it. A station that
        // is kept out takes along the configuration that keeps out the next one.
        stations.back()->add(configurations.back());
    }
    for (int i = 0; i < 3; ++i) {
        // The remainder closes the ring: the first names the second, the second the third, and the
        // third the first.
        Qv::QvSmartPtr<QvSim::QvExtension> const next(stations[(i + 1) % 3]);
        EXPECT_TRUE(configurations[i]->addReference(next, Action::kAddOnActivation).empty());
    }
    for (auto const& station : stations) {
        m_application->add(station.get());
    }
    // No particular result is expected here, only that the update comes to an end.
    m_application->update();
    for (int i = 0; i < 3; ++i) {
        m_application->remove(stations[i].get());
        // Once the configurations are out of their stations, nothing may keep a station away when
        // it is added again.
        stations[i]->remove(configurations[i]);
    }
    m_application->update();
    for (auto const& station : stations) {
        m_application->add(station.get());
        EXPECT_TRUE(isPresent(Content(station)));
    }
}
