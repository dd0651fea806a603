/*
 * Stores trees of extensions in files and checks what comes back when they are read. A typical
 * test builds a scene in an inner block, writes it with save(), lets its smart pointers go at the
 * end of the block and then reads the file with load() or a QvObjectSerializer, so that the new
 * objects do not meet the former ones; where a test keeps some of them alive, that is the case it
 * examines. Tests of older layouts pass a stored file through change() and give the edited text to
 * loadText(). The content registry, the extension factory and the static hooks of Gauge are shared
 * by the whole process, so what a test alters there must be put back.
 */
#include "files/ExtensionData.h"

#include "../extensions/ErrorReports.h"
#include "QvData/ExtensionField.h"
#include "QvData/Proxy.h"
#include "RecordedLog.h"
#include "StoredContent.h"
#include "TemporaryFolder.h"
#include "archives/QvArchive.h"
#include "objects/ExtensionTree.h"
#include "objects/QvContentRegistry.h"
#include "training/QvQHLInterface.h"

#include <fstream>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <map>
#include <regex>
#include <sstream>
#include <stdexcept>
#include <tuple>
#include <utility>
#include <vector>

namespace {

using namespace QvSim;
using namespace StoredContent;
using testing::Contains;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

// These are passed to save() as flags. A test that passes 0 asks for neither of the two.
constexpr int kJson = QvPersistence::QvArchive::eJson;
constexpr int kXml = QvPersistence::QvArchive::eXml;

class ExtensionDataTest : public testing::Test
{
protected:
    // The hooks are static and would still be called in the next test. Clearing them here also
    // covers a test that a failed ASSERT has left early.
    ~ExtensionDataTest() override
    {
        Gauge::sOnHook = nullptr;
        Gauge::sReplace = nullptr;
    }

    // The same name gives the same path throughout a test, so saving under a name again overwrites
    // the earlier file. Several tests change a definition that way.
    std::string path(char const* name) const { return m_folder.directory().file(name).toNativePath(); }

    void removeFile(char const* name) { QvPlatform::Filesystem::remove(m_folder.directory().file(name)); }

    /// A tank with a gauge.
    static Qv::QvSmartPtr<QvExtension> makeTank(char const* name)
    {
        auto const tank = make<Tank>(name);
        // The gauge is the first child, which is why tests reach it as child(tank.get(), 0).
        tank->toObject()->add(make<Gauge>("Gauge").get());
        return tank;
    }

    // The object must be one for which toObject() is not null; a plain extension has no children
    // to ask for. The result is a raw pointer, so the caller has to keep the tree alive while
    // using it.
    static QvExtension* child(QvExtension* object, std::size_t index)
    {
        return object->toObject()->getExtension(index);
    }

    // GoogleTest creates a new fixture for each test, so files of equal names in different tests
    // do not meet.
    TemporaryFolder m_folder;
};

TEST_F(ExtensionDataTest, ATreeComesBackFromAllForms)
{
    for (int const flags : {0, kJson, kXml}) {
        SCOPED_TRACE(flags);
        // Declared outside the block because it has to outlive the gauge it is taken from.
        QvContentID gaugeID;
        {
            auto const tank = makeTank("Tank");
            auto const gauge = child(tank.get(), 0);
            // The dot in the name matters: stored paths such as Gauge.Inputs use a dot as
            // separator, and this name must not be split there.
            gauge->setName("North.Gauge");
            gauge->getParameter("scale").setValue(3.5);
            // This input is not one that the gauge brings along, so the file alone can restore its
            // type as well as its value.
            gauge->addInput("added.later", QvData::Types::kStringType, QvExtension::kLastIndex)
                ->setValue<std::string>("x");
            // The length of 3 is needed to get the null byte and the b into the string; without it
            // the string would end after the a. The JSON round uses an empty string instead.
            gaugeOf(gauge).serial = flags == kJson ? "" : std::string("a\0b", 3);
            // Two marks are made and the second alone gets a field, so an empty element must keep
            // its place: marks[1] has the text after loading too.
            gaugeOf(gauge).marks.resize(2);
            gaugeOf(gauge).marks[1].addField("text", QvData::Types::kStringType)->setValue<std::string>("full");
            Qv::QvSmartPtr<QvObject> const folder(new QvObject);
            folder->setName("Folder");
            folder->add(make<Tank>("Inner").get());
            tank->toObject()->add(folder.get());
            // An extension without an implementation. It must come back as a third child whose
            // toObject() is null.
            tank->toObject()->add(Qv::QvSmartPtr<QvExtension>(new QvExtension).get());
            ASSERT_TRUE(save(tank, path("tank"), flags));
            gaugeID = gauge->getContentID();
        }
        auto const tank = load(path("tank"));
        ASSERT_TRUE(tank);
        EXPECT_EQ(tank->getName(), "Tank");
        ASSERT_EQ(tank->getExtensionCount(), 3u);
        QvExtension* const gauge = tank->getExtension(0);
        EXPECT_EQ(gauge->getName(), "North.Gauge");
        // The former gauge went with the block, so the id it had must now lead to the one that was
        // read.
        EXPECT_EQ(QvContentRegistry::getExtension(gaugeID), gauge);
        EXPECT_EQ(gauge->getParameter("scale").getValue<double>(), 3.5);
        EXPECT_EQ(gauge->getInput("added.later").getValue<std::string>(), "x");
        EXPECT_EQ(gaugeOf(gauge).serial, flags == kJson ? "" : std::string("a\0b", 3));
        EXPECT_EQ(gaugeOf(gauge).loadedVersion, 7);
        ASSERT_EQ(gaugeOf(gauge).marks.size(), 2u);
        EXPECT_EQ(gaugeOf(gauge).marks[1]["text"].getValue<std::string>(), "full");
        ASSERT_TRUE(tank->getExtension(1)->toObject());
        EXPECT_EQ(child(tank->getExtension(1), 0)->getName(), "Inner");
        EXPECT_FALSE(tank->getExtension(2)->toObject());
        EXPECT_EQ(tank->getAllErrors(true), "");
    }
}

TEST_F(ExtensionDataTest, ATreeIsSavedWhileAnotherThreadReportsItsErrors)
{
    auto const tank = makeTank("Tank");
    // Declared after the tank and therefore destroyed before it, so the reference it was given
    // stays valid for its whole life.
    ErrorReports const reports(*tank);
    // The many rounds give saving and reporting a chance to overlap at different moments.
    for (int i = 0; i < 200; ++i) {
        ASSERT_TRUE(save(tank, path("tank"), 0));
    }
}

TEST_F(ExtensionDataTest, InstancesTakeWhatIsNotTheirOwnFromTheFileOfTheirDefinition)
{
    auto definition = makeTank("Definition");
    // The size is 1 when the instances are made and 2 in the file that is read later. An instance
    // that shows 2 has therefore taken the value from the file and not from its own stored data.
    definition->getParameter("size").setValue(1.0);
    ASSERT_TRUE(save(definition, path("definition")));
    auto scene = make<Tank>("Scene");
    for (char const* const name : {"a", "b"}) {
        auto const instance = definition->toObject()->instantiate();
        instance->setName(name);
        // This value belongs to the instance itself and must survive the change of the definition.
        instance->getInput("level").setValue(5.0);
        scene->toObject()->add(instance.get());
    }
    ASSERT_TRUE(save(scene, path("scene")));
    // Both the scene and, below, the definition are released before anything is loaded. Otherwise
    // the values could come from objects in memory instead of the files.
    scene = nullptr;
    definition->getParameter("size").setValue(2.0);
    ASSERT_TRUE(save(definition, path("definition")));
    definition = nullptr;

    // Level 5 is the instance's own value, size 2 comes from the definition's second version, and
    // the one child is the gauge of the definition.
    auto const expectInstance = [](QvExtension* instance, char const* name) {
        EXPECT_EQ(instance->getName(), name);
        EXPECT_TRUE(instance->toObject()->getDefinition().getExtension());
        EXPECT_EQ(instance->getInput("level").getValue<double>(), 5.0);
        EXPECT_EQ(instance->getParameter("size").getValue<double>(), 2.0);
        EXPECT_EQ(instance->toObject()->getExtensionCount(), 1u);
    };
    {
        // The serializer is used directly because its list of definitions is examined. It also
        // stays in scope while the raw pointers to the children are in use.
        QvObjectSerializer serializer;
        ASSERT_TRUE(serializer.load(path("scene"), 0));
        // Two instances of one file share a single definition.
        EXPECT_EQ(serializer.getReferencedDefinitions().size(), 1u);
        expectInstance(child(serializer.getObject(), 0), "a");
        expectInstance(child(serializer.getObject(), 1), "b");
    }
    // What a missing file takes away comes back with it.
    std::rename(path("definition").c_str(), path("elsewhere").c_str());
    {
        // The definition is out of reach here, so the instance has an error that names it and the
        // path of the missing file.
        auto const lonely = load(path("scene"));
        ASSERT_TRUE(lonely);
        EXPECT_EQ(lonely->getExtension(0)->getError(0),
            "Could not load extension a.\nLoading Definition File " + path("definition") + " failed.");
        // The scene is saved in its incomplete state. The check after the file has returned shows
        // that this did not lose the link to the definition or the instance's own level.
        ASSERT_TRUE(save(lonely, path("scene")));
    }
    std::rename(path("elsewhere").c_str(), path("definition").c_str());
    QvObjectSerializer serializer;
    ASSERT_TRUE(serializer.load(path("scene"), 0));
    expectInstance(child(serializer.getObject(), 0), "a");
}

TEST_F(ExtensionDataTest, ScenesThatHoldTheObjectOfOneFileHaveOneEach)
{
    {
        auto const tank = makeTank("Tank");
        gaugeOf(child(tank.get(), 0)).serial = "N7";
        ASSERT_TRUE(save(tank, path("tank")));
    }
    // Each scene loads the tank from its file and gives it the scene's own name, so the two tanks
    // can be told apart later.
    auto const makeScene = [this](char const* name) {
        auto const scene = make<Tank>(name);
        auto const tank = load(path("tank"));
        tank->setName(name);
        scene->toObject()->add(tank.get());
        return scene;
    };
    // The scene made here is a temporary and is gone after this statement, while b stays alive as
    // the file of a is read.
    ASSERT_TRUE(save(makeScene("a"), path("a")));
    auto const b = makeScene("b");
    QvObjectSerializer a;
    ASSERT_TRUE(a.load(path("a"), 0));
    // Nothing keeps the one of the other scene when that goes.
    EXPECT_THAT(a.getReferencedDefinitions(), Not(Contains(child(b.get(), 0)->toObject())));
    // A tank shared by both scenes would have one name and fail the comparison in one of them.
    // File name, child and serial must be right in both, so neither scene may lose its tank to the
    // other.
    for (QvExtension* const scene : std::initializer_list<QvExtension*>{a.getObject(), b.get()}) {
        ASSERT_EQ(scene->toObject()->getExtensionCount(), 1u);
        QvExtension* const tank = child(scene, 0);
        EXPECT_EQ(tank->getName(), scene->getName());
        EXPECT_EQ(tank->toObject()->getDefinitionFileName(), path("tank"));
        ASSERT_EQ(tank->toObject()->getExtensionCount(), 1u);
        EXPECT_EQ(gaugeOf(child(tank, 0)).serial, "N7");
    }
}

TEST_F(ExtensionDataTest, AnObjectThatASceneTookInLaterHasTheSameIdWhenTheSceneIsRead)
{
    ASSERT_TRUE(save(makeTank("Tank"), path("tank")));
    QvContentID savedID;
    {
        auto const scene = make<Tank>("Scene");
        // The first save happens while the scene is still empty. The tank joins a scene that
        // already has a file, and the second save has to store an id for it.
        ASSERT_TRUE(save(scene, path("scene")));
        scene->toObject()->add(load(path("tank")).get());
        ASSERT_TRUE(save(scene, path("scene")));
        // Read after the save, so this is the id the object has once it is in the file.
        savedID = child(scene.get(), 0)->getContentID();
    }
    auto const scene = load(path("scene"));
    ASSERT_TRUE(scene);
    EXPECT_EQ(child(scene.get(), 0)->getContentID(), savedID);
}

TEST_F(ExtensionDataTest, AnObjectThatSomebodyKeptIsPartOfItsSceneAgain)
{
    ASSERT_TRUE(save(makeTank("Tank"), path("tank")));
    // This pointer keeps the tank alive when the scene around it is released.
    auto const kept = load(path("tank"));
    {
        auto const scene = make<Tank>("Scene");
        scene->toObject()->add(kept.get());
        ASSERT_TRUE(save(scene, path("scene")));
    }
    auto const scene = load(path("scene"));
    ASSERT_TRUE(scene);
    // The addresses are compared: the new scene takes in the very object that was kept, not an
    // equal one.
    EXPECT_EQ(scene->getExtension(0), kept.get());
}

TEST_F(ExtensionDataTest, ReferencesIntoAnInstanceHoldWhenItsDefinitionHasMoved)
{
    {
        auto const tank = make<Tank>("Tank");
        tank->toObject()->add(make<Tank>("Chamber").get());
        ASSERT_TRUE(save(tank, path("tank")));
        auto const truck = make<Tank>("Truck");
        truck->toObject()->add(tank.get());
        ASSERT_TRUE(save(truck, path("truck")));
    }
    // The scene takes in the definition itself, or a copy of what holds it, between the references and the instance.
    for (auto const& [file, isPanelFirst] : {std::pair("tank", false), std::pair("truck", true)}) {
        SCOPED_TRACE(file);
        {
            auto const scene = make<Tank>("Scene");
            auto const panel = make<Tank>("Panel");
            Qv::QvSmartPtr<QvExtension> whole(load(path(file)).get());
            if (isPanelFirst) {
                whole = whole->clone();
            }
            // The instance is made from the tank's file in both rounds. In the truck round the
            // scene holds a second tank too, inside the clone, which the references must not be
            // mistaken for.
            auto const instance = load(path("tank"))->instantiate();
            instance->setName("Instance");
            if (isPanelFirst) {
                scene->toObject()->add(panel.get());
            }
            scene->toObject()->add(whole.get());
            scene->toObject()->add(instance.get());
            if (!isPanelFirst) {
                scene->toObject()->add(panel.get());
            }
            // The panel gets two kinds of references into the instance: a proxy linked to an input
            // of the chamber, and below a field that points to the chamber itself. The test does
            // not delete either field.
            auto* const proxy = new QvData::Proxy("levels", QvData::Types::kDoubleType, panel->getInputContainer());
            proxy->_setDeletable(true);
            ASSERT_TRUE(proxy->addLink(&child(instance.get(), 0)->getInput("level")));
            auto* const pointer = new QvData::Field<QvExtension*>("chamber", panel->getInputContainer());
            pointer->_setDeletable(true);
            pointer->setValue(child(instance.get(), 0));
            ASSERT_TRUE(save(scene, path("scene")));
        }
        {
            auto const tank = load(path("tank"));
            // The definition's file changes after the scene was stored. The chamber is now called
            // "tank" or "truck", so looking for the name "Chamber" would no longer find it.
            child(tank.get(), 0)->setName(file);
            ASSERT_TRUE(save(tank, path("tank")));
        }
        auto const scene = load(path("scene"));
        ASSERT_TRUE(scene);
        QvExtension* const chamber = child(scene->findExtensionByName("Instance", false), 0);
        QvExtension const* const panel = scene->findExtensionByName("Panel", false);
        // Addresses are compared, so a reference that leads to the same chamber in the definition
        // or in the truck's copy fails.
        EXPECT_EQ(static_cast<QvData::Field<QvExtension*> const&>(panel->getInput("chamber")).getValue(), chamber);
        auto const& proxy = static_cast<QvData::Proxy const&>(panel->getInput("levels"));
        ASSERT_EQ(proxy.getLinks().size(), 1u);
        EXPECT_EQ(proxy.getLinks()[0].getField(), &chamber->getInput("level"));
    }
}

TEST_F(ExtensionDataTest, ALinkFindsAFieldThatALaterExtensionGets)
{
    using QvData::Proxy, QvData::Types::kDoubleType, QvData::Types::kProxyType;
    {
        auto const scene = make<Tank>("Scene");
        auto const gauge = make<Gauge>("Gauge");
        // The panel comes first, the folder second and the gauge third. When the panel is read,
        // the fields its proxies link to belong to extensions that come after it.
        Qv::QvSmartPtr<QvObject> const panel(new QvObject), folder(new QvObject);
        scene->toObject()->add(panel.get());
        scene->toObject()->add(folder.get());
        scene->toObject()->add(gauge.get());
        // Both targets are fields that were added at run time: an input of the folder, and a field
        // within an element of the gauge's marks. The second needs a path that goes through an
        // index.
        auto* const level = folder->addInput("level", kDoubleType, QvExtension::kLastIndex);
        auto* const height = gaugeOf(gauge.get()).marks.add().addField("height", kDoubleType);
        auto* const levels = panel->addInput("levels", kProxyType, QvExtension::kLastIndex);
        auto* const heights = panel->addParameter("heights", kProxyType, QvExtension::kLastIndex);
        ASSERT_TRUE(static_cast<Proxy*>(levels)->addLink(level));
        ASSERT_TRUE(static_cast<Proxy*>(heights)->addLink(height));
        ASSERT_TRUE(save(scene, path("scene")));
    }
    auto const scene = load(path("scene"));
    ASSERT_TRUE(scene);
    auto const linkedBy = [](QvData::FieldBase const& proxy) {
        return static_cast<Proxy const&>(proxy).getLinks()[0].getField();
    };
    QvExtension const* const panel = child(scene.get(), 0);
    EXPECT_EQ(linkedBy(panel->getInput("levels")), &child(scene.get(), 1)->getInput("level"));
    EXPECT_EQ(linkedBy(panel->getParameter("heights")), &gaugeOf(child(scene.get(), 2)).marks[0]["height"]);
}

TEST_F(ExtensionDataTest, LinkedFieldsKeepTheirValuesWhileThePluginIsMissing)
{
    {
        auto const scene = make<Tank>("Scene");
        auto const gauge = make<Gauge>("Gauge");
        scene->toObject()->add(gauge.get());
        auto* const proxy = gauge->addParameter("both", QvData::Types::kProxyType, QvExtension::kLastIndex);
        // One proxy links to a field of the scene and to one of the gauge itself. The gauge's type
        // will be missing on loading, so its own field has to be restored without it.
        ASSERT_TRUE(static_cast<QvData::Proxy*>(proxy)->addLink(&scene->getParameter("size")));
        ASSERT_TRUE(static_cast<QvData::Proxy*>(proxy)->addLink(&gauge->getParameter("scale")));
        gauge->getParameter("scale").setValue(7.0);
        ASSERT_TRUE(save(scene, path("scene")));
    }
    // The type is registered again right after loading and before the first assertion, so that a
    // failure does not leave later tests without it.
    QvExtensionFactory::unregisterType(Gauge::kKey);
    auto const scene = load(path("scene"));
    registerType<QvExtension, Gauge>(Gauge::kKey);
    ASSERT_TRUE(scene);
    EXPECT_EQ(child(scene.get(), 0)->getParameter("scale").getValue<double>(), 7.0);
}

TEST_F(ExtensionDataTest, WhatSomebodyKeptOfAnObjectLeavesItsIdsToThatOfTheScene)
{
    ASSERT_TRUE(save(makeTank("Tank"), path("tank")));
    // The order matters, as each file is loaded to build the next: the truck takes in the tank,
    // then the scene takes in the truck.
    for (auto const& [inner, outer] : {std::pair("tank", "truck"), std::pair("truck", "scene")}) {
        auto const object = make<Tank>(outer);
        object->toObject()->add(load(path(inner)).get());
        ASSERT_TRUE(save(object, path(outer)));
    }
    auto const getTank = [](QvObject* scene) { return child(child(scene, 0), 0); };
    // The scene is a temporary and goes at the end of this statement, along with the truck. The
    // tank alone is held, with its gauge and the ids they had in the scene.
    Qv::QvSmartPtr<QvExtension> const kept = getTank(load(path("scene")).get());
    QvContentID const id = kept->getContentID();
    // The reference is made while it leads to the gauge of the kept tank. After the second load it
    // must lead to the gauge of the new scene.
    QvContentReference const gauge(child(kept.get(), 0));
    QvContentID const gaugeID = gauge.getContentID();

    auto const scene = load(path("scene"));
    ASSERT_TRUE(scene);
    QvExtension* const tank = getTank(scene.get());
    // The kept tank is still alive and has been known by this id, yet the registry must now return
    // the one in the scene.
    EXPECT_EQ(QvContentRegistry::getExtension(id), tank);
    EXPECT_EQ(QvContentRegistry::getExtension(gaugeID), child(tank, 0));
    EXPECT_EQ(gauge.getTarget(), child(tank, 0));
}

TEST_F(ExtensionDataTest, ASceneHoldsManyCopiesOfTheObjectOfAFile)
{
    ASSERT_TRUE(save(makeTank("Tank"), path("tank")));
    // The way goes from the group to its tank and from there to the gauge.
    auto const getGauge = [](QvExtension* group) { return child(child(group, 0), 0); };
    // Filled after the save, in the order of the groups, and compared by index with the scenes
    // read later.
    std::vector<QvContentID> ids;
    {
        auto const scene = make<Tank>("Scene");
        auto group = make<Tank>("Group");
        group->toObject()->add(load(path("tank")).get());
        for (int i = 0; i < 4; ++i) {
            // Each is a copy of the one before.
            group = group->clone();
            scene->toObject()->add(group.get());
        }
        ASSERT_TRUE(save(scene, path("scene")));
        for (std::size_t i = 0; i < 4; ++i) {
            ids.push_back(getGauge(child(scene.get(), i))->getContentID());
        }
    }
    {
        auto const tank = load(path("tank"));
        // The tank's file now differs from what the scene was saved with, so the copies are
        // matched with a definition that has changed in between.
        child(tank.get(), 0)->setName("Renamed");
        ASSERT_TRUE(save(tank, path("tank")));
    }
    {
        auto const scene = load(path("scene"));
        ASSERT_TRUE(scene);
        EXPECT_EQ(scene->getAllErrors(true), "");
        ASSERT_EQ(scene->getExtensionCount(), 4u);
        for (std::size_t i = 0; i < 4; ++i) {
            QvExtension* const gauge = getGauge(scene->getExtension(i));
            EXPECT_TRUE(gauge->hasImplementation());
            // The four gauges come from one file but have an id each. If two shared one, the
            // lookup would return the same gauge twice and one round would fail.
            EXPECT_EQ(QvContentRegistry::getExtension(ids[i]), gauge);
        }
        scene->remove(scene->getExtension(0));
        ASSERT_TRUE(save(scene, path("scene")));
    }
    auto const scene = load(path("scene"));
    ASSERT_TRUE(scene);
    // With the first group removed the others move up by one, so the last one is at index 2 and
    // must still have the id it had at index 3.
    EXPECT_EQ(getGauge(scene->getExtension(2))->getContentID(), ids[3]);
}

/// The tank of the truck has the file, and there the id, of the other one.
TEST_F(ExtensionDataTest, ASceneHoldsAnObjectAlsoAsPartOfAnotherOne)
{
    ASSERT_TRUE(save(makeTank("Tank"), path("tank")));
    {
        auto const truck = make<Tank>("Truck");
        truck->toObject()->add(load(path("tank")).get());
        ASSERT_TRUE(save(truck, path("truck")));
    }
    // The ids are collected in the order of the visit, so comparing two lists also compares the
    // structure of the trees.
    auto const collectIDs = [](QvObject* scene) {
        std::vector<QvContentID> ids;
        visitExtensions(scene, [&](QvExtension* extension) { ids.push_back(extension->getContentID()); });
        return ids;
    };
    // The cases combine two orders of adding with two places for the second object. The group is
    // the scene's first child, so what is put into it comes ahead of the object already there.
    for (auto const& [first, second, owner] :
        {std::tuple("truck", "tank", "Scene"), std::tuple("tank", "truck", "Scene"),
            // The second one comes to stand before the first.
            std::tuple("truck", "tank", "Group"), std::tuple("tank", "truck", "Group")}) {
        SCOPED_TRACE(std::string(first) + " " + owner);
        std::vector<QvContentID> ids;
        {
            auto const scene = make<Tank>("Scene");
            auto const group = make<Tank>("Group");
            scene->toObject()->add(group.get());
            scene->toObject()->add(load(path(first)).get());
            // This save comes before the second object is added, so the first one is already
            // stored with its ids when the other one with the same file arrives.
            ASSERT_TRUE(save(scene, path("scene")));
            (owner == group->getName() ? group : scene)->toObject()->add(load(path(second)).get());
            ASSERT_TRUE(save(scene, path("scene")));
            ids = collectIDs(scene->toObject());
        }
        auto const scene = load(path("scene"));
        ASSERT_TRUE(scene);
        // The seven are the scene, the group, the single tank and its gauge, and the truck with
        // its tank and gauge.
        EXPECT_EQ(ids.size(), 7u);
        EXPECT_EQ(collectIDs(scene.get()), ids);
        for (QvContentID const& id : ids) {
            EXPECT_TRUE(QvContentRegistry::isRegistered(id));
        }
    }
}

TEST_F(ExtensionDataTest, FilesThatNameEachOtherAreLoaded)
{
    {
        auto const a = make<Tank>("A");
        auto const b = make<Tank>("B");
        // Both files must exist before instances of them are made, so the two are saved once while
        // they are still empty.
        ASSERT_TRUE(save(a, path("a")));
        ASSERT_TRUE(save(b, path("b")));
        // Taken before A gets its child, so this instance does not contain B. The circle is closed
        // in the files: A's names B's and B's names A's.
        auto const ofA = a->toObject()->instantiate();
        a->toObject()->add(b->toObject()->instantiate().get());
        b->toObject()->add(ofA.get());
        ASSERT_TRUE(save(a, path("a")));
        ASSERT_TRUE(save(b, path("b")));
    }
    auto const a = load(path("a"));
    ASSERT_TRUE(a);
    // Loading has to come to an end although each file leads to the other, and A must have its B.
    // What is further down is not checked.
    ASSERT_EQ(a->getExtensionCount(), 1u);
    EXPECT_EQ(a->getExtension(0)->getName(), "B");
}

TEST_F(ExtensionDataTest, AHookThatThrowsCostsNothingElse)
{
    {
        auto const tank = makeTank("Tank");
        tank->toObject()->add(make<Gauge>("Second").get());
        child(tank.get(), 1)->getParameter("scale").setValue(2.0);
        ASSERT_TRUE(save(tank, path("tank")));
        auto const scene = make<Tank>("Scene");
        scene->toObject()->add(tank.get());
        ASSERT_TRUE(save(scene, path("scene")));
    }
    // The hook fails for the first gauge alone, so the second one shows whether loading went on.
    // The exception carries the name of the hook, which makes the log tell where it was thrown.
    Gauge::sOnHook = [](QvExtension* gauge, std::string const& hook) {
        if (gauge->getName() == "Gauge") {
            throw std::runtime_error(hook);
        }
    };
    Gauge::sReplace = [](QvExtension*) -> Qv::QvSmartPtr<QvExtension> { throw std::runtime_error("replace"); };
    RecordedLog const log(Qv::eLogWarn);
    auto const tank = load(path("tank"));
    ASSERT_TRUE(tank);
    ASSERT_EQ(tank->getExtensionCount(), 2u);
    EXPECT_EQ(tank->getExtension(1)->getParameter("scale").getValue<double>(), 2.0);
    // One warning is expected in all. The name in brackets at its end is the text of the
    // exception.
    ASSERT_EQ(log.messages().size(), 1u);
    EXPECT_EQ(log.messages()[0].text, "QvObjectSerializer: fatal error in 'Gauge' onLoaded() [onLoaded]\n");

    // A scene gets a copy of what another one has.
    auto const other = make<Tank>("Other");
    // The tank now belongs to a scene that stays alive, so reading the other scene below cannot
    // simply take it over.
    other->toObject()->add(tank.get());
    auto const scene = load(path("scene"));
    ASSERT_TRUE(scene);
    EXPECT_EQ(child(scene.get(), 0)->toObject()->getExtensionCount(), 2u);
}

TEST_F(ExtensionDataTest, ObsoleteExtensionsAreReplacedOrRemoved)
{
    QvContentID id;
    {
        auto const tank = makeTank("Tank");
        tank->toObject()->add(make<Gauge>("Removed").get());
        tank->toObject()->add(make<Gauge>("Refused").get());
        ASSERT_TRUE(save(tank, path("tank")));
        id = child(tank.get(), 0)->getContentID();
    }
    // Each name stands for one outcome: "Refused" gets a replacement that its owner does not
    // accept, "Removed" gets none, and "Gauge" gets a tank.
    Gauge::sReplace = [](QvExtension* gauge) -> Qv::QvSmartPtr<QvExtension> {
        if (gauge->getName() == "Refused") {
            // No tank takes it.
            return new QvSimulatorModule;
        }
        if (gauge->getName() == "Removed") {
            return nullptr;
        }
        // What it does to the former one does not change the place of the new one.
        gauge->getOwner()->remove(gauge);
        gauge->setName("Former");
        return make<Tank>("New");
    };
    RecordedLog const log(Qv::eLogInfo);
    auto const tank = load(path("tank"));
    ASSERT_TRUE(tank);
    // Of three gauges one was removed, one replaced and one left as it was, which makes two.
    ASSERT_EQ(tank->getExtensionCount(), 2u);
    QvExtension* const replacement = tank->findExtensionByName("Gauge", false);
    ASSERT_TRUE(replacement);
    // The refused replacement leaves the former gauge in place with its implementation.
    EXPECT_TRUE(implementationAs<Gauge>(tank->findExtensionByName("Refused", false)));
    EXPECT_TRUE(replacement->toObject());
    // The new object takes the name and the id that were in the file. Neither "New" nor "Former",
    // which the hook sets, may show up.
    EXPECT_EQ(replacement->getName(), "Gauge");
    EXPECT_EQ(QvContentRegistry::getExtension(id), replacement);
    EXPECT_EQ(log.messages()[1].text,
        "'Gauge' has been successfully converted from obsolete 'Test.Gauge' to a 'Test.Tank'.\n");
    EXPECT_EQ(log.messages()[2].text, "'Removed' of type 'Test.Gauge' is obsolete and is being removed.\n");
}

// A tank with a key of its own, so that files name it as a separate type. On loading it asks to be
// replaced by a plain Tank, which starts without the children stored for the old one.
struct OldTank : Tank, IObsolete
{
    static inline QvFactoryKey const kKey{QvUuid("0a4c62a1-0d4b-4e54-8f3c-5b3a1e1f7b22"), "Test", "OldTank", ""};

    using Tank::Tank;

    Qv::QvSmartPtr<QvExtension> replaceObsoleteExtension(QvExtension*) override { return make<Tank>("New"); }
};

TEST_F(ExtensionDataTest, WhatReplacesAnObsoleteObjectGetsItsChildren)
{
    // The type has to be known before make() creates one and before the file is read.
    registerType<QvObject, OldTank>(OldTank::kKey);
    {
        auto const scene = make<Tank>("Scene");
        auto const tank = make<OldTank>("Tank");
        scene->toObject()->add(tank.get());
        for (char const* const name : {"first", "second", "third"}) {
            tank->toObject()->add(make<Gauge>(name).get());
        }
        ASSERT_TRUE(save(scene, path("scene")));
    }
    auto const scene = load(path("scene"));
    ASSERT_TRUE(scene);
    QvObject const* const tank = scene->getExtension(0)->toObject();
    // The replacement is no OldTank any more, but has the three gauges in their stored order.
    EXPECT_FALSE(implementationAs<OldTank>(tank));
    ASSERT_EQ(tank->getExtensionCount(), 3u);
    EXPECT_EQ(tank->getExtension(0)->getName(), "first");
    EXPECT_EQ(tank->getExtension(1)->getName(), "second");
    EXPECT_EQ(tank->getExtension(2)->getName(), "third");
}

/// What the file holds after the changes, each of a text to another one.
std::string change(std::string const& path, std::vector<std::pair<char const*, char const*>> const& changes)
{
    std::ostringstream content;
    // The file is read in binary mode, so that its bytes, line ends included, reach the text
    // unchanged.
    content << std::ifstream(path, std::ios::binary).rdbuf();
    std::string text = content.str();
    // The changes are applied in turn, each to the result of the one before, so their order can
    // matter. The first text is a regular expression and the second may use its groups:
    // "(</?)InstanceData( |>)" with "$1QHLFields$2" turns </InstanceData> into </QHLFields>. A
    // pattern without a match changes nothing and is not reported.
    for (auto const& [from, to] : changes) {
        text = std::regex_replace(text, std::regex(from), to);
    }
    return text;
}

Qv::QvSmartPtr<QvObject> loadText(std::string const& text, std::string const& path = "x")
{
    std::istringstream stream(text);
    QvObjectSerializer serializer;
    // ASSERT cannot be used in a function that returns a value. A failure is recorded here and the
    // function goes on, so callers check the result before they use it.
    EXPECT_TRUE(serializer.load(stream, path, 0)) << serializer.getLastErrorMessage();
    return serializer.getObject();
}

TEST_F(ExtensionDataTest, FormerLayoutsAreRead)
{
    ASSERT_TRUE(save(makeTank("Tank"), path("tank"), kXml));
    // The old layout is made from a current file: the version is replaced, the ExtType elements
    // are dropped and the InstanceData tags are renamed.
    auto const tank = loadText(change(path("tank"),
        {{"620180808", "620160310"}, {"<ExtType>.</ExtType>", ""}, {"(</?)InstanceData( |>)", "$1QHLFields$2"}}));
    ASSERT_TRUE(tank);
    EXPECT_TRUE(implementationAs<Tank>(tank.get()));
    EXPECT_EQ(tank->getExtensionCount(), 1u);

    // Versions were an object that could name one interface only.
    Qv::QvSmartPtr<QvObject> const folder(new QvObject);
    ASSERT_TRUE(save(folder, path("folder"), kJson));
    std::map<std::string, int> const versions{{"IFolder", 5}};
    // The empty list becomes an object with a single pair, which must be read as a map from
    // "IFolder" to 5. If the pattern did not match, the map would be empty and the test would
    // fail.
    EXPECT_EQ(
        loadText(change(path("folder"), {{R"("InterfacesVersions" : \[\])",
                                            R"("InterfacesVersions" : {"class_id" : 12, "tracking" : false, "count" : 1,
                               "item_version" : 0, "item" : {"class_id" : 13, "tracking" : false,
                               "first" : "IFolder", "second" : 5}})"}}))
            ->getInterfaceVersions(),
        versions);
}

TEST_F(ExtensionDataTest, ExtensionsWithoutAnIdInTheirFileGetOne)
{
    {
        auto const tank = makeTank("Tank");
        tank->toObject()->add(make<Gauge>("Second").get());
        ASSERT_TRUE(save(tank, path("tank"), kJson));
    }
    // Each id that starts with its Ancestry is put under a key the reader does not know, so those
    // extensions appear to have none.
    std::string const text =
        change(path("tank"), {{R"("ContentID" :\s*\{\s*"Ancestry")", R"("Unknown" : {"Ancestry")"}});
    // The first tree is a temporary and is gone after this statement. The same text is then read
    // again and must give the same id, so an id made at random would not do.
    QvContentID const formerID = child(loadText(text).get(), 1)->getContentID();
    auto const tank = loadText(text);
    ASSERT_TRUE(tank);
    ASSERT_EQ(tank->getExtensionCount(), 2u);
    // Other processes read the same file.
    EXPECT_EQ(tank->getExtension(1)->getContentID(), formerID);
    // The lookup must return each extension for its own id. Two extensions with equal ids would
    // make it fail for one of them.
    for (QvExtension* const extension :
        std::initializer_list<QvExtension*>{tank.get(), child(tank.get(), 0), child(tank.get(), 1)}) {
        EXPECT_TRUE(extension->hasImplementation());
        EXPECT_EQ(QvContentRegistry::getExtension(extension->getContentID()), extension);
    }
}

TEST_F(ExtensionDataTest, AnExtensionWhoseTypeIsDamagedSaysSo)
{
    ASSERT_TRUE(save(makeTank("Tank"), path("tank"), kJson));
    // The string needs a name because change() receives a plain pointer into it. The hyphens of
    // the id have no special meaning in the pattern.
    std::string const id = Gauge::kKey.uuid.toString();
    auto const tank = loadText(change(path("tank"), {{id.c_str(), "damaged"}}));
    ASSERT_TRUE(tank);
    // The damaged type does not cost the tank its child: the extension is there and reports which
    // type could not be created.
    EXPECT_THAT(child(tank.get(), 0)->getAllErrors(false), HasSubstr("Unable to create Test.Gauge extension."));
}

TEST_F(ExtensionDataTest, StoredPathsMayLeadNowhere)
{
    {
        auto const tank = makeTank("Tank");
        auto const gauge = child(tank.get(), 0);
        gauge->getParameter("scale").setValue(2.0);
        gauge->addInput("added", QvData::Types::kDoubleType, QvExtension::kLastIndex);
        ASSERT_TRUE(save(tank, path("tank"), kXml));
    }
    // The path of the added input is replaced by an empty one, part of a name, an extension
    // without a container, a path that ends at the dot, an unknown container, and a path to a
    // field that is not a container.
    for (char const* const path : {"<first></first>", "<first>G</first>", "<first>Gauge</first>",
             "<first>Gauge.</first>", "<first>Gauge.Nowhere</first>", "<first>Gauge.Parameters.scale</first>"}) {
        auto const tank = loadText(change(this->path("tank"), {{"<first>Gauge.Inputs</first>", path}}));
        ASSERT_TRUE(tank) << path;
        // Loading succeeds with each of these paths. The gauge and its scale are kept, and just
        // the input without a place is given up.
        ASSERT_EQ(tank->getExtensionCount(), 1u) << path;
        EXPECT_EQ(tank->getExtension(0)->getParameter("scale").getValue<double>(), 2.0) << path;
        EXPECT_FALSE(tank->getExtension(0)->getInput("added").isValid()) << path;
    }
}

TEST_F(ExtensionDataTest, InterfacesOfInstancesTakeTheirValuesFromOldFiles)
{
    // The factory is shared by the process, so the type may already be there. It is registered
    // here only if it is not.
    if (!QvExtensionFactory::isValid(QvQHLInterface::kFactoryKey)) {
        registerType<QvExtension, QvQHLInterface>(QvQHLInterface::kFactoryKey);
    }
    auto const definition = make<Tank>("Definition");
    auto const panel = QvExtensionFactory::create(QvQHLInterface::kFactoryKey);
    panel->addParameter("speed", QvData::Types::kIntegerType, QvExtension::kLastIndex);
    definition->toObject()->add(panel.get());
    ASSERT_TRUE(save(definition, path("definition")));
    {
        auto const instance = definition->toObject()->instantiate();
        // Old files keep a container with all values for each interface: here its inputs pass for that.
        QvData::FieldBase* const values =
            child(instance.get(), 0)->addInput("Parameters", QvData::Types::kContainerType, QvExtension::kLastIndex);
        // The container says 3 and the parameter itself says 4, so the speed after loading tells
        // which of the two was used.
        static_cast<QvData::Container*>(values)->addField("speed", QvData::Types::kIntegerType)->setValue(3);
        child(instance.get(), 0)->getParameter("speed").setValue(4);
        auto const scene = make<Tank>("Scene");
        scene->toObject()->add(instance.get());
        ASSERT_TRUE(save(scene, path("scene"), kXml));
    }
    auto const expectSpeed = [](Qv::QvSmartPtr<QvObject> const& scene, int speed) {
        ASSERT_TRUE(scene);
        ASSERT_EQ(scene->getExtensionCount(), 1u);
        ASSERT_EQ(scene->getExtension(0)->toObject()->getExtensionCount(), 1u);
        EXPECT_EQ(child(scene->getExtension(0), 0)->getParameter("speed").getValue<int>(), speed);
    };
    // Numbers had types that there are no more.
    std::vector<std::pair<char const*, char const*>> changes{
        {"QvData::Field_int_", "QvData::Field_long_"}, {"<datatype>1<", "<datatype>9<"}};
    // With the types of the numbers changed but the layout still current, the parameter's own
    // value counts. The path of the scene is passed instead of the default one.
    expectSpeed(loadText(change(path("scene"), changes), path("scene")), 4);
    // These changes are added to the first two and turn the file into the old layout. InstanceData
    // must become QHLFields before the last pattern, which looks for that tag.
    changes.insert(changes.end(),
        {{"620180808", "620160310"}, {"<ExtType>.</ExtType>", ""}, {"(</?)InstanceData( |>)", "$1QHLFields$2"},
            {"(</?)Extension( |>)", "$1first$2"}, {"<FieldPath>.*</FieldPath>", ""}, {"<value ", "<second "},
            {"</value>\\s*<Category>[^]*?</ExtensionName>", "</second>"},
            {"(</QHLFields>\\s*)<LoadedExtensionVersion>.*</LoadedExtensionVersion>", "$1"}});
    // In the old layout the container with all values is the source, so the speed is now 3.
    expectSpeed(loadText(change(path("scene"), changes), path("scene")), 3);
}

// An extension with one integer, which the constructor places among the inputs of its proxy. It
// can therefore be reached with getInput("count").
struct Counter : IExtension
{
    static inline QvFactoryKey const kKey{QvUuid("0a4c62a1-0d4b-4e54-8f3c-5b3a1e1f7b21"), "Test", "Counter", ""};

    explicit Counter(QvExtension* proxy)
        : IExtension(proxy, 1)
        , count("count", proxy->getInputContainer())
    {
    }

    QvData::Field<int> count;
};

TEST_F(ExtensionDataTest, LongIntegersOfOldFilesBecomeIntegers)
{
    registerType<QvExtension, Counter>(Counter::kKey);
    {
        auto const tank = make<Tank>("Tank");
        auto const counter = make<Counter>("Counter");
        // The value is negative, so its sign has to survive the reading as a long integer too.
        counter->getInput("count").setValue(-7);
        // The type itself declares "count" and so fixes that it is an integer. This input exists
        // in the file alone, where its type will be the former one.
        counter->addInput("added", QvData::Types::kIntegerType, QvExtension::kLastIndex)->setValue(8);
        tank->toObject()->add(counter.get());
        ASSERT_TRUE(save(tank, path("tank"), kXml));
    }
    auto const tank = loadText(
        change(path("tank"), {{"Field_int_", "Field_long_"}, {"<datatype>1</datatype>", "<datatype>9</datatype>"}}));
    ASSERT_TRUE(tank);
    QvExtension* const counter = tank->getExtension(0);
    EXPECT_EQ(counter->getInput("count").getValue<int>(), -7);
    // The long type must not come back with the input: it is an integer now, with its value of 8.
    EXPECT_EQ(counter->getInput("added").getType(), QvData::Types::kIntegerType);
    EXPECT_EQ(counter->getInput("added").getValue<int>(), 8);
}

} // namespace
