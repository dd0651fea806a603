// Operators at two seats, in a simulation of several processes.

#include "../objects/TestContent.h"
#include "../stations/TestStations.h"
#include "JoinedApplications.h"
#include "TemporaryFolder.h"
#include "files/QvObjectSerializer.h"
#include "monitoring/UnitSystem.h"
#include "state/QvExtensionState.h"
#include "state/QvSimulationFileManager.h"
#include "state/QvSimulationState.h"
#include "stations/ControlInterface.h"
#include "stations/ControlPreset.h"
#include "stations/ControlPresetsManager.h"
#include "stations/DeviceMappingImplementation.h"
#include "stations/QvRole.h"
#include "stations/QvRoleSeat.h"
#include "stations/QvRoleSeatModule.h"
#include "stations/QvSeat.h"

#include <sys/mman.h>

#include <algorithm>
#include <functional>
#include <random>
#include <string>
#include <utility>
#include <vector>

using namespace QvSim;
using namespace TestStations;
using QvContent::ControlInterface;

namespace {

/// A crane that is driven from the left seat or the right one. All processes have the same crane and seats.
class JoinedStationsTest : public testing::Test
{
protected:
    // Wires one stick to two pumps. Levers passes its input "speed" to the hoist and "boost" to
    // the luff, and m_mapping leads the same axis to both inputs, with Shift deciding which of
    // them it reaches. The speeds that the tests expect, such as 10 for half a stroke, follow from
    // what is set up here.
    JoinedStationsTest()
    {
        // The definition only describes the inputs. The crane, the role and the mapping all have
        // to use the one instance made from it, or the stick would move inputs that no pump is
        // linked to.
        auto const definition = make<ControlInterface>("Levers");
        definition->addInput("speed", QvData::Types::kDoubleType, QvExtension::kLastIndex);
        definition->addInput("boost", QvData::Types::kDoubleType, QvExtension::kLastIndex);
        QvSmartInterface<ControlInterface> const levers(definition.getObject()->instantiate());
        levers->link("speed", &m_hoist.speed);
        levers->link("boost", &m_luff.speed);
        // Levers goes in before the pumps and the role, because several tests fetch it again as
        // m_crane->getExtension(0).
        m_crane->add(levers);
        m_crane->add(m_hoistPump.get());
        m_crane->add(m_luffPump.get());
        m_crane->add(m_driver);
        m_driver->add(levers);

        // Both seats have the same stick, so the driver can change from the left seat to the right
        // one and the one mapping still fits.
        for (auto const& seat : {m_left, m_right}) {
            seat->m_devices.getArray().add() = m_stick.getExtension();
        }
        FieldBase* const axis = &m_stick.getExtension()->getOutput("Axis");
        // The entry for "speed" has to be the first one, because the transfer function below is
        // given to m_data[0].
        m_mapping->add(axis, levers->getInput("speed"), nullptr);
        m_mapping->add(axis, levers->getInput("boost"), &m_stick.getExtension()->getOutput("Shift"));
        // Stretches the axis from -1..1 to -20..20, so 0.5 hoists with 10 and 0.25 with 5. The
        // entry for "boost" gets no such function: there 0.5 arrives as 0.5, which lets a test
        // tell from the number alone which way a value took.
        std::unique_ptr<TransferFunctionData> const function(
            TransferFunctionData::createPiecewiseLinearFunction(0, 0, -1, 1, 0, -20, 20));
        m_mapping->m_data[0].m_transferFunctionData.copyValue(*function);
        m_preset->add(m_mapping);
    }

    using FieldBase = QvData::FieldBase;

    /// Adds all this to the application of a process.
    void addTo(QvApplication& application)
    {
        // The tests call this in every process before it joins. The crane, the preset, the seats
        // and the stick are therefore there from the start, and only roles, values and edits have
        // to travel between the processes.
        application.add(m_crane.get());
        application.add(m_preset);
        application.add(m_left);
        application.add(m_right);
        application.add(m_stick.getExtension());
    }

    /// Moves the stick and answers what the crane does: how fast it hoists, and how fast it luffs.
    std::pair<double, double> move(double axis, bool shift)
    {
        // Shift is set before the axis, so that the new position already goes to the input that
        // Shift selects. The speeds are read at once, without a frame in between: within one
        // process a stick acts on the machine immediately. The answer holds for the calling
        // process only.
        m_stick.getExtension()->getOutput("Shift").setValue(shift);
        m_stick.getExtension()->getOutput("Axis").setValue(axis);
        return {m_hoist.speed.getValue(), m_luff.speed.getValue()};
    }

    // The fixture is made before a test parts into processes. Each process then has its own copy
    // of these objects, and a value set in one of them shows up in another only if it is sent
    // there.
    Qv::QvSmartPtr<QvObject> m_crane = TestContent::makeBox("Crane");
    Qv::QvSmartPtr<QvExtension> m_hoistPump = TestContent::makePump("Hoist");
    Qv::QvSmartPtr<QvExtension> m_luffPump = TestContent::makePump("Luff");
    // Members are initialised in the order of their declaration, so the references to the pumps
    // have to stay below the pointers they are taken from.
    TestContent::Pump& m_hoist = TestContent::pumpOf(m_hoistPump.get());
    TestContent::Pump& m_luff = TestContent::pumpOf(m_luffPump.get());
    QvSmartInterface<QvRole> m_driver = make<QvRole>("Driver");
    QvSmartInterface<QvSeat> m_left = make<QvSeat>("Left");
    QvSmartInterface<QvSeat> m_right = make<QvSeat>("Right");
    QvSmartInterface<IDevice> m_stick = makeJoystick("1");
    QvSmartInterface<ControlPreset> m_preset = make<ControlPreset>("Preset");
    QvSmartInterface<DeviceMappingImplementation> m_mapping =
        make<DeviceMappingImplementation>("Mapping", DeviceMapping::kFactoryKey);
};

} // namespace

// Follows one role through its life: asked for by path, played, handed on to a process that joins
// later, taken away by that process, and at last given to the other seat.
TEST_F(JoinedStationsTest, ARoleGivesTheMachineToTheOperatorOfASeat)
{
    using Speeds = std::pair<double, double>;
    // The function runs in each process. What stands outside of in() happens in all of them, as
    // the setup here does; in() picks the one process that acts, and everywhere() has every joined
    // process check its own copy.
    JoinedApplications::run(2, [this](JoinedApplications& processes) {
        auto const cabin = Screen::create("Cabin");
        processes.application().insertModule(cabin);
        m_left->addModule(cabin);
        addTo(processes.application());
        processes.join(0);
        processes.in(0, [&] {
            // Nobody plays the driver yet, so a full stroke must leave both pumps at rest.
            EXPECT_EQ(move(1, false), Speeds(0, 0));
            // The stick goes back to the middle, so that the role is taken with the stick at rest
            // and the speeds below come from the movements made there.
            move(0, false);
            EXPECT_TRUE(QvRoleSeat::applyRole(Qv::QvID("Crane.Driver"), Qv::QvID("Left")));
            // Asking is not having: applyRole() only accepts the request, and the seat has no role
            // until the next frame has carried it out.
            EXPECT_EQ(QvRoleSeat::getRole(m_left.get()), nullptr);
        });
        processes.frame();
        processes.in(0, [&] {
            // Half a stroke is 0.5 * 20 = 10 for the hoist. With Shift the same position goes to
            // the luff instead, unscaled as 0.5, and the hoist falls back to 0.
            EXPECT_EQ(move(0.5, false), Speeds(10, 0));
            EXPECT_EQ(move(0.5, true), Speeds(0, 0.5));
        });

        // A process that comes later takes over who plays what, and decides on nothing.
        processes.in(1, [&] { m_luff.speed = 1.0; });
        // Process 1 comes with a luff speed of 1.0, while process 0 has 0.5. If the newcomer's
        // values counted, the check of process 0 below would find 1.0.
        processes.join(1);
        processes.clock.advance(2.1); // until the processes tell again that they are alive
        for (int frames = 0; frames < 4; ++frames) {
            processes.frame();
        }
        processes.everywhere([&] { EXPECT_EQ(QvRoleSeat::getRole(m_left.get()), m_driver.get()); });
        processes.in(0, [&] { EXPECT_EQ(m_luff.speed.getValue(), 0.5); });
        // The seat is cleared by the process that did not ask for the role, since a request may
        // come from either one.
        processes.in(1, [&] { EXPECT_TRUE(QvRoleSeat::clearSeat(Qv::QvID("Left"))); });
        processes.frame();
        processes.frame();
        processes.everywhere([&] {
            EXPECT_TRUE(QvRoleSeat::getSeats(m_driver.get()).empty());
            EXPECT_FALSE(m_mapping->m_connected.getValue());
        });
        // With the role gone the stick must have no effect: a connected mapping would turn the
        // luff from 0.5 to 0.75 here.
        processes.in(0, [&] { EXPECT_EQ(move(0.75, true), Speeds(0, 0.5)); });
        // The right seat has the same stick as the left one, and nobody had sat there before.
        processes.in(1, [&] { EXPECT_TRUE(QvRoleSeat::applyRole(m_driver.get(), m_right.get())); });
        processes.frame();
        processes.frame();
        processes.everywhere([&] { EXPECT_EQ(QvRoleSeat::getSeats(m_driver.get())[0], m_right.get()); });
    });
}

// The stick is moved in process 1 before that process has joined and before anybody plays the
// driver. Once the role is applied, the position held must reach the hoist of both processes
// without a further movement.
TEST_F(JoinedStationsTest, AStickMayBeHeldBeforeTheFirstFrameComes)
{
    JoinedApplications::run(2, [this](JoinedApplications& processes) {
        processes.bringFrames();
        auto const cabin = Screen::create("Cabin");
        processes.application().insertModule(cabin);
        m_left->addModule(cabin);
        addTo(processes.application());
        // Not in process 0, where the role is asked for: the position has to find its way from one
        // process to the other. It is worth 0.5 * 20 = 10 at the hoist.
        processes.in(1, [&] { move(0.5, false); });
        processes.joinAll(2);
        processes.in(0, [&] { EXPECT_TRUE(QvRoleSeat::applyRole(m_driver.get(), m_left.get())); });
        for (int frames = 0; frames < 3; ++frames) {
            processes.frame();
        }
        processes.everywhere([&] { EXPECT_EQ(m_hoist.speed.getValue(), 10); });
    });
}

/// The last position of the stick may have come to one process before the role was taken away, and to another after it.
TEST_F(JoinedStationsTest, AMachineGoesOnAlikeInAllProcessesWhenItsOperatorLeaves)
{
    JoinedApplications::run(3, [this](JoinedApplications& processes) {
        processes.bringFrames();
        // Moves the clock on and lets four frames follow, so that messages and the answers to them
        // have time to go round before a test looks at the result.
        auto const runFrames = [&] {
            processes.clock.advance(2.1); // until the processes tell again that they are alive
            for (int frames = 0; frames < 4; ++frames) {
                processes.frame();
            }
        };
        addTo(processes.application());
        // Only two of the three processes join now. Process 2 is kept back, to come when the
        // operator has already left.
        processes.join(0);
        processes.join(1);
        processes.in(0, [&] { EXPECT_TRUE(QvRoleSeat::applyRole(m_driver.get(), m_left.get())); });
        runFrames();
        // The speed is set directly and in process 0 alone, while the stick rests at 0. So 5.0 can
        // be found elsewhere only if process 0 has passed it on, and a repeated stick position
        // would give it away as 0.
        processes.in(0, [&] { m_hoist.speed = 5.0; });
        // No frame lies between the change in process 0 and this request, so the last value and
        // the end of the role cross on their way.
        processes.in(1, [&] { EXPECT_TRUE(QvRoleSeat::clearSeat(m_left.get())); });
        runFrames();
        processes.everywhere([&] { EXPECT_EQ(m_hoist.speed.getValue(), 5.0); });
        // The newcomer's hoist stands still and nobody plays any more, yet it has to take over the
        // 5.0 that the operator left behind.
        processes.join(2);
        runFrames();
        processes.everywhere([&] { EXPECT_EQ(m_hoist.speed.getValue(), 5.0); });
    });
}

// Nobody is given a role here, so no stick can account for the speed in process 1: it has to come
// with the restored inputs.
TEST_F(JoinedStationsTest, ARestoredMachineHasItsInputsInAllProcessesAlthoughNobodyPlays)
{
    JoinedApplications::run(2, [this](JoinedApplications& processes) {
        processes.bringFrames();
        addTo(processes.application());
        processes.joinAll(2);
        // The pump's speed is linked to an input of Levers. Restoring Levers while the speed is
        // 5.0 has to bring that value to the other process as well, although only process 0 does
        // anything.
        processes.in(0, [&] {
            m_hoist.speed = 5.0;
            QvExtensionState(m_crane->findExtensionByName("Levers", false)).restore();
        });
        processes.frame();
        processes.frame();
        processes.everywhere([&] { EXPECT_EQ(m_hoist.speed.getValue(), 5.0); });
    });
}

/// Two presets lead both sticks to the hoist. Processes come and go, or are held up, presets get new names, and the
/// state of the crane is brought back at once.
TEST_F(JoinedStationsTest, OnlyAHandMovesAMachine)
{
    // The second stick belongs to the left seat only, which is the seat the driver gets in this
    // test.
    auto const second = makeJoystick("2");
    m_left->m_devices.getArray().add() = second.getExtension();
    auto const others = make<ControlPreset>("Others");
    QvSmartInterface<ControlInterface> const levers(m_crane->getExtension(0));
    // Together with the mapping of the fixture this gives each preset one mapping for each stick.
    // Whichever preset is in use, a movement of either stick must reach the hoist. Only the
    // fixture's mapping stretches the axis by 20.
    for (auto const& [preset, stick] : {std::pair(m_preset, second), {others, second}, {others, m_stick}}) {
        auto const mapping = make<DeviceMapping>("Mapping");
        mapping->add(&stick.getExtension()->getOutput("Axis"), levers->getInput("speed"), nullptr);
        preset->add(mapping);
    }
    // Memory shared by all processes, for the hoist's speed after the latest step. A plain
    // variable would not do, because each process would write to a copy of its own.
    auto* const speed =
        static_cast<double*>(mmap(nullptr, sizeof(double), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));

    // A seed stands for one fixed course of events, so a failure can be repeated from the seed,
    // step and action that the messages print.
    for (unsigned seed = 1; seed <= 4; ++seed) {
        JoinedApplications::run(6, [&](JoinedApplications& processes) {
            // Every process draws from its own generator with the same seed, and so they all
            // choose the same steps. This holds only as long as pick() is called equally often in
            // all of them. A call inside the function given to in() would let one process run
            // ahead of the others.
            std::mt19937 random(seed);
            auto const pick = [&](int count) { return static_cast<int>(random() % static_cast<unsigned>(count)); };
            QvApplication& application = processes.application();
            ControlPresetsManager& presets = *application.getApplicationContext().getControlPresetsManager();
            auto const cabin = Screen::create("Cabin");
            application.insertModule(cabin);
            m_left->addModule(cabin);
            addTo(application);
            application.add(others);
            application.add(second.getExtension());
            processes.bringFrames();
            // Processes 0 to 2 are there from the beginning and are not made to crash. The numbers
            // from 3 to 5 are left for those that come and go.
            processes.joinAll(3);
            processes.in(0, [&] { EXPECT_TRUE(QvRoleSeat::applyRole(m_driver.get(), m_left.get())); });
            int next = 3;
            for (int step = 0; step < 16; ++step) {
                int const process = pick(2);
                // The first step has to move a stick. After the first seed the shared speed still
                // holds the last value of the run before, and a new hoist at rest would differ
                // from it although no hand had moved anything.
                int const what = step == 0 ? 0 : pick(6);
                // 0 and 1 move a stick, 2 lets a process join, 3 stops one, 4 renames a preset and
                // 5 restores a state. Where 2 or 3 finds no process to join or to stop, the step
                // does nothing, and the speed must stay as it is.
                if (what < 2) {
                    auto const& stick = what == 0 ? m_stick : second;
                    // The factor grows with the step, from 0.125 over 0.25 up to 2.0. No position
                    // comes twice in a run and none is zero, so a movement can be told from a
                    // stick that is merely held.
                    processes.in(
                        process, [&] { stick.getExtension()->getOutput("Axis").setValue(0.125 * (step + 1)); });
                } else if (what == 2 && next < 6) {
                    processes.join(next++);
                } else if (what == 3 && next > 3) {
                    // This concerns the process that joined last. As next does not go back, its
                    // number is not used for another one.
                    processes.crash(next - 1);
                } else if (what == 4) {
                    auto const& preset = pick(2) == 0 ? m_preset : others;
                    // The number of the step serves as the name, so no two renamings in a run ask
                    // for the same one.
                    processes.in(process, [&] { presets.renameControlPreset(preset, std::to_string(step)); });
                } else if (what == 5) {
                    processes.in(0, [&] {
                        // The state covers the way from the mapping over Levers to the pump. It is
                        // taken and brought back in one go, so it holds what is already there and
                        // must not count as a movement of the stick.
                        QvSimulationState state;
                        state.add({m_mapping.getExtension(), m_hoistPump.get(), levers.getExtension()});
                        state.restore();
                    });
                }
                // Up to three single updates in processes 0 to 2 put them out of step with each
                // other before the common frames begin. Both numbers are drawn outside of the
                // function given to in(), as every process has to draw them.
                for (int updates = pick(4); updates > 0; --updates) {
                    processes.in(pick(3), [&] { application.update(); });
                }
                processes.clock.advance(2.1); // until the processes tell again that they are alive
                for (int frames = 0; frames < 5; ++frames) {
                    processes.frame();
                }
                // Process 0 first compares with the speed of the step before, which must have
                // changed if and only if a stick was moved, and then stores the new one. The
                // others compare with it afterwards, so the two checks must stay in this order.
                processes.in(0, [&] {
                    EXPECT_EQ(m_hoist.speed.getValue() != *speed, what < 2) << seed << ": " << step << ", " << what;
                    *speed = m_hoist.speed.getValue();
                });
                processes.everywhere(
                    [&] { EXPECT_EQ(m_hoist.speed.getValue(), *speed) << seed << ": " << step << ", " << what; });
            }
        });
    }
    // Only after the last seed, since all runs use the same memory.
    munmap(speed, sizeof(double));
}

/// The seats of the new process have taken the roles that they prefer before it hears the others.
TEST_F(JoinedStationsTest, WhoComesLaterTakesOverWhatTheOperatorsHaveAskedFor)
{
    auto const guest = make<QvRole>("Guest");
    m_crane->add(guest);
    // Both seats take the driver by themselves when a process starts. A newcomer thus comes with
    // roles that differ from what the operators have chosen since, and has to give them up.
    for (auto const& seat : {m_left, m_right}) {
        seat->m_preferredRoles.add() = "Crane.Driver";
    }
    JoinedApplications::run(3, [&](JoinedApplications& processes) {
        addTo(processes.application());
        ControlPresetsManager& presets = *processes.application().getApplicationContext().getControlPresetsManager();
        auto const runFrames = [&] {
            processes.clock.advance(2.1); // until the processes tell again that they are alive
            for (int frames = 0; frames < 4; ++frames) {
                processes.frame();
            }
        };
        processes.join(0);
        processes.in(0, [&] {
            // No one has asked for a role so far: both seats have the driver by preference, and
            // one role may be played at two seats.
            EXPECT_EQ(QvRoleSeat::getSeats(m_driver.get()).size(), 2u);
            // Each request leads away from the state a process starts with: another role on the
            // left, none on the right, and the calibration switched on. So process 1 cannot match
            // by chance.
            EXPECT_TRUE(QvRoleSeat::applyRole(guest.get(), m_left.get()));
            EXPECT_TRUE(QvRoleSeat::clearSeat(m_right.get()));
            EXPECT_TRUE(presets.activateDeviceCalibration());
        });
        // The requests have to be carried out before process 1 joins; it must learn of their
        // outcome, not hear the requests themselves.
        processes.frame();
        processes.join(1);
        runFrames();
        processes.everywhere([&] {
            EXPECT_EQ(QvRoleSeat::getRole(m_left.get()), guest.get());
            EXPECT_EQ(QvRoleSeat::getRole(m_right.get()), nullptr);
            EXPECT_TRUE(presets.isDeviceCalibrationEnabled());
        });

        // Now the process that came second switches the roles off for all, and the third one has
        // to learn it although its own seats start with the roles they prefer.
        processes.in(1, [&] { EXPECT_TRUE(QvRoleSeat::enable(false)); });
        runFrames();
        processes.join(2);
        runFrames();
        processes.everywhere([&] {
            EXPECT_FALSE(QvRoleSeat::isEnabled());
            // The guest still had this seat when the roles were switched off; a seat has no role
            // as long as they are.
            EXPECT_EQ(QvRoleSeat::getRole(m_left.get()), nullptr);
        });
    });
}

// Process 2 has neither the crane nor the role when it joins. It can give the seat its role only
// when the crane with the driver has been loaded, so the news of the role must not get lost if it
// comes first.
TEST_F(JoinedStationsTest, WhoComesLaterGetsTheMachineBeforeItHearsWhoDrivesIt)
{
    TemporaryFolder const folder;
    std::string const file = folder.directory().file("crane").toNativePath();
    // Saved before the processes part, so that each of them can load the crane from the same file.
    EXPECT_TRUE(QvObjectSerializer(m_crane.get()).save(file, 0));
    JoinedApplications::run(3, [&](JoinedApplications& processes) {
        auto const runFrames = [&] {
            processes.clock.advance(2.1); // until the processes tell again that they are alive
            for (int frames = 0; frames < 4; ++frames) {
                processes.frame();
            }
        };
        // Only the seat is added, and not the crane of the fixture: the crane has to come from the
        // file that process 0 loads.
        processes.application().add(m_left);
        processes.joinAll(2);
        runFrames();
        processes.in(0, [&] {
            processes.application().getSimulationFileManager()->loadObject(
                file, "Crane", QvMath::Matrix44T<double>::kIdentity);
        });
        processes.frame();
        // The role is named by its path, because m_driver belongs to the crane of the fixture and
        // not to the one that was loaded.
        processes.in(0, [&] { EXPECT_TRUE(QvRoleSeat::applyRole(Qv::QvID("Crane.Driver"), Qv::QvID("Left"))); });
        processes.frame();
        processes.crash(1); // The master alone has to answer.
        processes.join(2);
        runFrames();
        // That there is a role at all is enough here: it belongs to the loaded crane, so process 2
        // must have both the machine and the news of who drives it.
        processes.everywhere([&] { EXPECT_TRUE(QvRoleSeat::getRole(m_left.get())); });
    });
}

/// In all orders in which two requests and a frame of each process can follow each other.
TEST_F(JoinedStationsTest, AllAgreeAfterTwoOperatorsHaveAskedInOneMoment)
{
    auto const guest = make<QvRole>("Guest");
    m_crane->add(guest);
    QvSmartInterface<ControlInterface> const levers(m_crane->getExtension(0));
    auto const others = make<ControlPreset>("Others");
    auto const mapping = make<DeviceMapping>("Mapping");
    // Ties the mapping to Levers without a device or an axis, which makes the preset one that can
    // be preferred for Levers.
    mapping->m_controlID = levers->getControlID();
    others->add(mapping);
    // What an operator asks for in one go. An empty role clears the seat, and an empty preset
    // takes the preference back.
    struct Wish
    {
        QvSmartInterface<QvRole> role;
        QvSmartInterface<ControlPreset> preset;
    };
    Wish const wishes[] = {{m_driver, m_preset}, {guest, others}, {}};
    // The addresses are only compared with each other and not followed, which is why they can be
    // kept as plain pointers.
    struct Held
    {
        void const* role;
        void const* preset;
    };
    // What the master has. The role and the presets were made before the processes part, so their addresses are the
    // same in all processes.
    auto* const held =
        static_cast<Held*>(mmap(nullptr, sizeof(Held), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));

    JoinedApplications::run(3, [&](JoinedApplications& processes) {
        addTo(processes.application());
        processes.application().add(others);
        ControlPresetsManager& presets = *processes.application().getApplicationContext().getControlPresetsManager();
        processes.joinAll(3);
        // Sends both requests without a frame between them. Which role and preset win in the end
        // is left open; the test only asks that all processes have the same.
        auto const ask = [&](int process, Wish const& wish) {
            processes.in(process, [&] {
                EXPECT_TRUE(wish.role ? QvRoleSeat::applyRole(wish.role.get(), m_left.get())
                                      : QvRoleSeat::clearSeat(m_left.get()));
                EXPECT_TRUE(presets.setPreferredControlPreset(levers, wish.preset));
            });
        };
        int number = 0;
        // The master asks first, then a slave does, and at last two slaves ask while the master
        // only passes things on.
        for (auto const& [first, second] : {std::pair(0, 1), std::pair(1, 0), std::pair(1, 2)}) {
            // 0 to 2 stand for a frame of that process, 3 for the first request and 4 for the
            // second. The steps have to start sorted, because next_permutation() ends after the
            // last order: only so are all 120 orders tried for each pair.
            std::vector<int> steps{0, 1, 2, 3, 4};
            do {
                for (int const step : steps) {
                    if (step < 3) {
                        processes.in(step, [&] { processes.application().update(); });
                    } else {
                        // 3 and 4 pick neighbouring wishes, so the two requests always differ.
                        // With number 0 they are the driver and the guest, with number 1 the guest
                        // and the empty wish. Nothing is put back between two orders: each starts
                        // from what the one before has left.
                        ask(step == 3 ? first : second, wishes[(number + step) % 3]);
                    }
                }
                ++number;
                for (int frames = 0; frames < 4; ++frames) {
                    processes.frame();
                }
                // Process 0 writes what it has, and the others compare with it. This needs
                // everywhere() to let process 0 go first.
                processes.everywhere([&] {
                    void const* const role = QvRoleSeat::getRole(m_left.get());
                    void const* const preset = presets.getPreferredControlPreset(levers).get();
                    if (processes.is(0)) {
                        *held = {role, preset};
                    }
                    EXPECT_EQ(role, held->role) << testing::PrintToString(steps) << first << second;
                    EXPECT_EQ(preset, held->preset) << testing::PrintToString(steps) << first << second;
                });
            } while (std::next_permutation(steps.begin(), steps.end()));
        }
    });
    munmap(held, sizeof(Held));
}

/// In all orders in which two requests and a frame of each process can follow each other.
TEST_F(JoinedStationsTest, AllAgreeWhateverRequestsCross)
{
    TemporaryFolder const dataStore;
    QvSmartInterface<ControlInterface> const levers(m_crane->getExtension(0));
    auto const others = make<ControlPreset>("Others");
    auto const mapping = make<DeviceMapping>("Mapping");
    // As the mapping is tied to Levers but to no device, preferring this preset leaves the crane
    // without a stick.
    mapping->m_controlID = levers->getControlID();
    others->add(mapping);
    QvSmartInterface<DeviceMapping> const driving(m_mapping.getExtension());
    // A hash has a fixed size and fits into shared memory, where a string would leave its
    // characters behind in the memory of one process. The processes come from one program, so
    // equal strings have equal hashes.
    auto* const held = static_cast<std::size_t*>(
        mmap(nullptr, sizeof(std::size_t), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
    JoinedApplications::run(3, [&](JoinedApplications& processes) {
        addTo(processes.application());
        processes.application().add(others);
        ApplicationContext const& context = processes.application().getApplicationContext();
        ControlPresetsManager& presets = *context.getControlPresetsManager();
        UnitSystem& units = *context.getUnitSystem();
        // Answers an empty interface if there is no such preset. The preparation of "Edited"
        // relies on this to create the preset only once, as the case is repeated for each order.
        auto const find = [&](char const* name) {
            auto const all = presets.getControlPresets({});
            auto const found =
                std::find_if(all.begin(), all.end(), [&](auto const& preset) { return preset->getName() == name; });
            return found != all.end() ? *found : QvSmartInterface<ControlPreset>();
        };
        // Needs the preset "Edited", which the preparation makes sure of, but copes with one that
        // has lost its mappings.
        auto const findEdited = [&] {
            auto const& mappings = find("Edited")->getDeviceMappings();
            return mappings.empty() ? QvSmartInterface<DeviceMapping>() : mappings[0];
        };
        auto const runFrames = [&] {
            for (int frames = 0; frames < 4; ++frames) {
                processes.frame();
            }
        };
        // For the preparations: the frames let a request settle in all processes, so that only the
        // two requests under test can cross.
        auto const ask = [&](int process, std::function<void()> const& request) {
            processes.in(process, request);
            runFrames();
        };
        // Each case brings all processes to one starting point and then lets the master and a
        // slave ask for things that exclude or disturb each other. prepare calls in() itself and
        // runs frames, so it has to be called in every process, whereas master and slave are
        // handed to in().
        struct
        {
            std::function<void()> prepare;
            std::function<void()> master;
            std::function<void()> slave;
        } const cases[] = {
            {[&] { ask(0, [] { QvRoleSeat::enable(false); }); },
                [&] { QvRoleSeat::applyRole(m_driver.get(), m_left.get()); }, [] { QvRoleSeat::enable(true); }},
            {[&] {
                 // The last word before the test is metric, and it comes from process 1. The
                 // master then asks for what is already set, while the slave asks for the
                 // opposite; the master's request must not be dropped in one process and obeyed in
                 // another.
                 ask(0, [&] { units.setPreferred(UnitSystem::kUSCustomary); });
                 ask(1, [&] { units.setPreferred(UnitSystem::kMetric); });
             },
                [&] { units.setPreferred(UnitSystem::kMetric); },
                [&] { units.setPreferred(UnitSystem::kUSCustomary); }},
            {[&] { ask(0, [&] { presets.createControlPreset("Mine"); }); },
                [&] { presets.removeControlPreset(find("Mine"), true); },
                [&] { presets.renameControlPreset(find("Mine"), "Ours"); }},
            {[&] {
                 ask(0, [&] { find("Edited") ? void() : presets.createControlPreset("Edited"); });
                 ask(0, [&] { presets.addDeviceMapping(find("Edited"), "", {}, {}, true); });
             },
                [&] { presets.removeDeviceMapping(findEdited()); },
                [&] { presets.updateDeviceMapping(findEdited(), {}, {}, false); }},
            // The crane's operator goes on with the presets that drive the crane when he takes it.
            {[&] {
                 // With an empty seat and no preference, it matters which of the two requests
                 // comes first: the preset "Others" is either there when the driver takes the
                 // seat, or arrives while he is already driving.
                 ask(0, [&] {
                     QvRoleSeat::clearSeat(m_left.get());
                     presets.setPreferredControlPreset(levers, {});
                 });
             },
                [&] { QvRoleSeat::applyRole(m_driver.get(), m_left.get()); },
                [&] { presets.setPreferredControlPreset(levers, others); }},
            {[&] {
                 // The driver has to sit in the seat first, so that the mapping is in use when one
                 // process takes it apart and the other one puts it together.
                 ask(0, [&] {
                     QvRoleSeat::applyRole(m_driver.get(), m_left.get());
                     presets.setPreferredControlPreset(levers, {});
                 });
             },
                [&] { presets.unmap(driving); }, [&] { presets.map(driving, levers, m_stick); }},
            // The master edits the mapping twice.
            {[&] { ask(0, [&] { presets.updateDeviceMapping(driving, {}, {}, false); }); },
                [&] {
                    // Both edits leave within one step. If the second overtook the first, or an
                    // answer to the first came back late, a process would be left with the levers
                    // and the stick of the first edit.
                    presets.updateDeviceMapping(driving, levers, m_stick, true);
                    presets.updateDeviceMapping(driving, {}, {}, false);
                },
                [] {}},
        };
        processes.in(0, [&] { processes.application().setDataStorePath(dataStore.directory().toNativePath()); });
        processes.joinAll(3);
        for (auto const& [prepare, master, slave] : cases) {
            std::vector<int> steps{0, 1, 2, 3, 4};
            do {
                prepare();
                // Step 3 is the master's request from process 0 and step 4 the slave's from
                // process 2. Process 1 asks for nothing and only has to follow. With 120 orders
                // for each of the seven cases this makes 840 rounds.
                for (int const step : steps) {
                    if (step < 3) {
                        processes.in(step, [&] { processes.application().update(); });
                    } else {
                        processes.in(step == 3 ? 0 : 2, step == 3 ? master : slave);
                    }
                }
                runFrames();
                // Puts all that the cases can change into one string: the switch for the roles,
                // the units, whether the seat is taken and the mapping connected, and each preset
                // with its number of mappings, such as "Edited1". The sequence of the presets
                // counts as well.
                processes.everywhere([&] {
                    std::string present =
                        std::to_string(QvRoleSeat::isEnabled()) + std::to_string(units.getPreferred());
                    present += QvRoleSeat::getRole(m_left.get()) ? "driven" : "";
                    present += m_mapping->m_connected.getValue() ? "connected" : "";
                    for (auto const& preset : presets.getControlPresets({})) {
                        present += preset->getName() + std::to_string(preset->getDeviceMappings().size());
                    }
                    // Has to come before the comparison, and process 0 before the others, or they
                    // would compare with the round before.
                    if (processes.is(0)) {
                        *held = std::hash<std::string>()(present);
                    }
                    EXPECT_EQ(std::hash<std::string>()(present), *held) << testing::PrintToString(steps) << present;
                });
            } while (std::next_permutation(steps.begin(), steps.end()));
        }
    });
    munmap(held, sizeof(std::size_t));
}

/// A second master may exist for a while, after the first one was only busy and another was started.
TEST_F(JoinedStationsTest, MastersDoNotAnswerEachOtherWithoutEnd)
{
    auto const guest = make<QvRole>("Guest");
    m_crane->add(guest);
    JoinedApplications::run(2, [&](JoinedApplications& processes) {
        // Called outside of in(), so both processes regard themselves as the master.
        processes.application().setCommunicationModel(eCommunicationModel::kMaster);
        addTo(processes.application());
        processes.joinAll(2);
        processes.in(0, [&] { EXPECT_TRUE(QvRoleSeat::applyRole(m_driver.get(), m_left.get())); });
        // Both masters give the same seat a different role in the same moment, so each hears a
        // request that contradicts its own.
        processes.in(1, [&] { EXPECT_TRUE(QvRoleSeat::applyRole(guest.get(), m_left.get())); });
        // Each process counts the requests that reach its own listener.
        int requests = 0;
        auto const listener = processes.application().getApplicationContext().getEventManager()->registerListener(
            QvRoleSeatModule::kApplyRoleEvent, [&](EventData const&) { ++requests; });
        for (int frames = 0; frames < 4; ++frames) {
            processes.frame();
        }
        // There must have been requests, or the silence afterwards would prove nothing. exchange()
        // also sets the count back to 0, so that the next check sees only the two frames that
        // follow.
        EXPECT_GT(std::exchange(requests, 0), 0);
        processes.frame();
        processes.frame();
        EXPECT_EQ(requests, 0);
    });
}

// Process 0 brings no device of its own. What it counts has come from the others, and shows how
// long a device outlives the process that brought it.
TEST_F(JoinedStationsTest, DevicesGoWithTheProcessThatHasBroughtThem)
{
    JoinedApplications::run(3, [](JoinedApplications& processes) {
        auto const bring = [&](int process) {
            processes.join(process);
            processes.in(process, [&] { IDevice::addDevice(&processes.application(), makeJoystick("1")); });
        };
        // Spreads the time evenly over four frames: with 10 seconds the clock moves by 2.5 before
        // each frame, so the processes are heard in between instead of being silent for one long
        // leap.
        auto const runFrames = [&](double seconds) {
            for (int frames = 0; frames < 4; ++frames) {
                processes.clock.advance(seconds / 4);
                processes.frame();
            }
        };
        auto const expectDevices = [&](std::size_t count) {
            processes.in(0, [&] {
                auto const& context = processes.application().getApplicationContext();
                EXPECT_EQ(context.getControlPresetsManager()->getAvailableDevices().size(), count);
            });
        };
        processes.join(0);
        bring(1);
        runFrames(2);
        expectDevices(1);
        processes.leave(1);
        // Ten seconds after its process has left, the device is still kept, which leaves time to
        // start that process again.
        runFrames(10);
        expectDevices(1);
        // The operator starts the process with the device again.
        bring(2);
        // Process 2 brings a stick of the same name, which has to take the place of the one that
        // was kept. Two devices here would mean that it was added beside it.
        runFrames(4);
        expectDevices(1);
        processes.leave(2);
        // Nobody comes back this time, and after 100 seconds the device has to be gone.
        runFrames(100);
        expectDevices(0);
    });
}

/// A process that applies a setup gives up what it has brought: the others do without its devices, and bring it the
/// rest.
TEST_F(JoinedStationsTest, WhoStartsAfreshHasWhatTheOthersHave)
{
    TemporaryFolder const dataStore;
    JoinedApplications::run(2, [&](JoinedApplications& processes) {
        // The reference is used again after _reset(), so it counts on the application keeping the
        // same manager.
        auto& service = *processes.application().getApplicationContext().getControlPresetsManager();
        auto const expectDevices = [&](std::size_t count) {
            processes.everywhere([&] {
                EXPECT_EQ(service.getAvailableDevices().size(), count);
                EXPECT_EQ(service.getControlPresets({}).size(), 1u);
            });
        };
        processes.in(0, [&] { processes.application().setDataStorePath(dataStore.directory().toNativePath()); });
        processes.joinAll(2);
        // Process 0 makes both the preset and the device. When it starts afresh they must part
        // ways: the preset stays with process 1 and comes back from there, the device goes.
        processes.in(0, [&] {
            service.createControlPreset("Mine");
            IDevice::addDevice(&processes.application(), makeJoystick("1"));
        });
        processes.runFor(4);
        expectDevices(1);
        processes.in(0, [&] { processes.application()._reset(); });
        processes.join(0);
        // Longer than the time given to a new device below, because here process 1 has to notice
        // that the device does not return.
        processes.runFor(12);
        expectDevices(0);
        // A new device takes the place of the former one without delay.
        for (int life = 0; life < 2; ++life) {
            // In the first round no device is left, in the second the one from the first round is
            // still there when its process starts afresh. Either way exactly one may be counted
            // after the shorter time.
            processes.in(0, [&] { processes.application()._reset(); });
            processes.join(0);
            processes.in(0, [&] { IDevice::addDevice(&processes.application(), makeJoystick("1")); });
            processes.runFor(4);
            expectDevices(1);
        }
    });
}

// A process that was held up returns with old knowledge. It must learn of the device that another
// one brought after starting afresh, and the others must get back the device that it still has
// itself.
TEST_F(JoinedStationsTest, WhoHungWhileAnotherOneStartedAfreshHasItsDevicesAndBringsItsOwn)
{
    JoinedApplications::run(3, [&](JoinedApplications& processes) {
        // The number of the process is the name of its stick, so the devices of processes 0 and 1
        // count as two.
        auto const addDevice = [&](int process) {
            processes.in(process,
                [&] { IDevice::addDevice(&processes.application(), makeJoystick(std::to_string(process).c_str())); });
        };
        auto const expectDevices = [&] {
            processes.everywhere([&] {
                auto const& context = processes.application().getApplicationContext();
                EXPECT_EQ(context.getControlPresetsManager()->getAvailableDevices().size(), 2u);
            });
        };
        processes.joinAll(3);
        processes.runFor(4);
        addDevice(0);
        addDevice(1);
        processes.runFor(4);
        expectDevices();
        // A crash here only stops the process: goOn() lets it continue with everything it had,
        // including its stick and its outdated view of process 1.
        processes.crash(0);
        processes.in(1, [&] { processes.application()._reset(); });
        processes.join(1);
        addDevice(1);
        processes.runFor(8);
        processes.goOn(0);
        processes.runFor(4);
        processes.runFor(4);
        expectDevices();
    });
}

// Process 2 sleeps through a series of edits and wakes up with the former state. Newer edits must
// win over what it remembers, and a preset that it alone still has comes back to all.
TEST_F(JoinedStationsTest, AfterAnOutageAllHaveTheSamePresets)
{
    TemporaryFolder const dataStore;
    JoinedApplications::run(3, [&](JoinedApplications& processes) {
        ControlPresetsManager& service = *processes.application().getApplicationContext().getControlPresetsManager();
        QvSmartInterface<ControlInterface> const levers(m_crane->getExtension(0));
        // Takes the first match, so the preset has to exist when this is called.
        auto const find = [&](char const* name) {
            return QvSmartInterface<ControlPreset>(processes.application().findExtensionsByName(name, true).front());
        };
        addTo(processes.application());
        processes.in(0, [&] { processes.application().setDataStorePath(dataStore.directory().toNativePath()); });
        processes.joinAll(3);
        processes.in(0, [&] {
            service.createControlPreset("Edited");
            service.createControlPreset("Removed");
        });
        processes.runFor(1);
        processes.in(0, [&] {
            // Process 2 still hears of this mapping and this preference. Both are changed while it
            // is stopped, so it has something outdated to offer when it goes on.
            EXPECT_TRUE(service.addDeviceMapping(find("Edited"), "former", {}, {}, true));
            EXPECT_TRUE(service.setPreferredControlPreset(levers, m_preset));
        });
        processes.runFor(4);
        processes.crash(2);
        processes.in(0, [&] {
            EXPECT_TRUE(service.renameDeviceMapping(find("Edited")->getDeviceMappings()[0], "later"));
            EXPECT_TRUE(service.addDeviceMapping(find("Edited"), "new", {}, {}, true));
            EXPECT_TRUE(service.removeControlPreset(find("Removed"), true));
            EXPECT_TRUE(service.setPreferredControlPreset(levers, {}));
        });
        processes.runFor(16);
        processes.goOn(2);
        processes.runFor(16);
        processes.everywhere([&] {
            // The three are the preset of the fixture, "Edited", and "Removed", which process 2
            // brings back.
            EXPECT_EQ(service.getControlPresets({}).size(), 3u) << "What one process still has is kept.";
            auto const mappings = find("Edited")->getDeviceMappings();
            // "former" was renamed and "new" was added, which makes two. A third one would mean
            // that the mapping under its former name was taken for another. The test stops here if
            // the number is wrong, as the next line needs the first mapping.
            ASSERT_EQ(mappings.size(), 2u);
            EXPECT_EQ(mappings[0]->getName(), "later");
            EXPECT_FALSE(service.getPreferredControlPreset(levers));
        });
    });
}

// The same mapping is connected in one process and cannot be in the other. An edit sent from the
// process without the stick must not disconnect it where the stick is.
TEST_F(JoinedStationsTest, WhoHasNoStickLeavesTheOthersTheirs)
{
    JoinedApplications::run(2, [&](JoinedApplications& processes) {
        auto const cabin = Screen::create("Cabin");
        processes.application().insertModule(cabin);
        m_left->addModule(cabin);
        addTo(processes.application());
        // Taken out before the processes join, so process 1 does not have the stick at any time
        // while they work together.
        if (processes.is(1)) {
            processes.application().remove(m_stick.getExtension());
        }
        auto const runFrames = [&] {
            for (int frames = 0; frames < 4; ++frames) {
                processes.frame();
            }
        };
        processes.joinAll(2);
        processes.in(1, [&] { EXPECT_TRUE(QvRoleSeat::applyRole(m_driver.get(), m_left.get())); });
        runFrames();
        processes.in(0, [&] { EXPECT_EQ(move(0.5, false).first, 10); });
        processes.in(1, [&] {
            EXPECT_FALSE(m_mapping->m_connected.getValue());
            // The mapping gets the name that it already has. Nothing in it changes, but it is sent
            // to process 0 from a place where it is not connected.
            processes.application().getApplicationContext().getControlPresetsManager()->renameDeviceMapping(
                QvSmartInterface<DeviceMapping>(m_mapping.getExtension()), "Mapping");
        });
        runFrames();
        // The stick still works after the edit: 0.25 * 20 = 5.
        processes.in(0, [&] { EXPECT_EQ(move(0.25, false).first, 5); });
    });
}

// Takes a preset through its life in a data store that only process 0 is told of, while the edits
// come from process 1 and the removals from process 2.
TEST_F(JoinedStationsTest, ProcessesShareThePresetsOfTheDataStore)
{
    TemporaryFolder const dataStore;
    TemporaryFolder const otherDataStore;
    // The file lies beside the folder "ControlPresets", in which saved presets are kept, and is
    // loaded by its path further down.
    std::string const guestFile = dataStore.directory().file("Guest.qvpreset").toNativePath();
    EXPECT_TRUE(QvObjectSerializer(make<ControlPreset>("Guest").getObject()).save(guestFile, 0));
    JoinedApplications::run(3, [&](JoinedApplications& processes) {
        addTo(processes.application());
        ControlPresetsManager& service = *processes.application().getApplicationContext().getControlPresetsManager();
        QvSmartInterface<ControlInterface> const levers(m_crane->getExtension(0));
        // Goes through all presets instead of stopping at the first match, so that each lookup
        // also checks that no preset has been doubled.
        auto const find = [&](char const* name) {
            QvSmartInterface<ControlPreset> found;
            for (auto const& preset : service.getControlPresets({})) {
                if (preset->getName() == name) {
                    EXPECT_FALSE(found) << "there are two";
                    found = preset;
                }
            }
            return found;
        };
        auto const runFrames = [&] {
            for (int frames = 0; frames < 4; ++frames) {
                processes.frame();
            }
        };
        processes.in(0, [&] { processes.application().setDataStorePath(dataStore.directory().toNativePath()); });
        processes.joinAll(2);
        processes.in(0, [&] { EXPECT_TRUE(QvRoleSeat::applyRole(m_driver.get(), m_left.get())); });
        runFrames();

        processes.in(1, [&] { service.createControlPreset(""); });
        runFrames();
        // From here on each request gets its frames before the next one, because the next one
        // looks up what the former has made.
        processes.in(1, [&] { EXPECT_TRUE(service.renameControlPreset(find("New Preset"), "Mine")); });
        runFrames();
        processes.in(1, [&] { service.addDeviceMapping(find("Mine"), "", levers, m_stick, true); });
        runFrames();
        processes.in(1, [&] {
            FieldBase* const axis = &m_stick.getExtension()->getOutput("Axis");
            auto const mapping = find("Mine")->getDeviceMappings()[0];
            EXPECT_TRUE(service.addMappingData(mapping, axis, levers->getInput("speed"), nullptr, nullptr));
        });
        runFrames();
        processes.in(1, [&] {
            EXPECT_TRUE(service.setPreferredControlPreset(levers, find("Mine")));
            EXPECT_TRUE(service.saveControlPresetToDataStore(find("Mine")));
        });
        runFrames();

        // Another data store has preferences of its own.
        for (auto const& [folder, isPreferred] : {std::pair(&otherDataStore, false), {&dataStore, true}}) {
            // Only process 0 changes the folder, and the preference must follow in all processes:
            // gone with the other folder, and back with the first one, where it was made.
            processes.in(0, [&] { processes.application().setDataStorePath(folder->directory().toNativePath()); });
            runFrames();
            processes.everywhere([&] { EXPECT_EQ(service.getPreferredControlPreset(levers).isValid(), isPreferred); });
        }

        // The file has the former name until somebody saves the preset again.
        processes.in(1, [&] { EXPECT_TRUE(service.renameControlPreset(find("Mine"), "Ours")); });
        runFrames();
        // The newcomer meets the preset as "Ours" in the processes and as "Mine" in the file. It
        // must end up with one preset, complete with its mapping and the single entry in it.
        processes.join(2);
        processes.clock.advance(2.1);
        runFrames();
        processes.everywhere([&] {
            auto const preset = find("Ours");
            ASSERT_TRUE(preset);
            EXPECT_EQ(service.getPreferredControlPreset(levers), preset);
            ASSERT_EQ(preset->getDeviceMappings().size(), 1u);
            EXPECT_EQ(preset->getDeviceMappings()[0]->m_data.size(), 1u);
            EXPECT_TRUE(preset->getDeviceMappings()[0]->m_connected.getValue());
        });
        EXPECT_TRUE(dataStore.directory().file("ControlPresets/Mine.qvpreset").exists());

        // The process that came last removes the preset, and the file has to go with it although
        // it still has the former name.
        processes.in(2, [&] { EXPECT_TRUE(service.removeControlPreset(find("Ours"), true)); });
        runFrames();
        processes.everywhere([&] { EXPECT_FALSE(find("Ours")); });
        EXPECT_FALSE(dataStore.directory().file("ControlPresets/Mine.qvpreset").exists());

        // A preset that one process has loaded for all is removed from all by any process.
        for (int const process : {1, 0, 1}) {
            // The same file is loaded three times by two processes, and find() below must still
            // meet only one preset.
            processes.in(process, [&] { service.loadControlPreset(guestFile); });
            runFrames();
        }
        processes.in(2, [&] { EXPECT_TRUE(service.removeControlPreset(find("Guest"), false)); });
        runFrames();
        processes.everywhere([&] { EXPECT_FALSE(find("Guest")); });
    });
}

/// The processes have the default preset by the machine's file, and not from each other.
TEST_F(JoinedStationsTest, AllHearOfAnEditInTheDefaultPresetOfAMachine)
{
    auto const definition = make<ControlInterface>("Pedals");
    definition->addInput("speed", QvData::Types::kDoubleType, QvExtension::kLastIndex);
    // The default preset and its mapping have to be in the definition before it is instantiated,
    // as the instance is asked for them below.
    definition->createDefaultControlPreset();
    definition->getDefaultControlPreset()->add(make<DeviceMapping>("Mapping"));
    QvSmartInterface<ControlInterface> const pedals(definition.getObject()->instantiate());
    m_crane->add(pedals);
    // Taken before the processes part, so each of them has this mapping in its own copy of the
    // machine. It has no entries yet.
    auto const mapping = pedals->getDefaultControlPreset()->getDeviceMappings()[0];
    JoinedApplications::run(2, [&](JoinedApplications& processes) {
        addTo(processes.application());
        processes.joinAll(2);
        processes.in(1, [&] {
            processes.application().getApplicationContext().getControlPresetsManager()->addMappingData(
                mapping, &m_stick.getExtension()->getOutput("Axis"), pedals->getInput("speed"), nullptr, nullptr);
        });
        processes.frame();
        processes.frame();
        processes.everywhere([&] { EXPECT_EQ(mapping->m_data.size(), 1u); });
    });
}

// Keeps two things apart that a newcomer has to learn: the preset that is preferred, and the one
// that the driver uses because he sat down before the preference changed.
TEST_F(JoinedStationsTest, WhoComesLaterHearsWhatIsPreferredAndWhatIsInUse)
{
    TemporaryFolder const dataStore;
    JoinedApplications::run(5, [&](JoinedApplications& processes) {
        addTo(processes.application());
        ControlPresetsManager& service = *processes.application().getApplicationContext().getControlPresetsManager();
        QvSmartInterface<ControlInterface> const levers(m_crane->getExtension(0));
        auto const find = [&](char const* name) {
            auto const presets = service.getControlPresets({});
            return *std::find_if(
                presets.begin(), presets.end(), [&](auto const& preset) { return preset->getName() == name; });
        };
        // The data store belongs to process 1 and not to process 0, so it can drop out while
        // process 0 goes on.
        processes.in(1, [&] { processes.application().setDataStorePath(dataStore.directory().toNativePath()); });
        processes.joinAll(2);
        // In the first round the driver takes the seat with "First". In the second he already sits
        // there, so asking for the role again changes nothing: "Second" becomes the preferred
        // preset while "First" stays connected.
        for (char const* const name : {"First", "Second"}) {
            processes.in(0, [&] { service.createControlPreset(name); });
            processes.runFor(1);
            processes.in(0, [&] { service.addDeviceMapping(find(name), "", levers, m_stick, true); });
            processes.runFor(1);
            processes.in(0, [&] {
                EXPECT_TRUE(service.saveControlPresetToDataStore(find(name)));
                EXPECT_TRUE(service.setPreferredControlPreset(levers, find(name)));
                EXPECT_TRUE(QvRoleSeat::applyRole(m_driver.get(), m_left.get()));
            });
            processes.runFor(1);
        }
        // Process 2 comes while the data store is still there. Process 3 comes after it has
        // dropped out, and has to hear the same from the processes that remain.
        for (int const newcomer : {2, 3}) {
            processes.join(newcomer);
            processes.runFor(4);
            processes.everywhere([&] {
                EXPECT_EQ(service.getPreferredControlPreset(levers), find("Second"));
                EXPECT_TRUE(find("First")->getDeviceMappings()[0]->m_connected.getValue()) << newcomer;
                EXPECT_FALSE(find("Second")->getDeviceMappings()[0]->m_connected.getValue()) << newcomer;
            });
            processes.crash(1); // the process with the data store
            processes.runFor(20);
        }

        // The file of the next data store does not know the latest preference.
        processes.in(0, [&] { EXPECT_TRUE(service.setPreferredControlPreset(levers, find("First"))); });
        processes.runFor(1);
        // The file was last written when "Second" was preferred. Process 4 brings it in, and must
        // accept "First" from the others instead of spreading what it has read.
        processes.in(4, [&] { processes.application().setDataStorePath(dataStore.directory().toNativePath()); });
        processes.join(4);
        processes.runFor(4);
        processes.everywhere([&] { EXPECT_EQ(service.getPreferredControlPreset(levers), find("First")); });
    });
}

/// A slave greets the newcomer in the frame in which it hears of the latest preference.
TEST_F(JoinedStationsTest, WhoJoinsWhileAPreferenceChangesHasTheLatestOne)
{
    JoinedApplications::run(3, [&](JoinedApplications& processes) {
        ControlPresetsManager& service = *processes.application().getApplicationContext().getControlPresetsManager();
        QvSmartInterface<ControlInterface> const levers(m_crane->getExtension(0));
        addTo(processes.application());
        processes.joinAll(3);
        // The first preference settles in all processes, so that there is an outdated one to be
        // passed on by mistake.
        processes.in(0, [&] { EXPECT_TRUE(service.setPreferredControlPreset(levers, m_preset)); });
        processes.frame();
        processes.frame();
        // Process 2 announces itself with its own process number as if it had just come. The
        // others will greet it and tell it what they know, although it has long joined.
        processes.in(2, [&] {
            EventManagerInternal::sendEventRemotely(
                QvApplication::kNewNetworkApplicationAddedEvent, EventData() << static_cast<std::uint32_t>(getpid()));
            processes.application().update();
        });
        // The preference is taken back before processes 0 and 1 have seen the announcement. A
        // greeting with the former preset may thus cross the news that there is none, and the news
        // has to win.
        processes.in(0, [&] { EXPECT_TRUE(service.setPreferredControlPreset(levers, {})); });
        processes.frame();
        processes.frame();
        processes.everywhere([&] { EXPECT_FALSE(service.getPreferredControlPreset(levers)); });
    });
}

// The preference is asked for just as the master stops, so no master has dealt with it when
// process 2 takes over.
TEST_F(JoinedStationsTest, TheNextMasterHearsWhatWasPreferredWithoutOne)
{
    JoinedApplications::run(3, [&](JoinedApplications& processes) {
        // Set before process 2 joins, so that it comes as the next master.
        if (processes.is(2)) {
            processes.application().setCommunicationModel(eCommunicationModel::kMaster);
        }
        ControlPresetsManager& service = *processes.application().getApplicationContext().getControlPresetsManager();
        QvSmartInterface<ControlInterface> const levers(m_crane->getExtension(0));
        addTo(processes.application());
        processes.joinAll(2);
        processes.in(1, [&] { EXPECT_TRUE(service.setPreferredControlPreset(levers, m_preset)); });
        // No frame has passed since the request, so process 0 stops without having seen it. The
        // frame that follows leaves process 1 on its own before the next master comes.
        processes.crash(0);
        processes.frame();
        processes.join(2);
        // Eight frames of half a second make 4 seconds, in which the new master has to get the
        // preference from process 1.
        for (int frames = 0; frames < 8; ++frames) {
            processes.clock.advance(0.5);
            processes.frame();
        }
        processes.everywhere([&] { EXPECT_EQ(service.getPreferredControlPreset(levers), m_preset); });
    });
}

// The next master reads files that are older than what the processes have. It must take the
// unsaved edits from process 1, and not bring back from the file what was removed or renamed
// since.
TEST_F(JoinedStationsTest, WhoKeepsTheFilesNextGetsWhatWasNotSaved)
{
    TemporaryFolder const dataStore;
    JoinedApplications::run(3, [&](JoinedApplications& processes) {
        ControlPresetsManager& service = *processes.application().getApplicationContext().getControlPresetsManager();
        // Makes a process the master and gives it the data store before it joins, so that it meets
        // the others with the files already at hand.
        auto const keepFiles = [&](int process) {
            processes.in(process, [&] {
                processes.application().setCommunicationModel(eCommunicationModel::kMaster);
                processes.application().setDataStorePath(dataStore.directory().toNativePath());
            });
            processes.join(process);
        };
        keepFiles(0);
        processes.join(1);
        auto const find = [&](char const* name) {
            auto const presets = service.getControlPresets({});
            auto const found = std::find_if(
                presets.begin(), presets.end(), [&](auto const& preset) { return preset->getName() == name; });
            return found != presets.end() ? *found : QvSmartInterface<ControlPreset>();
        };
        processes.in(1, [&] {
            service.createControlPreset("Mine");
            service.createControlPreset("Ours");
        });
        processes.runFor(4);
        processes.in(1, [&] {
            EXPECT_TRUE(service.addDeviceMapping(find("Ours"), "former", {}, {}, true));
            EXPECT_TRUE(service.addDeviceMapping(find("Ours"), "kept", {}, {}, true));
        });
        processes.runFor(1);
        // The file now has "Ours" with the mappings "former" and "kept". "Mine" is not saved and
        // exists only in the running processes.
        processes.in(1, [&] { EXPECT_TRUE(service.saveControlPresetToDataStore(find("Ours"))); });
        processes.runFor(1);
        processes.in(1, [&] {
            EXPECT_TRUE(service.removeDeviceMapping(find("Ours")->getDeviceMappings()[0]));
            // The index is still 1, because the removal in the line above takes effect only with a
            // later frame. For the same reason the preset is still found as "Ours" throughout, and
            // its renaming comes last.
            EXPECT_TRUE(service.renameDeviceMapping(find("Ours")->getDeviceMappings()[1], "renamed"));
            EXPECT_TRUE(service.addDeviceMapping(find("Ours"), "later", {}, {}, true));
            EXPECT_TRUE(service.renameControlPreset(find("Ours"), "Theirs"));
        });
        processes.runFor(1);
        processes.crash(0);
        // Process 2 gets the same folder as the process that has just stopped, with the outdated
        // file in it.
        keepFiles(2);
        processes.runFor(8);
        processes.everywhere([&] {
            // These are "Mine" and "Theirs". A third one would be "Ours", read from the file as if
            // it were another preset.
            EXPECT_EQ(service.getControlPresets({}).size(), 2u);
            EXPECT_TRUE(find("Mine"));
            ASSERT_TRUE(find("Theirs")) << "the file has the former name";
            // "former" is gone, "kept" is now "renamed", and "later" was added: two mappings, in
            // this sequence.
            ASSERT_EQ(find("Theirs")->getDeviceMappings().size(), 2u);
            EXPECT_EQ(find("Theirs")->getDeviceMappings()[0]->getName(), "renamed");
            EXPECT_EQ(find("Theirs")->getDeviceMappings()[1]->getName(), "later");
        });
        // Process 1 asks, but the file has to be written by process 2, which keeps the files now.
        processes.in(1, [&] { EXPECT_TRUE(service.saveControlPresetToDataStore(find("Mine"))); });
        processes.runFor(1);
        processes.in(2, [&] { EXPECT_TRUE(dataStore.directory().file("ControlPresets/Mine.qvpreset").exists()); });
    });
}
