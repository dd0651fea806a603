// Content that passes through a process without one of its plug-ins.

#include "QvPlatform/QvPluginManager.h"
#include "StoredContent.h"
#include "TemporaryFolder.h"
#include "archives/QvArchive.h"
#include "connections/ConnectionContainerExtension.h"
#include "extensions/ISimulatorModule.h"
#include "objects/IAcceptSimulatorModule.h"

#include <cstdio>
#include <cstdlib>
#include <gtest/gtest.h>

namespace {

using namespace QvSim;
using namespace StoredContent;
using Connections = QvContent::ConnectionContainerExtension;

// Plug-in name that the keys below carry. runInProcess() registers a built-in plug-in under it,
// and the error text expected further down names it as StoredContent.qvp, so a change here has to
// reach that text too.
constexpr char kPlugin[] = "StoredContent";

struct Machine : Tank, IAcceptSimulatorModule
{
    static inline QvFactoryKey const kKey{QvUuid("0a4c62a1-0d4b-4e54-8f3c-5b3a1e1f7b11"), "Test", "Machine", kPlugin};
    using Tank::Tank;
};

struct Meter : Gauge
{
    static inline QvFactoryKey const kKey{QvUuid("0a4c62a1-0d4b-4e54-8f3c-5b3a1e1f7b12"), "Test", "Meter", kPlugin};
    using Gauge::Gauge;
};

struct Driver : ISimulatorModule
{
    static inline QvFactoryKey const kKey{QvUuid("0a4c62a1-0d4b-4e54-8f3c-5b3a1e1f7b13"), "Test", "Driver", kPlugin};

    explicit Driver(QvSimulatorModule* proxy)
        : ISimulatorModule(proxy, 1, 2, 3, 1)
    {
    }
};

/// Prints what has failed since there were so many results. Only the process itself knows of it.
bool reportFailures(int formerResults)
{
    testing::TestResult const& results = *testing::UnitTest::GetInstance()->current_test_info()->result();
    for (int index = formerResults; index < results.total_part_count(); ++index) {
        testing::TestPartResult const& result = results.GetTestPartResult(index);
        std::fprintf(stderr, "%s:%d: %s\n", result.file_name(), result.line_number(), result.message());
    }
    return results.total_part_count() > formerResults;
}

/// Runs in a process of its own that has the plug-ins or lacks them.
template <class Action>
void runInProcess(bool hasPlugins, Action const& action)
{
    // EXPECT_EXIT runs this in a child process that reports through its exit code. Results counted
    // before the action are left out, so that a failure from an earlier round is not blamed on
    // this one.
    auto const run = [&] {
        int const formerResults = testing::UnitTest::GetInstance()->current_test_info()->result()->total_part_count();
        auto const registerTypes = [hasPlugins] {
            if (hasPlugins) {
                registerType<QvObject, Machine>(Machine::kKey);
                registerType<QvExtension, Meter>(Meter::kKey);
                registerType<QvSimulatorModule, Driver>(Driver::kKey);
                registerType<QvExtension, Connections>(Connections::kFactoryKey);
            }
        };
        // Both names are added as plug-ins in either case. Without hasPlugins the callback
        // registers nothing, so the keys of the test types and of the connections lead to no type.
        for (std::string const& name : {std::string(kPlugin), Connections::kFactoryKey.pluginName}) {
            QvPluginSystem::QvPluginManager::instance().addBuiltInPlugin(name, registerTypes);
        }
        // An ASSERT inside the action leaves only the action, so the report and the exit below
        // still follow.
        action();
        bool const hasFailed = reportFailures(formerResults);
        // _Exit runs no destructors and need not flush streams, hence the flush. The skipped
        // destructors matter: the child also has the TemporaryFolder of the test, whose files must
        // stay for the next process. A failure turns into exit code 1.
        std::fflush(nullptr);
        std::_Exit(hasFailed);
    };
    EXPECT_EXIT(run(), testing::ExitedWithCode(0), "");
}

// Three processes handle the same two files in turn: one with the plug-ins writes them, one
// without loads, edits and rewrites them, and one with the plug-ins checks what has arrived.
// Nothing but the files carries data from one to the next.
TEST(MissingPluginDeathTest, WhatItCannotUseAProcessPassesOn)
{
    TemporaryFolder const folder;
    std::string const definitionPath = folder.directory().file("definition").toNativePath();
    std::string const path = folder.directory().file("scene").toNativePath();
    for (int const flags : {0, int(QvPersistence::QvArchive::eXml), int(QvPersistence::QvArchive::eJson)}) {
        SCOPED_TRACE(flags);
        // JSON has no form for private data.
        std::string const serial = flags == QvPersistence::QvArchive::eJson ? "" : "secret";
        runInProcess(true, [&] {
            auto const definition = make<Machine>("Definition");
            auto const meter = make<Meter>("Meter");
            // A changed parameter, a private member and an input added at run time: three kinds of
            // data that the second process has to pass on without knowing the type.
            meter->getParameter("scale").setValue(2.0);
            gaugeOf(meter.get()).serial = serial;
            meter->addInput("added", QvData::Types::kDoubleType, QvExtension::kLastIndex)->setValue(3.0);
            definition->toObject()->add(meter.get());
            ASSERT_TRUE(save(definition, definitionPath, flags));
            auto const scene = make<Machine>("Scene");
            auto const instance = definition->toObject()->instantiate();
            instance->getInput("level").setValue(4.0);
            scene->toObject()->add(instance.get());
            scene->toObject()->add(make<Driver>("Driver").get());
            ASSERT_TRUE(save(scene, path, flags));
        });
        runInProcess(false, [&] {
            auto const scene = load(path);
            auto const definition = load(definitionPath);
            ASSERT_TRUE(scene && definition);
            // The scene is a Machine itself, so the first error is about the scene and not about
            // its children.
            EXPECT_EQ(scene->getError(0),
                "Could not load extension Scene.\nUnable to create Test.Machine extension.\nVerify that plug-in "
                "StoredContent.qvp is properly installed or inspect the log file for errors.");
            // An edit made without the plug-in has to be saved along with the data that this
            // process could not use.
            definition->getExtension(0)->setName("Renamed");
            ASSERT_TRUE(save(definition, definitionPath, flags));
            ASSERT_TRUE(save(scene, path, flags));
        });
        runInProcess(true, [&] {
            auto const scene = load(path);
            ASSERT_TRUE(scene);
            ASSERT_EQ(scene->getExtensionCount(), 2u);
            EXPECT_TRUE(implementationAs<Driver>(scene->getExtension(1)));
            QvObject* const instance = scene->getExtension(0)->toObject();
            ASSERT_TRUE(implementationAs<Machine>(instance));
            EXPECT_EQ(instance->getInput("level").getValue<double>(), 4.0);
            ASSERT_EQ(instance->getExtensionCount(), 1u);
            auto const definition = load(definitionPath);
            QvExtension* const meter = definition->getExtension(0);
            EXPECT_EQ(meter->getName(), "Renamed");
            EXPECT_EQ(meter->getParameter("scale").getValue<double>(), 2.0);
            EXPECT_EQ(meter->getInput("added").getValue<double>(), 3.0);
            EXPECT_EQ(gaugeOf(meter).serial, serial);
            EXPECT_EQ(gaugeOf(meter).loadedVersion, 7);
        });
    }
}

// Appends an input of extension type and points it at the target. The cast to a reference throws
// std::bad_cast if the new input is no Field of QvExtension pointers.
void addPointer(QvExtension* extension, char const* name, QvExtension* target)
{
    auto* const pointer = extension->addInput(name, QvData::Types::kExtensionType, QvExtension::kLastIndex);
    dynamic_cast<QvData::Field<QvExtension*>&>(*pointer) = target;
}

// Gives the object a connection container of its own and creates one connection in it. The
// container becomes one more extension of the object, so callers that count on indices add their
// other extensions first.
void connect(QvExtension* object, QvData::FieldBase& source, QvData::FieldBase& sink)
{
    auto const connections = QvExtensionFactory::create(Connections::kFactoryKey);
    object->toObject()->add(connections.get());
    implementationAs<Connections>(connections.get())->create(&source, &sink, false);
}

/// A definition with a meter that is connected to its size, and a scene with an instance of it.
void savePointers(std::string const& definitionPath, std::string const& path, int flags)
{
    auto const definition = make<Machine>("Definition");
    auto const meter = make<Meter>("Meter");
    definition->toObject()->add(meter.get());
    connect(definition.get(), *meter->addOutput("reading", QvData::Types::kDoubleType, QvExtension::kLastIndex),
        definition->getParameter("size"));
    addPointer(definition.get(), "meter", meter.get());
    ASSERT_TRUE(save(definition, definitionPath, flags));

    auto const scene = make<Machine>("Scene");
    auto const instance = definition->toObject()->instantiate();
    scene->toObject()->add(instance.get());
    scene->toObject()->add(make<Driver>("Driver").get());
    // The instance's own meter, not the one in the definition. It has index 0 because the
    // definition got its meter before its connections.
    QvExtension* const instanceMeter = instance->toObject()->getExtension(0);
    connect(scene.get(), instanceMeter->getOutput("reading"), scene->getParameter("size"));
    addPointer(scene.get(), "driver", scene->toObject()->getExtension(1));
    addPointer(scene.get(), "meter", instanceMeter);
    addPointer(scene.get(), "definition", definition.get());
    ASSERT_TRUE(save(scene, path, flags));
}

// After the first process has written the files, one without plug-ins and then one with them opens
// and saves both. The order {false, true} is essential: the last round has to read what the
// process without plug-ins wrote.
TEST(MissingPluginDeathTest, PointersAndConnectionsFindWhatTheyLeadTo)
{
    TemporaryFolder const folder;
    std::string const definitionPath = folder.directory().file("definition").toNativePath();
    std::string const path = folder.directory().file("scene").toNativePath();
    for (int const flags : {0, int(QvPersistence::QvArchive::eXml), int(QvPersistence::QvArchive::eJson)}) {
        SCOPED_TRACE(flags);
        runInProcess(true, [&] { savePointers(definitionPath, path, flags); });
        for (bool const hasPlugins : {false, true}) {
            runInProcess(hasPlugins, [&] {
                auto const scene = load(path);
                auto const definition = load(definitionPath);
                ASSERT_TRUE(scene && definition);
                QvExtension* const instance = scene->getExtension(0);
                QvExtension* const meter = instance->toObject()->getExtension(0);
                EXPECT_EQ(meter->getName(), "Meter");
                // In the definition this input leads to the definition's meter; in the instance it
                // must lead to the instance's own.
                EXPECT_EQ(instance->getInput("meter").toExtension(), meter);
                EXPECT_EQ(scene->getInput("meter").toExtension(), meter);
                EXPECT_EQ(scene->getInput("driver").toExtension(), scene->getExtension(1));
                EXPECT_EQ(scene->getInput("definition").toExtension(), definition.get());

                // Without the plug-ins the connection type is missing too, so both sizes remain
                // 0.0. With them 6.5 reaches the instance through the connection from the
                // definition, and the scene through its own.
                meter->getOutput("reading").setValue(6.5);
                EXPECT_EQ(instance->getParameter("size").getValue<double>(), hasPlugins ? 6.5 : 0.0);
                EXPECT_EQ(scene->getParameter("size").getValue<double>(), hasPlugins ? 6.5 : 0.0);
                ASSERT_TRUE(save(definition, definitionPath, flags));
                ASSERT_TRUE(save(scene, path, flags));
            });
        }
    }
}

} // namespace
