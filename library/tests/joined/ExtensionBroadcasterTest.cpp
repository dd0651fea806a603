// Extensions are pushed into an object that all processes have loaded from a file.

#include "distribution/ExtensionBroadcaster.h"
#include "../objects/TestContent.h"
#include "JoinedApplications.h"
#include "TemporaryFolder.h"
#include "extensions/RegisterType.h"
#include "files/QvObjectSerializer.h"
#include "state/QvSimulationFileManager.h"

#include <string>

using namespace QvSim;

TEST(JoinedExtensionBroadcasterTest, WhoComesLaterGetsWhatWasPushedIntoLoadedObjects)
{
    TemporaryFolder const folder;
    std::string const path = folder.directory().file("port.qvscene").toNativePath();
    ASSERT_TRUE(QvObjectSerializer(TestContent::makeBox("Port").get()).save(path, 0));

    QvFactoryKey const gauge{QvUuid(), "Test", "Gauge", ""};
    JoinedApplications::run(4, [&](JoinedApplications& processes) {
        if (!processes.is(0)) { // lacks a plug-in
            registerType<QvExtension, TestContent::Pump>(gauge);
        }
        auto const find = [&](char const* name) -> QvExtension* {
            auto const found = processes.application().findExtensionsByName(name, true);
            return found.empty() ? nullptr : found.front();
        };
        auto const push = [&](char const* owner, Qv::QvSmartPtr<QvExtension> const& extension) {
            find(owner)->toObject()->add(extension.get());
            EXPECT_TRUE(ExtensionBroadcaster(&processes.application()).pushExtension(extension.get()));
        };
        auto const runFrames = [&] {
            for (int frame = 0; frame < 4; ++frame) {
                processes.frame();
            }
        };
        processes.join(0);
        processes.join(1);
        processes.in(0, [&] {
            processes.application().getSimulationFileManager()->loadObject(
                path, "", QvMath::Matrix44T<double>::kIdentity);
            push("Port", TestContent::makePump("Main pump"));
            push("Port", Qv::QvSmartPtr<QvExtension>(TestContent::makeBox("Shed").get()));
        });
        runFrames();
        processes.in(1, [&] {
            push("Port", TestContent::makePump("Spare pump"));
            push("Shed", TestContent::makePump("Small pump"));
            Qv::QvSmartPtr<QvObject> const boiler = TestContent::makeBox("Boiler");
            boiler->add(QvExtensionFactory::create(gauge).get());
            push("Port", Qv::QvSmartPtr<QvExtension>(boiler.get()));
        });
        runFrames();
        processes.in(1, [&] { find("Spare pump")->_setContentID(QvContentID::createFromUuid(QvUuid())); });
        runFrames();
        auto const expectAllToJoin = [&](int newcomer) {
            processes.join(newcomer);
            processes.in(newcomer, [&] {
                processes.application().getApplicationContext().getEventManager()->sendEvent(
                    QvApplication::kNewNetworkApplicationAddedEvent, EventData() << 2u);
            });
            runFrames();
            processes.everywhere([&] {
                for (char const* const name : {"Main pump", "Shed", "Spare pump", "Small pump"}) {
                    EXPECT_EQ(processes.application().findExtensionsByName(name, true).size(), 1u) << name;
                }
                EXPECT_EQ(find("Boiler")->toObject()->getExtensionCount(), processes.is(0) ? 0u : 1u);
            });
        };
        expectAllToJoin(2);

        // The others bring what came from a process that has been gone for a few seconds.
        processes.crash(1);
        for (int seconds = 0; seconds < 12; seconds += 2) {
            processes.clock.advance(2);
            runFrames();
        }
        expectAllToJoin(3);
    });
}

/// One process pushes a part into an object that another one unloads or replaces. Neither hears of the other before;
/// the third process may hear of them one by one.
TEST(JoinedExtensionBroadcasterTest, APartThatCrossesTheEndOfItsOwnerIsInAllProcessesOrInNone)
{
    TemporaryFolder const folder;
    std::string const path = folder.directory().file("port.qvscene").toNativePath();
    ASSERT_TRUE(QvObjectSerializer(TestContent::makeBox("Port").get()).save(path, 0));
    JoinedApplications::run(3, [&](JoinedApplications& processes) {
        QvApplication& application = processes.application();
        auto const load = [&] {
            application.getSimulationFileManager()->loadObject(path, "", QvMath::Matrix44T<double>::kIdentity);
        };
        auto const runFrames = [&] {
            for (int frame = 0; frame < 4; ++frame) {
                processes.frame();
            }
        };
        processes.joinAll(3);
        for (int number = 0; number < 48; ++number) {
            int const pusher = number % 3;
            int const other = (pusher + 1 + number / 3 % 2) % 3;
            bool const isPushedFirst = number / 6 % 2 == 0;
            bool const isReplaced = number / 12 % 2 == 0;
            bool const thirdHears = number / 24 == 0;
            auto const push = [&] {
                processes.in(pusher, [&] {
                    auto const part = TestContent::makePump("Part");
                    application.findExtensionsByName("Port", true).front()->toObject()->add(part.get());
                    EXPECT_TRUE(ExtensionBroadcaster(&application).pushExtension(part.get()));
                });
            };
            processes.in(0, load);
            runFrames();
            if (isPushedFirst) {
                push();
                processes.in(pusher, [&] { application.update(); });
            }
            processes.in(other, [&] {
                application.getSimulationFileManager()->unloadObject("Port");
                if (isReplaced) {
                    load();
                }
            });
            if (thirdHears) {
                processes.in(3 - pusher - other, [&] { application.update(); });
            }
            if (!isPushedFirst) {
                push();
            }
            runFrames();
            processes.everywhere([&] {
                EXPECT_EQ(application.findExtensionsByName("Port", true).size(), isReplaced ? 1u : 0u) << number;
                EXPECT_TRUE(application.findExtensionsByName("Part", true).empty()) << number;
                application.getSimulationFileManager()->unloadObject("Port");
            });
            runFrames();
        }
    });
}

TEST(JoinedExtensionBroadcasterTest, PointersLeadToTheSamePartEverywhereAlsoWhenTwoHaveGotOneName)
{
    TemporaryFolder const folder;
    std::string const path = folder.directory().file("port.qvscene").toNativePath();
    ASSERT_TRUE(QvObjectSerializer(TestContent::makeBox("Port").get()).save(path, 0));
    JoinedApplications::run(2, [&](JoinedApplications& processes) {
        auto const find = [&](std::string const& name) -> QvExtension* {
            auto const found = processes.application().findExtensionsByName(name.c_str(), true);
            return found.empty() ? nullptr : found.front();
        };
        auto const push = [&](Qv::QvSmartPtr<QvExtension> const& extension) {
            find("Port")->toObject()->add(extension.get());
            EXPECT_TRUE(ExtensionBroadcaster(&processes.application()).pushExtension(extension.get()));
        };
        auto const runFrames = [&] {
            for (int frame = 0; frame < 4; ++frame) {
                processes.frame();
            }
        };
        processes.joinAll(2);
        processes.in(0, [&] {
            processes.application().getSimulationFileManager()->loadObject(
                path, "", QvMath::Matrix44T<double>::kIdentity);
        });
        runFrames();
        Qv::QvSmartPtr<QvExtension> crane;
        // Both add a crane at once: each process gives the other one's another name.
        processes.everywhere([&] {
            crane = TestContent::makePump("Crane");
            crane->getInput("speed").setValue(processes.is(0) ? 10.0 : 11.0);
            push(crane);
        });
        runFrames();
        processes.everywhere([&] {
            auto const pointing = TestContent::makePump(processes.is(0) ? "0" : "1");
            TestContent::pumpOf(pointing.get()).target = crane.get();
            push(pointing);
        });
        runFrames();
        processes.everywhere([&] {
            for (int i = 0; i < 2; ++i) {
                QvExtension* const target = TestContent::pumpOf(find(std::to_string(i))).target.getValue();
                ASSERT_TRUE(target);
                EXPECT_EQ(target->getInput("speed").toReal(), 10.0 + i);
            }
        });
    });
}
