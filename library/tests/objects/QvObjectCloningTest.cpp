// Copies of objects, and the ids of their children.

#include "RecordedLog.h"
#include "TestContent.h"
#include "extensions/RegisterType.h"
#include "objects/QvContentRegistry.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <stdexcept>
#include <vector>

namespace {

using namespace QvSim;
using namespace TestContent;
using testing::ElementsAre;

/// A box with a box inside that holds a pump, and a pump that points at the other one.
class QvObjectCloning : public testing::Test
{
protected:
    // Gives `outer` the children `inner` and `second`, with `first` one level deeper. The pointer
    // from `second` to `first` thus crosses a box, which shows whether pointers are redirected
    // across levels of a copy.
    QvObjectCloning()
    {
        m_outer->add(m_inner);
        m_outer->add(m_second);
        m_inner->add(m_first);
        pumpOf(m_second.get()).target = m_first.get();
        m_outer->_setDefinitionFileName("outer.object");
        m_inner->_setDefinitionFileName("inner.object");
    }

    // The flag `true` sends the search into nested objects; without it `first`, which lies in
    // `inner`, would not be found from `outer`.
    static QvExtension* find(QvObject const& object, char const* name)
    {
        return object.findExtensionByName(name, true);
    }

    Qv::QvSmartPtr<QvObject> m_outer = makeBox("outer");
    Qv::QvSmartPtr<QvObject> m_inner = makeBox("inner");
    Qv::QvSmartPtr<QvExtension> m_first = makePump("first");
    Qv::QvSmartPtr<QvExtension> m_second = makePump("second");
};

/// Adds its owner to the object `home` as soon as it gets that owner.
class Guide : public Box
{
public:
    static inline QvFactoryKey const kKey{QvUuid("0a4c62a1-0d4b-4e54-8f3c-5b3a1e1f7a05"), "Test", "Guide", ""};
    // While this is null a Guide does nothing, so the original tree can be built undisturbed.
    static inline QvObject* home = nullptr;

    using Box::Box;

    // Runs in the middle of cloning: the copied root has no owner yet when its Guide arrives, and
    // so it is put into `home` before its other children are copied.
    void onAddToOwner(QvObject* owner) override
    {
        if (home && !owner->getOwner()) {
            home->add(owner);
        }
    }
};

/// A pump that complains about each speed.
class Touchy : public Pump
{
public:
    static inline QvFactoryKey const kKey{QvUuid("0a4c62a1-0d4b-4e54-8f3c-5b3a1e1f7a4d"), "Test", "Touchy", ""};

    explicit Touchy(QvExtension* proxy)
        : Pump(proxy)
    {
        // Attached in the constructor, so the pumps that the factory makes for copies throw as
        // well.
        speed.addObserver([](double) { throw std::runtime_error("too fast"); });
    }

    ~Touchy() override = default;
};

TEST_F(QvObjectCloning, CopiesAreWholeAlthoughAnObserverFails)
{
    registerType<QvExtension, Touchy>(Touchy::kKey);
    Qv::QvSmartPtr<QvExtension> const touchy = QvExtensionFactory::create(Touchy::kKey);
    auto const second = makePump("second");
    // The instance is made from the still empty box; its pumps come with the later sync().
    auto const box = makeBox("box"), instance = box->instantiate();
    box->add(touchy);
    box->add(second);
    EXPECT_ANY_THROW(pumpOf(touchy.get()).speed = 3.0);
    for (QvExtension* const pump : {touchy.get(), second.get()}) {
        pumpOf(pump).size = 4.0;
        pumpOf(pump).temperature = 50;
    }
    // This sync() creates both pumps and passes the observer's exception on, but must leave them
    // complete. clone() and instantiate() below have to return normally in spite of the same
    // observer.
    EXPECT_ANY_THROW(instance->sync());

    Qv::QvSmartPtr<QvObject> const copies[] = {box->clone()->toObject(), box->instantiate(), instance};
    // Collects seven pumps: one cloned directly, and two from each of the three copied boxes.
    std::vector<Qv::QvSmartPtr<QvExtension>> pumps{touchy->clone()};
    for (auto const& copy : copies) {
        ASSERT_EQ(copy->getExtensionCount(), 2u);
        pumps.insert(pumps.end(), {copy->getExtension(0), copy->getExtension(1)});
    }
    for (auto const& pump : pumps) {
        EXPECT_EQ(pumpOf(pump.get()).size.getValue(), 4.0);
        EXPECT_EQ(pumpOf(pump.get()).temperature, 50);
    }
}

TEST_F(QvObjectCloning, ACopyMayEnterItsOriginal)
{
    registerType<QvObject, Guide>(Guide::kKey);
    auto const outer = makeBox("outer"), home = makeBox("home");
    outer->add(QvExtensionFactory::create(Guide::kKey).get());
    outer->add(home);
    // Set after the original tree is complete, so that just the copy is led into `home`.
    Guide::home = home.get();
    auto const copy = outer->clone();
    // The static pointer would outlive `home`, and a later Guide would add its owner to a
    // destroyed object.
    Guide::home = nullptr;
    EXPECT_EQ(copy->getOwner(), home.get());
    EXPECT_EQ(copy->toObject()->getExtensionCount(), 2u);
    // The copy is by now a child of the original `home`. Its own `home` must still be empty, or
    // the copy would contain a copy of itself.
    EXPECT_EQ(find(*copy->toObject(), "home")->toObject()->getExtensionCount(), 0u);
}

TEST_F(QvObjectCloning, CopiesTheWholeTree)
{
    auto const made = m_outer->clone();
    ASSERT_TRUE(made && made->toObject());
    QvObject const& copy = *made->toObject();
    for (char const* const name : {"inner", "first", "second"}) {
        QvExtension* const extension = find(copy, name);
        ASSERT_TRUE(extension) << name;
        // Children of a plain clone have ids without ancestors, unlike the children of an
        // instance, whose ids name the instance and the original.
        EXPECT_TRUE(extension->getContentID().getAncestors().empty());
        EXPECT_EQ(QvContentRegistry::getExtension(extension->getContentID()), extension);
        EXPECT_NE(extension, find(*m_outer, name));
    }
    EXPECT_EQ(pumpOf(find(copy, "second")).target.getValue(), find(copy, "first"));
    // The copied root is a new object without a file, whereas the nested box still refers to the
    // file that defines it.
    EXPECT_TRUE(copy.getDefinitionFileName().empty());
    EXPECT_EQ(find(copy, "inner")->toObject()->getDefinitionFileName(), m_inner->getDefinitionFileName());

    // Refusing `inner` also drops what it holds: one of two children remains, and `first` is not
    // found.
    auto const part = m_outer->clone([&](QvExtension const* extension) { return extension != m_inner.get(); });
    EXPECT_EQ(part->toObject()->getExtensionCount(), 1u);
    EXPECT_FALSE(find(*part->toObject(), "first"));
}

TEST_F(QvObjectCloning, CopiesPrivateDataWhicheverIDIsGiven)
{
    pumpOf(m_first.get()).temperature = 90;
    // Covers both ways to an id, one made by clone() and one given by the caller; private data
    // must not depend on the choice.
    for (auto const& copy : {m_outer->clone(), m_outer->clone(QvContentID::createUnique())}) {
        EXPECT_EQ(pumpOf(find(*copy->toObject(), "first")).temperature, 90);
    }
}

TEST_F(QvObjectCloning, DerivesIDsFromThePlaceOnDemand)
{
    QvContentID id, childID;
    for (int i = 0; i < 2; ++i) {
        auto const copy = m_outer->_cloneImplementation({}, true);
        // The first pass has nothing to compare and just stores the ids. The second must derive
        // the same ones, for the root as well as for the nested pump.
        EXPECT_TRUE(i == 0 || copy->getContentID() == id);
        EXPECT_TRUE(i == 0 || find(*copy, "first")->getContentID() == childID);
        id = copy->getContentID();
        childID = find(*copy, "first")->getContentID();
    }
}

TEST_F(QvObjectCloning, GivesTheChildrenOfAnInstanceIDsOfTheirOwn)
{
    auto const instance = m_outer->instantiate();
    auto const made = instance->clone();
    QvObject const& copy = *made->toObject();
    // The clone of an instance is itself an instance of the same definition. Its children
    // therefore carry the clone's id followed by the original's id, not the id of the instance
    // that was cloned.
    EXPECT_EQ(copy.getDefinition().getExtension(), m_outer);
    EXPECT_THAT(
        find(copy, "first")->getContentID().getAncestors(), ElementsAre(copy.getContentID(), m_first->getContentID()));
}

TEST_F(QvObjectCloning, MovesIDsInsideAnInstanceAlong)
{
    auto const instance = m_outer->instantiate();
    QvExtension* const child = find(*instance, "first");
    QvContentID const before = child->getContentID();
    // Setting the id that the instance already has must leave the children's ids alone.
    instance->_setContentID(instance->getContentID());
    EXPECT_EQ(child->getContentID(), before);
    instance->_setContentID(QvContentID::createUnique());
    EXPECT_THAT(child->getContentID().getAncestors(), ElementsAre(instance->getContentID(), m_first->getContentID()));
    // The registry has to know the child under its changed id, or references by that id would lead
    // nowhere.
    EXPECT_EQ(QvContentRegistry::getExtension(child->getContentID()), child);

    // The ids of all parts get the object's new file.
    QvContentID const raw = m_first->getContentID();
    QvContentID bound = m_outer->getContentID();
    bound.setFile("outer.object");
    m_outer->_setContentID(bound);
    EXPECT_EQ(m_first->getContentID().getFile(), "outer.object");
    // Binding an id to a file changes its file part and leaves the raw id as it was, so the parts
    // can still be recognised; _regenerateIDs() below replaces the raw id too.
    EXPECT_TRUE(m_first->getContentID().isRawIDSame(raw));

    m_outer->_regenerateIDs();
    EXPECT_FALSE(m_first->getContentID().isRawIDSame(raw));
}

// Stamps the key on a plain QvExtension, so the factory succeeds but delivers something that is no
// QvObject.
QvExtension* createPlain(QvFactoryKey const& key)
{
    auto* const extension = new QvExtension;
    extension->_setCreationKey(key);
    return extension;
}

TEST(QvObjectCloningFailure, ReportsATypeThatIsNoObject)
{
    QvFactoryKey const key(QvUuid("0a4c62a1-0d4b-4e54-8f3c-5b3a1e1f7a03"), "Test", "NoObject", "");
    QvExtensionFactory::_registerType(key, &createPlain, nullptr, QvExtensionFactory::kExtension, typeid(QvExtension));
    Qv::QvSmartPtr<QvObject> const object(new QvObject);
    // The object gets the key by hand. clone() asks the factory for that key, receives a plain
    // extension, and has to return null with one logged error.
    object->_setCreationKey(key);
    RecordedLog const log(Qv::eLogError);
    EXPECT_FALSE(object->clone());
    ASSERT_EQ(log.messages().size(), 1u);
    EXPECT_EQ(log.messages()[0].text, "Trying to clone a QvObject to a QvExtension created by factory key: "
                                      "Test.NoObject {0a4c62a1-0d4b-4e54-8f3c-5b3a1e1f7a03}.\n");
}

} // namespace
