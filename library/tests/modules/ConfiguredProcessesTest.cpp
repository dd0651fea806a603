/*
 * Checks that several processes with the same site agree on which configurations are active, while
 * processes die, join late, take over as master or ask for rivals at the same time. A process of
 * its own writes the site to a file for each test. In the first four tests the processes run
 * freely and wait for each other through milestones and shared values. The other three advance
 * them frame by frame, so that requests and arrivals fall into a chosen frame.
 */
#include "../joined/JoinedApplications.h"
#include "ConfiguredApplication.h"
#include "JoinedProcess.h"
#include "Processes.h"
#include "StoredState.h"
#include "TemporaryFolder.h"
#include "extensions/RegisterType.h"
#include "files/QvObjectSerializer.h"
#include "monitoring/SystemProcessesMonitor.h"
#include "state/QvSimulationFileManager.h"

#include <algorithm>
#include <array>
#include <csignal>
#include <map>
#include <string>

using QvSim::eApplicationMode;
using QvSim::eCommunicationModel;

namespace {

/// Makes the site that all processes load: a pump, two configurations that both change it, and one that switches the
/// second of these.
struct Author : ConfiguredApplication
{
    // Uses the fixture as a plain object: everything happens in the constructor, and no test is
    // run on it.
    explicit Author(std::string const& path)
    {
        auto const site = TestContent::makeBox("Site");
        Pump const pump(TestContent::makePump("Pump"));
        site->add(pump);
        m_application->add(site.get());
        // Declared outside the loop, so that it still holds Night, the last one made, when Shift
        // needs it.
        Configuration configuration;
        for (char const* const name : {"Day", "Night"}) {
            configuration = makeUnusedConfiguration(name);
            site->add(configuration);
            // Both set the speed to 2, so this value shows that one of them is active, but not
            // which. Each is inactive again after its recording.
            record(configuration, pump, 2);
        }
        Configuration const shift = makeUnusedConfiguration("Shift");
        site->add(shift);
        shift->addReference(configuration.extension, Action::kModify);
        activate(shift);
        // Night is switched while Shift is active, which makes the switch a part of Shift. Ending
        // Shift takes Night back, so the file holds no active configuration.
        activate(configuration);
        activate(shift, false);
        EXPECT_TRUE(QvSim::QvObjectSerializer(site.get()).save(path, 0));
    }

    // The base class declares this as pure virtual, so without it no object could be made.
    void TestBody() override {}
};

class Member : public JoinedProcess
{
public:
    Member(Tape& tape, eCommunicationModel role, std::string const& path)
        : JoinedProcess(tape, role)
    {
        // Each process loads the file for itself, so all have the same site without having heard
        // anything from each other.
        QvSim::QvObjectSerializer serializer;
        EXPECT_TRUE(serializer.load(path, 0));
        m_site = serializer.getObject();
        application->add(m_site.get());
    }

    QvSim::QvExtension* find(char const* name) const { return m_site->findExtensionByName(name, false); }

    QvContent::Configuration& configuration(char const* name) const
    {
        return *QvSim::implementationAs<QvContent::Configuration>(find(name));
    }

    bool isActive(char const* name) const
    {
        // The field alone would not show that the change has reached the pump. The speed of 2 is
        // what Day and Night set, so this answer makes sense for these two names.
        double const speed = TestContent::pumpOf(find("Pump")).speed.getValue();
        return configuration(name).getActivatedField().getValue() && speed == 2;
    }

    // The own process is counted too: a master with two slaves expects 3. Without a monitor the
    // answer is 0, so whoever waits for a number simply goes on waiting.
    std::size_t countProcesses() const
    {
        for (auto const& module : application->getInternals()) {
            if (auto* const monitor = QvSim::implementationAs<QvSim::SystemProcessesMonitor>(module.getExtension())) {
                return monitor->getProcesses().size();
            }
        }
        return 0;
    }

    /// Repeats the request, because requests are refused while a change waits for a process that is gone.
    void changeMode(eApplicationMode mode)
    {
        int frame = 0;
        runUntil([&] {
            // The request goes out in frame 0 and then in every hundredth one, until the mode has
            // really changed.
            if (frame++ % 100 == 0) {
                application->setApplicationMode(mode);
            }
            return application->getApplicationMode() == mode;
        });
    }

private:
    Qv::QvSmartPtr<QvSim::QvObject> m_site;
};

/// Answers the path of its file.
std::string makeSite(TemporaryFolder const& folder)
{
    TestContent::registerTypes();
    // Several tests in the same program come through here, and the type must be registered only
    // once.
    if (!QvSim::QvExtensionFactory::isValid(QvContent::Configuration::kFactoryKey)) {
        QvSim::registerType<QvSim::QvExtension, QvContent::Configuration>(QvContent::Configuration::kFactoryKey);
    }
    std::string const path = folder.directory().file("site").toNativePath();
    // The application that the author needs lives in that process alone, and the caller gets
    // nothing but the file.
    Process const author([&] { Author const content(path); });
    return path;
}

} // namespace

TEST(ConfiguredProcessesTest, AllHaveTheSameActiveAndOneThatDiesStopsNobody)
{
    if (!runsAlone()) {
        return;
    }
    TemporaryFolder const folder;
    std::string const path = makeSite(folder);
    Tape tape;
    constexpr std::size_t kSlaves = 2;
    std::array<Milestone, kSlaves> isNightActive;
    Milestone isLastToDie;
    Milestone isDayRefused;
    Milestone isOver;
    Process const master([&] {
        Member member(tape, eCommunicationModel::kMaster, path);
        // Nothing may be asked for before both slaves are there, or they might miss the beginning.
        member.runUntil([&] { return member.countProcesses() == kSlaves + 1; });
        member.changeMode(eApplicationMode::kEditing);
        member.configuration("Night").getActivateField() = true;
        member.runUntil([&] { return isNightActive[0].isReached() && isNightActive[1].isReached(); });
        EXPECT_TRUE(member.isActive("Night"));
        member.changeMode(eApplicationMode::kSimulating);

        isLastToDie.reach();
        // Waits until the monitor has noticed the death. From then on the master and one slave
        // have to manage the changes of mode alone.
        member.runUntil([&] { return member.countProcesses() == kSlaves; });
        member.changeMode(eApplicationMode::kEditing);
        // Night has stayed active through the changes of mode, so Day must be refused, and the
        // slave that is left must learn the reason.
        member.configuration("Day").getActivateField() = true;
        member.runUntil([&] { return isDayRefused.isReached(); });
        member.changeMode(eApplicationMode::kSimulating);
        isOver.reach();
    });
    auto const follow = [&](std::size_t number) {
        Member member(tape, eCommunicationModel::kSlave, path);
        member.runUntil([&] {
            if (member.isActive("Night")) {
                isNightActive[number].reach();
            }
            if (number == 1 && isLastToDie.isReached()) {
                // This signal cannot be caught, so the process ends in the middle of its work and
                // tells nobody.
                std::raise(SIGKILL);
            }
            // The errors belong to the extension and not to the configuration itself, hence the
            // way through the proxy.
            QvSim::QvExtension const& day = *member.configuration("Day").getProxy();
            if (day.getErrorCount() > 0) {
                EXPECT_EQ(day.getError(0),
                    "Error activating configuration 'Day' : Extension 'Pump' with action 'Modify' is in conflict with "
                    "action 'Modify' in configuration 'Night'.\n");
                isDayRefused.reach();
            }
            return isOver.isReached();
        });
    };
    Process const first([&] { follow(0); });
    Process last([&] { follow(1); });
    isOver.wait();
    last.kill();
}

TEST(ConfiguredProcessesTest, ASlaveKnowsWhatAConfigurationSwitches)
{
    if (!runsAlone()) {
        return;
    }
    TemporaryFolder const folder;
    std::string const path = makeSite(folder);
    Tape tape;
    // The slave writes here in each of its frames what it sees, and the master compares it with
    // what it expects.
    Shared<int> slaveHas;
    // Each fact has a bit of its own, so one number describes the whole state: Shift with Night is
    // 3, and Day with a refused Shift is 12.
    constexpr int kShift = 1;
    constexpr int kNight = 2;
    constexpr int kDay = 4;
    constexpr int kConflict = 8;
    Milestone isOver;
    Process const master([&] {
        Member member(tape, eCommunicationModel::kMaster, path);
        member.runUntil([&] { return member.countProcesses() == 2; });
        member.changeMode(eApplicationMode::kEditing);
        auto const switchTo = [&](char const* name, bool on, int expected) {
            member.configuration(name).getActivateField() = on;
            // Waits for exactly this state in the slave, so a configuration too many is noticed as
            // well as a missing one.
            member.runUntil([&] { return *slaveHas == expected; });
        };
        switchTo("Shift", true, kShift | kNight);
        switchTo("Shift", false, 0);
        switchTo("Day", true, kDay);
        // Shift would switch on Night, which is a rival of Day. So Shift is refused as a whole,
        // and the slave has to show the error at Shift.
        switchTo("Shift", true, kDay | kConflict);
        EXPECT_FALSE(member.configuration("Shift").getActivatedField().getValue());
        // Taking back the request has to clear the error in the slave too, otherwise the bit for
        // the conflict would remain.
        switchTo("Shift", false, kDay);

        // What is asked for while the application simulates is done when it is back in editing mode.
        member.changeMode(eApplicationMode::kSimulating);
        member.configuration("Day").getActivateField() = false;
        // The condition holds at once. There is no change to wait for here, since the request must
        // have no effect yet.
        member.runUntil([] { return true; });
        EXPECT_EQ(*slaveHas, kDay);
        member.changeMode(eApplicationMode::kEditing);
        // No new request is made: the change of mode has to be enough to switch off Day in both
        // processes.
        member.runUntil([&] { return *slaveHas == 0; });
        isOver.reach();
    });
    Process const slave([&] {
        Member member(tape, eCommunicationModel::kSlave, path);
        member.runUntil([&] {
            auto const has = [&](char const* name, int bit) {
                return member.configuration(name).getActivatedField().getValue() ? bit : 0;
            };
            int const conflict = member.configuration("Shift").getProxy()->getErrorCount() > 0 ? kConflict : 0;
            *slaveHas = has("Shift", kShift) | has("Night", kNight) | has("Day", kDay) | conflict;
            return isOver.isReached();
        });
    });
}

TEST(ConfiguredProcessesTest, WhatTheMasterRestoresIsActiveEverywhere)
{
    if (!runsAlone()) {
        return;
    }
    TemporaryFolder const folder;
    std::string const path = makeSite(folder);
    Tape tape;
    Shared<bool> isNightActive;
    Shared<eApplicationMode> mode;
    Milestone isOver;
    Process const master([&] {
        Member member(tape, eCommunicationModel::kMaster, path);
        member.runUntil([&] { return member.countProcesses() == 2; });
        member.changeMode(eApplicationMode::kEditing);
        auto& night = member.configuration("Night");
        // The index is the state itself: the first entry has Night inactive, the second active.
        Qv::QvSmartPtr<QvSim::QvSimulationState> states[2];
        for (bool const isActive : {false, true}) {
            night.getActivateField() = isActive;
            member.runUntil([&] { return *isNightActive == isActive; });
            states[isActive] = captureStoredState({night.getProxy(), member.find("Pump")});
        }
        member.changeMode(eApplicationMode::kSimulating);
        // The slave must have followed into this mode, so that the restoring meets two processes
        // that both simulate, where a mere request would wait.
        member.runUntil([&] { return *mode == eApplicationMode::kSimulating; });
        // Night is active after the loop above, so beginning with the inactive state makes each of
        // the three steps a real change.
        for (bool const isActive : {false, true, false}) {
            states[isActive]->restore();
            member.runUntil([&] { return *isNightActive == isActive; });
            EXPECT_EQ(member.isActive("Night"), isActive);
        }
        isOver.reach();
    });
    Process const slave([&] {
        Member member(tape, eCommunicationModel::kSlave, path);
        member.runUntil([&] {
            *isNightActive = member.isActive("Night");
            *mode = member.application->getApplicationMode();
            return isOver.isReached();
        });
    });
}

/// Each has the site from its file, where no configuration is active.
TEST(ConfiguredProcessesTest, WhoComesWhileTheOthersSimulateHearsWhatIsActive)
{
    if (!runsAlone()) {
        return;
    }
    TemporaryFolder const folder;
    std::string const path = makeSite(folder);
    Tape tape;
    // The first entry belongs to the slave that is there from the beginning, the second to the one
    // that comes while the others simulate.
    std::array<Milestone, 2> isNightActive;
    std::array<Milestone, 2> isEditing;
    Milestone isSimulating;
    Milestone isFirstAtRest;
    Milestone hasNewMaster;
    Milestone isOver;
    Process first([&] {
        Member member(tape, eCommunicationModel::kMaster, path);
        member.runUntil([&] { return member.countProcesses() == 2; });
        member.changeMode(eApplicationMode::kEditing);
        member.configuration("Night").getActivateField() = true;
        // Only the first slave exists yet. The second is started after the application simulates.
        member.runUntil([&] { return isNightActive[0].isReached(); });
        member.changeMode(eApplicationMode::kSimulating);
        isSimulating.reach();
        member.runUntil([&] { return isNightActive[1].isReached(); });
        // At rest before it is killed: half a message on the tape would stop all readers.
        isFirstAtRest.reach();
        ::pause();
    });
    auto const follow = [&](std::size_t number) {
        Member member(tape, eCommunicationModel::kSlave, path);
        // The file has Night inactive, so a newcomer can see it active only by hearing of it from
        // the others.
        member.runUntil([&] { return member.isActive("Night"); });
        isNightActive[number].reach();
        int editingFrames = 0;
        member.runUntil([&] {
            // Frames count only under the new master and in editing mode, because the increment
            // comes last in the condition. Twenty such frames give a wrong request the time to
            // take Night away.
            if (hasNewMaster.isReached() && member.application->getApplicationMode() == eApplicationMode::kEditing &&
                ++editingFrames == 20) {
                isEditing[number].reach();
            }
            return isOver.isReached();
        });
        // Checked after the end of the loop, so Night must have outlived the death of the first
        // master, the arrival of the second and the change of mode.
        EXPECT_TRUE(member.isActive("Night"));
    };
    Process const old([&] { follow(0); });
    isSimulating.wait();
    Process const young([&] { follow(1); });
    isFirstAtRest.wait();

    first.kill();
    Process const second([&] {
        Member member(tape, eCommunicationModel::kMaster, path);
        // The new master too starts from the file without an active configuration. It has to take
        // over what the slaves have before it changes the mode.
        member.runUntil([&] { return member.isActive("Night"); });
        hasNewMaster.reach();
        member.changeMode(eApplicationMode::kEditing);
        member.runUntil([&] { return isEditing[0].isReached() && isEditing[1].isReached(); });
        isOver.reach();
    });
}

/// Two processes join at once, and each may become the next master. They get the site from the other processes.
TEST(ConfiguredProcessesTest, NewcomersHaveTheSameActiveWhateverTheyAreAndWhoeverComesFirst)
{
    if (!runsAlone()) {
        return;
    }
    TemporaryFolder const folder;
    std::string const path = makeSite(folder);
    // Says which of the two newcomers becomes master. If both follow, the first process stays
    // alive and remains master.
    enum Role
    {
        kBothFollow,
        kFirstLeads,
        kLastLeads
    };
    // From the configuration that is asked for to the names that must be active then, in the order
    // in which they are looked up and each with a space behind it. Shift brings Night along, which
    // gives "Night Shift ".
    std::map<std::string, std::string> const cases{{"Day", "Day "}, {"Night", "Night "}, {"Shift", "Night Shift "}};
    auto const check = [&](JoinedApplications& processes, std::string const& name, Role role, eApplicationMode mode) {
        auto const configuration = [&](std::string const& wanted) -> QvContent::Configuration& {
            // Looks into the application of the process that runs at the moment, so it has to be
            // called from within that process.
            return *QvSim::implementationAs<QvContent::Configuration>(
                processes.application().findExtensionsByName(wanted, true)[0]);
        };
        auto const runFrames = [&] {
            for (int frame = 0; frame < 3; ++frame) {
                processes.frame();
            }
        };
        auto const activate = [&](bool on) {
            // The mode and the request are set in each process directly, so this step depends on
            // no message between them.
            processes.everywhere([&] {
                processes.application()._setApplicationMode(eApplicationMode::kEditing);
                configuration(name).getActivateField() = on;
            });
            runFrames();
            processes.everywhere([&] { processes.application()._setApplicationMode(eApplicationMode::kSimulating); });
        };
        auto const expectActive = [&](std::string const& expected) {
            processes.everywhere([&] {
                std::string active;
                for (char const* const known : {"Day", "Night", "Shift"}) {
                    active += configuration(known).getActivatedField().getValue() ? known + std::string(" ") : "";
                }
                EXPECT_EQ(active, expected) << role << static_cast<int>(mode);
            });
        };
        processes.join(0);
        processes.join(1);
        // Only the first process loads the file. The second has to get the site from it, as the
        // newcomers do later.
        processes.in(0, [&] {
            processes.application().getSimulationFileManager()->loadObject(
                path, "", QvMath::Matrix44T<double>::kIdentity);
        });
        runFrames();
        activate(true);
        if (name != "Shift") { // Only "Shift", which switches others, can be deactivated in this mode.
            // While simulating this request has to wait. The newcomers therefore meet a
            // configuration that is active although its field asks for the opposite, and must take
            // it over as active.
            processes.everywhere([&] { configuration(name).getActivateField() = false; });
        }
        if (role != kBothFollow) {
            // Without this there would be two masters. The second process survives and is the only
            // one that can still tell the newcomers about the site.
            processes.crash(0);
        }
        for (int const newcomer : {2, 3}) {
            processes.in(newcomer, [&] {
                // Process 2 leads if the first is to lead, and process 3 if the last is. If both
                // follow, this is false for each of them.
                bool const leads = role == (newcomer == 2 ? kFirstLeads : kLastLeads);
                processes.application().setCommunicationModel(
                    leads ? eCommunicationModel::kMaster : eCommunicationModel::kSlave);
                // The mode is set before joining, so a newcomer may arrive in editing mode while
                // the others simulate.
                processes.application()._setApplicationMode(mode);
            });
            processes.join(newcomer);
        }
        // The event is sent only when both have joined, so that each newcomer is announced to a
        // complete group.
        for (int const newcomer : {2, 3}) {
            processes.in(newcomer, [&] {
                processes.application().getApplicationContext().getEventManager()->sendEvent(
                    QvSim::QvApplication::kNewNetworkApplicationAddedEvent, QvSim::EventData() << 0u);
            });
        }
        runFrames();
        expectActive(cases.at(name));
        // Shows that the newcomers have taken over more than the state: they must also be able to
        // switch it off, for Shift together with Night.
        activate(false);
        expectActive("");
    };
    // Three names, three roles and two modes make 18 runs, each with processes of its own.
    for (auto const& [name, active] : cases) {
        for (Role const role : {kBothFollow, kFirstLeads, kLastLeads}) {
            for (eApplicationMode const mode : {eApplicationMode::kSimulating, eApplicationMode::kEditing}) {
                JoinedApplications::run(4, [&](JoinedApplications& processes) { check(processes, name, role, mode); });
            }
        }
    }
}

/// "Night" and "Day" are rivals, and "Shift" switches "Night". Two processes ask for them in the same frame, while the
/// mode changes or after that. Then a third one joins.
TEST(ConfiguredProcessesTest, NoRequestLocksTheProcessesInAMode)
{
    if (!runsAlone()) {
        return;
    }
    TemporaryFolder const folder;
    std::string const path = makeSite(folder);
    // The names are switched to the opposite of what their field says. So Shift in both places
    // means that it is switched on first and off later, and an empty name means no request.
    struct Case
    {
        char const* activeBefore;
        /// By process.
        char const* switched[2];
    };
    constexpr Case kCases[] = {
        {"", {"Day", ""}},
        {"", {"", "Day"}},
        {"", {"Day", "Night"}},
        {"", {"Night", "Day"}},
        {"", {"Shift", "Day"}},
        {"Shift", {"Shift", ""}},
        {"Shift", {"", "Shift"}},
        {"Shift", {"Night", "Day"}},
        {"Shift", {"Day", "Shift"}},
    };
    // Serves twice: each mode is once the one that is being changed to when the requests come, and
    // at the end of each run all of them are gone through.
    constexpr eApplicationMode kModes[] = {
        eApplicationMode::kSimulating, eApplicationMode::kPlayback, eApplicationMode::kEditing};
    Shared<int> activeOnMaster;
    auto const check = [&](JoinedApplications& processes, Case const& wanted, eApplicationMode first,
                           int framesBefore) {
        auto const configuration = [&](std::string const& name) -> QvContent::Configuration& {
            return *QvSim::implementationAs<QvContent::Configuration>(
                processes.application().findExtensionsByName(name, true)[0]);
        };
        auto const toggle = [&](std::string const& name) {
            if (!name.empty()) {
                auto& activate = configuration(name).getActivateField();
                // The new value depends on what this process sees. If a process has not heard of a
                // change yet, it reverses the old value.
                activate = !activate.getValue();
            }
        };
        auto const runFrames = [&](int count) {
            for (int frame = 0; frame < count; ++frame) {
                processes.frame();
            }
        };
        auto const expectSame = [&] {
            // Twelve frames are the time in which all processes have to agree after any step.
            runFrames(12);
            processes.everywhere([&] {
                int active = 0;
                for (char const* const name : {"Day", "Night", "Shift"}) {
                    // Puts the three answers into one number, with Day as 4, Night as 2 and Shift
                    // as 1. Shift together with Night gives 3.
                    active = 2 * active + configuration(name).getActivatedField().getValue();
                }
                // The master has to write its number before the others compare theirs with it.
                if (processes.is(0)) {
                    *activeOnMaster = active;
                }
                EXPECT_EQ(active, *activeOnMaster);
            });
        };
        auto const changeMode = [&](eApplicationMode mode) {
            // Only the master asks, and all processes have to arrive. A request that holds up the
            // change would be noticed here.
            processes.in(0, [&] { processes.application().setApplicationMode(mode); });
            expectSame();
            processes.everywhere([&] { EXPECT_EQ(processes.application().getApplicationMode(), mode); });
        };
        processes.bringFrames();
        processes.joinAll(2);
        processes.in(0, [&] {
            processes.application().getSimulationFileManager()->loadObject(
                path, "", QvMath::Matrix44T<double>::kIdentity);
        });
        changeMode(eApplicationMode::kEditing);
        processes.in(0, [&] { toggle(wanted.activeBefore); });
        expectSame();
        processes.in(0, [&] { processes.application().setApplicationMode(first); });
        // The mode was asked for without waiting. After 4 frames the change may still be under
        // way, while 12 are as many as a complete change is given elsewhere.
        runFrames(framesBefore);
        // No frame runs between the two, so neither process knows of the other's request when it
        // makes its own.
        for (int const process : {0, 1}) {
            processes.in(process, [&] { toggle(wanted.switched[process]); });
        }
        expectSame();
        processes.join(2);
        processes.in(2, [&] {
            processes.application().getApplicationContext().getEventManager()->sendEvent(
                QvSim::QvApplication::kNewNetworkApplicationAddedEvent, QvSim::EventData() << 0u);
        });
        expectSame();
        // Whatever is still waiting after the rivals' requests, each mode must be reachable, also
        // with the third process.
        for (eApplicationMode const next : kModes) {
            changeMode(next);
        }
    };
    // Nine cases, three modes and two numbers of frames make 54 runs.
    for (Case const& wanted : kCases) {
        for (eApplicationMode const mode : kModes) {
            for (int const frames : {4, 12}) {
                SCOPED_TRACE(std::string(wanted.activeBefore) + "; " + wanted.switched[0] + "; " + wanted.switched[1] +
                             "; " + std::to_string(static_cast<int>(mode)) + "; " + std::to_string(frames));
                JoinedApplications::run(
                    3, [&](JoinedApplications& processes) { check(processes, wanted, mode, frames); });
            }
        }
    }
}

/// "Day" is a rival of "Night", which "Shift" switches. Of the two rivals one is active, and the other one waits until
/// the first is switched off.
TEST(ConfiguredProcessesTest, ANewcomerSwitchesLikeTheOthers)
{
    if (!runsAlone()) {
        return;
    }
    TemporaryFolder const folder;
    std::string const path = makeSite(folder);
    // What is switched before is toggled in this order, and the last name is the only rival that
    // may be active at the end. It is empty if neither may be.
    struct Case
    {
        std::vector<char const*> switchedBefore;
        bool isNewcomerMaster;
        eApplicationMode mode;
        char const* switchedOff;
        char const* active;
    };
    // In the third row Shift brings Night, Night is switched off again, Day takes the pump, and
    // the second request for Night waits. Switching off Day then has to let Night in. In the first
    // row it is Day that waits, and the end of Shift takes Night away.
    Case const cases[] = {
        {{"Shift", "Day"}, false, eApplicationMode::kSimulating, "Shift", "Day"},
        {{"Shift", "Day"}, true, eApplicationMode::kSimulating, "Shift", ""},
        {{"Shift", "Night", "Day", "Night"}, false, eApplicationMode::kEditing, "Day", "Night"},
        {{"Shift", "Night", "Day", "Night"}, true, eApplicationMode::kEditing, "Day", "Night"},
    };
    auto const check = [&](JoinedApplications& processes, Case const& wanted) {
        auto const find = [&](char const* name) { return processes.application().findExtensionsByName(name, true)[0]; };
        auto const configuration = [&](char const* name) -> QvContent::Configuration& {
            return *QvSim::implementationAs<QvContent::Configuration>(find(name));
        };
        auto const toggle = [&](int process, char const* name) {
            // The requests come from a process that is neither the first master nor the newcomer,
            // so it is there in all cases.
            processes.in(process, [&] {
                auto& activate = configuration(name).getActivateField();
                activate = !activate.getValue();
            });
            for (int frame = 0; frame < 12; ++frame) {
                processes.frame();
            }
        };
        auto const changeMode = [&](int master, eApplicationMode mode) {
            processes.in(master, [&] { processes.application().setApplicationMode(mode); });
            for (int frame = 0; frame < 12; ++frame) {
                processes.frame();
            }
        };
        processes.bringFrames();
        processes.joinAll(3);
        processes.in(0, [&] {
            processes.application().getSimulationFileManager()->loadObject(
                path, "", QvMath::Matrix44T<double>::kIdentity);
        });
        changeMode(0, eApplicationMode::kEditing);
        for (char const* const name : wanted.switchedBefore) {
            toggle(1, name);
        }
        // The newcomer always arrives while the others simulate, whatever mode the case wants
        // afterwards.
        changeMode(0, eApplicationMode::kSimulating);
        if (wanted.isNewcomerMaster) {
            // The old master has to be gone before the newcomer joins as master, so that there are
            // never two of them.
            processes.crash(0);
            processes.in(
                3, [&] { processes.application().setCommunicationModel(QvSim::eCommunicationModel::kMaster); });
        }
        processes.join(3);
        processes.in(3, [&] {
            processes.application().getApplicationContext().getEventManager()->sendEvent(
                QvSim::QvApplication::kNewNetworkApplicationAddedEvent, QvSim::EventData() << 0u);
        });
        // Two frames let the first announcement take effect before the same event comes again.
        processes.frame();
        processes.frame();
        // Sent only within the newcomer, a second time. It must not make it forget or repeat what
        // it has already taken over.
        processes.in(3, [&] { // As when it hears late of one of them.
            QvSim::EventManagerInternal::sendEventLocally(
                QvSim::QvApplication::kNewNetworkApplicationAddedEvent, QvSim::EventData() << 0u);
        });
        // The request has to come from whoever is master now: the newcomer if the first process
        // was crashed, otherwise the first process.
        changeMode(wanted.isNewcomerMaster ? 3 : 0, wanted.mode);
        toggle(1, wanted.switchedOff);
        processes.everywhere([&] {
            // A string and not a plain pointer, so that the comparison with the expected name
            // compares the text.
            for (std::string const name : {"Day", "Night"}) {
                EXPECT_EQ(configuration(name.c_str()).getActivatedField().getValue(), name == wanted.active) << name;
            }
            // The first character is zero only for an empty name. So the speed must be 2 if one of
            // the rivals is expected to be active, and something else if none is.
            EXPECT_EQ(TestContent::pumpOf(find("Pump")).speed.getValue() == 2, *wanted.active != 0);
        });
    };
    for (Case const& wanted : cases) {
        // The name that is switched off and the role of the newcomer together are different for
        // each of the four cases.
        SCOPED_TRACE(std::string(wanted.switchedOff) + (wanted.isNewcomerMaster ? ", master" : ", slave"));
        JoinedApplications::run(4, [&](JoinedApplications& processes) { check(processes, wanted); });
    }
}
