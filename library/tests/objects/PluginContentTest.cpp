// Content whose types come from two plug-ins, through everything that can happen to it.

#include "../plugins/HookLog.h"
#include "../plugins/IPump.h"
#include "DecimalCommas.h"
#include "QvData/ExtensionField.h"
#include "QvPlatform/QvPluginManager.h"
#include "RecordedLog.h"
#include "TestContent.h"
#include "extensions/QvExtensionFactory.h"
#include "objects/QvContentPath.h"
#include "objects/QvContentRegistry.h"
#include "state/QvSimulationState.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace {

using namespace QvSim;
using testing::ElementsAre;
using TestPlugins::IPump;

// Callers may add the result straight from a temporary pointer, as the owner then keeps the
// extension alive.
Qv::QvSmartPtr<QvExtension> make(QvFactoryKey const& key, char const* name)
{
    auto const extension = QvExtensionFactory::create(key);
    extension->setName(name);
    return extension;
}

/// The definition of a station: a hall with a pump, and a second pump beside the hall that feeds the first.
class PluginContent : public testing::Test
{
protected:
    // Builds Station with Hall and Feeder, and Main inside Hall. The feeder's pointer crosses
    // levels of the tree, so copying has to redirect it. The wear is reached through the pump's
    // own interface rather than a field, which shows whether an implementation's private data is
    // copied too.
    PluginContent()
    {
        station().add(m_hall.get());
        station().add(m_feeder.get());
        hall().add(m_main.get());
        nextOf(m_feeder.get()) = m_main.get();
        pumpOf(m_main.get()).setWear(7);
    }

    /// The hooks and listeners that an action calls.
    template <class Action>
    std::vector<std::string> callsOf(Action action) const
    {
        // Remembers how many messages there were, so that only those the action adds are returned
        // and the log needs no clearing.
        std::size_t const before = m_log.messages().size();
        action();
        std::vector<std::string> calls;
        for (std::size_t i = before; i < m_log.messages().size(); ++i) {
            calls.push_back(m_log.messages()[i].text);
        }
        return calls;
    }

    QvObject& station() const { return *m_station->toObject(); }

    QvObject& hall() const { return *m_hall->toObject(); }

    // The extension must implement IPump, since the result of the cast is dereferenced unchecked.
    static IPump& pumpOf(QvExtension* extension) { return *implementationAs<IPump>(extension); }

    using Pointer = QvData::Field<QvExtension*>;

    // The cast to a reference throws if the input is no pointer to an extension, so a wrong type
    // fails at once.
    static Pointer& nextOf(QvExtension* pump) { return dynamic_cast<Pointer&>(pump->getInput("next")); }

    // Resolves the path from the given root, so the same path finds the copy in each instance.
    // Gives null if nothing is there.
    static QvExtension* find(QvExtension* root, char const* path) { return QvContentPath(path, root).getExtension(); }

    // Declared before the content, so it records while the members below are created and is
    // destroyed after them.
    RecordedLog const m_log{Qv::eLogInfo};
    Qv::QvSmartPtr<QvExtension> m_station = make(TestPlugins::kPlantKey, "Station");
    Qv::QvSmartPtr<QvExtension> m_hall = make(TestPlugins::kPlantKey, "Hall");
    Qv::QvSmartPtr<QvExtension> m_main = make(TestPlugins::kPumpKey, "Main");
    Qv::QvSmartPtr<QvExtension> m_feeder = make(TestPlugins::kPumpKey, "Feeder");
};

TEST_F(PluginContent, IsFoundAgainByIdAndPathWhateverHappensToIt)
{
    auto& plugins = QvPluginSystem::QvPluginManager::instance();
    EXPECT_TRUE(plugins.isLoaded("TestPumps") && plugins.isLoaded("TestPlants"));
    // The hall refuses a pump of another kind, and add() reports this with false.
    EXPECT_FALSE(hall().add(TestContent::makePump("No pump of that plug-in").get()));

    // Both are made before the definition changes, so they still hold a copy of Main and depend on
    // sync() for all that follows.
    Qv::QvSmartPtr<QvObject> const instances[] = {station().instantiate(), station().instantiate()};

    // Only the definition is changed: Spare takes the place of Main, with a field value, a wear
    // and the feeder's pointer to carry over.
    hall().remove(m_main.get());
    auto const spare = make(TestPlugins::kPumpKey, "Spare");
    spare->getInput("speed").setValue(2.5);
    pumpOf(spare.get()).setWear(3);
    hall().add(spare.get());
    nextOf(m_feeder.get()) = spare.get();
    for (auto const& instance : instances) {
        ASSERT_TRUE(instance->sync());
        QvExtension* const copy = find(instance.get(), "qv://Hall/Spare");
        ASSERT_TRUE(copy);
        EXPECT_FALSE(find(instance.get(), "qv://Hall/Main"));
        EXPECT_EQ(copy->getInput("speed").getValue<double>(), 2.5);
        EXPECT_EQ(pumpOf(copy).getWear(), 3);
        // The pointer has to lead to the pump inside the same instance, not to the one in the
        // definition.
        EXPECT_EQ(nextOf(find(instance.get(), "qv://Feeder")).getValue(), copy);
        // The id follows from those of the instance and the definition.
        auto const id = QvContentID::createFromParentInstance(instance->getContentID(), spare->getContentID());
        EXPECT_EQ(QvContentRegistry::getExtension(id), copy);
    }

    // A clone is an instance of its own: what happens to it does not reach the others.
    auto const clone = instances[0]->clone();
    QvExtension* const cloned = find(clone.get(), "qv://Hall/Spare");
    ASSERT_TRUE(cloned);
    EXPECT_EQ(pumpOf(cloned).getWear(), 3);
    auto& next = nextOf(find(clone.get(), "qv://Feeder"));
    // The clone's feeder likewise points into the clone.
    EXPECT_EQ(next.getValue(), cloned);

    // A locale can show in numbers as text at the decimal separator, as in the speed 2.5, and in
    // the grouping of digits, for which this number is long enough.
    pumpOf(cloned).setWear(1234567);
    Qv::QvSmartPtr<QvSimulationState> const state(new QvSimulationState);
    {
        // The state may be restored on a host with another locale.
        DecimalCommas const localeOfThisHost;
        // The state is written with decimal commas in force. They end with this block, so
        // restore() reads it under another locale.
        clone->fillSimulationState(state);
    }
    // Changes everything the state should hold, input, output, wear and pointer, so that each
    // check below depends on restore() and cannot pass on a value left over.
    cloned->getInput("speed").setValue(9.0);
    cloned->getOutput("flow").setValue(9.0);
    pumpOf(cloned).setWear(9);
    next = nullptr;
    state->restore();
    EXPECT_EQ(cloned->getInput("speed").getValue<double>(), 2.5);
    EXPECT_EQ(cloned->getOutput("flow").getValue<double>(), 0.0);
    EXPECT_EQ(pumpOf(cloned).getWear(), 1234567);
    EXPECT_EQ(next.getValue(), cloned);
}

/// Logs what it hears as the plug-ins do.
class Listener : public QvObject::Listener
{
public:
    void onExtensionAdded(QvObject* object, QvExtension* extension) override
    {
        TestPlugins::logCall(object, "listener hears of new", extension);
    }

    void onExtensionRemoved(QvObject* object, QvExtension* extension) override
    {
        TestPlugins::logCall(object, "listener hears of former", extension);
    }
};

TEST_F(PluginContent, HearsOfEveryStepInOrder)
{
    Listener listener;
    station().registerListener(&listener);
    // On removal the owner's hook comes first, then the one of the extension, then the listeners.
    // Adding turns the two hooks round, and the listeners are again last.
    EXPECT_THAT(callsOf([&] { station().remove(m_feeder.get()); }),
        ElementsAre("Station: onExtensionRemoved Feeder", "Feeder: onRemoveFromOwner Station",
            "Station: listener hears of former Feeder"));
    EXPECT_THAT(callsOf([&] { station().add(m_feeder.get()); }),
        ElementsAre("Feeder: onAddToOwner Station", "Station: onExtensionAdded Feeder",
            "Station: listener hears of new Feeder"));

    // First the children with all that is below them, then the data, then the implementations from the top.
    Qv::QvSmartPtr<QvObject> instance;
    // The instance has the same names as the definition but no listener yet, so only hooks appear.
    // Hall is in Station before Main is added to Hall.
    EXPECT_THAT(callsOf([&] { instance = station().instantiate(); }),
        ElementsAre("Hall: onAddToOwner Station", "Station: onExtensionAdded Hall", "Main: onAddToOwner Hall",
            "Hall: onExtensionAdded Main", "Feeder: onAddToOwner Station", "Station: onExtensionAdded Feeder",
            "Station: onSynchronized Station", "Hall: onSynchronized Hall", "Main: onSynchronized Main",
            "Feeder: onSynchronized Feeder"));

    // Definition and instance are out of their owners while they are compared.
    Qv::QvSmartPtr<QvObject> const shelf(new QvObject), site(new QvObject);
    // Both are plain objects without an implementation from a plug-in, so the log shows them only
    // through the listener.
    shelf->setName("Shelf");
    site->setName("Site");
    shelf->add(m_station.get());
    site->add(instance.get());
    // Tells the instance apart from its definition in the log, as both were called Station.
    instance->setName("Instance");
    // Gives sync() one extension to remove and one to add. These calls are made outside callsOf,
    // so they are not in the list below.
    station().remove(m_feeder.get());
    hall().add(make(TestPlugins::kPumpKey, "Spare").get());
    for (QvObject* const object : {shelf.get(), site.get(), instance.get()}) {
        object->registerListener(&listener);
    }
    // The definition leaves its owner first and returns last, with the instance in between. Hall
    // and Main exist on both sides and are kept: they are synchronized but neither removed nor
    // added. No listener is registered at the instance's hall, so the new Spare shows only its two
    // hooks there.
    EXPECT_THAT(callsOf([&] { instance->sync(); }),
        ElementsAre("Station: onRemoveFromOwner Shelf", "Shelf: listener hears of former Station",
            "Instance: onRemoveFromOwner Site", "Site: listener hears of former Instance", "Spare: onAddToOwner Hall",
            "Hall: onExtensionAdded Spare", "Instance: onExtensionRemoved Feeder", "Feeder: onRemoveFromOwner Instance",
            "Instance: listener hears of former Feeder", "Instance: onSynchronized Station",
            "Hall: onSynchronized Hall", "Main: onSynchronized Main", "Spare: onSynchronized Spare",
            "Instance: onAddToOwner Site", "Site: listener hears of new Instance", "Station: onAddToOwner Shelf",
            "Shelf: listener hears of new Station"));
    // The station belongs to the fixture and outlives the listener, which is local to this test,
    // so the registrations have to end here.
    for (QvObject* const object : {&station(), shelf.get(), site.get(), instance.get()}) {
        object->unregisterListener(&listener);
    }
}

} // namespace
