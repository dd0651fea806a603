/*
 * Checks what the wall and the two seat screens show while roles are applied to seats and cleared
 * again. Features that a role lists are taken off the wall and shown on the modules of the seats
 * that play it; devices go to a seat that lists them. Requests through the manager need frames,
 * which runFrames() supplies, while changes to the application, the lists and the modules count at
 * once. The tests compare the names from wall(), left() and right(), and the announcements that
 * the listeners write down.
 */
#include "stations/QvRoleSeatModule.h"

#include "../application/TestApplication.h"
#include "../objects/TestContent.h"
#include "TemporaryFolder.h"
#include "TestStations.h"
#include "events/EventData.h"
#include "events/EventManager.h"
#include "files/QvObjectSerializer.h"
#include "objects/QvContentRegistry.h"
#include "stations/ControlInterface.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <iterator>
#include <stdexcept>
#include <string>
#include <thread>

using namespace QvSim;
using namespace TestStations;
using QvContent::ControlInterface;
using Names = Screen::Names;

namespace {

/// A wall screen for the whole application, two seats with a screen each, two levers, and a role for each lever.
class QvRoleSeatModuleTest : public testing::Test
{
protected:
    // The levers are in the application from the start, the roles and seats are not. Tests add
    // those through addAll() or one by one, since the order of arrival decides some results.
    QvRoleSeatModuleTest()
    {
        m_application->insertModule(m_wall);
        for (auto const& screen : {m_leftScreen, m_rightScreen}) {
            m_application->insertModule(screen);
        }
        m_left->addModule(m_leftScreen);
        m_right->addModule(m_rightScreen);
        m_driver->add(m_lever);
        m_helper->add(m_hook);
        m_application->add(m_lever);
        m_application->add(m_hook);
        EventManager& events = *m_application->getApplicationContext().getEventManager();
        m_listeners << events.registerListener(
                           QvRoleSeatModule::kRoleAppliedEvent, [this](EventData const&) { m_announced += "applied "; })
                    << events.registerListener(QvRoleSeatModule::kSeatClearedEvent,
                           [this](EventData const&) { m_announced += "cleared "; });
    }

    /// A request takes effect in the next frame, and the event that announces the effect arrives one frame later.
    std::string runFrames()
    {
        m_announced.clear();
        m_application->update();
        m_application->update();
        return m_announced;
    }

    RoleSeatManager& manager() { return *m_application->getApplicationContext().getRoleSeatManager(); }

    // The driver comes before the helper and the left seat before the right one, and tests rely on
    // that order. The frames at the end use up what the arrival announces, so that it stays out of
    // the next result.
    void addAll()
    {
        for (QvExtension* const extension :
            {m_driver.getExtension(), m_helper.getExtension(), m_left.getExtension(), m_right.getExtension()}) {
            m_application->add(extension);
        }
        runFrames();
    }

    /// The levers and sticks that a screen shows.
    static Names shownOn(QvSmartInterface<Screen> const& screen)
    {
        Names names = screen->shown;
        std::erase_if(names,
            [](std::string const& name) { return name != "Lever" && name != "Hook" && !name.starts_with("Stick"); });
        return names;
    }

    Names wall() const { return shownOn(m_wall); }

    /// The names that the seat's screen shows and the wall does not.
    Names seat(QvSmartInterface<Screen> const& screen) const
    {
        // set_difference() needs both ranges sorted in the same way. With Lever on both screens
        // and Hook on the seat's alone, the result is Hook. An empty result therefore also fits a
        // seat that shows just what the wall shows.
        Names const names = shownOn(screen);
        Names const others = wall();
        Names own;
        std::set_difference(names.begin(), names.end(), others.begin(), others.end(), std::inserter(own, own.end()));
        return own;
    }

    Names left() const { return seat(m_leftScreen); }

    Names right() const { return seat(m_rightScreen); }

    TestApplication m_application;
    QvSmartInterface<Screen> m_wall = Screen::create("Wall");
    QvSmartInterface<Screen> m_leftScreen = Screen::create("Left Screen");
    QvSmartInterface<Screen> m_rightScreen = Screen::create("Right Screen");
    QvSmartInterface<ControlInterface> m_lever = make<ControlInterface>("Lever");
    QvSmartInterface<ControlInterface> m_hook = make<ControlInterface>("Hook");
    QvSmartInterface<QvRole> m_driver = make<QvRole>("Driver");
    QvSmartInterface<QvRole> m_helper = make<QvRole>("Helper");
    QvSmartInterface<QvSeat> m_left = make<QvSeat>("Left");
    QvSmartInterface<QvSeat> m_right = make<QvSeat>("Right");
    EventListenerList m_listeners;
    std::string m_announced;
};

} // namespace

TEST_F(QvRoleSeatModuleTest, TheFeaturesOfARoleAreForItsSeats)
{
    // No role in the application lists the levers yet, so everybody sees them. Once the roles
    // arrive, the levers are hidden, even though nobody plays the roles.
    EXPECT_EQ(wall(), (Names{"Hook", "Lever"}));
    addAll();
    EXPECT_EQ(wall(), Names());
    EXPECT_TRUE(QvContentRegistry::isIgnored(m_lever.getExtension()));

    EXPECT_TRUE(manager().applyRole(m_driver, m_left));
    EXPECT_TRUE(manager().applyRole(m_driver, m_right));
    // The requests are accepted, but the role is not there before the next frame. A seat is
    // cleared before its role is applied, even if it was empty, hence four announcements for two
    // requests.
    EXPECT_FALSE(manager().getRole(m_left));
    EXPECT_EQ(runFrames(), "cleared applied cleared applied ");
    EXPECT_EQ(manager().getRole(m_left), m_driver);
    EXPECT_EQ(manager().getSeats(m_driver), (std::vector{m_left, m_right}));
    EXPECT_EQ(m_left->m_activeRole.getValue(), m_driver.getExtension());
    EXPECT_EQ(left(), Names{"Lever"});
    EXPECT_EQ(right(), Names{"Lever"});
    EXPECT_FALSE(QvContentRegistry::isIgnored(m_lever.getExtension()));

    // The same role once more, another role, and changes of the list of a role.
    manager().applyRole(m_driver, m_left);
    EXPECT_EQ(runFrames(), "");
    manager().applyRole(m_helper, m_left);
    EXPECT_EQ(runFrames(), "cleared applied ");
    EXPECT_EQ(left(), Names{"Hook"});
    // A change of the role's list reaches the seat that plays it without a frame. The lever goes
    // back to the wall when the driver drops it, because no other role lists it.
    m_driver->add(m_hook);
    EXPECT_EQ(right(), (Names{"Hook", "Lever"}));
    m_driver->remove(m_lever);
    EXPECT_EQ(right(), Names{"Hook"});
    EXPECT_EQ(wall(), Names{"Lever"});

    m_application->remove(m_driver);
    EXPECT_EQ(right(), Names());
    EXPECT_EQ(wall(), Names{"Lever"});
    manager().clearSeat(m_left);
    // One announcement is for the right seat, whose role has left, the other for the left seat,
    // which was cleared by request.
    EXPECT_EQ(runFrames(), "cleared cleared ");
    EXPECT_EQ(left(), Names());
    m_application->remove(m_helper);
    EXPECT_EQ(wall(), (Names{"Hook", "Lever"}));
    EXPECT_FALSE(QvContentRegistry::isIgnored(m_hook.getExtension()));
}

TEST_F(QvRoleSeatModuleTest, AFeatureMayLeaveWithItsMachineAndComeBack)
{
    addAll();
    manager().applyRole(m_driver, m_left);
    runFrames();
    QvContentID const id = m_lever.getExtension()->getContentID();
    // Tells whether anybody but the test keeps the lever alive. It has to be empty once m_lever
    // lets go, although the driver has listed the lever.
    Qv::QvWeakPtr<QvExtension> const lever(m_lever.getExtension());
    m_application->remove(m_lever);
    EXPECT_EQ(left(), Names());
    // The lever still lives, held by this test, when the role is applied again.
    for (auto const& role : {m_helper, m_driver}) {
        manager().applyRole(role, m_left);
        runFrames();
    }
    EXPECT_EQ(left(), Names());
    m_lever = {};
    EXPECT_FALSE(lever.valid());

    Names seenOnTheWall;
    // The wall is watched during the add and not just after it, so that even a short appearance of
    // the lever there would be noticed.
    m_wall->onShown = [&](QvExtension& extension) { seenOnTheWall.insert(extension.getName()); };
    m_lever = make<ControlInterface>("Lever");
    // The returning lever is a new object, and its content ID is what ties it to the old one. The
    // ID is set before the lever enters the application.
    m_lever.getExtension()->_setContentID(id);
    m_application->add(m_lever);
    m_wall->onShown = nullptr;
    EXPECT_EQ(left(), Names{"Lever"});
    EXPECT_EQ(seenOnTheWall, Names());
}

TEST_F(QvRoleSeatModuleTest, SwitchedOffEverybodySeesEverything)
{
    addAll();
    manager().applyRole(m_driver, m_left);
    runFrames();
    // Clears both seats, also the right one that plays nothing. left() is empty afterwards because
    // the wall shows the same levers as the seat.
    manager().enable(false);
    EXPECT_EQ(runFrames(), "cleared cleared ");
    EXPECT_FALSE(manager().isEnabled());
    EXPECT_EQ(wall(), (Names{"Hook", "Lever"}));
    EXPECT_EQ(left(), Names());

    // While the manager is off, neither the new list nor the request shows an effect. The request
    // is not kept for later: after enable(true) the seat has no role, but the lists count again
    // and the wall is empty.
    m_driver->add(m_hook);
    manager().applyRole(m_driver, m_left);
    EXPECT_EQ(runFrames(), "");
    EXPECT_EQ(wall(), (Names{"Hook", "Lever"}));

    manager().enable(true);
    EXPECT_EQ(runFrames(), "");
    EXPECT_EQ(wall(), Names());
    EXPECT_FALSE(manager().getRole(m_left));
    m_application->remove(m_helper);
    EXPECT_EQ(wall(), Names()); // the driver lists the hook, too
}

// The seats choose by themselves here, without a request or a frame. The left one takes the first
// role that comes and keeps it. The right one goes by its list, where the driver stands first: it
// takes the helper while that is alone and changes over when the driver arrives.
TEST_F(QvRoleSeatModuleTest, SeatsTakeTheRoleThatTheyPrefer)
{
    m_left->m_applyFirstRole = true;
    m_right->m_preferredRoles.add() = "Cabin.Driver";
    m_right->m_preferredRoles.add() = "Cabin.Helper";
    auto const cabin = TestContent::makeBox("Cabin");
    m_application->add(cabin.get());
    m_application->add(m_left);
    m_application->add(m_right);
    for (auto const& role : {m_helper, m_driver}) {
        cabin->add(role);
        EXPECT_EQ(manager().getRole(m_left), m_helper);
        EXPECT_EQ(manager().getRole(m_right), role);
    }
    // The right seat falls back to the next role on its list that is still there.
    cabin->remove(m_driver);
    EXPECT_EQ(manager().getRole(m_right), m_helper);
    m_application->remove(cabin.get());
    EXPECT_FALSE(manager().getRole(m_right));
    EXPECT_FALSE(manager().getRole(m_left));
}

/// A machine leaves the application for a moment, for instance while it is saved.
TEST_F(QvRoleSeatModuleTest, ARoleThatLeavesAndComesBackIsOnItsSeatsAgain)
{
    m_left->m_applyFirstRole = true;
    addAll();
    for (auto const& role : {m_driver, m_helper}) {
        m_application->remove(role);
    }
    for (auto const& role : {m_driver, m_helper}) {
        m_application->add(role);
    }
    EXPECT_EQ(manager().getRole(m_left), m_driver) << "the first one, for which nobody has asked";
    manager().applyRole(m_helper, m_left);
    manager().applyRole(m_helper, m_right);
    runFrames();
    // While the helper is away, the left seat falls back to the first role there is, and the right
    // one, without that setting, is empty. Both get the helper back when it returns, the left one
    // in exchange for the driver.
    m_application->remove(m_helper);
    EXPECT_EQ(manager().getRole(m_left), m_driver);
    EXPECT_FALSE(manager().getRole(m_right));
    m_application->add(m_helper);
    EXPECT_EQ(manager().getRole(m_left), m_helper);
    EXPECT_EQ(right(), Names{"Hook"});

    // Unless the operator has chosen something else by then.
    m_application->remove(m_helper);
    // A request that comes while the role is away cancels its return, but for this seat alone.
    manager().clearSeat(m_right);
    runFrames();
    m_application->add(m_helper);
    EXPECT_EQ(manager().getRole(m_left), m_helper);
    EXPECT_FALSE(manager().getRole(m_right));
}

/// The next exercise is loaded before the former one is unloaded, and has the same crane with an operator.
TEST_F(QvRoleSeatModuleTest, ARoleFollowsAnotherOneOfItsNameThatLeaves)
{
    addAll();
    // Builds the same path of names on both calls, so the two operators have the same ID.
    auto const addExercise = [&](QvSmartInterface<QvRole> const& role) {
        auto const exercise = TestContent::makeBox("Exercise");
        auto const crane = TestContent::makeBox("Crane");
        crane->add(role.getExtension());
        exercise->add(crane.get());
        m_application->add(exercise.get());
        return exercise;
    };
    auto const former = make<QvRole>("Operator");
    auto const next = make<QvRole>("Operator");
    next->add(m_hook);
    auto const formerExercise = addExercise(former);
    addExercise(next);
    // Of two roles with the same ID the earlier one is found. When it leaves, the later one takes
    // its place without being added again.
    EXPECT_EQ(manager().getRoleById(next->getID()), former);
    m_application->remove(formerExercise.get());
    EXPECT_EQ(manager().getRoleById(next->getID()), next);
    manager().applyRole(next, m_left);
    runFrames();
    EXPECT_EQ(left(), Names{"Hook"});
}

TEST_F(QvRoleSeatModuleTest, NobodyPlaysOnASeatThatComesFromAFile)
{
    TemporaryFolder const folder;
    std::string const path = folder.directory().file("station").toNativePath();
    addAll();
    {
        auto const station = TestContent::makeBox("Station");
        auto const cabin = make<QvSeat>("Cabin");
        station->add(cabin);
        m_application->add(station.get());
        manager().applyRole(m_driver, cabin);
        runFrames();
        // The seat is saved while the driver is on it, and must still have the role afterwards.
        // The seat that comes from the file has to start without one.
        ASSERT_TRUE(QvObjectSerializer(station.get()).save(path, 0));
        EXPECT_EQ(cabin->m_activeRole.getValue(), m_driver.getExtension());
        m_application->remove(station.get());
    }
    QvObjectSerializer file;
    ASSERT_TRUE(file.load(path, 0));
    QvSmartInterface<QvSeat> const cabin(file.getObject()->getExtension(0));
    EXPECT_EQ(cabin->m_activeRole.getValue(), nullptr);
}

TEST_F(QvRoleSeatModuleTest, DevicesAreWithTheFirstSeatThatListsThem)
{
    auto const early = makeJoystick("Stick 1");
    auto const late = makeJoystick("Stick 2");
    auto const unlisted = makeJoystick("Stick 3");
    for (auto const& seat : {m_left, m_right}) {
        seat->m_devices.getArray().add() = early.getExtension();
        seat->m_devices.getArray().add() = late.getExtension();
    }
    // The seats are not in the application yet, so their lists do not count and the sticks are on
    // the wall.
    m_application->add(early.getExtension());
    m_application->add(unlisted.getExtension());
    EXPECT_EQ(wall(), (Names{"Hook", "Lever", "Stick 1", "Stick 3"}));
    addAll();
    m_application->add(late.getExtension());
    EXPECT_EQ(wall(), Names{"Stick 3"});
    EXPECT_EQ(left(), (Names{"Stick 1", "Stick 2"}));
    EXPECT_EQ(right(), Names());
    EXPECT_FALSE(QvContentRegistry::isIgnored(late.getExtension()));

    // The lists may change at any time. A device that a seat gives up goes to the next one that lists it.
    m_left->m_devices.getArray()[1] = unlisted.getExtension();
    EXPECT_EQ(left(), (Names{"Stick 1", "Stick 3"}));
    EXPECT_EQ(right(), Names{"Stick 2"});
    EXPECT_EQ(wall(), Names());
    // When the left seat goes, Stick 1 moves to the right one, which lists it too. Stick 3 was on
    // the left list alone and returns to the wall.
    m_application->remove(late.getExtension());
    m_application->remove(m_left);
    EXPECT_EQ(left(), Names());
    EXPECT_EQ(right(), Names{"Stick 1"});
    EXPECT_EQ(wall(), Names{"Stick 3"});
    m_right->m_devices.getArray().clear();
    EXPECT_EQ(right(), Names());
    EXPECT_EQ(wall(), (Names{"Stick 1", "Stick 3"}));
    for (auto const& device : {early, late, unlisted}) {
        EXPECT_FALSE(QvContentRegistry::isIgnored(device.getExtension()));
    }
}

TEST_F(QvRoleSeatModuleTest, ADeviceMayBePartOfAMachine)
{
    addAll();
    auto const cabin = TestContent::makeBox("Cabin");
    auto const stick = makeJoystick("Stick");
    cabin->add(stick.getExtension());
    m_left->m_devices.getArray().add() = stick.getExtension();
    m_application->add(cabin.get());
    EXPECT_EQ(left(), Names{"Stick"});
    EXPECT_EQ(wall(), Names());
    m_application->remove(cabin.get());
    EXPECT_EQ(left(), Names());
}

TEST_F(QvRoleSeatModuleTest, ModulesComeAndGoWhileASeatListsThem)
{
    m_application->removeModule(m_leftScreen);
    addAll();
    manager().applyRole(m_driver, m_left);
    runFrames();
    // The seat still lists the screen although the application no longer has it. The lever has to
    // appear as soon as the module is inserted, with no new request.
    EXPECT_EQ(manager().getSeatsByModule(m_leftScreen), std::vector{m_left});
    EXPECT_EQ(left(), Names());
    m_application->insertModule(m_leftScreen);
    EXPECT_EQ(left(), (Names{"Lever"}));
    m_application->removeModule(m_leftScreen);
    EXPECT_EQ(left(), Names());
}

// One thread asks for and applies roles while the other renames, adds and removes them. The checks
// stay on the main thread, right after each change, so a new name or module has to count at once.
TEST(QvRoleSeatModule, AnyThreadMayAskWhileNamesModulesAndRolesChange)
{
    TestApplication application;
    RoleSeatManager& manager = *application->getApplicationContext().getRoleSeatManager();
    auto const seat = make<QvSeat>("Seat");
    auto const screen = Screen::create("Screen");
    application->add(seat);
    std::atomic<bool> isOver = false;
    std::thread panel([&] {
        while (!isOver) {
            for (auto const& role : manager.getRoles()) {
                manager.applyRole(role, seat);
            }
            manager.getRoleById("Crane.Driver");
            manager.getSeatById("Left");
            manager.getSeatsByModule(screen);
        }
    });
    for (std::size_t i = 0; i < 200; ++i) {
        std::string const name = "Crane " + std::string(i % 50, 'x');
        auto const crane = TestContent::makeBox("Crane");
        auto const role = make<QvRole>("Role");
        crane->add(role);
        application->add(crane.get());
        // The crane is renamed after it has entered the application, so the ID of the role inside
        // has to follow its parent's name.
        crane->setName(name.c_str());
        role->setName("Driver");
        EXPECT_EQ(manager.getRoleById(Qv::QvID(name + ".Driver")), role);
        seat->setName(("Seat in " + name).c_str());
        EXPECT_EQ(manager.getSeatById(Qv::QvID("Seat in " + name)), seat);
        seat->addModule(screen);
        EXPECT_THAT(manager.getSeatsByModule(screen), testing::ElementsAre(seat));
        seat->clearModules();
        application->remove(crane.get());
        application->update();
    }
    // Has to come before join(), which would otherwise wait forever.
    isOver = true;
    panel.join();
}

TEST_F(QvRoleSeatModuleTest, WhatIsUnknownOrGoneChangesNothing)
{
    addAll();
    auto const cabin = TestContent::makeBox("Cabin");
    // This seat has the name of one that is already there, and does not get into the list of
    // seats.
    cabin->add(make<QvSeat>("Left"));
    m_application->add(cabin.get());
    EXPECT_EQ(manager().getSeats(), (std::vector{m_left, m_right}));
    EXPECT_FALSE(manager().applyRole(m_driver, {}));
    EXPECT_FALSE(manager().applyRole(m_driver->getID(), "Nobody"));
    EXPECT_FALSE(manager().clearSeat("Nobody"));
    EXPECT_FALSE(manager().getRole(Qv::QvID("Nobody")));

    // Both leave before the request arrives.
    manager().applyRole(m_driver, m_left);
    manager().applyRole(m_helper, m_right);
    m_application->remove(m_driver);
    m_application->remove(m_right);
    EventManager& events = *m_application->getApplicationContext().getEventManager();
    // Requests with unfitting data, or with none, are passed over and announce nothing.
    events.sendEvent(QvRoleSeatModule::kApplyRoleEvent, EventData() << 7);
    events.sendEvent(QvRoleSeatModule::kClearSeatEvent, EventData());
    EXPECT_EQ(runFrames(), "cleared "); // the seat that left
    EXPECT_FALSE(manager().getRole(m_left));
    EXPECT_FALSE(m_right->m_activeRole.getValue());
}

TEST_F(QvRoleSeatModuleTest, AnObjectAndItsChildAreTwoFeatures)
{
    auto const cabin = TestContent::makeBox("Cabin");
    m_application->remove(m_lever);
    cabin->add(m_lever);
    m_driver->clear();
    // The role lists a box and also the lever inside it, so the lever is hidden and shown on two
    // accounts. It still has to vanish from the seat after the clearing and be back on the wall
    // once the role has left.
    m_driver->m_extensions.getArray().add() = cabin.get();
    m_driver->add(m_lever);
    m_application->add(cabin.get());
    addAll();
    manager().applyRole(m_driver, m_left);
    runFrames();
    EXPECT_EQ(left(), Names{"Lever"});
    EXPECT_FALSE(QvContentRegistry::isIgnored(m_lever.getExtension()));
    manager().clearSeat(m_left);
    runFrames();
    EXPECT_EQ(left(), Names());
    m_application->remove(m_driver);
    EXPECT_EQ(wall(), Names{"Lever"});
    EXPECT_FALSE(QvContentRegistry::isIgnored(m_lever.getExtension()));
}

/// A file may list the cabin in a role that lies in the cabin. If the role hid the cabin, it would be hidden with it,
/// then both would be shown again, and so on without end.
TEST_F(QvRoleSeatModuleTest, ARoleDoesNotHideItself)
{
    auto const cabin = TestContent::makeBox("Cabin");
    cabin->add(m_driver);
    m_driver->m_extensions.getArray().add() = cabin.get();
    m_application->add(cabin.get());
    m_application->add(m_left);
    manager().applyRole(m_driver, m_left);
    runFrames();
    EXPECT_EQ(manager().getRole(m_left), m_driver);
    // The role's other feature works as usual. The wall's set is read directly below, since
    // shownOn() filters the cabin out.
    EXPECT_EQ(left(), Names{"Lever"});
    EXPECT_TRUE(m_wall->shown.contains("Cabin"));
}

TEST_F(QvRoleSeatModuleTest, AnObserverThatFailsKeepsNothingFromItsPlace)
{
    // A reference to the lever is empty for as long as the lever is hidden.
    auto const pump = TestContent::makePump("Pump");
    auto& target = TestContent::pumpOf(pump.get()).target;
    target = m_lever.getExtension();
    // Throws whenever the reference changes, so both when the lever is hidden and when it comes
    // back. No exception may leave the calls below, and the other features and the stick still
    // have to reach their places.
    target.FieldBase::addObserver([](QvData::FieldBase const&) { throw std::runtime_error("no lever"); });
    m_driver->add(m_hook);
    m_left->m_applyFirstRole = true;
    auto const stick = makeJoystick("Stick");
    m_left->m_devices.getArray().add() = stick.getExtension();
    m_application->add(stick.getExtension());
    m_application->add(m_right);

    m_application->add(m_driver);
    EXPECT_EQ(wall(), Names{"Stick"});
    m_application->add(m_left);
    EXPECT_EQ(left(), (Names{"Hook", "Lever", "Stick"}));
    EXPECT_EQ(m_left->m_activeRole.getValue(), m_driver.getExtension());
    m_application->remove(m_driver);
    EXPECT_EQ(left(), Names{"Stick"});
    EXPECT_EQ(wall(), (Names{"Hook", "Lever"}));
}

/// A module that is offered a feature may remove the role, the seat or other features in that call.
TEST_F(QvRoleSeatModuleTest, ChangesFromInsideHooksWaitForTheirTurn)
{
    std::function<void()> const changes[] = {
        [this] { m_application->remove(m_driver); },
        [this] { m_application->remove(m_left); },
        [this] { m_driver->clear(); },
        [this] { m_driver->add(m_hook); },
        [this] { m_left->removeModule(m_leftScreen); },
    };
    for (auto const& change : changes) {
        m_driver->clear();
        m_driver->add(m_lever);
        addAll();
        m_leftScreen->onShown = [&](QvExtension&) {
            m_leftScreen->onShown = nullptr;
            change();
        };
        manager().applyRole(m_driver, m_left);
        runFrames();
        // The change may have removed the role or the seat, or altered the list. In each case the
        // seat and the manager have to agree on the role, and the seat has as many features as the
        // role lists, or none without a role. With the hook added, both counts are 2.
        auto const role = manager().getRole(m_left);
        EXPECT_EQ(m_left->m_activeRole.getValue(), role.getExtension());
        EXPECT_EQ(m_left->getExtensions().size(), role ? m_driver->getExtensionCount() : 0);
        m_application->remove(m_left);
        m_application->remove(m_driver);
        m_application->remove(m_helper);
        m_application->remove(m_right);
        EXPECT_EQ(left(), Names());
        EXPECT_EQ(wall(), (Names{"Hook", "Lever"}));
        EXPECT_FALSE(QvContentRegistry::isIgnored(m_lever.getExtension()));
        EXPECT_FALSE(QvContentRegistry::isIgnored(m_hook.getExtension()));
        // One of the changes takes the screen off the seat, so it is put back for the next round.
        m_left->addModule(m_leftScreen);
    }
}

TEST_F(QvRoleSeatModuleTest, AModuleMayRemoveADeviceAsSoonAsItSeesIt)
{
    addAll();
    auto const stick = makeJoystick("Stick");
    m_left->m_devices.getArray().add() = stick.getExtension();
    // The device is removed in the very call that offers it. It must not turn up on the wall
    // afterwards, like a device that no seat has.
    m_leftScreen->onShown = [&](QvExtension& extension) { m_application->remove(&extension); };
    m_application->add(stick.getExtension());
    m_leftScreen->onShown = nullptr;
    EXPECT_EQ(left(), Names());
    EXPECT_EQ(wall(), Names());
}

TEST_F(QvRoleSeatModuleTest, ARoleMayLeaveWhileItsSeatHearsThatAFeatureHasGone)
{
    addAll();
    manager().applyRole(m_driver, m_left);
    runFrames();
    // The lever's removal is still under way when the screen hears of it and removes the role that
    // lists it. Afterwards the seat has to be without a role, and the manager without the driver.
    m_leftScreen->onLost = [&](QvExtension&) { m_application->remove(m_driver); };
    m_application->remove(m_lever);
    m_leftScreen->onLost = nullptr;
    EXPECT_FALSE(manager().getRole(m_left));
    EXPECT_EQ(manager().getRoles(), std::vector{m_helper});
}
