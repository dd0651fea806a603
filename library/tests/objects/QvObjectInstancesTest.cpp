// Instances of objects and their synchronisation with the definition.

#include "../extensions/ErrorReports.h"
#include "Qv/QvConnection.h"
#include "QvData/Proxy.h"
#include "RecordedLog.h"
#include "TestContent.h"
#include "application/ApplicationContextData.h"
#include "connections/ConnectionContainerExtension.h"
#include "extensions/QvExtensionHashMap.h"
#include "extensions/QvInputOutputContainer.h"
#include "extensions/RegisterType.h"
#include "modules/Configuration.h"
#include "objects/DerivedIDs.h"
#include "objects/ExtensionTree.h"
#include "objects/QvContentRegistry.h"
#include "training/QvQHLInterface.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <stdexcept>

namespace {

using namespace QvSim;
using namespace TestContent;
using testing::ElementsAre;

// Checks the bond between a definition and its instances: instantiate() copies an object tree, and
// sync() later carries changes of the definition into that copy while the instance keeps its own
// data. The fixture completes the definition before it makes the instance, so a test starts with
// both in step. It then edits either side, calls sync() and compares structure, ids, owners,
// values, links and registry entries. Parts are matched by identity rather than by name where
// possible, which is why tests compare addresses as well as names.
std::vector<QvExtension*> allOf(QvObject& object)
{
    std::vector<QvExtension*> extensions;
    visitExtensions(&object, [&](QvExtension* extension) { extensions.push_back(extension); });
    return extensions;
}

// Gives the names in the order of the walk: the root first, then a child followed at once by its
// own children. The fixture's instance yields Crane, box, first, second, so one comparison covers
// both nesting and order.
std::vector<std::string> namesOf(QvObject& object)
{
    std::vector<std::string> names;
    for (QvExtension const* const extension : allOf(object)) {
        names.push_back(extension->getName());
    }
    return names;
}

/// A definition: a box with a box that holds a pump, and a second pump that points at the first.
class QvObjectInstances : public testing::Test
{
protected:
    QvObjectInstances()
    {
        m_definition->add(m_box);
        m_definition->add(m_second);
        m_box->add(m_first);
        pumpOf(m_second.get()).target = m_first.get();
        pumpOf(m_first.get()).speed = 3.0;
        m_definition->_setDefinitionFileName("crane.object");
        // Comes last, because an instance receives what the definition holds at this moment; later
        // additions need a sync().
        m_instance = m_definition->instantiate();
    }

    // Searches the nested objects too and returns null for a missing part. The pointer does not
    // own the part, so a test that takes the part out of its owner must hold it in a smart pointer
    // first.
    QvExtension* find(char const* name) const { return m_instance->findExtensionByName(name, true); }

    Qv::QvSmartPtr<QvObject> m_definition = makeBox("Crane");
    Qv::QvSmartPtr<QvObject> m_box = makeBox("box");
    Qv::QvSmartPtr<QvExtension> m_first = makePump("first");
    Qv::QvSmartPtr<QvExtension> m_second = makePump("second");
    Qv::QvSmartPtr<QvObject> m_instance;
};

TEST_F(QvObjectInstances, AreCopiesThatStayBoundToTheirDefinition)
{
    EXPECT_EQ(m_instance->getDefinition().getExtension(), m_definition);
    EXPECT_EQ(m_instance->getDefinitionFileName(), m_definition->getDefinitionFileName());
    EXPECT_THAT(namesOf(*m_instance), ElementsAre("Crane", "box", "first", "second"));
    EXPECT_EQ(pumpOf(find("first")).speed.getValue(), 3.0);
    EXPECT_EQ(pumpOf(find("second")).target.getValue(), find("first"));
    for (QvExtension* const original : {static_cast<QvExtension*>(m_box.get()), m_first.get(), m_second.get()}) {
        QvExtension* const copy = find(original->getName().c_str());
        // The id of a part is built from two ids: the instance's, then that of the original in the
        // definition. Two instances therefore have different ids for the same original, and sync()
        // can find the counterpart of an original whatever its name.
        EXPECT_THAT(
            copy->getContentID().getAncestors(), ElementsAre(m_instance->getContentID(), original->getContentID()));
        EXPECT_EQ(QvContentRegistry::getExtension(copy->getContentID()), copy);
    }

    auto const before = allOf(*m_instance);
    EXPECT_TRUE(m_instance->sync());
    // Comparing addresses shows that a sync() without changes keeps the existing parts instead of
    // making equal new ones.
    EXPECT_EQ(allOf(*m_instance), before);
}

TEST_F(QvObjectInstances, AreSynchronisedWhileOtherThreadsReportErrors)
{
    // Both ErrorReports objects live until the loop is over, one on the definition's pump and one
    // on its counterpart. There is no expectation: the 300 synchronisations have to run to their
    // end.
    ErrorReports const ofTheDefinition(*m_first);
    ErrorReports const ofTheInstance(*find("first"));
    for (int i = 0; i < 300; ++i) {
        m_instance->sync();
    }
}

TEST_F(QvObjectInstances, FollowTheChildrenOfTheirDefinition)
{
    // A weak pointer does not keep the pump alive, so it can show at the end that the removed
    // child was really released.
    Qv::QvWeakPtr<QvExtension> const removed(find("second"));
    m_definition->remove(m_second);
    m_box->add(makePump("third"));
    QvExtension* const first = find("first");
    // A child has been moved inside the instance.
    Qv::QvSmartPtr<QvExtension> const held(first);
    first->getOwner()->remove(first);
    m_instance->add(first);

    m_instance->setName("My crane");
    m_instance->sync();
    // The instance's own name stays, the pump that the definition lost is gone, the new one has
    // arrived, and the displaced one is back in its box as the same object.
    EXPECT_THAT(namesOf(*m_instance), ElementsAre("My crane", "box", "first", "third"));
    EXPECT_EQ(find("first"), first);
    EXPECT_EQ(first->getOwner(), find("box"));
    EXPECT_FALSE(removed.valid());
}

TEST_F(QvObjectInstances, FollowAChildIntoANewObjectAlthoughAnotherTakesItsName)
{
    Qv::QvSmartPtr<QvExtension> const first(find("first"));
    QvContentReference const reference(first);
    auto const newBox = makeBox("new box");
    m_definition->add(newBox);
    m_box->remove(m_first);
    newBox->add(m_first);
    // The new pump takes the name in the old place. Matching by name would leave the counterpart
    // in `box`; matching by id must move it into `new box`, with its registry entry and the
    // reference intact.
    m_box->add(makePump("first"));

    m_instance->sync();
    EXPECT_EQ(first->getOwner(), find("new box"));
    EXPECT_EQ(QvContentRegistry::getExtension(first->getContentID()), first.get());
    EXPECT_EQ(reference.getExtension(), first);
}

/// References to a lost child pass to the child that has its name in the definition, but the lost one may live on.
TEST_F(QvObjectInstances, LeaveWhatTheyLoseInTheRegistry)
{
    // Frees the name for the guest, a child that has no original in the definition. sync() throws
    // the guest out, but the local pointer keeps it alive, so it must still be found by its id.
    find("second")->setName("renamed");
    auto const guest = makePump("second");
    m_instance->add(guest);
    m_instance->sync();
    EXPECT_FALSE(guest->getOwner());
    EXPECT_EQ(QvContentRegistry::getExtension(guest->getContentID()), guest.get());
}

/// Children of two instances have ids that differ by the instance only.
TEST_F(QvObjectInstances, KeepAllTheirChildrenInTheRegistryWhenOneComesFromAnother)
{
    // Collects the names of the parts whose id leads the registry to nothing or to another
    // extension. A part shares this fate when two parts derive the same id, because the registry
    // can give one answer per id.
    auto const findLost = [](QvObject& object) {
        std::string lost;
        for (QvExtension* const extension : allOf(object)) {
            if (QvContentRegistry::getExtension(extension->getContentID()) != extension) {
                lost += extension->getName() + " ";
            }
        }
        return lost;
    };
    auto const other = m_definition->instantiate();
    Qv::QvSmartPtr<QvExtension> const moved(other->findExtensionByName("box", false));
    other->remove(moved);
    // Both boxes now in the instance descend from the same original. In a copy both would get the
    // id made of the copy's id and that original's id, so one of them has to receive a different
    // one.
    m_instance->add(moved);
    auto const copy = m_instance->clone();
    // The three children are the instance's own box, its second pump and the box from the other
    // instance.
    ASSERT_EQ(copy->toObject()->getExtensionCount(), 3u);
    EXPECT_EQ(findLost(*copy->toObject()), "");

    m_instance->_setContentID(QvContentID::createUnique());
    EXPECT_EQ(findLost(*m_instance), "");
    // The other instance makes a new box in place of the lost one. The id it derives is the one
    // the moved box once had, and neither may push the other out of the registry.
    other->sync();
    EXPECT_EQ(findLost(*other), "");
    EXPECT_EQ(findLost(*m_instance), "");
}

TEST_F(QvObjectInstances, GiveTheirPartsNewIDsAlsoInsideAnAddition)
{
    auto const addition = makeBox("addition");
    m_instance->add(addition);
    Qv::QvSmartPtr<QvExtension> const part(find("second"));
    m_instance->remove(part);
    addition->add(part);
    // The addition has no original, but the pump inside it still descends from one. Its id must
    // follow the instance even though its owner is no counterpart of anything.
    m_instance->_setContentID(QvContentID::createUnique());
    EXPECT_THAT(part->getContentID().getAncestors(), ElementsAre(m_instance->getContentID(), m_second->getContentID()));
}

TEST_F(QvObjectInstances, TellPartsThatWereMovedFromTheirCounterparts)
{
    auto const document = makeBox("document");
    document->add(m_instance);
    // Takes a smart pointer because remove() may drop the last other reference. The part must have
    // an owner, and its new name marks it in the lists below.
    auto const move = [](Qv::QvSmartPtr<QvExtension> const& part, QvExtension* to) {
        part->getOwner()->remove(part);
        part->setName("moved");
        to->toObject()->add(part);
    };
    // A part of another instance into the definition.
    auto const other = m_definition->instantiate();
    // The id of this part still names the definition's `second` as its original. sync() must treat
    // it as a new child of the definition and not confuse it with the counterpart of `second` that
    // the instance already has.
    move(other->findExtensionByName("second", false), m_definition.get());
    m_instance->sync();
    EXPECT_THAT(namesOf(*m_instance), ElementsAre("Crane", "box", "first", "second", "moved"));

    // An original into an instance, of which an instance follows.
    auto const copy = document->instantiate();
    // The original itself now lies in the box of the instance, beside a counterpart of the same
    // original one level up. The instance is not synchronised afterwards, so it keeps that
    // counterpart.
    move(m_second, find("box"));
    copy->sync();
    // Repeated because the first pass creates parts that the second must recognise; it may neither
    // add nor drop one. In the expected list the first `moved` is the copy of the original, the
    // last one that of the other instance's part.
    copy->sync();
    EXPECT_THAT(namesOf(*copy), ElementsAre("document", "Crane", "box", "first", "moved", "second", "moved"));
}

TEST_F(QvObjectInstances, HaveTheReferencesToAFormerOneOfWhichSomebodyKeepsAPart)
{
    auto const valve = makePump("valve");
    QvContentID const id = m_instance->getContentID();
    // Somebody keeps just the pump in the first pass, and the whole box with the pump in the
    // second.
    for (char const* const name : {"first", "box"}) {
        pumpOf(valve.get()).target = find("first");
        QvContentReference const box(find("box"));
        Qv::QvSmartPtr<QvExtension> const kept(find(name));
        // Releases the old instance first, since instantiate() refuses an id that is in use. The
        // new instance gets the same id, so its parts claim the ids that the kept part had.
        m_instance = nullptr;
        m_instance = m_definition->instantiate(id);
        EXPECT_EQ(pumpOf(valve.get()).target.getValue(), find("first")) << name;
        EXPECT_EQ(box.getTarget(), find("box")) << name;
        // The references have passed to the new parts, yet the kept one must remain reachable by
        // the id it now has.
        EXPECT_EQ(QvContentRegistry::getExtension(kept->getContentID()), kept.get());
    }
}

TEST_F(QvObjectInstances, FollowTheFieldsOfTheirDefinition)
{
    auto* const renamed = dynamic_cast<QvData::Field<double>*>(
        m_first->addInput("old", QvData::Types::kDoubleType, QvExtension::kLastIndex));
    ASSERT_TRUE(renamed);
    renamed->setValidRange(0.0, 5.0);
    m_first->addInput("lost", QvData::Types::kDoubleType, QvExtension::kLastIndex);
    m_instance->sync();
    ASSERT_TRUE(find("first")->getInput("lost").isValid());

    renamed->setID("new");
    renamed->setDescription("up to 10");
    renamed->setValidRange(0.0, 10.0);
    // The value 6 lies outside the former range of 0 to 5 and fits the new one of 0 to 10, so the
    // copy can show it only if it takes range and value over together.
    renamed->setValue(6.0);
    m_first->removeInput("lost");
    auto* const pointer = dynamic_cast<QvData::Field<QvExtension*>*>(
        m_first->addInput("pointer", QvData::Types::kExtensionType, QvExtension::kLastIndex));
    ASSERT_TRUE(pointer);
    *pointer = m_second.get();
    QvData::FieldBase const* const before = &find("first")->getInput("old");
    m_instance->sync();
    // The same address means that the field was renamed in place. A replacement would lose its
    // connections and observers.
    EXPECT_EQ(&find("first")->getInput("new"), before);
    EXPECT_EQ(find("first")->getInput("new").getValue<double>(), 6.0);
    EXPECT_EQ(find("first")->getInput("new").getDescription(), "up to 10");
    EXPECT_FALSE(find("first")->getInput("lost").isValid());
    // The definition's pointer leads to the definition's pump; the instance must point at its own.
    EXPECT_EQ(find("first")->getInput("pointer").toExtension(), find("second"));
}

TEST_F(QvObjectInstances, LinkTheFieldsOfLaterChildren)
{
    // Compares addresses within one tree, so a link that still leads to the definition's field
    // counts as missing. The proxy's pump precedes the linked pump in the walk, so at first the
    // link has no target to lead to.
    auto const isLinked = [](QvObject& object) {
        auto const& proxy = dynamic_cast<QvData::Proxy&>(object.findExtensionByName("first", true)->getInput("proxy"));
        QvData::FieldBase const& field = object.findExtensionByName("second", true)->getInput("level");
        return field.isValid() && proxy.getLinks()[0].getField() == &field;
    };
    auto* const proxy = m_first->addInput("proxy", QvData::Types::kProxyType, QvExtension::kLastIndex);
    auto* const level = m_second->addInput("level", QvData::Types::kDoubleType, QvExtension::kLastIndex);
    auto* const depth = m_second->addInput("depth", QvData::Types::kDoubleType, QvExtension::kLastIndex);
    auto& links = dynamic_cast<QvData::Proxy&>(*proxy);
    links.addLink(level);
    m_instance->sync();
    EXPECT_TRUE(isLinked(*m_instance));
    EXPECT_TRUE(isLinked(*m_definition->instantiate()));
    EXPECT_TRUE(isLinked(*m_definition->clone()->toObject()));

    // Another field gets the name of the linked one, and is linked in its place.
    level->setID("height");
    depth->setID("level");
    links.removeAllLinks();
    links.addLink(depth);
    m_instance->sync();
    EXPECT_TRUE(isLinked(*m_instance));
}

TEST_F(QvObjectInstances, MistakeNoFieldForAnother)
{
    using QvData::Types::kDoubleType, QvData::Types::kStringType;
    using Rows = QvData::FieldArray<QvData::Container>;
    auto& rows = *new Rows("rows", m_first->getInputContainer());
    rows._setDeletable(true);
    rows.resize(2);
    // The two rows hold the same fields in opposite order, so that a match by position would pair
    // fields of different types.
    rows[0].addField("text", kStringType);
    rows[0].addField("number", kDoubleType);
    rows[1].addField("number", kDoubleType);
    rows[1].addField("text", kStringType);
    // Makes a second field of the same type beside `limit`, which gives sync() a chance to confuse
    // the two.
    m_first->addInput("limit", kDoubleType, QvExtension::kLastIndex)->clone("twin", m_first->getInputContainer());
    m_instance->sync();

    QvExtension* const copy = find("first");
    // The definition knows nothing of this field, so sync() must remove it; the reference then
    // turns false.
    QvData::Reference<QvData::FieldBase> const own(copy->addInput("own", kDoubleType, QvExtension::kLastIndex));
    QvData::FieldBase const* const twin = &copy->getInput("twin");
    m_first->addInput("new", kDoubleType, QvExtension::kLastIndex);
    // A field is added and another renamed in one step. The renamed one must keep its address, not
    // be dropped in favour of the new one of the same type.
    m_first->getInput("twin").setID("renamed");
    // The former row 1 (number, text) moves to index 0, where the copy had text before number. The
    // field called `text` must still be a string afterwards.
    rows.remove(0);
    m_instance->sync();
    EXPECT_FALSE(own);
    EXPECT_EQ(&copy->getInput("renamed"), twin);
    EXPECT_EQ(copy->getInput("rows")["0"]["text"].getType(), kStringType);
}

/// So do instances of a definition that was edited, saved and loaded again: files keep only names and types of fields.
TEST_F(QvObjectInstances, KnowTheFieldsOfAnotherDefinitionByNameAndType)
{
    using Names = std::vector<std::string>;
    auto const makeCar = [](Names const& names) {
        auto const car = makeBox("car");
        for (std::string const& name : names) {
            auto const type = name == "plate" ? QvData::Types::kStringType : QvData::Types::kDoubleType;
            // Sets the text 80 in the fields of either type; the number fields convert it. An own
            // value of 12 can therefore be told from a value of the definition.
            car->addInput(name, type, QvExtension::kLastIndex)->setValue<std::string>("80");
        }
        QvObject::setInstanceData(car->getInput("fuel"));
        return car;
    };
    // The former car has plate, limit, fuel. The first two layouts change the order, so that
    // positions hold other names or types, and the third has lost the plate.
    for (Names const& names :
        {Names{"limit", "plate", "fuel"}, Names{"fuel", "limit", "plate"}, Names{"limit", "fuel"}}) {
        SCOPED_TRACE(testing::PrintToString(names));
        auto const former = makeCar({"plate", "limit", "fuel"}), next = makeCar(names);
        auto const car = former->instantiate();
        car->getInput("fuel").setValue(12.0);
        // The field itself stays, and with it the connections that it may have.
        QvData::FieldBase const* const limit = &car->getInput("limit");
        car->replaceDefinition(next.get());
        EXPECT_EQ(&car->getInput("limit"), limit);
        EXPECT_EQ(car->getInput("fuel").toReal(), 12.0);
        // Fields that the next definition lacks must go: with the third layout the plate
        // disappears.
        EXPECT_EQ(car->getInputContainer()->size(), next->getInputContainer()->size());
    }
}

TEST_F(QvObjectInstances, KeepTheirOwnData)
{
    auto& lid = implementationAs<Box>(m_definition.get())->lid;
    auto& ownLid = implementationAs<Box>(m_instance.get())->lid;
    // The mark is set on the definition's field, and the instance was made before that; sync() has
    // to look at the mark when it runs.
    QvObject::setInstanceData(lid);
    ownLid = true;
    int refreshed = 0;
    ownLid.addObserver([&](QvData::FieldBase const&) { ++refreshed; });
    m_instance->sync();
    EXPECT_TRUE(ownLid.getValue());
    // The value stays true, but the observer is still called once, so whatever depends on the
    // field is brought up to date.
    EXPECT_EQ(refreshed, 1);

    EXPECT_FALSE(QvObject::isInstanceData(pumpOf(m_first.get()).speed));
    // Marking the container makes the fields inside it count as instance data, without a mark on
    // each.
    QvObject::setInstanceData(*m_first->getInputContainer());
    EXPECT_TRUE(QvObject::isInstanceData(pumpOf(m_first.get()).speed));
}

TEST_F(QvObjectInstances, KeepTheirOwnValuesWhateverRangeTheDefinitionHas)
{
    auto* const fuel = dynamic_cast<QvData::Field<double>*>(
        m_definition->addInput("fuel", QvData::Types::kDoubleType, QvExtension::kLastIndex));
    ASSERT_TRUE(fuel);
    QvObject::setInstanceData(*fuel);
    fuel->setValidRange(0, 100);
    m_instance->sync();
    QvData::FieldBase& own = m_instance->getInput("fuel");
    own.setValue(50.0);
    // With a maximum of 10 the instance's 50 lies outside the range and must stay all the same.
    // With 200 the range itself must have arrived.
    for (double const maximum : {10.0, 200.0}) {
        fuel->setValidRange(0, maximum);
        m_instance->sync();
        EXPECT_EQ(own.toReal(), 50);
    }
    // 150 exceeds the first maximum of 100, so it is accepted unchanged only if the instance has
    // the last range.
    own.setValue(150.0);
    EXPECT_EQ(own.toReal(), 150);
}

TEST_F(QvObjectInstances, GiveAllValuesToAGroupThatAnObserverMakesAnew)
{
    // The kind decides whether the group has a depth.
    auto const makeGroup = [](QvExtension& tool, int kind) {
        tool.removeParameter("settings");
        auto* const group = dynamic_cast<QvData::Container*>(
            tool.addParameter("settings", QvData::Types::kContainerType, QvExtension::kLastIndex));
        group->addField("kind", QvData::Types::kIntegerType)->setValue(kind);
        if (kind == 1) {
            group->addField("depth", QvData::Types::kDoubleType);
        }
        return group;
    };
    QvData::Container& settings = *makeGroup(*m_first, 0);
    m_instance->sync();
    QvExtension& tool = *find("first");
    // The observer replaces the group while sync() is filling it. The new `kind` field has no
    // observer, so this happens once and does not repeat itself.
    tool.getParameter("settings")["kind"].addObserver([&](QvData::FieldBase const&) { makeGroup(tool, 1); });

    settings["kind"].setValue(1);
    settings.addField("depth", QvData::Types::kDoubleType)->setValue(7.0);
    m_instance->sync();
    EXPECT_EQ(tool.getParameter("settings")["kind"].toInteger(), 1);
    // sync() sets kind to 1, whereupon the observer builds a group with a fresh depth. The 7
    // arrives only if sync() looks the group up again instead of going on with the old one.
    EXPECT_EQ(tool.getParameter("settings")["depth"].toReal(), 7);
}

TEST_F(QvObjectInstances, ShowWhatTheirConnectionsBring)
{
    auto const source = makePump("source");
    pumpOf(source.get()).flow = 8.0;
    // The definition's speed is 3, but the connection brings 8 into the instance. Copying the
    // definition's value over a connected input would hide what its source delivers.
    Qv::QvConnection connection(&pumpOf(source.get()).flow, &pumpOf(find("first")).speed, false);
    ASSERT_EQ(pumpOf(find("first")).speed.getValue(), 8.0);
    m_instance->sync();
    EXPECT_EQ(pumpOf(find("first")).speed.getValue(), 8.0);
}

// Throws from both notifications while `isOn` holds, which interrupts sync() in the middle of its
// changes to the tree.
class Failing : public QvObject::Listener
{
public:
    void onExtensionAdded(QvObject*, QvExtension*) override { fail(); }

    void onExtensionRemoved(QvObject*, QvExtension*) override { fail(); }

    bool isOn = true;

private:
    void fail() const
    {
        if (isOn) {
            throw std::runtime_error("listener");
        }
    }
};

TEST_F(QvObjectInstances, MixNoEndsWhenTheirConnectionsMoveUp)
{
    using Connections = QvContent::ConnectionContainerExtension;
    // The factory keeps its types beyond this test, so the type is registered just when it is not
    // there yet.
    if (!QvExtensionFactory::isValid(Connections::kFactoryKey)) {
        registerType<QvExtension, Connections>(Connections::kFactoryKey);
    }
    auto const extension = QvExtensionFactory::create(Connections::kFactoryKey);
    m_definition->add(extension.get());
    auto& connections = *implementationAs<Connections>(extension.get());
    Pump& first = pumpOf(m_first.get());
    Pump& second = pumpOf(m_second.get());
    first.flow = 1.0;
    second.flow = 2.0;
    // The connections cross: 1 goes from first to second, 2 from second to first. Mixed ends would
    // show, for instance as a 2 in the speed of second.
    connections.create(&first.flow, &second.speed, false);
    connections.create(&second.flow, &first.speed, true);
    m_instance->sync();
    // The remaining record moves from number 1 to number 0. The copy must change both ends of its
    // record as one step, because a new source with the old target would send a value to the wrong
    // pump.
    connections.destroy(0);
    m_instance->sync();
    EXPECT_EQ(pumpOf(find("second")).speed.getValue(), 1);
    EXPECT_EQ(pumpOf(find("first")).speed.getValue(), 2);

    // Errors name their records, whose numbers are others in a copy.
    m_definition->remove(m_second);
    ASSERT_EQ(extension->getErrorCount(), 1u);
    Qv::QvSmartPtr<QvExtension> const clone = m_definition->clone();
    m_instance->sync();
    for (QvObject* const copy : {clone->toObject(), m_instance.get()}) {
        QvExtension* const copied = copy->findExtensionByName(extension->getName(), false);
        EXPECT_EQ(copied->getErrorCount(), 1u);
        // Destroying the copy's record must clear the copy's error, which works only if the error
        // is tied to the number that the record has there.
        implementationAs<Connections>(copied)->destroy(0);
        EXPECT_EQ(copied->getErrorCount(), 0u);
    }
}

TEST_F(QvObjectInstances, AreNotLostWhenASynchronisationFails)
{
    Qv::QvSmartPtr<QvObject> const site(new QvObject), library(new QvObject);
    site->add(m_instance);
    library->add(m_definition);
    m_definition->remove(m_second);
    Failing listener;
    // Puts the listener in turn on the instance, on its owner and on the owner of the definition,
    // so the failure strikes at a different point of the synchronisation each time. Instance and
    // definition must be back with their owners afterwards.
    for (QvObject* const object : {m_instance.get(), site.get(), library.get()}) {
        object->registerListener(&listener);
        RecordedLog const log;
        EXPECT_THROW(m_instance->sync(), std::runtime_error);
        EXPECT_EQ(m_instance->getOwner(), site.get());
        EXPECT_EQ(m_definition->getOwner(), library.get());
        // Leaves one point of failure per pass, and none for the sync() after the loop.
        object->unregisterListener(&listener);
    }
    // The failed attempts must leave a state from which a repeated sync() can finish the work.
    EXPECT_TRUE(m_instance->sync());
    EXPECT_FALSE(find("second"));
}

TEST_F(QvObjectInstances, KeepAMisplacedChildWhoseOwnerCannotSayWhetherItIsWelcome)
{
    struct Undecided : IObject
    {
        explicit Undecided(QvObject* proxy)
            : IObject(proxy, 1)
        {
        }

        // Throws where sync() asks whether the box accepts a child that is to be moved back.
        bool isCompatible(QvExtension*) const override { throw std::runtime_error("plug-in"); }
    };

    QvExtension* const first = find("first");
    {
        // The holder ends with this block, so during the failing sync() the tree alone keeps the
        // pump alive. A longer life would hide a loss.
        Qv::QvSmartPtr<QvExtension> const held(first);
        first->getOwner()->remove(first);
        m_instance->add(first);
    }
    new Undecided(find("box")->toObject());
    EXPECT_THROW(m_instance->sync(), std::runtime_error);
    ASSERT_EQ(find("first"), first);

    // Gives the box an implementation that can answer, after which the same sync() succeeds and
    // puts the pump back.
    new Box(find("box")->toObject());
    EXPECT_TRUE(m_instance->sync());
    ASSERT_EQ(find("first"), first);
    EXPECT_EQ(first->getOwner(), find("box"));
}

/// An instance with a panel, the interface of an object to its user, and a configuration.
class QvObjectInstanceData : public QvObjectInstances
{
protected:
    using Configuration = QvContent::Configuration;

    // Registers both types once for all tests of the fixture, whereas the constructor runs for
    // each test.
    static void SetUpTestSuite()
    {
        registerType<QvExtension, QvQHLInterface>(QvQHLInterface::kFactoryKey);
        registerType<QvExtension, Configuration>(Configuration::kFactoryKey);
    }

    QvObjectInstanceData()
    {
        auto const panel = QvExtensionFactory::create(QvQHLInterface::kFactoryKey);
        panel->setName("panel");
        panel->addInput("speed", QvData::Types::kIntegerType, QvExtension::kLastIndex);
        panel->addParameter("limit", QvData::Types::kIntegerType, QvExtension::kLastIndex);
        panel->addOutput("state", QvData::Types::kIntegerType, QvExtension::kLastIndex);
        auto const configuration = QvExtensionFactory::create(Configuration::kFactoryKey);
        configuration->setName("night");
        m_definition->add(panel.get());
        m_definition->add(configuration.get());
        // Added behind the panel and the configuration, so that a test can make the
        // synchronisation fail at a pump that follows them.
        m_definition->add(m_last.get());
        m_instance->sync();
        // Set in the instance alone and after the sync(), so 5, 6 and 7 differ from what the
        // definition holds.
        find("panel")->getInput("speed").setValue(5);
        find("panel")->getParameter("limit").setValue(6);
        find("panel")->getOutput("state").setValue(7);
        find("night")->getInput("Activate").setValue(true);
    }

    // Leaves the output out, since just the panel's input and parameter and the activation of the
    // configuration belong to the instance.
    void expectOwnData() const
    {
        EXPECT_EQ(find("panel")->getInput("speed").getValue<int>(), 5);
        EXPECT_EQ(find("panel")->getParameter("limit").getValue<int>(), 6);
        EXPECT_TRUE(find("night")->getInput("Activate").getValue<bool>());
    }

    Qv::QvSmartPtr<QvExtension> m_last = makePump("last");
};

TEST_F(QvObjectInstanceData, StaysThroughASynchronisation)
{
    m_instance->sync();
    expectOwnData();
    // An output is not kept as instance data, so the 7 gives way to the definition's 0.
    EXPECT_EQ(find("panel")->getOutput("state").getValue<int>(), 0);
}

TEST_F(QvObjectInstanceData, LeavesLinkedFieldsTheirOwnValues)
{
    QvExtension* const panel = m_definition->findExtensionByName("panel", false);
    auto* const proxy = panel->addInput("speeds", QvData::Types::kProxyType, QvExtension::kLastIndex);
    // Inputs of the panel are own data of an instance, but this one is a proxy for two speeds, 4
    // and 8. Putting one value back through it would make them equal, so the 8 has to survive two
    // synchronisations.
    for (QvExtension* const pump : {m_first.get(), m_last.get()}) {
        ASSERT_TRUE(dynamic_cast<QvData::Proxy&>(*proxy).addLink(&pumpOf(pump).speed));
    }
    pumpOf(m_last.get()).speed = 8.0;
    pumpOf(m_first.get()).speed = 4.0;
    m_instance->sync();
    m_instance->sync();
    EXPECT_EQ(pumpOf(find("last")).speed.getValue(), 8.0);
}

TEST_F(QvObjectInstanceData, StaysWhenASynchronisationFails)
{
    pumpOf(m_last.get()).speed = 1.0;
    // The definition's 1.0 reaches this speed during sync() and triggers the exception. By then
    // own data may have been overwritten, so it must be put back on the way out as well.
    pumpOf(find("last")).speed.addObserver([](QvData::FieldBase const&) { throw std::runtime_error("observer"); });
    EXPECT_THROW(m_instance->sync(), std::runtime_error);
    expectOwnData();
}

/// An object file is loaded like this when its definition has lost the panel since.
TEST_F(QvObjectInstanceData, BringsBackTheChildrenThatHadIt)
{
    // Must be taken while the panel still exists, because its values are gone once it is removed.
    auto items = m_instance->_getInternalInstanceData();
    QvContentID const id = find("panel")->getContentID();
    m_instance->remove(find("panel"));
    m_instance->_createLostExtensionsFromInternalInstanceData(items);
    ASSERT_TRUE(find("panel"));
    // The recreated panel has its former id, so references to it remain good.
    EXPECT_EQ(find("panel")->getContentID(), id);
    expectOwnData();
    // Restoring into children that already have the data must leave it as it is.
    m_instance->_restoreInternalInstanceData(items);
    expectOwnData();
}

TEST_F(QvObjectInstances, LinkTheirOwnFields)
{
    using QvData::Proxy;
    // Belongs to no part of the definition, so the instance has no counterpart to link in its
    // place.
    auto const outsider = makePump("outsider");
    auto* const proxy =
        dynamic_cast<Proxy*>(m_second->addInput("all speeds", QvData::Types::kProxyType, QvExtension::kLastIndex));
    ASSERT_TRUE(proxy);
    ASSERT_TRUE(proxy->addLink(&pumpOf(m_first.get()).speed));
    ASSERT_TRUE(proxy->addLink(&pumpOf(outsider.get()).speed));

    for (int i = 0; i < 2; ++i) {
        RecordedLog const log(Qv::eLogDebug);
        m_instance->sync();
        auto const& copy = dynamic_cast<Proxy&>(find("second")->getInput("all speeds"));
        ASSERT_FALSE(copy.getLinks().empty());
        EXPECT_EQ(copy.getLinks()[0].getField(), &pumpOf(find("first")).speed);
        // The number of further links is left open; if the one to the outsider is kept, it must
        // lead to nothing rather than to a field outside the instance.
        for (std::size_t link = 1; link < copy.getLinks().size(); ++link) {
            EXPECT_FALSE(copy.getLinks()[link].getField());
        }
        // The first sync() copies the proxy and has to report the outsider exactly once; the
        // second is checked for its links alone.
        if (i == 0) {
            ASSERT_EQ(log.messages().size(), 1u);
            EXPECT_EQ(
                log.messages()[0].text, "QvObject: extension 'outsider' not found when syncing proxy of 'second'.\n");
        }
    }
}

/// Copies of a box with two pumps, one of which is ignored, and a panel behind them that links and names both.
TEST_F(QvObjectInstances, AndClonesLeadToTheirOwnPartsAndToWhatIsNotLoaded)
{
    using Pointer = QvData::Field<QvExtension*>;
    // No extension has this id, so pointers that carry it resemble those to content that has not
    // been loaded.
    QvContentID const missing = QvContentID::createUnique();
    auto const panel = makePump("panel");
    m_definition->add(panel);
    auto& sizes =
        dynamic_cast<QvData::Proxy&>(*panel->addParameter("sizes", QvData::Types::kProxyType, QvExtension::kLastIndex));
    auto& added =
        dynamic_cast<Pointer&>(*panel->addInput("added", QvData::Types::kExtensionType, QvExtension::kLastIndex));
    auto& absent =
        dynamic_cast<Pointer&>(*panel->addInput("absent", QvData::Types::kExtensionType, QvExtension::kLastIndex));
    sizes.addLink(&pumpOf(m_first.get()).size);
    sizes.addLink(&pumpOf(m_second.get()).size);
    pumpOf(m_first.get()).size = 3.0;
    pumpOf(m_second.get()).size = 7.0;
    added = m_second.get();
    absent._takeReference(QvContentReference(missing));
    pumpOf(panel.get()).target._takeReference(QvContentReference(missing));

    // Hides the pump from the registry while both copies are made. Links and pointers to it must
    // be translated without a lookup there.
    QvContentRegistry::ignoreExtension(m_second.get());
    Qv::QvSmartPtr<QvExtension> const clone = m_definition->clone();
    m_instance->sync();
    // The second pass finds the panel already copied, a case in which the links could be lost or
    // doubled.
    m_instance->sync();
    QvContentRegistry::unignoreExtension(m_second.get());
    for (QvObject* const copy : {clone->toObject(), m_instance.get()}) {
        SCOPED_TRACE(copy == m_instance.get() ? "instance" : "clone");
        QvExtension* const copiedPanel = copy->findExtensionByName("panel", false);
        QvExtension* const second = copy->findExtensionByName("second", false);
        auto const& links = dynamic_cast<QvData::Proxy&>(copiedPanel->getParameter("sizes")).getLinks();
        ASSERT_EQ(links.size(), 2u);
        EXPECT_EQ(links[1].getField(), &pumpOf(second).size);
        // One proxy links both sizes, yet they must stay 3 and 7; a value written through the
        // proxy would make them equal.
        EXPECT_EQ(pumpOf(copy->findExtensionByName("first", true)).size.getValue(), 3.0);
        EXPECT_EQ(pumpOf(second).size.getValue(), 7.0);
        EXPECT_EQ(copiedPanel->getInput("added").toExtension(), second);
        // A pointer that cannot be resolved keeps its id, so it can still find its target once
        // that is loaded.
        EXPECT_EQ(dynamic_cast<Pointer&>(copiedPanel->getInput("absent")).getContentId(), missing);
        EXPECT_EQ(pumpOf(copiedPanel).target.getContentId(), missing);
    }
}

/// The definition loses the part to which an own pointer leads, and gets it back when the instance has been copied.
TEST_F(QvObjectInstances, AndTheirCopiesPointAtPartsOfTheirOwn)
{
    auto& goal = dynamic_cast<QvData::Field<QvExtension*>&>(
        *m_definition->addInput("goal", QvData::Types::kExtensionType, QvExtension::kLastIndex));
    QvObject::setInstanceData(goal);
    // The value is own data of the instance, yet it leads into the definition, so a new instance
    // must start with a pointer to its own pump.
    goal = m_first.get();
    auto const instance = m_definition->instantiate();
    EXPECT_EQ(instance->getInput("goal").toExtension(), instance->findExtensionByName("first", true));

    m_box->remove(m_first);
    instance->sync();
    // Copied while the target is missing. The pointer must be rewritten for the copy even so, or
    // it would lead into the first instance when the pump returns.
    Qv::QvSmartPtr<QvExtension> const copy = instance->clone();
    m_box->add(m_first);
    for (QvObject* const object : {instance.get(), copy->toObject()}) {
        object->sync();
        EXPECT_TRUE(object->findExtensionByName("first", true));
        EXPECT_EQ(object->getInput("goal").toExtension(), object->findExtensionByName("first", true));
    }
}

/// Takes pumps only.
struct PumpRack : IObject
{
    static inline QvFactoryKey const kKey{QvUuid("0a4c62a1-0d4b-4e54-8f3c-5b3a1e1f7a06"), "Test", "PumpRack", ""};

    explicit PumpRack(QvObject* proxy)
        : IObject(proxy, 1)
    {
    }

    // The pointer turns into the answer: null, hence false, for an extension that is not a pump.
    bool isCompatible(QvExtension* extension) const override { return implementationAs<Pump>(extension); }
};

TEST_F(QvObjectInstances, AndClonesKeepWhatBelongsToAMissingPlugin)
{
    registerType<QvObject, PumpRack>(PumpRack::kKey);
    Qv::QvSmartPtr<QvExtension> const made = QvExtensionFactory::create(PumpRack::kKey);
    QvObject& rack = *made->toObject();
    Qv::QvSmartPtr<QvExtension> const gauge(new QvExtension);
    gauge->setName("gauge");
    gauge->_setInternalData("serial");
    gauge->_getDynamicFields().push_back({".Inputs", "level"});
    // Neither this extension nor the folder has an implementation by which the rack could judge
    // it, so add() must accept both although they are no pumps.
    ASSERT_TRUE(rack.add(gauge.get()));
    Qv::QvSmartPtr<QvObject> const folder(new QvObject);
    ASSERT_TRUE(rack.add(folder.get()));

    Qv::QvSmartPtr<QvExtension> const clone = rack.clone();
    auto const instance = rack.instantiate();
    for (QvObject* const copy : {clone->toObject(), instance.get()}) {
        ASSERT_EQ(copy->getExtensionCount(), 2u);
        // Without its implementation, the internal data and the list of dynamic fields are what
        // remains of the gauge's own content, and copies must not drop them.
        EXPECT_EQ(copy->getExtension(0)->getInternalData(), "serial");
        EXPECT_EQ(copy->getExtension(0)->getDynamicFields().size(), 1u);
    }
    Qv::QvSmartPtr<QvExtension> const moved(instance->getExtension(0));
    instance->remove(moved);
    // With the gauge taken out, index 0 is the folder. sync() must bring the gauge back into the
    // rack, which again has to accept something that is no pump.
    instance->getExtension(0)->toObject()->add(moved);
    instance->sync();
    EXPECT_EQ(moved->getOwner(), instance.get());
}

TEST_F(QvObjectInstances, LinkFieldsThatTheirChildrenGetWithTheirValues)
{
    using QvData::Types::kDoubleType, QvData::Types::kProxyType;
    auto* const proxy = m_definition->addInput("pressure", kProxyType, QvExtension::kLastIndex);
    ASSERT_TRUE(dynamic_cast<QvData::Proxy*>(proxy)->addLink(
        m_first->addInput("pressure", kDoubleType, QvExtension::kLastIndex)));
    // Made anew, because the fixture's instance dates from before these fields.
    m_instance = m_definition->instantiate();

    // New fields report themselves once their extension is in an application.
    auto const data = std::make_shared<ApplicationContextData>();
    // Set after the instance is complete, so the linked field reports itself late. The proxy must
    // then have the one link to the instance's field, neither none nor two.
    data->m_inApplication = true;
    for (QvExtension* const extension : allOf(*m_instance)) {
        extension->getFieldsContainer()->_setApplicationContext(ApplicationContext(data));
    }
    auto const& links = dynamic_cast<QvData::Proxy&>(m_instance->getInput("pressure")).getLinks();
    ASSERT_EQ(links.size(), 1u);
    EXPECT_EQ(links[0].getField(), &find("first")->getInput("pressure"));
}

TEST_F(QvObjectInstances, AreNotSynchronisedWhileTheModulesAreUpdated)
{
    Qv::QvSmartPtr<QvObject> const library(new QvObject);
    library->add(m_definition);
    m_definition->remove(m_second);
    auto const data = std::make_shared<ApplicationContextData>();
    data->m_inApplication = true;
    data->m_processingUpdate = true;
    // The update is marked first on the instance and then on the owner of the definition. Either
    // must stop sync() before it changes anything, with one logged error and the result false.
    for (QvObject* const busy : {m_instance.get(), library.get()}) {
        busy->getFieldsContainer()->_setApplicationContext(ApplicationContext(data));
        RecordedLog const log(Qv::eLogError);
        EXPECT_FALSE(m_instance->sync());
        EXPECT_TRUE(find("second"));
        ASSERT_EQ(log.messages().size(), 1u);
        EXPECT_EQ(log.messages()[0].text,
            "QvObject::sync() was called in the wrong thread or when QvApplication is updating the modules.\n");
        // Clears the mark, so that the second pass is refused because of the library alone.
        busy->getFieldsContainer()->_setApplicationContext(ApplicationContext());
    }
}

/// A damaged file may say so. Without the check each copy of a child would be one more child to copy.
TEST_F(QvObjectInstances, AreNeverTheirOwnDefinition)
{
    m_instance->add(makePump("new"));
    m_instance->_setDefinition(QvContentReference(m_instance.get()));
    EXPECT_FALSE(m_instance->sync());
    // Box, second and new: nothing was copied, although the object would have found itself as its
    // definition.
    EXPECT_EQ(m_instance->getExtensionCount(), 3u);
}

TEST_F(QvObjectInstances, TakeNamesThatTheirChildrenExchange)
{
    m_definition->add(makePump("third"));
    m_instance->sync();
    QvExtension* const second = find("second");
    QvExtension* const third = find("third");
    // The detour keeps the names in the definition distinct at each step. The instance sees just
    // the result, an exchange, and must give both names without treating one pump as the other.
    m_definition->findExtensionByName("third", false)->setName("temporary");
    m_second->setName("third");
    m_definition->findExtensionByName("temporary", false)->setName("second");
    m_instance->sync();
    EXPECT_EQ(second->getName(), "third");
    EXPECT_EQ(third->getName(), "second");
}

TEST_F(QvObjectInstances, WaitForADefinitionThatIsNotLoaded)
{
    QvContentID const id = m_definition->getContentID();
    // The definition still exists, but the instance can no longer find it by its id. sync() must
    // then return false and leave the parts alone, not take the missing definition for an empty
    // one.
    QvContentRegistry::unregisterExtension(m_definition.get());
    m_definition->remove(m_second);
    EXPECT_FALSE(m_instance->sync());
    EXPECT_TRUE(find("second"));
    QvContentRegistry::registerExtension(m_definition.get());
    EXPECT_TRUE(m_instance->sync());
    EXPECT_FALSE(find("second"));
}

TEST_F(QvObjectInstances, TakeAnotherDefinitionWithoutLossOfReferences)
{
    auto const other = makeBox("Truck");
    auto const second = makePump("second");
    // Has the name of the instance's pump but another id, so the name is the one thing that ties
    // the two together.
    other->add(second);
    pumpOf(second.get()).size = 9.0;
    QvContentReference const reference(find("second"));

    m_instance->replaceDefinition(other.get());
    EXPECT_EQ(m_instance->getDefinition().getExtension(), other);
    EXPECT_THAT(namesOf(*m_instance), ElementsAre("Crane", "second"));
    EXPECT_EQ(pumpOf(find("second")).size.getValue(), 9.0);
    // The reference was made to the part of the old definition and must now lead to the part with
    // the same name, so that pointers from elsewhere survive the change.
    EXPECT_EQ(reference.getTarget(), find("second"));

    // Back to the first definition, while the present one is gone.
    QvContentID const id = m_definition->getContentID();
    other->remove(second);
    auto const inner = other->instantiate();
    m_definition->add(inner);
    // The present definition can no longer be looked up, but changing to another one must still
    // work.
    QvContentRegistry::unregisterExtension(other.get());
    m_instance->replaceDefinition(m_definition.get());
    EXPECT_EQ(m_definition->getContentID(), id);
    // Box, second and the nested instance. The latter keeps the id of its definition, although
    // that one is not registered.
    EXPECT_EQ(m_instance->getExtensionCount(), 3u);
    EXPECT_EQ(inner->getDefinition().getContentID(), other->getContentID());
}

/// One process has saved the document around the moved part, the others have not.
TEST_F(QvObjectInstances, KnowAPartThatHasLeftThemByBothOfItsIDs)
{
    auto const motor = makeBox("motor");
    motor->add(makePump("coil").get());
    // Puts an instance inside the box, so the part that moves later contains ids of two levels of
    // instances.
    m_box->toObject()->add(motor->instantiate().get());
    ASSERT_TRUE(m_instance->sync());
    auto const document = makeBox("document"), shed = makeBox("shed");
    document->add(m_instance.get());
    document->add(shed.get());
    Qv::QvSmartPtr<QvObject> const moved(find("box")->toObject());
    moved->add(makePump("addition").get());
    // `moved` keeps the box alive until the shed takes it; the box then lies outside the instance
    // from which its id was derived.
    m_instance->remove(moved.get());
    shed->add(moved.get());

    QvContentID const former = moved->getContentID();
    std::vector<QvContentID> ids;
    // Adds the present five ids to the list and checks all gathered so far: 5, then 10, then 15.
    // With five parts in a fixed order, ids[7] belongs to part 7 % 5 = 2, the motor.
    auto const expectAll = [&] {
        ASSERT_THAT(namesOf(*moved), ElementsAre("box", "first", "motor", "coil", "addition"));
        auto const all = allOf(*moved);
        // Made anew in each call, so it meets the parts with their present ids and must still find
        // them by their former ones.
        QvExtensionHashMap replicated;
        for (QvExtension* const extension : all) {
            replicated.registerExtension(extension);
            ids.push_back(extension->getContentID());
        }
        for (std::size_t i = 0; i < ids.size(); ++i) {
            EXPECT_EQ(QvContentRegistry::getOnlyExtension(ids[i].getRawIDAsWords()), all[i % all.size()]) << i;
            EXPECT_EQ(replicated[ids[i].getRawIDAsWords()], all[i % all.size()]) << i;
        }
    };
    expectAll();
    // Gives the moved parts raw ids of their own, as saving the document does.
    adoptParts(*document);
    EXPECT_FALSE(moved->getContentID().isRawIDSame(former));
    expectAll();
    for (std::size_t i = 0; i < 5; ++i) {
        // Puts the first five ids back, the state of a process that has not saved. The root comes
        // first, and whatever that changes in its children is overwritten when their turn comes.
        allOf(*moved)[i]->_setContentID(ids[i]);
    }
    expectAll();
}

TEST_F(QvObjectInstances, GiveTheirObjectsADefinitionOfTheirOwn)
{
    auto const other = makeBox("Truck");
    other->add(makePump("engine"));
    // A second instance of the same definition, which must stay bound to it when the box takes
    // that definition too.
    auto const truck = other->instantiate();
    QvObject* const inner = find("box")->toObject();
    inner->replaceDefinition(other.get());
    // The box keeps its own name and exchanges its contents, even though it is itself a part of an
    // instance.
    EXPECT_THAT(namesOf(*inner), ElementsAre("box", "engine"));
    EXPECT_EQ(inner->getDefinition().getExtension(), other);
    EXPECT_EQ(truck->getDefinition().getExtension(), other);
}

TEST_F(QvObjectInstances, AreTheOnlyOnesToTakeADefinition)
{
    RecordedLog const log(Qv::eLogError);
    // Five calls, all of which have to be refused: no object, an instance as definition, an object
    // that is no instance, an instance to instantiate, and an id in use.
    m_instance->replaceDefinition(nullptr);
    m_instance->replaceDefinition(m_instance.get());
    m_definition->replaceDefinition(makeBox("other").get());
    m_instance->instantiate();
    m_definition->instantiate(m_instance->getContentID());
    std::vector<std::string> texts;
    for (auto const& message : log.messages()) {
        texts.push_back(message.text);
    }
    // The five calls leave six messages, because the one about instantiating an instance appears
    // twice; their order is checked too.
    EXPECT_THAT(texts, ElementsAre("QvObject::replaceDefinition: given object pointer is nullptr.\n",
                           "QvObject::replaceDefinition: given object is not a definition.\n",
                           "QvObject::replaceDefinition: object is not an instance.\n",
                           "QvObject: Trying to instantiate 'Crane' which is an object instance.\n",
                           "QvObject: Trying to instantiate 'Crane' which is an object instance.\n",
                           "QvObject: Trying to instantiate 'Crane' with an id already used.\n"));
}

} // namespace
