/*
 * Checks the metadata that a field keeps in a separate internal object, such as visibility,
 * read-only hints and display dimensions. The object is made only when something has to be stored,
 * and its entries can also be reached as named sub-fields. The tests set a property, then look at
 * it both through the field's own methods and through the internal object, and follow it through
 * copying, property reports and simultaneous reading.
 */
#include "QvData/FieldInternal.h"

#include "QvData/Field.h"

#include <gtest/gtest.h>

#include <atomic>
#include <thread>

using namespace QvData;

namespace {

TEST(FieldMetadataTest, QueriesMakeNothing)
{
    Field<int> field("field", nullptr);
    EXPECT_FALSE(field.getMetadataAsBool(kMetadataHidden));
    EXPECT_FALSE(field.isReadOnlyHint());
    EXPECT_EQ(field.getPhysicalDimensionHint(), Qv::QvPhysicalDimension::kStandard);
    // Visible is already the default, so setting it must not create the internal object either.
    field.setVisible(true);
    EXPECT_FALSE(field.hasInternal());
}

TEST(FieldMetadataTest, BitsAreSetAndClearedOneByOne)
{
    Field<int> field("field", nullptr);
    field.setMetadata(kMetadataHidden | kMetadataReadOnlyHint, true);
    field.setMetadata(kMetadataReadOnlyHint, false);
    EXPECT_TRUE(field.getMetadataAsBool(kMetadataHidden));
    // A combined mask asks whether all its bits are set; hidden alone is not enough once the hint
    // is cleared. An empty mask gives false, although no bit of it is missing.
    EXPECT_FALSE(field.getMetadataAsBool(kMetadataHidden | kMetadataReadOnlyHint));
    EXPECT_FALSE(field.getMetadataAsBool(eMetadata(0)));
    EXPECT_EQ(field.getInternal()->getField("MetaData").toInteger(), kMetadataHidden);
}

TEST(FieldMetadataTest, AChangeTellsThePropertyObserversUpToTheTopOnce)
{
    Container top("top", nullptr);
    Field<int> field("field", &top);
    int heard = 0;
    top.addPropertyObserver([&](FieldBase const& source) { heard += &source == &field; });
    field.setVisible(false);
    field.setVisible(false);
    EXPECT_EQ(heard, 1);
    field.setReadOnlyHint(true);
    EXPECT_EQ(heard, 2);

    field.setPhysicalDimensionHint(Qv::QvPhysicalDimension::kLengthMm);
    EXPECT_EQ(heard, 3);
    EXPECT_EQ(field.getPhysicalDimensionHint(), Qv::QvPhysicalDimension::kLengthMm);
    // Returning to the default removes the sub-field instead of storing the default in it. This
    // step makes no report, so the count stays at 3.
    field.setPhysicalDimensionHint(Qv::QvPhysicalDimension::kStandard);
    EXPECT_EQ(heard, 3);
    EXPECT_FALSE(field.getInternal()->getField("PhysicalDimensionDisplayHint").isValid());
}

TEST(FieldMetadataTest, OutputsAndEverythingInAReadOnlyContainerAreReadOnly)
{
    Container outputs("outputs", nullptr, Types::kOutput);
    Container inputs("inputs", nullptr, Types::kInput);
    Field<int> output("output", &outputs);
    Field<int> input("input", &inputs);
    EXPECT_TRUE(output.isReadOnlyHint());
    EXPECT_FALSE(input.isReadOnlyHint());
    inputs.setReadOnlyHint(true);
    EXPECT_TRUE(input.isReadOnlyHint());
}

TEST(FieldMetadataTest, CopiesHaveMetadataOfTheirOwn)
{
    Container from("from", nullptr);
    Field<int> child("child", &from);
    child.setMetadata(kMetadataReplicated, true);
    Field<int> const copy(child);
    child.setMetadata(kMetadataReplicated, false);
    EXPECT_TRUE(copy.getMetadataAsBool(kMetadataReplicated));
    child.getInternal()->markTemporary();
    EXPECT_TRUE(FieldInternal::isTemporary(Field<int>(child)));

    from.setMetadata(kMetadataHidden, true);
    child.setMetadata(kMetadataReplicated, true);
    Container to("to", nullptr);
    Field<int> counterpart("child", &to);
    // Without the last argument only the container's own metadata is copied. With it, children are
    // matched by ID, so "child" below from passes its bits to the field of the same ID below to.
    FieldInternal::copyFieldInternals(&from, &to, false);
    EXPECT_TRUE(to.getMetadataAsBool(kMetadataHidden));
    EXPECT_FALSE(counterpart.hasInternal());
    FieldInternal::copyFieldInternals(&from, &to, true);
    EXPECT_TRUE(counterpart.getMetadataAsBool(kMetadataReplicated));
}

/// The mark takes no memory of its own until other code looks for it: that code finds a sub-field like any other.
TEST(FieldMetadataTest, TheMarkOfInstanceDataIsASubField)
{
    Field<int> marked("marked", nullptr);
    marked.getInternal()->setInstanceData();
    Field<int> copy(marked);
    Field<int> merged("merged", nullptr);
    merged.setMetadata(kMetadataHidden, true);
    FieldInternal::copyFieldInternals(&marked, &merged, false);

    // Both copies were made before anything asked for the sub-field, one into a new field and one
    // into existing metadata, so the mark must survive either way. Once found, the sub-field
    // decides: setting it to false also clears the mark.
    for (Field<int>* const field : {&copy, &merged, &marked}) {
        FieldInternal& metadata = *field->getInternal();
        EXPECT_TRUE(metadata.hasFields() && metadata.isInstanceData());
        EXPECT_TRUE(metadata.getField("InstanceData").toBoolean());
        field->setMetadata(kMetadataReplicated, true);
        EXPECT_TRUE(metadata.isInstanceData());
        metadata.getField("InstanceData").setValue(false);
        EXPECT_FALSE(metadata.isInstanceData());
    }

    Field<int> unmarked("unmarked", nullptr);
    unmarked.getInternal()->setInstanceData();
    EXPECT_TRUE(unmarked.getInternal()->removeField("InstanceData"));
    EXPECT_FALSE(unmarked.getInternal()->isInstanceData() || unmarked.getInternal()->hasFields());
}

TEST(FieldMetadataTest, TwoThreadsReadTheMarkOfInstanceData)
{
    for (int i = 0; i < 300; ++i) {
        Field<int> marked("marked", nullptr);
        marked.getInternal()->setInstanceData();
        std::atomic<int> readers = 0;
        FieldBase const* found[2] = {};
        auto const read = [&](int reader) {
            // Each thread counts itself and spins until both are here, so that the two lookups
            // start as close together as possible. A lookup may have to make the sub-field, and
            // equal addresses show that only one was made. The many rounds give unlucky timings a
            // chance to occur.
            for (++readers; readers < 2;) {
            }
            found[reader] = &marked.getInternal()->getField("InstanceData");
        };
        std::thread other(read, 0);
        read(1);
        other.join();
        ASSERT_EQ(found[0], found[1]);
        ASSERT_TRUE(found[0]->toBoolean());
    }
}

} // namespace
