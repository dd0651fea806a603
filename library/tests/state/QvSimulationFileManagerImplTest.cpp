// One process alone; tests/joined has several.
#include "state/QvSimulationFileManagerImpl.h"

#include "../application/TestApplication.h"
#include "../events/InMemoryNetwork.h"
#include "FileManagerConstants.h"
#include "QvMath/Transformation.h"
#include "RecordedLog.h"
#include "TruckFiles.h"
#include "application/ApplicationObject.h"
#include "application/QvSimulatorModule.h"
#include "events/QvRuntimeError.h"
#include "objects/QvContentRegistry.h"
#include "state/GlobalInfoContainer.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <functional>
#include <set>
#include <sstream>
#include <string>
#include <utility>
#include <vector>

namespace {

using namespace QvSim;
using Manager = QvSimulationFileManagerImpl;
using Matrix = Manager::Matrix;
using eLoadingStatus = QvSimulationFileManager::eLoadingStatus;

/// Notes which objects it is offered, and may do something in its hooks.
class Watcher : public ISimulatorModule
{
public:
    explicit Watcher(QvSimulatorModule* proxy)
        : ISimulatorModule(proxy, 0)
    {
    }

    void onExtensionAdded(QvExtension* extension) override
    {
        // Other extensions come by here too; only those with an object are kept.
        if (extension->toObject()) {
            m_objects.insert(extension);
            act(onNextChange);
        }
    }

    void onExtensionRemoved(QvExtension* extension) override
    {
        if (m_objects.erase(extension) > 0) {
            act(onNextChange);
        }
    }

    void onUpdate(eApplicationMode) override { act(onNextUpdate); }

    // Asks the objects for their names at the time of the call, so one that was renamed after it
    // was offered appears under its new name.
    std::set<std::string> getOffered() const
    {
        std::set<std::string> names;
        for (QvExtension const* const object : m_objects) {
            names.insert(object->getName());
        }
        return names;
    }

    // Runs once, at the next update, and is then forgotten.
    std::function<void()> onNextUpdate;
    /// An object comes or goes.
    std::function<void()> onNextChange;

private:
    static void act(std::function<void()>& next)
    {
        // The action is taken out before it runs. It may thus cause further changes, which come
        // back here, without being run again, and it may set a new action.
        if (auto const action = std::exchange(next, nullptr)) {
            action();
        }
    }

    std::set<QvExtension*> m_objects;
};

class FileManagerTest : public testing::Test
{
protected:
    using Names = std::set<std::string>;

    FileManagerTest()
    {
        Qv::QvSmartPtr<QvSimulatorModule> const node(new QvSimulatorModule(100, 100, 100));
        m_watcher = new Watcher(node.get());
        m_application->insertModule(QvSmartInterface<ISimulatorModule>(node));
    }

    Manager& manager() { return *Manager::getFrom(m_application->getApplicationContext()).get(); }

    QvObject* load(std::string const& file, std::string const& name = "")
    {
        return manager().loadObject(file, name, Matrix::kIdentity);
    }

    // Goes by what the manager lists, whereas Watcher::getOffered() goes by what the modules were
    // told. An inactive object is missing from the latter only.
    Names getNames()
    {
        Names names;
        for (auto const& loaded : manager().getAllObjects()) {
            names.insert(loaded.object->getName());
        }
        return names;
    }

    // The manager's state as bytes, which tests keep, compare, damage and hand to restoreState().
    std::string getState()
    {
        std::ostringstream stream;
        manager().onStateSave(stream);
        return stream.str();
    }

    void restoreState(std::string const& state)
    {
        std::istringstream stream(state);
        manager().onStateRestore(stream);
    }

    TruckFiles m_files;
    TestApplication m_application;
    /// The application owns it.
    Watcher* m_watcher;
};

} // namespace

TEST_F(FileManagerTest, NamesObjectsAfterTheRequestAndTheFile)
{
    // The order matters, since each object stays loaded. An empty request takes the name from the
    // file, and the second one finds "Truck" taken and gets "Truck_1". "${NAME}" stands for the
    // file's name: "${NAME} 2" becomes "Truck 2", while "${NAME}" alone meets both Truck and
    // Truck_1 and becomes "Truck_2".
    struct
    {
        char const* requested;
        char const* name;
    } const cases[] = {
        {"", "Truck"},
        {"", "Truck_1"},
        {"Crane", "Crane"},
        {"${NAME} 2", "Truck 2"},
        {"${NAME}", "Truck_2"},
    };
    for (auto const& [requested, name] : cases) {
        QvObject* const object = load(m_files.truck, requested);
        ASSERT_TRUE(object) << name;
        EXPECT_EQ(object->getName(), name);
        EXPECT_EQ(manager().getObject(name), object);
    }
    // A name that is asked for outright is not given a number: if it is taken, the load fails.
    EXPECT_FALSE(load(m_files.truck, "Crane"));
    QvObject* const crane = manager().getObject("Crane");
    crane->setName("Digger");
    // The lookup must follow the rename at once, and the old name must not lead to the object any
    // more.
    EXPECT_FALSE(manager().getObject("Crane"));
    EXPECT_EQ(manager().getObject("Digger"), crane);
    EXPECT_TRUE(manager().unloadObject(crane));
    EXPECT_FALSE(manager().getObject("Digger"));
    manager().clean();
    EXPECT_EQ(m_watcher->getOffered(), Names());
}

TEST_F(FileManagerTest, AnObjectThatIsStillHeldIsTakenAgain)
{
    // This reference keeps the object alive after it is unloaded, which is what lets the manager
    // find it again.
    Qv::QvSmartPtr<QvObject> const truck = load(m_files.truck, "Crane");
    Matrix const place = QvMath::Transformation::createTranslationT(1.0, 2.0, 3.0);
    // An object cannot be deactivated while it is unloaded: it would still be hidden when it is loaded again.
    m_watcher->onNextChange = [&] { EXPECT_FALSE(manager().deactivate("Crane")); };
    EXPECT_TRUE(manager().unloadObject("Crane"));
    // The same object comes back, not a copy, and is moved to the new place.
    EXPECT_EQ(manager().loadObject(m_files.truck, "Crane", place), truck);
    EXPECT_EQ(m_watcher->getOffered(), Names{"Crane"});
    EXPECT_EQ(implementationAs<IMobile>(truck.get())->getWorldTransformField().getValue(), place);

    // Not if the object is in use under another name, if the file holds another type, or if another object owns it.
    truck->setName("Digger");
    // The object is loaded again, but as Digger. Taking it for Crane would give one object two
    // entries, so the load fails and Digger stays.
    EXPECT_FALSE(load(m_files.truck, "Crane"));
    EXPECT_EQ(getNames(), Names{"Digger"});
    EXPECT_TRUE(manager().unloadObject("Digger"));
    EXPECT_FALSE(load(m_files.sign, "Crane"));
    Qv::QvSmartPtr<QvObject> const garage(new QvObject);
    // The truck is unloaded but now has an owner, and loading must not take it away from there.
    garage->add(truck.get());
    ASSERT_EQ(truck->getOwner(), garage);
    EXPECT_FALSE(load(m_files.truck, "Crane"));
    EXPECT_EQ(getNames(), Names());
}

TEST_F(FileManagerTest, AReportOfAFormerUnloadLeavesTheNewObjectAlone)
{
    InMemoryNetwork network;
    QvUuid const request; // The content loader uses its requests again.
    for (int load = 0; load < 2; ++load) {
        // In the first round there is nothing to unload. In the second this removes the first
        // Digger, and the same request then loads a new one.
        manager().unloadObject("Digger");
        manager()._requestObjectLoad(m_files.truck, "Digger", request, Matrix::kIdentity);
    }
    // The report agrees with the second load in request, file and name, so these three cannot show
    // that it speaks of the first one.
    EventData const report = EventData() << request << m_files.truck << std::string("Digger") << std::string("other")
                                         << 7 << static_cast<std::int32_t>(eLoadingStatus::kUnloaded);
    network.channel().incoming.emplace_back(FileManager::kFileStatus.getValue(), "other", report.data());
    m_application->update();
    m_application->update();
    EXPECT_EQ(getNames(), Names{"Digger"});
}

TEST_F(FileManagerTest, ModulesMayLoadAndUnloadInTheirHooks)
{
    m_watcher->onNextUpdate = [&] {
        // The object comes and goes within one walk over the modules, so afterwards neither the
        // watcher nor the application may have it.
        EXPECT_TRUE(load(m_files.truck, "Crane"));
        EXPECT_TRUE(manager().unloadObject("Crane"));
    };
    m_application->update();
    EXPECT_EQ(m_watcher->getOffered(), Names());
    EXPECT_EQ(m_application->getExtensionCount(), 0u);

    QvObject* const crane = load(m_files.truck, "Crane");
    m_watcher->onNextUpdate = [&] {
        EXPECT_TRUE(manager().unloadObject("Crane"));
        // Unloading in the hook does not yet destroy the object, so loading it again in the same
        // update yields the same pointer.
        EXPECT_EQ(load(m_files.truck, "Crane"), crane);
    };
    m_application->update();
    EXPECT_EQ(m_watcher->getOffered(), Names{"Crane"});
    // Being listed is not enough: the pending removal must not have left the object without its
    // owner.
    EXPECT_EQ(crane->getOwner(), m_application->getApplicationObject()->getObjectProxy());
}

/// Objects enter and leave the application after the walk over the modules. Others may act before that.
TEST_F(FileManagerTest, WhatIsAskedForBeforeAnObjectHasEnteredOrLeftCounts)
{
    // Queues a call for the time after the walk. The tests below queue it before they load or
    // unload, so that it comes while the object is still on its way.
    auto const afterWalk = [&](std::function<void()> const& call) {
        m_application->getApplicationContext().executeLater(call);
    };
    m_watcher->onNextUpdate = [&] {
        afterWalk([&] {
            // Truck and the pooled object have been asked for but have not entered yet. Removing
            // them must succeed and must also cancel their entry, so that no extension is left.
            EXPECT_TRUE(manager().unloadObject("Truck"));
            EXPECT_EQ(manager().unloadPreLoadedObjects(m_files.truck, 1), 1u);
        });
        EXPECT_TRUE(load(m_files.truck));
        EXPECT_EQ(manager().preLoadObjects(m_files.truck, 1).size(), 1u);
    };
    m_application->update();
    EXPECT_EQ(m_application->getExtensionCount(), 0u);

    load(m_files.truck);
    m_watcher->onNextUpdate = [&] {
        // The reverse case: the load is asked for while the object is still waiting to leave, and
        // the later wish wins.
        afterWalk([&] { EXPECT_TRUE(load(m_files.truck)); });
        EXPECT_TRUE(manager().unloadObject("Truck"));
    };
    m_application->update();
    EXPECT_EQ(m_application->getExtensionCount(), 1u);
    EXPECT_EQ(m_watcher->getOffered(), (Names{"Truck"}));
}

TEST_F(FileManagerTest, AModuleMayUseAPooledObjectWhenItHearsOfIt)
{
    // Activating in the hook means that the object is used while preLoadObjects() or deactivate()
    // is still at work on it. Neither may hide it again afterwards.
    auto const use = [&] { EXPECT_TRUE(manager().activate(m_files.truck, "Crane", Matrix::kIdentity)); };
    m_watcher->onNextChange = use;
    manager().preLoadObjects(m_files.truck, 1);
    EXPECT_EQ(m_watcher->getOffered(), (Names{"Crane"}));
    // The hook was used up by the first change and has to be set again. This time it runs when
    // deactivate() withdraws the object from the watcher.
    m_watcher->onNextChange = use;
    EXPECT_TRUE(manager().deactivate("Crane"));
    EXPECT_EQ(m_watcher->getOffered(), (Names{"Crane"}));
}

TEST_F(FileManagerTest, AFailureOnTheWayLeavesNothingHalfDone)
{
    InMemoryNetwork network;
    // Holds for both failures below: a failed unload also ends with the status kLoadingFailed and
    // without the object, rather than with an object that the other processes know nothing of.
    auto const expectNothing = [&] {
        EXPECT_EQ(getNames(), Names());
        EXPECT_EQ(m_application->getExtensionCount(), 0u);
        EXPECT_EQ(manager().getLoadingStatus(m_files.truck), eLoadingStatus::kLoadingFailed);
        EXPECT_FALSE(manager().hasOperationInProgress());
    };
    network.channel().isBroken = true;
    // The broken channel makes the load throw instead of returning null, and what was already set
    // up must be taken back on the way out.
    EXPECT_THROW(load(m_files.truck, "Crane"), QvRuntimeError);
    expectNothing();

    network.channel().isBroken = false;
    EXPECT_TRUE(load(m_files.truck, "Crane"));
    m_application->update();
    network.channel().isBroken = true;
    // The caller gets the exception, but the object is gone all the same.
    EXPECT_THROW(manager().unloadObject("Crane"), QvRuntimeError);
    expectNothing();
    network.channel().isBroken = false;
}

TEST_F(FileManagerTest, InactiveObjectsAreKeptFromTheModules)
{
    load(m_files.truck, "Crane");
    std::string const active = getState();
    EXPECT_TRUE(manager().deactivate("Crane"));
    // False, because the object is already inactive.
    EXPECT_FALSE(manager().deactivate("Crane"));
    EXPECT_EQ(m_watcher->getOffered(), Names());
    std::string const inactive = getState();

    EXPECT_TRUE(manager().activate("Crane", Matrix::kIdentity));
    EXPECT_EQ(m_watcher->getOffered(), Names{"Crane"});
    EXPECT_FALSE(manager().activate("Digger", Matrix::kIdentity));
    // A state holds whether an object is active, so restoring hides or offers it without loading
    // anything.
    restoreState(inactive);
    EXPECT_EQ(m_watcher->getOffered(), Names());
    restoreState(active);
    EXPECT_EQ(m_watcher->getOffered(), Names{"Crane"});
    EXPECT_TRUE(manager().deactivate("Crane"));
    // An inactive object can be unloaded without being activated first.
    EXPECT_TRUE(manager().unloadObject("Crane"));
    EXPECT_EQ(m_watcher->getOffered(), Names());
}

TEST_F(FileManagerTest, PooledObjectsComeAndGoWithoutLoading)
{
    // A count of zero, a missing file and a file whose object cannot be pooled all give an empty
    // result instead of an exception.
    EXPECT_TRUE(manager().preLoadObjects(m_files.truck, 0).empty());
    EXPECT_TRUE(manager().preLoadObjects(m_files.path("none"), 1).empty());
    EXPECT_TRUE(manager().preLoadObjects(m_files.sign, 1).empty());
    EXPECT_FALSE(manager().activate(m_files.sign, "Crane", Matrix::kIdentity));

    EXPECT_EQ(manager().preLoadObjects(m_files.truck, 1).size(), 1u);
    // The count is what to add, not what to reach: 1 and then 2 make the three extensions below.
    EXPECT_EQ(manager().preLoadObjects(m_files.truck, 2).size(), 2u);
    EXPECT_EQ(m_application->getExtensionCount(), 3u);
    // Unused instances belong to the application but are kept from the modules.
    EXPECT_EQ(m_watcher->getOffered(), Names());
    std::string const unused = getState();
    Matrix const place = QvMath::Transformation::createTranslationT(1.0, 2.0, 3.0);
    Manager::ObjectHandle const crane = manager().activate(m_files.truck, "Crane", place);
    ASSERT_TRUE(crane);
    auto const getPlace = [&] {
        return implementationAs<IMobile>(crane.getExtension())->getWorldTransformField().getValue();
    };
    EXPECT_EQ(getPlace(), place);
    EXPECT_EQ(m_watcher->getOffered(), Names{"Crane"});
    crane->setName("Digger");
    std::string const used = getState();

    // Restored, it has its name, but stays where it is.
    restoreState(unused);
    EXPECT_EQ(m_watcher->getOffered(), Names());
    // An unused instance bears a name of the pool's own, which begins with these 15 characters. It
    // had that name when the state was saved, so Digger must give way to it.
    EXPECT_EQ(crane->getName().substr(0, 15), "__pool_object__");
    restoreState(used);
    EXPECT_EQ(crane->getName(), "Digger");
    EXPECT_EQ(getPlace(), place);
    EXPECT_EQ(getState(), used);

    // Five are asked for, but of the three instances one is in use, so two go and one extension
    // remains.
    EXPECT_EQ(manager().unloadPreLoadedObjects(m_files.truck, 5), 2u);
    EXPECT_EQ(m_application->getExtensionCount(), 1u);
    EXPECT_TRUE(manager().deactivate("Digger"));
    // Once deactivated, Digger is back in the pool and counts as unused.
    EXPECT_EQ(manager().unloadPreLoadedObjects(m_files.truck, 1), 1u);
    EXPECT_FALSE(manager().activate(m_files.truck, "Crane", Matrix::kIdentity));
    manager().preLoadObjects(m_files.truck, 2);
    manager().activate(m_files.truck, "Crane", Matrix::kIdentity);
    // Unlike unloadPreLoadedObjects(), this takes the instances in use as well.
    manager().clearPreLoadedObjects();
    EXPECT_EQ(m_application->getExtensionCount(), 0u);
}

/// Whose project has moved since.
TEST_F(FileManagerTest, PooledObjectsTakeTheIdsThatTheyHadInAnotherProcess)
{
    manager().preLoadObjects(m_files.truck, 2);
    auto const getID = [](Manager::ObjectHandle const& instance) { return instance.getExtension()->getContentID(); };
    QvContentID const id = getID(manager().activate(m_files.truck, "Crane", Matrix::kIdentity));
    std::string const state = getState();
    // Emptying the pool stands for the other process: the instances made below are new ones and
    // the old id is free.
    manager().clearPreLoadedObjects();

    std::string const moved = m_files.path("moved");
    std::filesystem::rename(m_files.truck, moved);
    manager().preLoadObjects(moved, 2);
    // The state names the file at its old path and an id that no new instance has. One of them
    // must still become Crane and take over that id.
    restoreState(state);
    EXPECT_EQ(m_watcher->getOffered(), Names{"Crane"});
    EXPECT_TRUE(QvContentRegistry::isRegistered(id));

    // Active instances keep their ids.
    manager().clearPreLoadedObjects();
    // The pool has one instance and that one is in use as Digger. The restore therefore has nobody
    // to make into Crane, and the saved id stays unregistered.
    manager().preLoadObjects(moved, 1);
    manager().activate(moved, "Digger", Matrix::kIdentity);
    restoreState(state);
    EXPECT_EQ(m_watcher->getOffered(), Names{"Digger"});
    EXPECT_FALSE(QvContentRegistry::isRegistered(id));
}

TEST_F(FileManagerTest, PooledObjectsThatHaveSwappedTheirNamesGetThemBack)
{
    m_files.save<Truck>("lorry", "Lorry");
    std::vector<std::pair<Manager::ObjectHandle, std::string>> used;
    for (std::string const& file : {m_files.truck, m_files.path("lorry")}) {
        manager().preLoadObjects(file, 2);
        for (int i = 0; i < 2; ++i) {
            // The name counts the instances so far, so truck gets Truck0 and Truck1, lorry Truck2
            // and Truck3.
            std::string const name = "Truck" + std::to_string(used.size());
            used.emplace_back(manager().activate(file, name, Matrix::kIdentity), name);
        }
    }
    std::string const state = getState();
    for (auto const& [instance, name] : used) {
        // Frees the four names first, so that none is still taken when they are handed out again
        // below.
        instance->setName("Other" + name);
    }
    for (std::size_t i = 0; i < used.size(); ++i) {
        // Gives them out from the other end: Truck0 becomes Truck3 and Truck1 becomes Truck2. Each
        // name thus passes to the other file, and on restoring, each instance finds its own name
        // held by another.
        used[i].first->setName(used[used.size() - 1 - i].second);
    }
    restoreState(state);
    for (auto const& [instance, name] : used) {
        EXPECT_EQ(instance->getName(), name);
    }
}

TEST_F(FileManagerTest, AnEmptiedApplicationHasNoLoadedObjectsLeft)
{
    load(m_files.truck, "Crane");
    load(m_files.truck, "Digger");
    EXPECT_TRUE(manager().deactivate("Digger"));
    manager().preLoadObjects(m_files.truck, 2);
    // Empties the application behind the manager's back, with one active, one inactive and two
    // pooled objects in it.
    m_application->_reset();
    EXPECT_EQ(getNames(), Names());
    EXPECT_FALSE(manager().activate(m_files.truck, "Spare", Matrix::kIdentity));
    m_application->update();
    EXPECT_EQ(manager().getLoadingStatus(m_files.truck), eLoadingStatus::kUnloaded);

    // The name must be free again, and the new object must really enter the application.
    QvObject const* const crane = load(m_files.truck, "Crane");
    ASSERT_TRUE(crane);
    EXPECT_EQ(crane->getOwner(), m_application->getApplicationObject()->getObjectProxy());
}

TEST_F(FileManagerTest, AStateWithoutContentHasTwoCounts)
{
    std::string expected(20, '\0');
    expected[0] = 16;
    // Compares the bytes themselves, so a change of the format shows here even if saving and
    // restoring still agree with each other.
    EXPECT_EQ(getState(), expected);
}

/// Whatever of it is missing or wrong.
TEST_F(FileManagerTest, DamagedStatesAndPayloadsDoNoHarm)
{
    InMemoryNetwork network;
    manager().preLoadObjects(m_files.truck, 2);
    manager().activate(m_files.truck, "Crane", Matrix::kIdentity);
    load(m_files.truck, "Digger");
    std::string const state = getState();
    // Each round tries the state cut off after length bytes, and the whole state with just the
    // byte at that place changed. There is nothing to expect but that it returns.
    for (std::size_t length = 0; length < state.size(); ++length) {
        restoreState(state.substr(0, length));
        std::string damaged = state;
        damaged[length] = '\xFF';
        restoreState(damaged);
    }
    restoreState(state);
    // After all the damage the intact state must still bring everything back, down to the same
    // bytes.
    EXPECT_EQ(getState(), state);

    // These calls and those above make the manager send events of its own, which the network
    // records; they serve as patterns for the damaged ones.
    manager().cancelLoading(QvUuid());
    manager().unloadObject("Digger");
    manager().unloadPreLoadedObjects(m_files.truck, 1);
    manager().clearPreLoadedObjects();
    m_application->update();
    m_application->update();
    // A copy, since the updates in the loop may make the manager send more while the events are
    // walked through.
    std::vector<QvSimEvent> events = network.channel().sentAtOnce;
    for (auto const& batch : network.channel().batches) {
        events.insert(events.end(), batch.begin(), batch.end());
    }
    // Two activations with a payload of nothing but ones or zeros, which no cut of a real event
    // would give.
    events.emplace_back(FileManager::kActivatePreLoadedObject.getValue(), std::vector<std::uint8_t>(200, 1));
    events.emplace_back(FileManager::kActivateLoadedObject.getValue(), std::vector<std::uint8_t>(200, 0));
    for (QvSimEvent const& event : events) {
        if (!event.nameForID().starts_with("QvSimulationFileManager")) {
            continue;
        }
        auto const& bytes = event.constData();
        // The bound is included, so that the last cut is the whole payload. A payload of 3 bytes
        // gives 4 cuts and 3 damaged ones, 7 events in all.
        for (std::size_t length = 0; length <= bytes.size(); ++length) {
            auto const end = bytes.begin() + static_cast<std::ptrdiff_t>(length);
            network.channel().incoming.emplace_back(event.ID(), "other", std::vector<std::uint8_t>(bytes.begin(), end));
            auto damaged = bytes;
            // In the last round length lies behind the last byte, and there is nothing left to
            // damage.
            if (length < bytes.size()) {
                damaged[length] = 0xFF;
                network.channel().incoming.emplace_back(event.ID(), "other", damaged);
            }
        }
        m_application->update();
    }
    // Whatever the damaged events may have loaded or activated, the manager must still know of it
    // and be able to remove it.
    manager().clean();
    manager().clearPreLoadedObjects();
    EXPECT_EQ(m_application->getExtensionCount(), 0u);
    EXPECT_EQ(m_watcher->getOffered(), Names());
}

TEST_F(FileManagerTest, ShowsItsRequests)
{
    QvExtension& extension = *manager().getProxy();
    extension.getInput("Dump File").setValue(m_files.path("dump.csv"));
    load(m_files.truck, "Crane");
    load(m_files.path("none"), "Digger");
    m_application->update();
    // Setting the input writes the file at once: it is read below without another update.
    extension.getInput("Dump Internal Status").setValue(true);

    std::string const dump = m_files.read(m_files.path("dump.csv"));
    std::string const self = Monitoring::QvProcessID::currentProcessID().toString();
    // The commas at both ends tie the text to whole columns, so that a longer path or name does
    // not match by chance.
    EXPECT_NE(dump.find("," + m_files.truck + ",Crane,true,false,Loaded,{" + self + " : Loaded} "), std::string::npos)
        << dump;
    EXPECT_NE(dump.find(",Digger,false,false,Loading Failed,{" + self + " : Loading Failed} "), std::string::npos);

    // The cast to a reference throws if the output is of another type, which fails the test.
    auto const& table = dynamic_cast<QvData::FieldArray<GlobalInfoContainer> const&>(extension.getOutput("Status"));
    ASSERT_EQ(table.size(), 2u);
    // The order of the rows is not relied on: the row of Crane is looked for by its name.
    GlobalInfoContainer const& row = table[table[0].m_objectName.getValue() == "Crane" ? 0 : 1];
    EXPECT_EQ(row.m_file.getValue(), m_files.truck);
    EXPECT_TRUE(row.m_instanceValid.getValue());
    EXPECT_EQ(row.m_globalStatus.getValue(), eLoadingStatus::kLoaded);
    ASSERT_EQ(row.m_statusPerProcess.size(), 1u);
    EXPECT_EQ(row.m_statusPerProcess[0].m_process.getValue(), self);
}
