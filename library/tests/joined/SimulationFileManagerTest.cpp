/*
 * Checks that the simulation file managers of several processes end up with the same objects, also
 * when requests cross, events are lost, or processes join late, start afresh or vanish. Each test
 * runs as one text in all its processes: in() gives one of them its turn, and frame() lets the
 * joined ones exchange events one after the other. Files records in each process what the manager
 * and the facade report and the last status of each request. Tests compare these records with
 * fixed texts, or between processes through files on disk. A request needs several frames to end
 * everywhere.
 */
#include "../state/TruckFiles.h"
#include "JoinedApplications.h"
#include "QvMath/Transformation.h"
#include "state/QvSimulationFileManagerFacade.h"
#include "state/QvSimulationFileManagerImpl.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include <algorithm>
#include <fstream>
#include <functional>
#include <map>
#include <numeric>
#include <set>
#include <sstream>
#include <string>
#include <utility>

namespace {

using namespace QvSim;
using Manager = QvSimulationFileManagerImpl;
using Matrix = Manager::Matrix;
using eLoadingStatus = QvSimulationFileManager::eLoadingStatus;

/// The file managers of several processes, and what their listeners hear: "Crane 0: Loaded" of a process,
/// "Crane: Loaded" of all together, and the words of the facade.
class Files : Manager::Listener
{
public:
    explicit Files(JoinedApplications& processes)
        : m_processes(processes)
        , m_manager(Manager::getFrom(processes.application().getApplicationContext()))
        , m_facadeListener(new FacadeListener(*this))
    {
        m_manager->registerListener(this);
        m_facade.registerListener(m_facadeListener.get());
    }

    // The manager belongs to the application, which run() drops after the part has ended. It can
    // outlive this listener and must forget it here.
    ~Files() override { m_manager->unregisterListener(this); }

    Manager* operator->() { return m_manager.get(); }

    std::string take() { return std::exchange(m_reports, {}); }

    /// The loaded objects.
    std::string describe()
    {
        // The set sorts the names, which makes the text independent of the order of loading:
        // Digger and then Crane give "Crane Digger ". Objects with the same name and owner state
        // appear once. One without an owner reads "Crane(alone) ".
        std::set<std::string> names;
        for (auto const& loaded : m_manager->getAllObjects()) {
            names.insert(loaded.object->getName() + (loaded.object->getOwner() ? " " : "(alone) "));
        }
        return std::accumulate(names.begin(), names.end(), std::string());
    }

    int countOpenRequests() const
    {
        // Counts among the requests heard of since the last takeStatuses(); one that has ended as
        // loaded, failed or unloaded is not open.
        return static_cast<int>(std::count_if(m_statuses.begin(), m_statuses.end(), [](auto const& entry) {
            return entry.second == eLoadingStatus::kUnknown || entry.second == eLoadingStatus::kInProgress;
        }));
    }

    /// The last status of each request.
    std::map<QvUuid, eLoadingStatus> takeStatuses() { return std::exchange(m_statuses, {}); }

    /// What the master's file manager tells the slaves with every frame.
    std::string getState()
    {
        std::ostringstream stream;
        m_manager->publishSlaveData(stream);
        return stream.str();
    }

    /// Called after each report.
    std::function<void()> onReport;

    QvUuid lastRequest = QvUuid::NullUuid();

private:
    // The text is added before the call, so whatever onReport sets off is recorded after the
    // report that caused it. A callback that loads or unloads leads back in here, so it has to
    // cope with being called again from within itself.
    void report(std::string const& text)
    {
        m_reports += text + ", ";
        if (onReport) {
            onReport();
        }
    }

    struct FacadeListener : QvSimulationFileManagerFacade::Listener
    {
        explicit FacadeListener(Files& files)
            : m_files(files)
        {
        }

        void onObjectAboutToLoad(std::string const&) override { m_files.report("loads"); }

        void onObjectLoaded(std::string const& name) override { m_files.report("loaded " + name); }

        void onObjectAboutToUnload(std::string const& name) override { m_files.report("unloads " + name); }

        void onObjectUnloaded(std::string const& name) override { m_files.report("unloaded " + name); }

        Files& m_files;
    };

    static std::string toText(eLoadingStatus status)
    {
        return Qv::QvEnum(&typeid(status), static_cast<int>(status)).toString();
    }

    void onLoadingStatusChanged(
        QvUuid const& requestId, std::string const&, std::string const& name, eLoadingStatus status) override
    {
        // A later status replaces the earlier one of the same request. It is stored before the
        // report, so that onReport already finds it.
        m_statuses[requestId] = status;
        report(name + ": " + toText(status));
    }

    void onLocalLoadingStatusChanged(std::string const& process, QvUuid const& requestId, std::string const&,
        std::string const& name, eLoadingStatus status) override
    {
        // Must come before the report: actions in onReport cancel or unload the request that is
        // being reported.
        lastRequest = requestId;
        report(name + " " + std::to_string(m_processes.find(process)) + ": " + toText(status));
    }

    JoinedApplications& m_processes;
    QvSmartInterface<Manager> m_manager;
    std::string m_reports;
    std::map<QvUuid, eLoadingStatus> m_statuses;
    QvSimulationFileManagerFacade m_facade;
    Qv::QvSmartPtr<FacadeListener> m_facadeListener;
};

// The folder with the files is made before the processes fork, so they have the same paths and can
// pass text to each other there.
class JoinedFileManagersTest : public testing::Test
{
protected:
    /// All processes have the same objects, and no request is open.
    void expectAgreement(JoinedApplications& processes, Files& files, std::string const& where)
    {
        // The temporary stream closes at the end of the statement, so the text is in the file
        // before the next process has its turn.
        processes.in(0, [&] { std::ofstream(m_files.path("state")) << files.describe(); });
        processes.everywhere([&] {
            std::string state;
            // The names contain no line break, so one line is the whole description. Without
            // objects the file is empty, and state stays empty as well.
            std::getline(std::ifstream(m_files.path("state")), state);
            EXPECT_EQ(files.describe(), state) << where;
            EXPECT_EQ(files.countOpenRequests(), 0) << where;
        });
    }

    /// All requests have ended alike, some frames later.
    static void expectEnd(JoinedApplications& processes, Files& files, char const* objects, eLoadingStatus status)
    {
        // In one frame a process hears just what was sent before its turn; further frames bring
        // the answers of those that come after it. The clocks do not move here.
        for (int frame = 0; frame < 4; ++frame) {
            processes.frame();
        }
        processes.everywhere([&] {
            EXPECT_EQ(files.describe(), objects);
            // Taking the statuses makes the next call judge only requests that have had news
            // since. A process that has heard of none checks nothing here.
            for (auto const& [request, ended] : files.takeStatuses()) {
                EXPECT_EQ(ended, status);
            }
        });
    }

    static void passMinutes(JoinedApplications& processes, int minutes)
    {
        for (int minute = 0; minute < minutes; ++minute) {
            // Each process moves its own clock, as this line runs in all of them. 61 seconds are
            // just over a minute, so 2 minutes give 122 seconds.
            processes.clock.advance(61);
            processes.frame();
            processes.frame();
        }
    }

    TruckFiles m_files;
};

/// Of the 3 processes, 0 is asked to load and 1 to unload.
TEST_F(JoinedFileManagersTest, AllLoadAndUnloadWhatOneIsAskedFor)
{
    JoinedApplications::run(3, [&](JoinedApplications& processes) {
        processes.joinAll(3);
        Files files(processes);
        processes.in(0, [&] {
            // Process 0 loads within the call, without waiting for the others. That it is done is
            // reported in its next frame.
            EXPECT_TRUE(files->loadObject(m_files.truck, "Crane", Matrix::kIdentity));
            EXPECT_EQ(files.take(), "Crane 0: In Progress, Crane: In Progress, loads, loaded Crane, ");
        });
        processes.frame();
        // Each process has heard of the processes whose frame came before its own.
        processes.in(0, [&] { EXPECT_EQ(files.take(), "Crane 0: Loaded, "); });
        // Process 2 comes last in the frame, so it has heard of both others and of itself. That
        // completes the request, and "Crane: Loaded" comes after one frame.
        processes.in(2, [&] {
            EXPECT_EQ(files.take(), "Crane 2: In Progress, Crane: In Progress, loads, loaded Crane, "
                                    "Crane 0: In Progress, Crane 0: Loaded, Crane 1: In Progress, Crane 1: Loaded, "
                                    "Crane 2: Loaded, Crane: Loaded, ");
        });
        processes.frame();
        // Processes 1 and 2 had their turns after process 0 in the first frame, so it needs the
        // second one to hear them.
        processes.in(0, [&] {
            EXPECT_EQ(files.take(),
                "Crane 1: In Progress, Crane 1: Loaded, Crane 2: In Progress, Crane 2: Loaded, Crane: Loaded, ");
        });
        processes.everywhere([&] {
            files.take();
            EXPECT_TRUE(files->getObject("Crane")->getOwner());
        });

        processes.in(1, [&] {
            EXPECT_TRUE(files->unloadObject("Crane"));
            EXPECT_EQ(files.take(), "Crane 1: In Progress, Crane: In Progress, unloads Crane, unloaded Crane, ");
        });
        processes.frame();
        // Process 0 has heard that process 1 began, but not that it is done: process 1 tells that
        // in its own frame, after this one.
        processes.in(0, [&] {
            EXPECT_EQ(files.take(),
                "Crane 0: In Progress, Crane: In Progress, unloads Crane, unloaded Crane, Crane 1: In Progress, "
                "Crane 0: Unloaded, ");
        });
        processes.frame();
        processes.everywhere([&] {
            // The order of the reports before the last one differs between the processes, so just
            // the end is compared.
            EXPECT_TRUE(files.take().ends_with("Crane: Unloaded, "));
            EXPECT_TRUE(files->getAllObjects().empty());
            EXPECT_EQ(files->getLoadingStatus(m_files.truck), eLoadingStatus::kUnloaded);
        });
        processes.frame();
        processes.everywhere([&] { EXPECT_EQ(files.take(), ""); });
    });
}

/// Tries each action of a listener in each report.
TEST_F(JoinedFileManagersTest, RequestsFromInsideReportsLeaveAllProcessesAlike)
{
    using Action = std::pair<char const*, std::function<void(Files&)>>;
    Action const actions[] = {
        {"cancels", [](Files& files) { files->cancelLoading(files.lastRequest); }},
        {"unloads by name", [](Files& files) { files->unloadObject("Crane"); }},
        {"unloads the request", [](Files& files) { files->unloadObject(files.lastRequest); }},
        {"loads the same", [this](Files& files) { files->loadObject(m_files.truck, "Crane", Matrix::kIdentity); }},
        {"loads another one", [this](Files& files) { files->loadObject(m_files.truck, "Digger", Matrix::kIdentity); }},
        {"loads a missing file",
            [this](Files& files) { files->loadObject(m_files.path("none"), "", Matrix::kIdentity); }},
        {"unloads all", [](Files& files) { files->clean(); }},
    };
    JoinedApplications::run(2, [&](JoinedApplications& processes) {
        processes.joinAll(2);
        Files files(processes);
        // 7 actions by 2 actors at 16 moments make 224 rounds, and each has to leave both
        // processes empty for the next one.
        for (auto const& [action, act] : actions) {
            for (int actor : {0, 1}) {
                for (int moment = 0; moment < 16; ++moment) {
                    std::string const where =
                        std::to_string(actor) + " " + action + " at report " + std::to_string(moment);
                    int reports = 0;
                    files.onReport = [&] {
                        // Just the actor counts, as the other process stops at the first
                        // condition. The count goes up before the action, so reports caused by the
                        // action do not set it off again. With moment 3 it happens in the fourth
                        // report, and not at all if there are fewer.
                        if (processes.is(actor) && reports++ == moment) {
                            act(files);
                        }
                    };
                    processes.in(0, [&] { files->loadObject(m_files.truck, "Crane", Matrix::kIdentity); });
                    for (int frame = 0; frame < 4; ++frame) {
                        processes.frame();
                    }
                    // What remains depends on the action; it just has to be the same in both.
                    // Statuses are not taken in this test, so no request of an earlier round may
                    // be open either.
                    expectAgreement(processes, files, where + ", loaded");
                    // The result is not checked, as the action may have unloaded the object
                    // already.
                    processes.in(1, [&] { files->unloadObject("Crane"); });
                    for (int frame = 0; frame < 4; ++frame) {
                        processes.frame();
                    }
                    expectAgreement(processes, files, where + ", unloaded");
                    // The callback refers to reports, which ends with this round, and cleaning up
                    // must not set off the action.
                    files.onReport = nullptr;
                    processes.in(0, [&] { files->clean(); });
                    processes.frame();
                    processes.frame();
                    processes.everywhere([&] { EXPECT_EQ(files.describe(), "") << where; });
                }
            }
        }
    });
}

/// The file is there for process 0 only.
TEST_F(JoinedFileManagersTest, OneThatFailsMakesTheRequestFailAndNobodyWaitForItLater)
{
    // Made before the processes fork and left empty, so that process 1 finds no file there.
    std::string const folder = m_files.path("elsewhere");
    ASSERT_EQ(mkdir(folder.c_str(), 0700), 0);
    JoinedApplications::run(2, [&](JoinedApplications& processes) {
        // The working directory belongs to a process, so the relative path "truck" names a file
        // for process 0 and nothing for process 1.
        ASSERT_EQ(chdir(processes.is(0) ? m_files.path("").c_str() : folder.c_str()), 0);
        processes.joinAll(2);
        Files files(processes);
        for (bool const byName : {true, false}) {
            processes.in(0, [&] { EXPECT_TRUE(files->loadObject("truck", "Crane", Matrix::kIdentity)); });
            processes.frame();
            // Process 1 has failed by itself before it hears that process 0 succeeded. One failure
            // is enough to make the whole request fail, once both have ended.
            processes.in(1, [&] {
                EXPECT_EQ(files.take(), "Crane 1: In Progress, Crane: In Progress, loads, Crane 1: Loading Failed, "
                                        "Crane 0: In Progress, Crane 0: Loaded, Crane: Loading Failed, ");
            });
            processes.frame();
            processes.everywhere([&] {
                files.take();
                EXPECT_EQ(files->getLoadingStatus("truck"), eLoadingStatus::kLoadingFailed);
            });

            // Process 0 still has its object although the request has failed, so there is
            // something to unload.
            processes.in(0,
                [&] { EXPECT_TRUE(byName ? files->unloadObject("Crane") : files->unloadObject(files.lastRequest)); });
            processes.frame();
            processes.frame();
            processes.frame();
            processes.everywhere([&] {
                EXPECT_TRUE(files.take().ends_with("Crane: Unloaded, "));
                EXPECT_EQ(files.describe(), "");
            });
        }
    });
}

TEST_F(JoinedFileManagersTest, TwoMayAskForTheSameAtOnce)
{
    m_files.save<Truck>("other", "Truck");
    JoinedApplications::run(3, [&](JoinedApplications& processes) {
        processes.joinAll(3);
        Files files(processes);
        processes.in(0, [&] { EXPECT_TRUE(files->loadObject(m_files.truck, "Crane", Matrix::kIdentity)); });
        // Process 1 has had no frame since the call in process 0, so it asks without knowing of
        // that request.
        processes.in(1, [&] { EXPECT_TRUE(files->loadObject(m_files.truck, "Crane", Matrix::kIdentity)); });
        expectEnd(processes, files, "Crane ", eLoadingStatus::kLoaded);
        // Process 2 has asked for neither, and its one call has to end the requests of both.
        processes.in(2, [&] { EXPECT_TRUE(files->unloadObject("Crane")); });
        expectEnd(processes, files, "", eLoadingStatus::kUnloaded);

        // Two processes unload the object at once.
        processes.in(0, [&] { files->loadObject(m_files.truck, "Crane", Matrix::kIdentity); });
        expectEnd(processes, files, "Crane ", eLoadingStatus::kLoaded);
        processes.in(0, [&] { EXPECT_TRUE(files->unloadObject("Crane")); });
        processes.in(1, [&] { EXPECT_TRUE(files->unloadObject("Crane")); });
        expectEnd(processes, files, "", eLoadingStatus::kUnloaded);

        // Different objects with one name: each has what it asked for, but both know that something is wrong.
        processes.in(0, [&] { files->loadObject(m_files.truck, "Crane", Matrix::kIdentity); });
        processes.in(1, [&] { files->loadObject(m_files.path("other"), "Crane", Matrix::kIdentity); });
        // The object is there in each process, while the requests are reported as failed.
        expectEnd(processes, files, "Crane ", eLoadingStatus::kLoadingFailed);
        processes.in(0, [&] { EXPECT_TRUE(files->unloadObject("Crane")); });
        expectEnd(processes, files, "", eLoadingStatus::kUnloaded);
    });
}

/// One after the other, the processes do nothing, unload the object, load it or replace it. Only the last one has heard
/// of the others before.
TEST_F(JoinedFileManagersTest, LoadsAndUnloadsMayCross)
{
    JoinedApplications::run(3, [&](JoinedApplications& processes) {
        processes.joinAll(3);
        Files files(processes);
        auto const load = [&] { files->loadObject(m_files.truck, "Crane", Matrix::kIdentity); };
        auto const runFrames = [&] {
            for (int frame = 0; frame < 4; ++frame) {
                processes.frame();
            }
        };
        for (int number = 0; number < 64; ++number) {
            processes.in(0, load);
            runFrames();
            for (int process = 0; process < 3; ++process) {
                // Takes two bits per process, as * binds closer than >> and >> closer than &. For
                // number 27, binary 01 10 11, process 0 gets 3, process 1 gets 27 >> 2 & 3 = 2 and
                // process 2 gets 27 >> 4 & 3 = 1. Three processes with 4 actions make the 64
                // cases.
                int const action = number >> 2 * process & 3;
                if (process == 2) {
                    // This extra update lets process 2 hear what 0 and 1 have just done. Process 1
                    // has no such update and acts without knowing what process 0 did.
                    processes.in(process, [&] { processes.application().update(); });
                }
                processes.in(process, [&] {
                    // The bit of value 1 unloads and the bit of value 2 loads, in this order, so 3
                    // replaces the object and 0 does nothing.
                    if (action & 1) {
                        files->unloadObject("Crane");
                    }
                    if (action & 2) {
                        load();
                    }
                });
            }
            runFrames();
            expectAgreement(processes, files, "case " + std::to_string(number));
            processes.in(0, [&] { files->unloadObject("Crane"); });
            runFrames();
            expectAgreement(processes, files, "unloaded, case " + std::to_string(number));
        }
    });
}

TEST_F(JoinedFileManagersTest, WhoComesLaterGetsAllThatIsThere)
{
    JoinedApplications::run(3, [&](JoinedApplications& processes) {
        processes.join(0);
        processes.join(1);
        Files files(processes);
        Matrix const place = QvMath::Transformation::createTranslationT(1.0, 2.0, 3.0);
        processes.in(0, [&] {
            files->loadObject(m_files.truck, "Crane", place);
            files->loadObject(m_files.truck, "", Matrix::kIdentity);
            // Cancels Digger from its first report on, so that the request has been given up
            // before process 2 comes.
            files.onReport = [&] { files->cancelLoading(files.lastRequest); };
            files->loadObject(m_files.truck, "Digger", Matrix::kIdentity);
            files.onReport = nullptr;
            EXPECT_EQ(files->preLoadObjects(m_files.truck, 3).size(), 3u);
            EXPECT_TRUE(files->activate(m_files.truck, "Spare", place));
        });
        processes.frame();
        processes.frame();
        // The new name is set in process 0 alone; process 1 still unloads the object as "Truck" at
        // the end.
        processes.in(0, [&] { files->getObject("Truck")->setName("Lorry"); });

        processes.join(2);
        processes.in(2, [&] {
            files.take();
            processes.application().getApplicationContext().getEventManager()->sendEvent(
                QvApplication::kNewNetworkApplicationAddedEvent, EventData());
        });
        for (int frame = 0; frame < 4; ++frame) {
            processes.frame();
        }
        processes.everywhere([&] {
            EXPECT_EQ(files->getAllObjects().size(), 3u);
            EXPECT_EQ(files.countOpenRequests(), 0);
            // The place must have come along with the object, also in process 2, which was not
            // connected when the object was requested.
            EXPECT_EQ(implementationAs<IMobile>(files->getObject("Crane"))->getWorldTransformField().getValue(), place);
        });
        // The instances are the same ones, and only the master decides which are in use.
        processes.in(0, [&] { std::ofstream(m_files.path("pools")) << files.getState(); });
        processes.in(2, [&] {
            std::ifstream state(m_files.path("pools"), std::ios::binary);
            files->receiveSlaveData(state);
            EXPECT_TRUE(files->deactivate("Spare"));
        });
        processes.frame();
        processes.frame();
        // The master has carried out what process 2 asked for, so its state is no longer the one
        // in the file.
        processes.in(0, [&] { EXPECT_NE(files.getState(), m_files.read(m_files.path("pools"))); });
        processes.in(2, [&] {
            // Process 2 has not changed its own state by asking to deactivate Spare.
            EXPECT_EQ(files.getState(), m_files.read(m_files.path("pools")));
            // The two calls follow each other without a frame between, so they must give different
            // instances before the master can have answered.
            EXPECT_NE(files->activate(m_files.truck, "Second", place), files->activate(m_files.truck, "Third", place));
        });
        processes.frame();
        processes.frame();
        processes.in(0, [&] {
            EXPECT_NE(files.getState().find("Second"), std::string::npos);
            EXPECT_NE(files.getState().find("Third"), std::string::npos);
        });
        processes.in(1, [&] { EXPECT_TRUE(files->unloadObject("Truck")); });
        processes.in(2, [&] { files->clean(); });
        expectEnd(processes, files, "", eLoadingStatus::kUnloaded);
    });
}

/// Process 0 tells a newcomer of the object while process 1 unloads or replaces it.
TEST_F(JoinedFileManagersTest, AnObjectMayBeUnloadedOrReplacedWhileAProcessJoins)
{
    JoinedApplications::run(6, [&](JoinedApplications& processes) {
        processes.join(0);
        processes.join(1);
        Files files(processes);
        // The processes stay joined, so the rounds have 3, 4, 5 and 6 participants.
        for (int const newcomer : {2, 3, 4, 5}) {
            // With newcomers 2 and 3 the object is unloaded, with 4 and 5 it is replaced; with 3
            // and 5 process 0 has a turn before that happens.
            bool const isToldBefore = newcomer % 2 == 1;
            bool const isReplaced = newcomer >= 4;
            processes.in(0, [&] { EXPECT_TRUE(files->loadObject(m_files.truck, "Crane", Matrix::kIdentity)); });
            expectEnd(processes, files, "Crane ", eLoadingStatus::kLoaded);
            processes.join(newcomer);
            processes.in(newcomer, [&] {
                processes.application().getApplicationContext().getEventManager()->sendEvent(
                    QvApplication::kNewNetworkApplicationAddedEvent, EventData());
                processes.application().update();
            });
            if (isToldBefore) {
                // Process 0 hears the newcomer here and can answer while it still has the object.
                // Without this update it hears of the newcomer and of the unloading in the same
                // frame.
                processes.in(0, [&] { processes.application().update(); });
            }
            processes.in(1, [&] {
                EXPECT_TRUE(files->unloadObject("Crane"));
                if (isReplaced) {
                    EXPECT_TRUE(files->loadObject(m_files.truck, "Crane", Matrix::kIdentity));
                }
            });
            for (int frame = 0; frame < 6; ++frame) {
                processes.frame();
            }
            processes.everywhere([&] {
                EXPECT_EQ(files.describe(), isReplaced ? "Crane " : "") << newcomer;
                EXPECT_EQ(files.countOpenRequests(), 0) << newcomer;
            });
            processes.in(1, [&] { files->clean(); });
            expectEnd(processes, files, "", eLoadingStatus::kUnloaded);
        }
    });
}

/// As when the master has ended and is started again: its content loader has the same ids in each life.
TEST_F(JoinedFileManagersTest, WhoJoinsMayBringAnObjectByARequestThatHasEndedInTheOthers)
{
    // Made before the fork, so the id is the same in all processes.
    QvUuid const request;
    JoinedApplications::run(3, [&](JoinedApplications& processes) {
        processes.join(0);
        processes.join(1);
        Files files(processes);
        auto const load = [&] { files->_requestObjectLoad(m_files.truck, "Crane", request, Matrix::kIdentity); };
        processes.in(0, load);
        expectEnd(processes, files, "Crane ", eLoadingStatus::kLoaded);
        processes.in(0, [&] { EXPECT_TRUE(files->unloadObject("Crane")); });
        expectEnd(processes, files, "", eLoadingStatus::kUnloaded);
        // Process 2 loads before it is connected, so the others learn of it when it joins and
        // announces itself. For them the request has already ended as unloaded and must come to
        // life again.
        processes.in(2, load);
        processes.join(2);
        processes.in(2, [&] {
            processes.application().getApplicationContext().getEventManager()->sendEvent(
                QvApplication::kNewNetworkApplicationAddedEvent, EventData());
        });
        expectEnd(processes, files, "Crane ", eLoadingStatus::kLoaded);
    });
}

TEST_F(JoinedFileManagersTest, PooledObjectsGetTheIdsOfAKeyFrameEverywhere)
{
    JoinedApplications::run(2, [&](JoinedApplications& processes) {
        processes.join(0);
        processes.join(1);
        Files files(processes);
        std::string keyFrame;
        processes.in(0, [&] {
            files->preLoadObjects(m_files.truck, 2);
            files->activate(m_files.truck, "Crane", Matrix::kIdentity);
            keyFrame = files.getState();
            // Replaces the pool, so that the key frame meets other instances than those it was
            // taken from.
            files->clearPreLoadedObjects();
            files->preLoadObjects(m_files.truck, 2);
        });
        processes.frame();
        processes.frame();
        processes.in(0, [&] {
            std::istringstream stream(keyFrame);
            files->onStateRestore(stream);
            // Equal bytes mean that the new instances have taken over what the key frame says
            // about the former ones.
            EXPECT_EQ(files.getState(), keyFrame);
            std::ofstream(m_files.path("pools"), std::ios::binary) << keyFrame;
        });
        processes.frame();
        processes.frame();
        processes.in(1, [&] {
            std::ifstream stream(m_files.path("pools"), std::ios::binary);
            // Process 1 has not restored the key frame itself; receiving the state must be enough
            // to make it publish the same bytes.
            files->receiveSlaveData(stream);
            EXPECT_EQ(files.getState(), m_files.read(m_files.path("pools")));
        });
    });
}

/// A process starts afresh when it applies a setup.
TEST_F(JoinedFileManagersTest, WhoStartsAfreshLeavesTheOthersTheirObjectsAndGetsThemAgain)
{
    JoinedApplications::run(3, [&](JoinedApplications& processes) {
        processes.joinAll(3);
        Files files(processes);
        processes.in(0, [&] { EXPECT_TRUE(files->loadObject(m_files.truck, "Crane", Matrix::kIdentity)); });
        expectEnd(processes, files, "Crane ", eLoadingStatus::kLoaded);
        processes.in(1, [&] {
            processes.application()._reset();
            EXPECT_EQ(files.describe(), "");
        });
        processes.frame();
        processes.frame();
        processes.in(1, [&] { EXPECT_EQ(files.countOpenRequests(), 0); });
        // Connects process 1 again. Its new channel starts at the end of the tape, so it hears
        // nothing of before and depends on what the others tell it.
        processes.join(1);
        processes.in(1, [&] {
            processes.application().getApplicationContext().getEventManager()->sendEvent(
                QvApplication::kNewNetworkApplicationAddedEvent, EventData());
        });
        expectEnd(processes, files, "Crane ", eLoadingStatus::kLoaded);
        processes.in(2, [&] { EXPECT_TRUE(files->unloadObject("Crane")); });
        expectEnd(processes, files, "", eLoadingStatus::kUnloaded);
    });
}

/// Process 2 hears that the master unloads the object, and then hangs until the master has joined anew.
TEST_F(JoinedFileManagersTest, WhoHungGetsAnObjectThatTheMasterHasUnloadedAndLoadedAgainMeanwhile)
{
    QvUuid const request;
    JoinedApplications::run(3, [&](JoinedApplications& processes) {
        auto const runFrames = [&] {
            for (int frame = 0; frame < 8; ++frame) {
                // Here the clocks move: 8 frames of half a second make 4 seconds in each call.
                processes.clock.advance(0.5);
                processes.frame();
            }
        };
        processes.joinAll(3);
        runFrames();
        Files files(processes);
        auto const load = [&] { files->_requestObjectLoad(m_files.truck, "Crane", request, Matrix::kIdentity); };
        processes.in(0, load);
        expectEnd(processes, files, "Crane ", eLoadingStatus::kLoaded);
        processes.in(0, [&] { EXPECT_TRUE(files->unloadObject("Crane")); });
        processes.in(2, [&] { processes.application().update(); });
        processes.crash(2);
        // After the reset the object is loaded under the id of the very request that process 2 has
        // just seen being unloaded.
        processes.in(0, [&] {
            processes.application()._reset();
            load();
        });
        processes.join(0);
        runFrames();
        processes.goOn(2);
        runFrames();
        processes.everywhere([&] { EXPECT_EQ(files.describe(), "Crane "); });
    });
}

/// The setup that a master applies has a scene which an operator has loaded before. Until the master announces itself
/// the others cannot know that both are the same.
TEST_F(JoinedFileManagersTest, WhoStartsAfreshMayLoadWhatTheOthersHaveKept)
{
    JoinedApplications::run(2, [&](JoinedApplications& processes) {
        processes.joinAll(2);
        Files files(processes);
        processes.in(0, [&] { EXPECT_TRUE(files->loadObject(m_files.truck, "Truck", Matrix::kIdentity)); });
        expectEnd(processes, files, "Truck ", eLoadingStatus::kLoaded);
        processes.in(0, [&] { processes.application()._reset(); });
        processes.join(0);
        processes.in(0, [&] {
            // Drops the status of the request from before the reset, so that expectEnd() judges
            // the new one.
            files.takeStatuses();
            // With an empty name the object ends up as "Truck", the name under which process 1 has
            // kept its own.
            EXPECT_TRUE(files->loadObject(m_files.truck, "", Matrix::kIdentity));
        });
        // Three rounds of 2.1 seconds let 6.3 seconds pass. No event about a new application is
        // sent by hand here, so the announcement has to come from the application itself.
        for (int seconds = 0; seconds < 6; seconds += 2) {
            processes.clock.advance(2.1);
            processes.frame();
        }
        expectEnd(processes, files, "Truck ", eLoadingStatus::kLoaded);
    });
}

/// As when a master applies its setup again: its content loader unloads the object and loads it by the same request.
/// The master leaves in the frame of the unload, and process 1 before it has heard the reports of the others.
TEST_F(JoinedFileManagersTest, WhoStartsAfreshBringsAnObjectByTheSameRequest)
{
    QvUuid const request;
    JoinedApplications::run(3, [&](JoinedApplications& processes) {
        processes.joinAll(3);
        Files files(processes);
        auto const load = [&] { files->_requestObjectLoad(m_files.truck, "Crane", request, Matrix::kIdentity); };
        processes.in(0, load);
        expectEnd(processes, files, "Crane ", eLoadingStatus::kLoaded);
        // The three steps share one turn. Process 1 then finds the object unloaded and not loaded
        // again, because the load comes after the reset and before the new join.
        processes.in(0, [&] {
            EXPECT_TRUE(files->unloadObject("Crane"));
            processes.application()._reset();
            load();
        });
        processes.in(1, [&] {
            processes.application().update();
            EXPECT_EQ(files.describe(), "");
            processes.application()._reset();
        });
        processes.frame();
        for (int const process : {0, 1}) {
            processes.join(process);
            processes.in(process, [&] {
                EventData newcomer;
                // The event carries the process id here, the same number by which find() knows the
                // process.
                newcomer << static_cast<std::uint32_t>(getpid());
                processes.application().getApplicationContext().getEventManager()->sendEvent(
                    QvApplication::kNewNetworkApplicationAddedEvent, newcomer);
            });
            processes.frame();
        }
        expectEnd(processes, files, "Crane ", eLoadingStatus::kLoaded);
    });
}

TEST_F(JoinedFileManagersTest, TheObjectsGoWithTheMasterAndNobodyWaitsForGoodForASlaveThatHasEnded)
{
    JoinedApplications::run(3, [&](JoinedApplications& processes) {
        processes.joinAll(3);
        Files files(processes);
        processes.in(0, [&] { EXPECT_TRUE(files->loadObject(m_files.truck, "Crane", Matrix::kIdentity)); });
        expectEnd(processes, files, "Crane ", eLoadingStatus::kLoaded);
        processes.leave(2);
        expectEnd(processes, files, "Crane ", eLoadingStatus::kLoaded);
        processes.in(0, [&] {
            EXPECT_TRUE(files->unloadObject("Crane"));
            EXPECT_TRUE(files->loadObject(m_files.truck, "Digger", Matrix::kIdentity));
        });
        processes.frame();
        processes.frame();
        // Both requests stay open, because process 2 does not answer and no time has passed yet.
        processes.everywhere([&] { EXPECT_EQ(files.countOpenRequests(), 2); });
        passMinutes(processes, 2);
        processes.everywhere([&] {
            EXPECT_EQ(files.describe(), "Digger ");
            EXPECT_EQ(files.countOpenRequests(), 0);
            // One request has ended as unloaded and the other as loaded, so they are dropped
            // before expectEnd() asks for a single status.
            files.takeStatuses();
        });
        // This request ends without time passing, so process 2 is no longer waited for.
        processes.in(1, [&] { EXPECT_TRUE(files->loadObject(m_files.truck, "Crane", Matrix::kIdentity)); });
        expectEnd(processes, files, "Crane Digger ", eLoadingStatus::kLoaded);
        processes.leave(0);
        processes.frame();
        // Just process 1 is left, and it loses also the Crane for which it has asked itself.
        processes.everywhere([&] { EXPECT_EQ(files.describe(), ""); });
    });
}

TEST_F(JoinedFileManagersTest, NobodyWaitsForTheFormerLifeOfAProcessThatHasStartedAgain)
{
    JoinedApplications::run(4, [&](JoinedApplications& processes) {
        // Processes 2 and 3 have the same node name, so 3 stands for 2 started again.
        processes.application()._setNodeName(processes.is(0) ? "" : processes.is(1) ? "Cabin" : "Screen");
        processes.joinAll(3);
        Files files(processes);
        processes.crash(2);
        processes.in(1, [&] { EXPECT_TRUE(files->loadObject(m_files.truck, "Crane", Matrix::kIdentity)); });
        processes.frame();
        processes.frame();
        // The request waits for process 2, which has stopped without taking its leave.
        processes.in(0, [&] { EXPECT_EQ(files.countOpenRequests(), 1); });
        processes.clock.advance(5);
        processes.join(3);
        processes.in(3, [&] {
            processes.application().getApplicationContext().getEventManager()->sendEvent(
                QvApplication::kNewNetworkApplicationAddedEvent, EventData());
        });
        // With 5 + 1 = 6 seconds in all, far less than passMinutes() lets pass, the request has to
        // end because of the newcomer and not by long waiting.
        processes.clock.advance(1);
        expectEnd(processes, files, "Crane ", eLoadingStatus::kLoaded);
        processes.in(0, [&] { EXPECT_TRUE(files->unloadObject("Crane")); });
        expectEnd(processes, files, "", eLoadingStatus::kUnloaded);
    });
}

TEST_F(JoinedFileManagersTest, AnObjectGoesEverywhereWhenOneProcessUnloadsItBeforeItHasHeardOfIt)
{
    JoinedApplications::run(3, [&](JoinedApplications& processes) {
        processes.joinAll(3);
        Files files(processes);
        processes.in(0, [&] { EXPECT_TRUE(files->loadObject(m_files.truck, "Crane", Matrix::kIdentity)); });
        // Process 1 has not heard of the object yet, so the call returns false; the wish still has
        // to reach the others and win over the load.
        processes.in(1, [&] { EXPECT_FALSE(files->unloadObject("Crane")); });
        expectEnd(processes, files, "", eLoadingStatus::kUnloaded);
    });
}

TEST_F(JoinedFileManagersTest, WhoHasRenamedAnObjectCanUnloadItByBothNames)
{
    JoinedApplications::run(2, [&](JoinedApplications& processes) {
        processes.joinAll(2);
        Files files(processes);
        // The first round unloads by the name given in the request, the second by the new name of
        // the object.
        for (char const* const name : {"Crane", "Digger"}) {
            processes.in(0, [&] { EXPECT_TRUE(files->loadObject(m_files.truck, "Crane", Matrix::kIdentity)); });
            expectEnd(processes, files, "Crane ", eLoadingStatus::kLoaded);
            processes.in(0, [&] {
                files->getObject("Crane")->setName("Digger");
                EXPECT_TRUE(files->unloadObject(name));
            });
            expectEnd(processes, files, "", eLoadingStatus::kUnloaded);
        }
    });
}

TEST_F(JoinedFileManagersTest, ARequestEndsAlsoWhenEventsWereLost)
{
    JoinedApplications::run(3, [&](JoinedApplications& processes) {
        processes.joinAll(3);
        Files files(processes);
        // The file does not exist, so the call returns false, but the request still waits for the
        // other processes.
        processes.in(0, [&] { EXPECT_FALSE(files->loadObject(m_files.path("none"), "Crane", Matrix::kIdentity)); });
        // Process 2 skips what has been sent up to now, so it does not hear of this request and
        // does not answer.
        processes.in(2, [&] { processes.loseEvents(); });
        processes.frame();
        processes.frame();
        processes.in(0, [&] { EXPECT_EQ(files.countOpenRequests(), 1); });
        passMinutes(processes, 3);
        // After 3 * 61 = 183 seconds the request has ended without process 2, and as a failure.
        expectEnd(processes, files, "", eLoadingStatus::kLoadingFailed);
    });
}

} // namespace
