/*
 * Tests an interface extension that exposes fields of other extensions as its own inputs, outputs
 * and parameters. Each exposed field is tied to its inner fields by records in one connection
 * list: values run from an exposed input or parameter to the inner fields, and from an inner
 * output to the exposed one. The fixture puts two pumps and the interface into one box, and the
 * tests write on one side and read on the other. Inner fields are given by pointer, or by a
 * reference to their extension with a path such as "Inputs.speed".
 */
#include "training/QvQHLInterface.h"

#include "../objects/TestContent.h"
#include "TemporaryFolder.h"
#include "extensions/QvExtension.h"
#include "extensions/QvInputOutputContainer.h"
#include "files/QvObjectSerializer.h"

#include <gtest/gtest.h>

#include <functional>
#include <stdexcept>
#include <utility>

using namespace QvSim;
using namespace TestContent;
using QvData::FieldBase;

namespace {

// Has two uses: as an argument it means the place after the last one, as a result it means that
// nothing was found.
constexpr std::size_t kLast = QvExtension::kLastIndex;

/// A box with two pumps and an interface that shows what the test exposes of them.
class QvQHLInterfaceTest : public testing::Test
{
protected:
    QvQHLInterfaceTest()
    {
        box->add(first.get());
        box->add(second.get());
        box->add(panel.get());
        // All three are in the box before the first one is activated.
        for (auto* const extension : {first.get(), second.get(), panel.get()}) {
            activate(*extension);
        }
    }

    static void activate(QvExtension& extension)
    {
        // No application runs in these tests, so the fields are counted as managed and activated
        // by hand.
        extension.getFieldsContainer()->_incrementManageCount();
        extension.getFieldsContainer()->_activate();
    }

    static Qv::QvSmartPtr<QvExtension> makeInterface()
    {
        Qv::QvSmartPtr<QvExtension> extension(new QvExtension);
        // The pointer is not kept, because the interface ties itself to the extension it is given;
        // shown() gets it back from there.
        new QvQHLInterface(extension.get());
        // Set by hand, since this extension does not come from the factory.
        extension->_setCreationKey(QvQHLInterface::kFactoryKey);
        extension->setName("panel");
        return extension;
    }

    QvQHLInterface& shown() { return *implementationAs<QvQHLInterface>(panel.get()); }

    Qv::QvSmartPtr<QvObject> const box = makeBox("box");
    Qv::QvSmartPtr<QvExtension> const first = makePump("first");
    Qv::QvSmartPtr<QvExtension> const second = makePump("second");
    Qv::QvSmartPtr<QvExtension> const panel = makeInterface();
};

} // namespace

TEST_F(QvQHLInterfaceTest, drivesWhatItExposesAndFollowsOutputs)
{
    FieldBase* const speed = shown().addInput("speed", &pumpOf(first.get()).speed, kLast);
    ASSERT_TRUE(speed);
    // One exposed input may drive several inner fields; both pumps must get the 7 written below.
    EXPECT_TRUE(shown().mapAdditionalField(speed, &pumpOf(second.get()).speed, kLast));
    speed->setValue(7.0);
    EXPECT_EQ(pumpOf(first.get()).speed.getValue(), 7);
    EXPECT_EQ(pumpOf(second.get()).speed.getValue(), 7);

    FieldBase* const flow = shown().addOutput("flow", &pumpOf(first.get()).flow, kLast);
    ASSERT_TRUE(flow);
    pumpOf(first.get()).flow = 3;
    EXPECT_EQ(flow->getValue<double>(), 3);

    // The result is the index the input had. Both of its records go with it, so only that of the
    // output is left.
    EXPECT_EQ(shown().removeInput("speed"), 0u);
    EXPECT_FALSE(shown().getInput("speed"));
    EXPECT_EQ(shown().getConnections().size(), 1u) << "the output keeps its own";
}

TEST_F(QvQHLInterfaceTest, drivesNothingThatIsNoLongerItsOwn)
{
    FieldBase* const speed = shown().addInput("speed", &pumpOf(first.get()).speed, kLast);
    shown().mapAdditionalField(speed, &pumpOf(second.get()).speed, kLast);
    speed->setValue(1.0);
    // The second pump keeps the 1 it got last, while the first one still follows and gets the 2.
    shown().unmapAdditionalField(speed, &pumpOf(second.get()).speed);
    speed->setValue(2.0);
    EXPECT_EQ(pumpOf(first.get()).speed.getValue(), 2);
    EXPECT_EQ(pumpOf(second.get()).speed.getValue(), 1);

    // Outside the box the connection rests: the 3 stays in the exposed field and reaches the pump
    // only when the interface is back.
    box->remove(panel.get());
    speed->setValue(3.0);
    EXPECT_EQ(pumpOf(first.get()).speed.getValue(), 2);
    box->add(panel.get());
    EXPECT_EQ(pumpOf(first.get()).speed.getValue(), 3);
}

TEST_F(QvQHLInterfaceTest, exposesFieldsOnlyAsWhatTheyCanBe)
{
    using namespace QvData::Types;
    // An inner input may be exposed as a parameter, but an inner parameter not as an input.
    // Outputs go with outputs only.
    struct
    {
        FieldTypeEnum inner;
        FieldTypeEnum exposed;
        bool isPossible;
    } const cases[] = {
        {kInput, kInput, true},
        {kOutput, kOutput, true},
        {kParameter, kParameter, true},
        {kInput, kParameter, true},
        {kParameter, kInput, false},
        {kOutput, kInput, false},
        {kInput, kOutput, false},
    };
    for (auto const& [inner, exposed, isPossible] : cases) {
        EXPECT_EQ(QvQHLInterface::canMap(inner, exposed), isPossible) << inner << " as " << exposed;
    }
    EXPECT_FALSE(shown().addParameter("flow", &pumpOf(first.get()).flow, kLast));
    EXPECT_FALSE(shown().addInput("speed", nullptr, kLast));
    // The interface has no inputs yet, so 0 is the only index that exists.
    EXPECT_FALSE(shown().addInput("speed", &pumpOf(first.get()).speed, 1)) << "there is no such place";

    FieldBase* const speed = shown().addInput("speed", &pumpOf(first.get()).speed, 0);
    // A name may occur twice, but the IDs must differ. Inserting at 0 moves the earlier field
    // back, hence the order other, speed.
    FieldBase* const other = shown().addInput("speed", &pumpOf(second.get()).speed, 0);
    ASSERT_TRUE(speed && other);
    EXPECT_NE(other->getID(), speed->getID());
    EXPECT_EQ(panel->getInputContainer()->getChildren(), (std::vector<FieldBase*>{other, speed}));
    EXPECT_EQ(shown().removeParameter("connections"), kLast) << "a field of the interface itself";

    QvData::Field<double> loose("loose", 0.0, nullptr);
    // The interface has not made this field, so it must not map anything to it.
    EXPECT_FALSE(shown().mapAdditionalField(&loose, QvQHLInterface::FieldReference(first, "Elsewhere.speed"), kLast));
}

TEST_F(QvQHLInterfaceTest, keepsTheOrderOfTheInnerFields)
{
    auto const third = makePump("third");
    auto const fourth = makePump("fourth");
    box->add(third.get());
    box->add(fourth.get());
    auto const speedOf = [](auto const& pump) { return &pumpOf(pump.get()).speed; };

    FieldBase* const speed = shown().addInput("speed", speedOf(first), kLast);
    // The index is a place among the inner fields of "speed". The list grows from first to first,
    // second; then third goes to 0 and fourth to 1, which gives third, fourth, first, second.
    EXPECT_TRUE(shown().mapAdditionalField("speed", speedOf(second), 1));
    EXPECT_FALSE(shown().mapAdditionalField("speed", speedOf(second), kLast)) << "twice";
    // With two inner fields, 2 would be the end and 3 leaves a gap.
    EXPECT_FALSE(shown().mapAdditionalField("speed", speedOf(third), 3)) << "past the end";
    EXPECT_TRUE(shown().mapAdditionalField("speed", speedOf(third), 0));
    EXPECT_TRUE(shown().mapAdditionalField("speed", QvQHLInterface::FieldReference(fourth, "Inputs.speed"), 1));
    EXPECT_FALSE(shown().mapAdditionalField("speed", QvQHLInterface::FieldReference(fourth, "Inputs.speed"), 1));
    std::vector<FieldBase*> inners;
    for (auto const* const record : shown().getConnections().items()) {
        inners.push_back(record->getSink());
    }
    EXPECT_EQ(inners, (std::vector<FieldBase*>{speedOf(third), speedOf(fourth), speedOf(first), speedOf(second)}));

    // The result is the place the field had: first was at 2, and a second attempt finds nothing.
    // Then fourth goes from 1, which leaves third and second.
    EXPECT_EQ(shown().unmapAdditionalField(speed, speedOf(first)), 2u);
    EXPECT_EQ(shown().unmapAdditionalField(speed, speedOf(first)), kLast);
    EXPECT_EQ(shown().unmapAdditionalField(speed, QvQHLInterface::FieldReference(fourth, "Inputs.speed")), 1u);
    EXPECT_EQ(shown().getConnections().size(), 2u);

    // The record of another exposed field lies in between.
    shown().addInput("other", speedOf(first), kLast);
    EXPECT_TRUE(shown().mapAdditionalField("speed", QvQHLInterface::FieldReference(fourth, "Inputs.speed"), kLast));
    EXPECT_TRUE(shown().mapAdditionalField("speed", speedOf(first), kLast));
    // Only the records of "speed" count: third 0, second 1, fourth 2, first 3. The field of first
    // is also the target of "other", so the exposed field has to be compared too.
    EXPECT_EQ(shown().unmapAdditionalField(speed, speedOf(first)), 3u);
}

TEST_F(QvQHLInterfaceTest, survivesWhoeverFollowsItsConnections)
{
    FieldBase* const speed = shown().addInput("speed", &pumpOf(first.get()).speed, kLast);
    std::function<void()> hook = [] { throw std::runtime_error("Nobody can show this."); };
    auto observer = shown().getConnections().addObserver([&](FieldBase const&) {
        // Empties the hook before calling it, so that it runs once even if the call changes the
        // connections and brings the observer back here.
        if (auto const call = std::exchange(hook, nullptr)) {
            call();
        }
    });
    // The exception passes through to the caller, but the mapping is already complete: the 3
    // written next reaches the second pump.
    EXPECT_THROW(shown().mapAdditionalField(speed, &pumpOf(second.get()).speed, kLast), std::runtime_error);
    speed->setValue(3.0);
    EXPECT_EQ(pumpOf(second.get()).speed.getValue(), 3);

    FieldBase* const size = shown().addParameter("size", QvData::Types::kDoubleType, kLast);
    // Removes the exposed field while its new connection is still being announced. Its record must
    // go as well, so the two of "speed" remain.
    hook = [&] { shown().removeParameter("size"); };
    shown().mapAdditionalField(size, &pumpOf(first.get()).size, kLast);
    EXPECT_FALSE(shown().getParameter("size"));
    EXPECT_EQ(shown().getConnections().size(), 2u);
    // The observer refers to the local hook, while the panel belongs to the fixture and outlives
    // this body.
    observer.destroy();
}

TEST_F(QvQHLInterfaceTest, letsAnOutputFollowOneFieldOnly)
{
    FieldBase* const flow = shown().addOutput("flow", &pumpOf(first.get()).flow, kLast);
    EXPECT_FALSE(shown().mapAdditionalField(flow, &pumpOf(second.get()).flow, kLast));
    // Neither the front nor the end is open to a second source, and a reference is refused just as
    // a pointer is.
    for (std::size_t const index : {std::size_t(0), kLast}) {
        EXPECT_FALSE(shown().mapAdditionalField(flow, QvQHLInterface::FieldReference(second, "Outputs.flow"), index));
    }
    EXPECT_EQ(shown().getConnections().size(), 1u);
}

TEST_F(QvQHLInterfaceTest, connectsAnInnerFieldThatComesLater)
{
    FieldBase* const speed = shown().addInput("speed", QvData::Types::kDoubleType, kLast);
    auto const late = makePump("late");
    box->add(late.get());
    // Taken while the pump is in the box but used after it has left, so there is no field to
    // connect at the time of mapping.
    QvContentReference const reference(late->getContentID());
    box->remove(late.get());
    EXPECT_TRUE(shown().mapAdditionalField(speed, QvQHLInterface::FieldReference(reference, "Inputs.speed"), kLast));
    // The return of the pump completes the connection, without another call to the interface.
    box->add(late.get());
    speed->setValue(4.0);
    EXPECT_EQ(pumpOf(late.get()).speed.getValue(), 4);
}

TEST_F(QvQHLInterfaceTest, makesFieldsAnewThatNoLongerSuitWhatTheyExpose)
{
    FieldBase* const extra = first->addInput("extra", QvData::Types::kDoubleType, kLast);
    shown().addInput("speed", &pumpOf(first.get()).speed, kLast);
    FieldBase* const exposed = shown().addInput("extra", extra, kLast);
    exposed->setValue(5.0);

    // A newer plug-in has turned the input into a parameter.
    first->removeInput("extra");
    FieldBase* const parameter = first->addParameter("extra", QvData::Types::kDoubleType, kLast);
    // Record 0 belongs to "speed", record 1 to "extra".
    auto& record = shown().getConnections()[1];
    record.setSink(parameter);
    // An input cannot expose a parameter, so "extra" has to become a parameter as well. Its value
    // of 5 moves to the new field and on to the inner one.
    shown()._validateFields();
    EXPECT_FALSE(shown().getInput("extra"));
    ASSERT_TRUE(shown().getParameter("extra"));
    EXPECT_EQ(shown().getParameter("extra")->getValue<double>(), 5);
    EXPECT_EQ(parameter->getValue<double>(), 5);
    EXPECT_TRUE(shown().getInput("speed")) << "nothing is wrong with the others";
}

TEST_F(QvQHLInterfaceTest, comesWithTheInstancesOfItsObject)
{
    shown().addInput("speed", &pumpOf(first.get()).speed, kLast);
    auto const instance = box->instantiate();
    auto* const copy = implementationAs<QvQHLInterface>(instance->findExtensionByName("panel", false));
    ASSERT_TRUE(copy);
    ASSERT_TRUE(copy->getInput("speed"));
    // The copy must drive the pump of its own box, not the one it was copied from.
    EXPECT_EQ(copy->getConnections()[0].getSink(), &pumpOf(instance->findExtensionByName("first", false)).speed);
}

TEST_F(QvQHLInterfaceTest, comesBackFromFiles)
{
    shown().addInput("speed", &pumpOf(first.get()).speed, kLast)->setValue(5.0);
    shown().addOutput("flow", &pumpOf(second.get()).flow, kLast);
    TemporaryFolder const folder;
    auto const path = folder.directory().file("box.qvobject").toNativePath();
    ASSERT_TRUE(QvObjectSerializer(box.get()).save(path, 0));
    box->_setContentID(QvContentID::createUnique()); // so that both can be there

    QvObjectSerializer file;
    ASSERT_TRUE(file.load(path, 0));
    auto* const copy = implementationAs<QvQHLInterface>(file.getObject()->findExtensionByName("panel", false));
    Pump& pump = pumpOf(file.getObject()->findExtensionByName("first", false));
    // Loaded extensions have not passed through the fixture's constructor, so they are activated
    // here before their values are compared.
    activate(*copy->getProxy());
    activate(*pump.getProxy());
    EXPECT_EQ(pump.speed.getValue(), 5);
    // The 5 could have come from the pump's own saved value; the 6 shows that the loaded
    // connection works.
    copy->getInput("speed")->setValue(6.0);
    EXPECT_EQ(pump.speed.getValue(), 6);
    EXPECT_TRUE(copy->getOutput("flow"));
}
