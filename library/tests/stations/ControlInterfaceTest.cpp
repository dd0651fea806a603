/*
 * Checks how a control interface manages its inputs and outputs, its links to the fields of a
 * machine, its default preset and its control id. A recurring theme is the difference between a
 * definition and its instances: fields and presets are edited on the definition, while links
 * belong to an instance. The objects are used directly, without an application, so each effect is
 * expected as soon as the call returns.
 */
#include "stations/ControlInterface.h"

#include "../objects/TestContent.h"
#include "QvData/Container.h"
#include "TestStations.h"
#include "stations/ControlPreset.h"
#include "stations/DeviceMapping.h"

#include <gtest/gtest.h>

using namespace QvSim;
using namespace QvData::Types;
using namespace TestStations;
using QvContent::ControlInterface;

namespace {

// As a position it appends; as a result of a removal it says that nothing was found.
constexpr auto kEnd = QvExtension::kLastIndex;

} // namespace

TEST(ControlInterfaceTest, HasInputsAndOutputsOfSimpleTypes)
{
    auto const levers = make<ControlInterface>("Levers");
    EXPECT_TRUE(levers->addInput("hoist", kDoubleType, kEnd));
    EXPECT_TRUE(levers->addInput("brake", kBooleanType, 1));
    // Names need not be unique. Inserted at 0, this hoist pushes the others back: integer hoist,
    // double hoist, brake. A search by name then finds the first hoist, and the brake is at index
    // 2.
    EXPECT_TRUE(levers->addInput("hoist", kIntegerType, 0));
    EXPECT_TRUE(levers->addOutput("load", kDoubleType, 0));
    // With three inputs, 4 lies beyond the end and is refused rather than moved to the end.
    EXPECT_FALSE(levers->addInput("far", kDoubleType, 4));
    // Containers and proxies are no simple values, so neither can be an input or an output.
    EXPECT_FALSE(levers->addInput("box", kContainerType, kEnd));
    EXPECT_FALSE(levers->addOutput("proxy", kProxyType, kEnd));

    auto const& inputs = levers->getProxy()->getInputContainer()->getChildren();
    ASSERT_EQ(inputs.size(), 3u);
    EXPECT_EQ(levers->getInput("hoist"), inputs[0]);
    EXPECT_EQ(levers->getInput("brake"), inputs[2]);
    // A removal returns the index the field had, so a second one returns kEnd.
    EXPECT_EQ(levers->removeInput("brake"), 2u);
    EXPECT_EQ(levers->removeInput("brake"), kEnd);
    EXPECT_EQ(levers->getInput("brake"), nullptr);
    EXPECT_TRUE(levers->getOutput("load"));
    EXPECT_EQ(levers->removeOutput("load"), 0u);
}

TEST(ControlInterfaceTest, AnInstanceLinksTheFieldsOfItsMachine)
{
    auto const definition = make<ControlInterface>("Levers");
    definition->addInput("speed", kDoubleType, kEnd);
    definition->addOutput("flow", kDoubleType, kEnd);
    auto const pump = TestContent::makePump("Pump");
    auto& fields = TestContent::pumpOf(pump.get());
    // A definition belongs to no machine, so it refuses links.
    EXPECT_FALSE(definition->link("speed", &fields.speed));

    QvSmartInterface<ControlInterface> const levers(definition.getObject()->instantiate());
    ASSERT_TRUE(levers);
    EXPECT_TRUE(levers->link("speed", &fields.speed));
    EXPECT_TRUE(levers->link("flow", QvContentReference(pump), "Outputs.flow"));
    // An input is linked to inputs only: an output and a parameter are refused, whether given as a
    // field or by a path.
    EXPECT_FALSE(levers->link("speed", &fields.flow));
    EXPECT_FALSE(levers->link("speed", &fields.size));
    EXPECT_FALSE(levers->link("speed", QvContentReference(pump), "Parameters.size"));
    levers->getInput("speed")->setValue(3.0);
    EXPECT_EQ(fields.speed.getValue(), 3.0);

    // The links are the instance's own.
    definition->addInput("brake", kBooleanType, kEnd);
    // sync() brings the new input over from the definition. The existing link to the pump has to
    // survive it, as the 4.0 shows.
    EXPECT_TRUE(levers.getObject()->sync());
    EXPECT_TRUE(levers->getInput("brake"));
    levers->getInput("speed")->setValue(4.0);
    EXPECT_EQ(fields.speed.getValue(), 4.0);
    // The link was made with a field and is undone with a path, so both ways name the same link.
    // The second attempt finds nothing to undo.
    EXPECT_TRUE(levers->unlink("speed", QvContentReference(pump), "Inputs.speed"));
    EXPECT_FALSE(levers->unlink("speed", &fields.speed));
    // Without the link the pump keeps the 4.0.
    levers->getInput("speed")->setValue(5.0);
    EXPECT_EQ(fields.speed.getValue(), 4.0);
}

TEST(ControlInterfaceTest, HasOneDefaultPresetAndNoOtherChild)
{
    auto const levers = make<ControlInterface>("Levers");
    EXPECT_FALSE(levers->add(make<DeviceMapping>("Mapping")));
    EXPECT_FALSE(levers->destroyDefaultControlPreset());
    EXPECT_TRUE(levers->createDefaultControlPreset());
    EXPECT_FALSE(levers->createDefaultControlPreset());
    // A second preset is refused through add() as well, not just through
    // createDefaultControlPreset().
    EXPECT_FALSE(levers->add(make<ControlPreset>("Another")));
    auto const preset = levers->getDefaultControlPreset();
    ASSERT_TRUE(preset);
    EXPECT_TRUE(preset->isDefault());

    // The instance gets a default preset of its own, which it may not destroy.
    QvSmartInterface<ControlInterface> const instance(levers.getObject()->instantiate());
    ASSERT_TRUE(instance->getDefaultControlPreset());
    EXPECT_FALSE(instance->getDefaultControlPreset() == preset);
    EXPECT_FALSE(instance->destroyDefaultControlPreset());

    EXPECT_TRUE(levers->destroyDefaultControlPreset());
    EXPECT_FALSE(preset->isDefault());
    // A preset that was taken out becomes the default again when it is added back.
    EXPECT_TRUE(levers->add(preset));
    EXPECT_EQ(levers->getDefaultControlPreset(), preset);
}

TEST(ControlInterfaceTest, ACopyHasAControlIdOfItsOwn)
{
    auto const levers = make<ControlInterface>("Levers");
    EXPECT_EQ(levers->getControlID(), levers->getProxy()->getContentID().toString());
    QvSmartInterface<ControlInterface> const copy(levers.getObject()->clone());
    EXPECT_EQ(copy->getControlID(), copy->getProxy()->getContentID().toString());
    auto const crane = TestContent::makeBox("Crane");
    crane->add(copy);
    // Inside a box the name of the box comes first, so the id changes when the interface is put
    // into a machine.
    EXPECT_EQ(copy->getControlID(), "Crane." + copy->getProxy()->getContentID().toString());

    // All instances have the id of their definition, also when that has gone.
    auto definition = make<ControlInterface>("Pedals");
    QvSmartInterface<ControlInterface> const instance(definition.getObject()->instantiate());
    // Releases the definition; the instance and its clone have to agree on the id without it.
    definition = {};
    QvSmartInterface<ControlInterface> const twin(instance.getObject()->clone());
    EXPECT_EQ(twin->getControlID(), instance->getControlID());
}
