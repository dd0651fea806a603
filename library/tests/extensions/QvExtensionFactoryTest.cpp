/*
 * Covers the factory that creates extensions from a key: registration, lookup by uuid or name,
 * loading of plug-ins on demand, and the count of living instances. Tests register types through
 * registerType(), mostly with makeExtension() behind them, and the fixture unregisters whatever is
 * left. Three tests use several threads to show that creating a type, loading a plug-in and
 * listing instances do not block or disturb one another. Those with latches force one exact
 * overlap and would hang, not fail, if the factory held a lock across foreign code.
 */
#include "extensions/QvExtensionFactory.h"

#include "Qv/QvWeakPtr.h"
#include "Qv/SharedListeners.h"
#include "QvPlatform/QvPluginManager.h"
#include "RecordedLog.h"
#include "extensions/QvExtension.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <latch>
#include <string>
#include <thread>
#include <vector>

namespace {

using namespace QvSim;
using namespace std::string_literals;

// Returns a bare pointer, as the factory expects; the smart pointer that create() gives back takes
// care of its end.
QvExtension* makeExtension(QvFactoryKey const& key)
{
    auto* const extension = new QvExtension;
    extension->_setCreationKey(key);
    return extension;
}

// Stands for a type that is registered but cannot be made.
QvExtension* refuse(QvFactoryKey const&)
{
    return nullptr;
}

void initialize(QvExtension* extension, QvFactoryKey const& key)
{
    extension->_setCreationKey(key);
}

bool registerType(QvFactoryKey const& key, QvExtensionFactory::CreateFunction create = &makeExtension)
{
    return QvExtensionFactory::_registerType(
        key, create, &initialize, QvExtensionFactory::kExtension, typeid(QvExtension));
}

// Null becomes an empty text, so a failed creation shows up as a failed comparison and not as a
// crash.
std::string keyTextOf(Qv::QvSmartPtr<QvExtension> const& extension)
{
    return extension ? extension->getCreationKey().toString() : "";
}

/// Each test has types of its own: what it registers goes with it.
struct QvExtensionFactoryTest : testing::Test
{
    // Unregistering fails while an extension of the type is alive. The locals of the test body are
    // gone by now, so a failure here means that something else still holds one.
    ~QvExtensionFactoryTest() override
    {
        for (auto const type : {QvExtensionFactory::kExtension, QvExtensionFactory::kSimulatorModule}) {
            for (QvFactoryKey const& key : QvExtensionFactory::getAvailableTypes(type)) {
                EXPECT_TRUE(QvExtensionFactory::unregisterType(key));
            }
        }
    }

    // The uuid is fixed because an expected log message quotes it.
    QvFactoryKey const crane{QvUuid("11111111-0000-0000-0000-000000000000"), "Machines", "Crane", ""};
};

} // namespace

TEST_F(QvExtensionFactoryTest, FindsATypeByUuidThenByDerivedUuidThenByName)
{
    QvFactoryKey const noUuid(QvUuid::NullUuid(), "Machines", "Truck", "");
    // The uuid is derived from "Machines" and "Pump", but the registered names differ. The request
    // for Machines.Pump further down can therefore succeed only through the derived uuid and not
    // through the names.
    QvFactoryKey module(deriveModuleKeyUuid("Machines", "Pump"), "Old machines", "Old pump", "");
    ASSERT_TRUE(registerType(crane) && registerType(noUuid) && registerType(module));

    EXPECT_EQ(keyTextOf(QvExtensionFactory::create(crane)), crane.toString());
    // isValid() goes by the uuid, so the key without one is unknown although its type is
    // registered. The same key is found once completeKeyUuid() has filled in the uuid.
    EXPECT_FALSE(QvExtensionFactory::isValid(noUuid));
    QvFactoryKey truck = noUuid;
    completeKeyUuid(truck);
    EXPECT_TRUE(QvExtensionFactory::isValid(truck));
    EXPECT_EQ(keyTextOf(QvExtensionFactory::create(noUuid)), truck.toString());
    EXPECT_EQ(keyTextOf(QvExtensionFactory::create({QvUuid::NullUuid(), "Machines", "Pump", ""})), module.toString());
    // An older uuid: the extension carries the registered key.
    EXPECT_EQ(keyTextOf(QvExtensionFactory::create({QvUuid(), "Machines", "Crane", ""})), crane.toString());
}

TEST_F(QvExtensionFactoryTest, RefusesIncompleteKeysAndTakenUuids)
{
    ASSERT_TRUE(registerType(crane));
    RecordedLog const log(Qv::eLogWarn);
    // The uuid alone decides: other names do not help when it is already taken.
    EXPECT_FALSE(registerType({crane.uuid, "Tools", "Drill", ""}));
    // A key without its first name is refused even though its uuid is new.
    EXPECT_FALSE(registerType({QvUuid(), "", "Drill", ""}));
    ASSERT_EQ(log.messages().size(), 2u);
    EXPECT_EQ(log.messages()[0].text,
        "QvExtensionFactory: {11111111-0000-0000-0000-000000000000} already registered for Machines.Crane. Cannot "
        "register again with the same uuid (Tools.Drill).\n");
    EXPECT_EQ(log.messages()[1].text, std::string("QvExtensionFactory: The factory key for '") +
                                          typeid(QvExtension).name() +
                                          "' is incomplete. Cannot register the type to the factory.\n");
}

TEST_F(QvExtensionFactoryTest, LoadsThePluginThatProvidesTheType)
{
    auto& plugins = QvPluginSystem::QvPluginManager::instance();
    static int sLoads;
    // The static variable outlives the test, so it is reset for a repeated run.
    sLoads = 0;
    plugins.addBuiltInPlugin("MachinesPlugin", [] {
        ++sLoads;
        registerType({QvUuid("22222222-0000-0000-0000-000000000000"), "Machines", "Digger", "MachinesPlugin"});
    });
    QvFactoryKey const digger(QvUuid("22222222-0000-0000-0000-000000000000"), "Machines", "Digger", "MachinesPlugin");
    EXPECT_EQ(keyTextOf(QvExtensionFactory::create(digger)), digger.toString());
    // The second creation finds the type registered and does not load again, so the count stays at
    // 1.
    EXPECT_TRUE(QvExtensionFactory::create(digger));
    EXPECT_EQ(sLoads, 1);

    // For types that the library knows, the plug-in name in the key does not count.
    static bool sFoundationLoaded;
    sFoundationLoaded = false;
    plugins.addBuiltInPlugin("QvFoundationPlugin", [] { sFoundationLoaded = true; });
    RecordedLog const log(Qv::eLogWarn);
    // The key names OldPlugin, yet the factory loads QvFoundationPlugin. That plug-in registers
    // nothing here, so the creation still fails, and the message quotes the name from the key.
    QvFactoryKey const seat(QvUuid("2af5f045-d4e6-495a-acba-567a455b6c54"), "Simulation", "Seat", "OldPlugin");
    EXPECT_FALSE(QvExtensionFactory::create(seat));
    EXPECT_TRUE(sFoundationLoaded);
    ASSERT_EQ(log.messages().size(), 1u);
    EXPECT_EQ(log.messages()[0].text, "QvExtensionFactory: Unable to create " + seat.toString() +
                                          ", 'OldPlugin'.qvp does not contain the extension.\n");
}

TEST_F(QvExtensionFactoryTest, LoadsNothingByAPath)
{
    static bool sLoaded;
    sLoaded = false;
    // The suffix keeps the full length of the last name; a plain literal would end at the null
    // character.
    for (std::string const& name : {"../Escape"s, "/tmp/Escape"s, ".."s, "Esc\0ape"s}) {
        // A plug-in does exist under this exact name, so sLoaded would turn true if the factory
        // passed the name on.
        QvPluginSystem::QvPluginManager::instance().addBuiltInPlugin(name, [] { sLoaded = true; });
        RecordedLog const log(Qv::eLogWarn);
        QvFactoryKey const key(QvUuid(), "Machines", "Escape", name);
        EXPECT_FALSE(QvExtensionFactory::create(key));
        EXPECT_FALSE(sLoaded) << name;
        // Guards back(), which must not be called on an empty list.
        ASSERT_FALSE(log.messages().empty());
        // c_str() ends at the null character, so the last name is expected as "Esc" in the
        // message.
        EXPECT_EQ(log.messages().back().text, "QvExtensionFactory: Unable to create " + key.toString() + ", '" +
                                                  name.c_str() + "'.qvp does not contain the extension.\n");
    }
}

TEST_F(QvExtensionFactoryTest, ATypeMayWaitForThePluginThatAnotherThreadLoads)
{
    // The static pointers let the functions below reach the latches without captures. The latches
    // themselves are local because each can be used only once.
    static std::latch* sLoading;
    static std::latch* sCreating;
    std::latch loading(1);
    std::latch creating(1);
    sLoading = &loading;
    sCreating = &creating;
    static QvFactoryKey const sWheel(QvUuid("33333333-0000-0000-0000-000000000000"), "Parts", "Wheel", "PartsPlugin");
    QvPluginSystem::QvPluginManager::instance().addBuiltInPlugin("PartsPlugin", [] {
        // The plug-in reports that its loading has begun and then waits until the crane is being
        // created. Both are now under way at once: the crane needs the wheel, and the wheel is
        // registered only when this function goes on. A factory that kept its lock while it calls
        // the create function would block registerType() here.
        sLoading->count_down();
        sCreating->wait();
        registerType(sWheel);
    });
    ASSERT_TRUE(registerType(crane, [](QvFactoryKey const& key) {
        sLoading->wait();
        sCreating->count_down();
        EXPECT_TRUE(QvExtensionFactory::create(sWheel));
        return makeExtension(key);
    }));
    std::thread loader([] { QvPluginSystem::QvPluginManager::instance().load("PartsPlugin"); });
    EXPECT_TRUE(QvExtensionFactory::create(crane));
    // The latches are local, so the thread has to end before they do.
    loader.join();
}

/// The type removes a listener while another thread calls this listener, and makes content in that call.
TEST_F(QvExtensionFactoryTest, ATypeMayWaitForACallThatMakesContent)
{
    static Qv::SharedListeners<int> sListeners;
    static std::latch* sCalling;
    static std::latch* sCreating;
    static int sListener;
    std::latch calling(1);
    std::latch creating(1);
    sCalling = &calling;
    sCreating = &creating;
    sListeners.add(&sListener);
    QvFactoryKey const truck(QvUuid(), "Machines", "Truck", "");
    ASSERT_TRUE(registerType(truck) && registerType(crane, [](QvFactoryKey const& key) {
        // Both sides signal first and wait afterwards, so neither can miss the other. The removal
        // then starts while the listener is certainly being called, and it has to wait for the end
        // of that call.
        sCreating->count_down();
        sCalling->wait();
        sListeners.remove(&sListener);
        return makeExtension(key);
    }));
    std::thread caller([&] {
        sListeners.call(&sListener, [&](int*) {
            sCalling->count_down();
            sCreating->wait();
            // Runs inside the call that the other thread is waiting for. If creating the crane
            // kept other creations out, neither thread could go on.
            EXPECT_TRUE(QvExtensionFactory::create(truck));
        });
    });
    EXPECT_TRUE(QvExtensionFactory::create(crane));
    caller.join();
}

TEST_F(QvExtensionFactoryTest, SaysWhenNobodyMakesTheType)
{
    RecordedLog const log(Qv::eLogWarn);
    ASSERT_TRUE(registerType(crane, &refuse));
    EXPECT_FALSE(QvExtensionFactory::create(crane));
    EXPECT_FALSE(QvExtensionFactory::create({QvUuid(), "UI", "HierarchyView", ""}));
    // Only the crane leaves a message; the request for the UI type returns nothing without a
    // warning.
    ASSERT_EQ(log.messages().size(), 1u);
    EXPECT_EQ(log.messages()[0].text,
        "QvExtensionFactory: Unable to create " + crane.toString() + ", extension is not registered.\n");
}

TEST_F(QvExtensionFactoryTest, KeepsATypeWhileItsExtensionsLive)
{
    ASSERT_TRUE(registerType(crane));
    auto first = QvExtensionFactory::create(crane);
    auto second = QvExtensionFactory::create(crane);
    EXPECT_EQ(QvExtensionFactory::getInstances(crane).size(), 2u);
    // The instances are listed in the order of their creation.
    EXPECT_EQ(QvExtensionFactory::getInstances(crane)[1], second.get());
    // Leaves one instance, which is the number that the message below gives.
    first = nullptr;
    {
        RecordedLog const log(Qv::eLogWarn);
        EXPECT_FALSE(QvExtensionFactory::unregisterType(crane));
        ASSERT_EQ(log.messages().size(), 1u);
        EXPECT_EQ(log.messages()[0].text,
            "QvExtensionFactory: 1 objects still exist. Cannot unregister " + crane.toString() + ".\n");
    }
    second = nullptr;
    EXPECT_TRUE(QvExtensionFactory::getInstances(crane).empty());
    EXPECT_TRUE(QvExtensionFactory::unregisterType(crane));
    // Unregistering a type that is already gone counts as success.
    EXPECT_TRUE(QvExtensionFactory::unregisterType(crane));
    EXPECT_FALSE(QvExtensionFactory::isValid(crane));
}

// One thread creates and releases 20 times 1000 extensions while the other keeps asking for the
// instances. If getInstances() held references of its own, the last one could be released on the
// asking thread, and the extension would end there. The callbacks compare thread ids to catch
// that.
TEST_F(QvExtensionFactoryTest, CountsInstancesWithoutKeepingThemFromTheirEnd)
{
    ASSERT_TRUE(registerType(crane));
    std::atomic<bool> hasEnded{false};
    std::atomic<int> endedElsewhere{0};
    std::thread owner([&] {
        for (int round = 0; round < 20; ++round) {
            std::vector<Qv::QvSmartPtr<QvExtension>> extensions(1000);
            std::vector<Qv::QvWeakPtr<QvExtension>> observers(extensions.size());
            for (std::size_t i = 0; i < extensions.size(); ++i) {
                extensions[i] = QvExtensionFactory::create(crane);
                // Set before the observer gets its extension, so that no end goes unnoticed. The
                // id is taken here, on the owner's thread, and compared with the thread on which
                // the callback runs.
                observers[i].m_onDeleted = [&, own = std::this_thread::get_id()](
                                               QvExtension*) { endedElsewhere += std::this_thread::get_id() != own; };
                observers[i] = extensions[i];
            }
            // Ends the extensions while their observers still exist. Left to the end of the scope,
            // the observers would go first, as they were declared later, and would report nothing.
            extensions.clear();
        }
        hasEnded = true;
    });
    while (!hasEnded) {
        QvExtensionFactory::getInstances(crane);
        // A thread that asks without a pause would keep the lock from the other one for minutes.
        std::this_thread::sleep_for(std::chrono::microseconds(1));
    }
    owner.join();
    EXPECT_EQ(endedElsewhere, 0);
}

TEST_F(QvExtensionFactoryTest, ListsTypesInOrderAndInitializesExtensions)
{
    QvFactoryKey const boat(QvUuid(), "Boats", "Ferry", "");
    ASSERT_TRUE(registerType(crane) && registerType(boat));
    auto const keys = QvExtensionFactory::getAvailableTypes(QvExtensionFactory::kExtension);
    ASSERT_EQ(keys.size(), 2u);
    // The ferry was registered second but comes first, so the list is not in the order of
    // registration.
    EXPECT_EQ(keys[0], boat);
    EXPECT_TRUE(QvExtensionFactory::getAvailableTypes(QvExtensionFactory::kSimulatorModule).empty());

    Qv::QvSmartPtr<QvExtension> const extension(new QvExtension);
    EXPECT_TRUE(QvExtensionFactory::_pluginInit(extension.get(), crane));
    EXPECT_EQ(extension->getCreationKey(), crane);
    // QvUuid() makes a new value each time, so this key matches the ferry by its names only. The
    // extension ends up with the registered key, not with the one passed in.
    EXPECT_TRUE(QvExtensionFactory::_pluginInitFromName(extension.get(), {QvUuid(), "Boats", "Ferry", ""}));
    EXPECT_EQ(extension->getCreationKey(), boat);
    // The same kind of key fails here because _pluginInit() does not fall back on the names.
    EXPECT_FALSE(QvExtensionFactory::_pluginInit(extension.get(), {QvUuid(), "Boats", "Ferry", ""}));
}
