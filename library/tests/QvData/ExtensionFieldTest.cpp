/*
 * Checks fields that refer to an extension by its content id, so that a value can vanish with the
 * extension and return with another one of the same id. Copies, clones and comparisons go by the
 * id too, even while nothing carries it. The second group of tests watches two counters in the
 * fields container of an extension, which tell how many outputs are connected or observed. They
 * must stay right when connections, observers, fields or whole containers go or move.
 */
#include "QvData/ExtensionField.h"

#include "QvData/Container.h"
#include "QvData/ExtensionFieldArray.h"
#include "RecordingConnection.h"
#include "extensions/QvExtension.h"
#include "extensions/QvInputOutputContainer.h"

#include <gtest/gtest.h>

#include <functional>
#include <memory>
#include <vector>

using namespace QvData;
using Extension = Qv::QvSmartPtr<QvSim::QvExtension>;
using ExtensionField = Field<QvSim::QvExtension*>;

namespace {

TEST(ExtensionFieldTest, FollowsItsExtensionAsItGoesAndComesBack)
{
    Extension extension(new QvSim::QvExtension);
    QvSim::QvContentID const id = extension->getContentID();
    ExtensionField field("field", nullptr);
    int heard = 0;
    field.addObserver([&](FieldBase const&) { ++heard; });
    field = extension.get();
    // The same extension again is no change, so heard is 1 after both assignments.
    field = extension.get();
    EXPECT_EQ(field.getValue(), extension.get());
    EXPECT_EQ(heard, 1);

    // This drops the last owner. The field does not keep the extension alive by default; it
    // reports the loss but remembers the id.
    extension = nullptr;
    EXPECT_EQ(field.getValue(), nullptr);
    EXPECT_EQ(field.getContentId(), id);
    EXPECT_EQ(heard, 2);

    extension = new QvSim::QvExtension;
    // The new object starts with an id of its own. Only when it takes the old id does the field
    // find it and report a change.
    extension->_setContentID(id);
    EXPECT_EQ(field.getValue(), extension.get());
    EXPECT_EQ(heard, 3);
    field.reset();
    EXPECT_EQ(field.getValue(), nullptr);
    EXPECT_EQ(heard, 4);
}

TEST(ExtensionFieldTest, ContentIdsDecideWhetherTwoValuesAreEqual)
{
    Extension extension(new QvSim::QvExtension);
    Extension const twin(new QvSim::QvExtension);
    ExtensionField field("field", extension.get(), nullptr);
    ExtensionField other("other", extension.get(), nullptr);
    // Both extensions now share one id, so setting the field to the twin is no change: it keeps
    // its first pointer and tells nobody.
    twin->_setContentID(extension->getContentID());
    int heard = 0;
    field.addObserver([&](FieldBase const&) { ++heard; });
    field = twin.get();
    EXPECT_EQ(field.getValue(), extension.get());
    EXPECT_EQ(heard, 0);

    extension = nullptr;
    EXPECT_TRUE(field.isEqual(other)) << "both wait for the same extension";
    std::unique_ptr<FieldBase> const clone(field.clone(nullptr));
    EXPECT_TRUE(field.isEqual(*clone)) << "a copy waits for it as well";
    // A default-made field has no content id and so differs from one that remembers an id.
    EXPECT_FALSE(field.isEqual(ExtensionField()));
    EXPECT_FALSE(field.isInterfaceType());
}

TEST(ExtensionFieldTest, ClonesKeepInterfaceAndModeAndInitialisingKeepsTheMode)
{
    Extension const extension(new QvSim::QvExtension);
    ExtensionField field("field", extension.get(), nullptr);
    field.setInterfaceId("Part");
    field.enableStrongReference(true);
    std::unique_ptr<FieldBase> const clone(field.clone(nullptr));
    auto& copy = static_cast<ExtensionField&>(*clone);
    EXPECT_EQ(copy.getInterfaceId(), Qv::QvID("Part"));
    EXPECT_TRUE(copy.isStrongReference());
    EXPECT_TRUE(copy.isEqual(field));

    ExtensionField weak("weak", nullptr);
    // Unlike clone(), initializeFrom() takes the value but leaves the reference mode of the target
    // as it was.
    EXPECT_TRUE(weak.initializeFrom(field));
    EXPECT_FALSE(weak.isStrongReference());
    EXPECT_EQ(weak.getValue(), extension.get());
}

TEST(ExtensionFieldTest, CopiesWaitForMissingContentUntilTheyAreSetToNull)
{
    QvSim::QvContentID const id = QvSim::QvContentID::createUnique();
    Container source("source", nullptr);
    // It bears the same name as the field in the target container below, which lets
    // target.initializeFrom(source) match the two.
    ExtensionField stored("target", &source);
    {
        Extension const extension(new QvSim::QvExtension);
        extension->_setContentID(id);
        stored = extension.get();
    }
    // The mode is set only now, because a strong reference made inside the block would have kept
    // the extension alive.
    stored.enableStrongReference(true);

    Container target("target", nullptr);
    ExtensionField field("target", &target);
    int heard = 0;
    field.addObserver([&](FieldBase const&) { ++heard; });
    // Four ways of copying have to behave alike: the id arrives although its extension is missing,
    // the strong mode stays behind, and a second copy in a row is not reported.
    for (auto const& copy : std::vector<std::function<void()>>{[&] { field.copyValue(stored); },
             [&] { field.initializeFrom(stored); }, [&] { field = stored; }, [&] { target.initializeFrom(source); }}) {
        heard = 0;
        copy();
        copy();
        EXPECT_EQ(field.getContentId(), id);
        EXPECT_FALSE(field.isStrongReference());
        EXPECT_EQ(heard, 1);
        // Setting null drops the id and is the second report. The reset after it finds nothing to
        // change, so heard stays 2 and the field is empty for the next round.
        field = nullptr;
        field.reset();
        EXPECT_TRUE(field.getContentId().isNull());
        EXPECT_EQ(heard, 2);
    }

    ExtensionField const made(stored);
    Extension const extension(new QvSim::QvExtension);
    extension->_setContentID(id);
    // This copy was made while the content was missing and finds it as soon as the id appears. The
    // other field was set to null in the last round, so it no longer waits.
    EXPECT_EQ(made.getValue(), extension.get());
    EXPECT_EQ(field.getValue(), nullptr);
    // Copying an empty field succeeds and takes the id away; otherwise stored would find the
    // extension just as made does.
    EXPECT_TRUE(stored.copyValue(field));
    EXPECT_EQ(stored.getValue(), nullptr);
}

TEST(ExtensionFieldTest, ArraysPassTheirInterfaceOn)
{
    FieldArray<ExtensionField> array("array", nullptr);
    array.setInterfaceId("Part");
    // The array passes its interface id to elements that it makes after the id was set.
    EXPECT_EQ(array.add().getInterfaceId(), Qv::QvID("Part"));
}

/// What an extension counts of its outputs.
TEST(ExtensionOutputsTest, EveryConnectedOutputIsCountedOnce)
{
    Extension const extension(new QvSim::QvExtension);
    Container& outputs = *extension->getOutputContainer();
    Qv::QvInputOutputContainer const& fields = *extension->getFieldsContainer();
    auto const addOutput = [&] {
        auto* const output = new Field<int>("output", &outputs);
        output->_setDeletable(true);
        return output;
    };
    Field<int> sink("sink", nullptr);
    auto const connect = [&](FieldBase& source) {
        // The raw pointer is returned because ownership differs: some connections are deleted by
        // hand below, others go with their field.
        return new RecordingConnection(source, sink, [](FieldBase const&) {});
    };

    Field<int>* output = addOutput();
    auto* const first = connect(*output);
    auto* const second = connect(*output);
    // Two connections from one output count as one connected output, and the count drops only with
    // the last of them.
    EXPECT_EQ(fields.mOutputIsConnected, 1);
    delete first;
    EXPECT_EQ(fields.mOutputIsConnected, 1);
    delete second;
    EXPECT_EQ(fields.mOutputIsConnected, 0);

    // The sorter deletes the connections of a field that goes, by removal or by destruction.
    connect(*output);
    connect(*output);
    outputs.removeField("output");
    EXPECT_EQ(fields.mOutputIsConnected, 0);
    output = addOutput();
    connect(*output);
    connect(*output);
    delete output;
    EXPECT_EQ(fields.mOutputIsConnected, 0);
    {
        // An output placed straight into the fields container counts as well. It dies at the end
        // of the block with its connection still in place.
        Container group("group", extension->getFieldsContainer(), QvData::Types::kOutput);
        connect(group);
        EXPECT_EQ(fields.mOutputIsConnected, 1);
    }
    EXPECT_EQ(fields.mOutputIsConnected, 0);
}

TEST(ExtensionOutputsTest, ObservedOutputsAreCounted)
{
    Extension const extension(new QvSim::QvExtension);
    Qv::QvInputOutputContainer const& fields = *extension->getFieldsContainer();
    Field<int> output("output", extension->getOutputContainer());
    auto const first = output.addObserver([](FieldBase const&) {});
    auto const second = output.addObserver([](FieldBase const&) {});
    // Muting does not lower the count; an observer counts until its registration is destroyed.
    first.disconnect();
    EXPECT_EQ(fields.mOutputIsObserved, 1);
    first.destroy();
    EXPECT_EQ(fields.mOutputIsObserved, 1);
    second.destroy();
    EXPECT_EQ(fields.mOutputIsObserved, 0);
}

TEST(ExtensionOutputsTest, AMovedContainerTakesTheCountsOfItsOutputsAlong)
{
    Extension const from(new QvSim::QvExtension);
    Extension const to(new QvSim::QvExtension);
    Field<int> sink("sink", nullptr);
    std::unique_ptr<FieldBase> const group(Container("group", nullptr).clone(from->getOutputContainer()));
    // It is declared after the group that is its parent, so it is destroyed first.
    Field<int> output("output", static_cast<Container*>(group.get()));
    output.addObserver([](FieldBase const&) {}).disconnect();
    RecordingConnection const connection(output, sink, [](FieldBase const&) {});

    auto const expectCounts = [](Extension const& extension, int count) {
        EXPECT_EQ(extension->getFieldsContainer()->mOutputIsObserved, count);
        EXPECT_EQ(extension->getFieldsContainer()->mOutputIsConnected, count);
    };
    expectCounts(from, 1);
    // Both counts move with the group although the output lies one level deeper. Without a parent,
    // the group counts nowhere.
    group->setParent(to->getOutputContainer());
    expectCounts(from, 0);
    expectCounts(to, 1);
    group->setParent(nullptr);
    expectCounts(to, 0);
}

} // namespace
