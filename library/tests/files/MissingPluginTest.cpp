// Content that passes through a process without one of its plug-ins.

#include "QvPlatform/QvPluginManager.h"
#include "StoredContent.h"
#include "TemporaryFolder.h"
#include "archives/QvArchive.h"
#include "extensions/ISimulatorModule.h"
#include "objects/IAcceptSimulatorModule.h"

#include <cstdlib>
#include <gtest/gtest.h>

namespace {

using namespace QvSim;
using namespace StoredContent;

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

/// Runs in a process of its own that has the plug-in or lacks it.
template <class Action>
void runInProcess(bool hasPlugin, Action const& action)
{
    auto const run = [&] {
        QvPluginSystem::QvPluginManager::instance().addBuiltInPlugin(kPlugin, [hasPlugin] {
            if (hasPlugin) {
                registerType<QvObject, Machine>(Machine::kKey);
                registerType<QvExtension, Meter>(Meter::kKey);
                registerType<QvSimulatorModule, Driver>(Driver::kKey);
            }
        });
        action();
        std::fflush(nullptr);
        std::_Exit(testing::Test::HasFailure());
    };
    EXPECT_EXIT(run(), testing::ExitedWithCode(0), "");
}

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
            EXPECT_EQ(scene->getError(0),
                "Could not load extension Scene.\nUnable to create Test.Machine extension.\nVerify that plug-in "
                "StoredContent.qvp is properly installed or inspect the log file for errors.");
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

} // namespace
