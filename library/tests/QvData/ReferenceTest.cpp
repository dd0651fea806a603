/*
 * Checks that references answer null once their field is destroyed, and that a notifier is told of
 * the death and moves along with its reference. The simpler tests collect dead fields in m_dead
 * through noteDeath(); the last two let threads compete over a field's first reference and over
 * its destruction.
 */
#include "QvData/Reference.h"
#include "QvData/Field.h"

#include <gtest/gtest.h>

#include <latch>
#include <map>
#include <memory>
#include <thread>
#include <utility>
#include <vector>

using QvData::Field;
using QvData::FieldBase;
using Reference = QvData::Reference<FieldBase>;

namespace {

class ReferenceTest : public ::testing::Test
{
protected:
    // The reference must already answer null when its notifier runs. It is captured by address, so
    // pass the one that will hold the notifier when the field dies. The field pointer is only
    // stored for comparison, not followed.
    std::function<void(FieldBase*)> noteDeath(Reference& reference)
    {
        return [this, &reference](FieldBase* field) {
            EXPECT_EQ(reference.get(), nullptr);
            m_dead.push_back(field);
        };
    }

    std::unique_ptr<Field<int>> m_field = std::make_unique<Field<int>>("field", nullptr);
    std::unique_ptr<Field<int>> m_other = std::make_unique<Field<int>>("other", nullptr);
    // Kept apart because m_field is already null when a test compares addresses.
    FieldBase* const m_address = m_field.get();
    std::vector<FieldBase*> m_dead;
};

TEST_F(ReferenceTest, AnswersNullOnceTheFieldIsGoneAndTellsItsOwnNotifierOnce)
{
    Reference watched(m_field.get());
    watched.setInvalidNotifier(noteDeath(watched));
    Reference const copy = watched;
    EXPECT_EQ(copy.get(), m_address);

    m_field = nullptr;
    EXPECT_EQ(watched.get(), nullptr);
    EXPECT_EQ(copy.get(), nullptr);
    // One entry although two references watched the field: the copy did not take the notifier
    // along.
    EXPECT_EQ(m_dead, std::vector<FieldBase*>{m_address});

    EXPECT_EQ(watched, copy) << "references serve as keys after the death of their field";
}

TEST_F(ReferenceTest, TheNotifierFollowsTheReference)
{
    Reference first(m_field.get());
    Reference second;
    // The notifier checks second although first holds it for now, because the move below hands it
    // over.
    first.setInvalidNotifier(noteDeath(second));
    second = std::move(first);
    EXPECT_EQ(first.get(), nullptr);

    // Pointed at another field, the reference watches that one.
    second = m_other.get();
    m_field = nullptr;
    EXPECT_TRUE(m_dead.empty());
    m_other = nullptr;
    EXPECT_EQ(m_dead.size(), 1u);
}

TEST_F(ReferenceTest, TheNotifierMayPointTheReferenceAtAnotherFieldOrDestroyIt)
{
    auto repointed = std::make_unique<Reference>(m_field.get());
    auto destroyed = std::make_unique<Reference>(m_field.get());
    repointed->setInvalidNotifier([&](FieldBase*) { *repointed = m_other.get(); });
    // Here the notifier destroys the reference that owns it, while it is still running.
    destroyed->setInvalidNotifier([&](FieldBase*) { destroyed = nullptr; });
    m_field = nullptr;
    EXPECT_EQ(repointed->get(), m_other.get());
    EXPECT_EQ(destroyed, nullptr);
}

TEST_F(ReferenceTest, ThreadsMayBeTheFirstToReferToAField)
{
    std::vector<std::unique_ptr<Field<int>>> fields(1000);
    for (auto& field : fields) {
        field = std::make_unique<Field<int>>("field", nullptr);
    }
    // Both threads walk the fresh fields in the same order, so they can meet at one that nobody
    // has referred to yet.
    auto const refer = [&] {
        for (auto const& field : fields) {
            EXPECT_EQ(Reference(field.get()).get(), field.get());
        }
    };
    std::thread thread(refer);
    refer();
    thread.join();
}

} // namespace

/// The notifier is whole until the thread that destroys the field has called it.
TEST_F(ReferenceTest, AnotherThreadMayDestroyTheFieldWhileTheReferenceEnds)
{
    for (int i = 0; i < 1000; ++i) {
        auto field = std::make_unique<Field<int>>();
        auto reference = std::make_unique<Reference>(field.get());
        // The notifier owns the number it compares, so one torn down during its call could be
        // noticed. Whether it is called at all depends on which thread comes first.
        reference->setInvalidNotifier([value = std::make_shared<int>(i), i](FieldBase*) { EXPECT_EQ(*value, i); });
        // Holds both threads until each is ready, so that the two resets can overlap.
        std::latch bothReady(2);
        std::thread thread([&] {
            bothReady.arrive_and_wait();
            field.reset();
        });
        bothReady.arrive_and_wait();
        reference.reset();
        thread.join();
    }
}
