/*
 * Checks that a QvContentReference resolves its content id through QvContentRegistry and keeps up
 * with extensions that come and go, get new ids, are replaced or are ignored. The reference does
 * not keep its extension alive, so several cases drop the extension and look at what remains. The
 * fixture's watch() records each reported change as a from/to pair, and takeChanges() hands the
 * pairs over and empties the list, so an expectation covers only what happened since the last
 * call.
 */
#include "objects/QvContentReference.h"

#include "extensions/QvSmartInterface.h"
#include "objects/QvObject.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <memory>
#include <thread>
#include <vector>

namespace {

using namespace QvSim;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::Pair;

// The new extension is in the registry from the start, without a call to registerExtension.
Qv::QvSmartPtr<QvExtension> make(char const* name)
{
    Qv::QvSmartPtr<QvExtension> extension(new QvExtension);
    extension->setName(name);
    return extension;
}

class QvContentReferenceTest : public testing::Test
{
protected:
    // Keeps bare addresses, which are compared but not followed, since an extension may be gone by
    // then. The callback uses the fixture, so the reference must not outlive it.
    void watch(QvContentReference& reference)
    {
        reference.extensionChangedCallback = [this](QvExtension* from, QvExtension* to) {
            m_changes.push_back({from, to});
        };
    }

    std::vector<std::pair<QvExtension*, QvExtension*>> takeChanges() { return std::exchange(m_changes, {}); }

private:
    std::vector<std::pair<QvExtension*, QvExtension*>> m_changes;
};

TEST_F(QvContentReferenceTest, ResolvesWheneverItsExtensionIsThere)
{
    auto extension = make("E");
    QvContentID const id = extension->getContentID();
    QvContentReference reference;
    EXPECT_FALSE(reference.isSet());
    watch(reference);
    reference = extension;
    EXPECT_EQ(reference.getExtension(), extension);
    EXPECT_THAT(takeChanges(), IsEmpty());

    QvContentRegistry::unregisterExtension(extension.get());
    EXPECT_FALSE(reference.getExtension());
    QvContentRegistry::registerExtension(extension.get());
    EXPECT_EQ(reference.getExtension(), extension);
    EXPECT_THAT(takeChanges(), ElementsAre(Pair(extension.get(), nullptr), Pair(nullptr, extension.get())));

    EXPECT_EQ(reference.getContentPath().getPath(), "qv://E");
    // Kept for the comparison below: releasing the last owner ends the extension and clears the
    // pointer. Id and path stay in the reference.
    QvExtension* const address = extension.get();
    extension = nullptr;
    EXPECT_FALSE(reference.getExtension());
    EXPECT_THAT(takeChanges(), ElementsAre(Pair(address, nullptr)));
    EXPECT_EQ(reference.getContentID(), id);
    EXPECT_EQ(reference.getContentPath().getPath(), "qv://E");

    // Also while damaged content has the null id.
    auto const damaged = make("damaged");
    damaged->_setContentID(QvContentID());
    // Null content must not be looked up by its null id, which would find damaged.
    reference = static_cast<QvExtension*>(nullptr);
    EXPECT_FALSE(reference.isSet());
    EXPECT_FALSE(reference.getTarget());
    EXPECT_EQ(reference.getContentPath().getPath(), "");
}

TEST_F(QvContentReferenceTest, FollowsNewIDsAndReplacements)
{
    auto const extension = make("E"), next = make("N");
    QvContentReference reference(extension);
    QvContentReference const copy = reference;
    QvContentID const id = QvContentID::createUnique();
    extension->_setContentID(id);
    EXPECT_EQ(reference.getContentID(), id);
    EXPECT_EQ(copy.getContentID(), id);
    EXPECT_EQ(reference.getExtension(), extension);

    QvContentRegistry::replaceExtension(extension.get(), next.get());
    EXPECT_EQ(reference.getExtension(), next);
    EXPECT_EQ(reference.getContentID(), next->getContentID());

    // Another extension takes over the id that the reference waits for.
    QvContentReference waiting(QvContentID::createUnique());
    extension->_setContentID(waiting.getContentID());
    EXPECT_EQ(waiting.getExtension(), extension);
}

TEST_F(QvContentReferenceTest, TreatsIgnoredExtensionsAsAbsentUnlessStrong)
{
    auto const extension = make("E");
    QvContentReference weak(extension), strong(extension);
    strong.enableStrongReference(true);
    watch(weak);
    QvContentRegistry::ignoreExtension(extension.get());
    EXPECT_FALSE(weak.getExtension());
    EXPECT_EQ(strong.getExtension(), extension);
    takeChanges();

    // Assignment takes the extension silently, as in the first case; that it is ignored is then
    // reported as its loss, from E to null, though getExtension() gave null before too.
    weak = extension;
    EXPECT_FALSE(weak.getExtension());
    EXPECT_THAT(takeChanges(), ElementsAre(Pair(extension.get(), nullptr)));
    QvContentRegistry::unignoreExtension(extension.get());
    EXPECT_EQ(weak.getExtension(), extension);
}

TEST_F(QvContentReferenceTest, ForgetsATargetThatDiesUnnoticed)
{
    auto extension = make("E");
    auto const holder = make("holder");
    QvContentReference reference(extension);
    // The extension is refused the id and so is no longer registered: the registry does not tell of its end.
    extension->_setContentID(holder->getContentID());
    // The reference has to find out for itself that its target is gone, and the copy below must
    // not pick up the dead address.
    extension = nullptr;
    EXPECT_FALSE(reference.getExtension());
    EXPECT_FALSE(reference.getTarget());
    QvContentReference const copy(reference);
    EXPECT_FALSE(copy.getExtension());
}

/// A loader's thread makes the awaited content and drops it again, while the owner reads the reference, points it
/// elsewhere and ends it.
TEST_F(QvContentReferenceTest, IsToldByOneThreadAtATimeAndShowsWhatIsThere)
{
    std::vector<QvContentID> const ids{QvContentID::createUnique(), QvContentID::createUnique()};
    std::atomic<bool> goesOn{true};
    std::vector<std::thread> loaders;
    for (QvContentID const& id : ids) {
        loaders.emplace_back([&goesOn, &id] {
            while (goesOn) {
                // The extension lives only until the end of this statement, so the awaited id
                // appears and vanishes in quick succession.
                make("loaded")->_setContentID(id);
            }
        });
    }
    std::vector<std::unique_ptr<QvContentReference>> references(8);
    for (std::size_t turn = 0; turn < 4000; ++turn) {
        auto& reference = references[turn % references.size()];
        // Ends the reference that stood in this slot eight turns ago, possibly while a loader is
        // about to call its callback.
        reference = std::make_unique<QvContentReference>();
        // Another thread that calls it at the same time is a data race.
        reference->extensionChangedCallback = [calls = std::make_shared<int>(0)](auto*, auto*) { ++*calls; };
        *reference = ids[turn % ids.size()];
        // Can be an empty slot in the first turns, such as slot 3 in turn 1, or the one just
        // filled, as in turn 4, where 12 % 8 is 4.
        auto const& other = references[turn * 3 % references.size()];
        if (other) {
            Qv::QvSmartPtr<QvExtension> const extension = other->getExtension();
            *other = ids[turn / 2 % ids.size()];
        }
    }
    goesOn = false;
    for (std::thread& loader : loaders) {
        loader.join();
    }
    // With the loaders joined, their extensions are gone, so no target may be left.
    for (auto const& reference : references) {
        EXPECT_FALSE(reference->getTarget());
    }
}

TEST_F(QvContentReferenceTest, FollowsAnInstanceAboveTheAwaitedExtension)
{
    auto const parent = make("parent"), child = make("child"), definition = make("definition");
    QvContentReference reference(
        QvContentID::createFromParentInstance(parent->getContentID(), definition->getContentID()));
    // Nothing is registered under the awaited instance id, yet the reference must swap in the
    // parent's new id and wait for the result.
    parent->_setContentID(QvContentID::createUnique());
    QvContentID const awaited =
        QvContentID::createFromParentInstance(parent->getContentID(), definition->getContentID());
    EXPECT_EQ(reference.getContentID(), awaited);
    child->_setContentID(awaited);
    EXPECT_EQ(reference.getExtension(), child);
}

} // namespace
