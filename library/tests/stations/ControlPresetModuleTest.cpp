/*
 * Runs an application with a joystick and a machine whose levers move a pump, and checks how
 * control presets connect them and how presets are edited, stored, preferred and shared with other
 * processes. Many requests to the presets manager take effect in later updates, so the tests call
 * runFrames() before they look at a result, whereas values pass through an existing connection at
 * once. start() replaces the application by a new one with the same data store, which serves as
 * the next run. Messages of other processes are put into an in-memory network or sent as local
 * events.
 */
#include "stations/ControlPresetModule.h"

#include "../application/TestApplication.h"
#include "../events/InMemoryNetwork.h"
#include "../objects/TestContent.h"
#include "RecordedLog.h"
#include "TemporaryFolder.h"
#include "TestStations.h"
#include "distribution/ExtensionBroadcasterImplementation.h"
#include "events/EventManagerInternal.h"
#include "events/QvSimEventID.h"
#include "files/QvObjectSerializer.h"
#include "objects/QvContentDispatcher.h"
#include "stations/ControlInterface.h"
#include "stations/ControlPresetEvents.h"
#include "stations/DeviceMappingImplementation.h"
#include "stations/QvRole.h"
#include "stations/QvRoleSeat.h"
#include "stations/QvSeat.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <filesystem>
#include <fstream>
#include <functional>
#include <iterator>
#include <optional>
#include <thread>

using namespace QvSim;
using namespace TestStations;
using QvContent::ControlInterface;
using testing::ElementsAre;

namespace {

using Preset = ControlPresetsManager::Preset;
using Mapping = ControlPresetsManager::Mapping;

/// Manages all content: connections carry values only to managed extensions.
class Engine : public ISimulatorModule
{
public:
    explicit Engine(QvSimulatorModule* proxy)
        : ISimulatorModule(proxy, 0)
    {
    }

    // Takes on whatever is added, without a filter, and onExtensionRemoved() undoes it in the same
    // way.
    void onExtensionAdded(QvExtension* extension) override { _addManagedExtension(extension); }

    void onExtensionRemoved(QvExtension* extension) override { _removeManagedExtension(extension); }
};

/// A machine with levers for its pump, which comes from a file, and a joystick. The data store outlives the
/// application, which knows it by a link.
class ControlPresetModuleTest : public testing::Test
{
protected:
    ControlPresetModuleTest()
    {
        // The application gets the path of this link, while fileOf() and machineFile() use the
        // real folder. Paths that are compared later must therefore agree across the two.
        std::filesystem::create_directory_symlink(folder.directory().toNativePath(), dataStore());
        auto const definition = make<ControlInterface>("Levers");
        definition->addInput("speed", QvData::Types::kDoubleType, QvExtension::kLastIndex);
        definition->addOutput("flow", QvData::Types::kDoubleType, QvExtension::kLastIndex);
        definition->createDefaultControlPreset();
        // Needed just to build the mapping of the default preset. It is not added to the
        // application, so that preset has no device until a test adds a stick named "spare".
        auto const spare = makeJoystick("spare");
        auto const mapping = make<DeviceMapping>("Spare stick");
        mapping->add(&spare.getExtension()->getOutput("Axis"), definition->getInput("speed"), nullptr);
        definition->getDefaultControlPreset()->add(mapping);
        // The definition gets a file of its own before the machine with an instance of it is
        // written.
        EXPECT_TRUE(QvObjectSerializer(definition.getObject())
                        .save(folder.directory().file("levers.qvobject").toNativePath(), 0));
        auto const machine = TestContent::makeBox("Machine");
        auto const pump = TestContent::makePump("Pump");
        // Links can be made on an instance only, so the machine gets an instance and not the
        // definition.
        QvSmartInterface<ControlInterface> const instance(definition.getObject()->instantiate());
        // The order counts: start() finds the levers as the extension at index 1, after the pump.
        machine->add(pump.get());
        machine->add(instance.getExtension());
        instance->link("speed", &TestContent::pumpOf(pump.get()).speed);
        instance->link("flow", &TestContent::pumpOf(pump.get()).flow);
        EXPECT_TRUE(QvObjectSerializer(machine.get()).save(machineFile(), 0));
        start();
    }

    std::string dataStore() const { return links.directory().file("data store").toNativePath(); }

    std::string machineFile() const { return folder.directory().file("machine.qvobject").toNativePath(); }

    // Builds a new application and reads the machine from its file again. What was not saved is
    // gone, apart from objects that a test still holds. References into the former machine or
    // joystick no longer show what the new ones do.
    void start()
    {
        application.reset();
        application.emplace();
        (*application)->setDataStorePath(dataStore());
        // The engine has to be there before the content is added, so that it hears of all of it.
        Qv::QvSmartPtr<QvSimulatorModule> const engine(new QvSimulatorModule);
        (*application)->insertModule(QvSmartInterface<ISimulatorModule>(new Engine(engine.get())));
        QvObjectSerializer file;
        EXPECT_TRUE(file.load(machineFile(), 0));
        machine = file.getObject();
        levers = machine->getExtension(1);
        pump = machine->findExtensionByName("Pump", false);
        (*application)->add(machine.get());
        // A new object each time. A mapping knows it again by the device id, which follows from
        // the name given here.
        joystick = makeJoystick("1");
        (*application)->add(joystick.getExtension());
        runFrames();
    }

    // Several updates, because a request and what follows from it need not be handled in the same
    // one.
    void runFrames()
    {
        for (int frame = 0; frame < 3; ++frame) {
            (*application)->update();
        }
    }

    ControlPresetsManager& service() { return *(*application)->getApplicationContext().getControlPresetsManager(); }

    // Returns the first preset of that name, or an empty one, so the result can be tested like a
    // flag. Tests that follow the returned pointer have to be sure of the name.
    Preset find(char const* name)
    {
        for (Preset const& preset : service().getControlPresets({})) {
            if (preset->getName() == name) {
                return preset;
            }
        }
        return {};
    }

    // Searches all batches the network has collected, so a test that wants to see a single step
    // needs a fresh network for it.
    static bool hasSent(InMemoryNetwork& network, std::string const& eventName)
    {
        return std::ranges::any_of(network.channel().batches, [&](auto const& batch) {
            return std::ranges::any_of(batch, [&](QvSimEvent const& event) { return event.nameForID() == eventName; });
        });
    }

    /// Makes a preset with one line, from the stick to the pump.
    Preset create(char const* name)
    {
        // Each step needs the frames after the one before: find() needs the finished preset, and
        // the line needs the finished mapping. Without them the results used here would be empty.
        service().createControlPreset(name);
        runFrames();
        Preset const preset = find(name);
        service().addDeviceMapping(preset, "", levers, joystick, true);
        runFrames();
        // The last two arguments are a shift button and a transfer function; without them the
        // value of the stick arrives unchanged.
        service().addMappingData(preset->getDeviceMappings()[0], &axis(), levers->getInput("speed"), nullptr, nullptr);
        runFrames();
        return preset;
    }

    void setMode(eApplicationMode mode)
    {
        (*application)->setApplicationMode(mode);
        for (int steps = 0; steps < 3; ++steps) { // The processes agree on the change.
            runFrames();
        }
        EXPECT_EQ((*application)->getApplicationMode(), mode);
    }

    // Asks the current joystick on each call, because tests and start() replace it. A stored
    // reference would stay with the former device.
    QvData::FieldBase& axis() { return joystick.getExtension()->getOutput("Axis"); }

    double speed() { return TestContent::pumpOf(pump.get()).speed.getValue(); }

    // The store names a file after its preset, so a test can look for the file of a name that
    // should be gone.
    QvPlatform::File fileOf(char const* preset)
    {
        return folder.directory().directory("ControlPresets").file(std::string(preset) + ".qvpreset");
    }

    // The folders are declared before the application and so are destroyed after it, which keeps
    // the data store in place until the application has ended.
    TemporaryFolder folder;
    TemporaryFolder links;
    std::optional<TestApplication> application;
    Qv::QvSmartPtr<QvObject> machine;
    Qv::QvSmartPtr<QvExtension> pump;
    QvSmartInterface<ControlInterface> levers;
    QvSmartInterface<IDevice> joystick;
};

} // namespace

TEST_F(ControlPresetModuleTest, letsADeviceDriveTheMachineAsSoonAsItIsThere)
{
    Preset const preset = create("Mine");
    Mapping const mapping = preset->getDeviceMappings()[0];
    // The name that create() passes is empty, so the manager has supplied this one.
    EXPECT_EQ(mapping->getName(), "New Mapping");
    EXPECT_TRUE(mapping->m_connected.getValue());
    // No frame runs between these two lines: the value has to pass through the connection at once.
    axis().setValue(0.5);
    EXPECT_EQ(speed(), 0.5);

    (*application)->remove(joystick.getExtension());
    runFrames();
    EXPECT_FALSE(mapping->m_connected.getValue());
    // A different object with the same name. The mapping has to take it for the device that left.
    joystick = makeJoystick("1");
    (*application)->add(joystick.getExtension());
    runFrames();
    axis().setValue(0.75);
    EXPECT_EQ(speed(), 0.75);
}

TEST_F(ControlPresetModuleTest, leavesTheMachineToWhoeverHoldsALeverWhenAnotherStickComes)
{
    create("Mine");
    axis().setValue(0.5);
    (*application)->add(makeJoystick("spare").getExtension()); // of the default preset, which is mapped first
    // The new stick is at rest. Connecting it must not write its 0 over the 0.5 that is held on
    // the other one.
    runFrames();
    EXPECT_EQ(speed(), 0.5);
}

TEST_F(ControlPresetModuleTest, letsNoLeverDriveTheMachineWhileARecordingIsShown)
{
    Mapping const mapping = create("Mine")->getDeviceMappings()[0];
    QvData::FieldBase& force = joystick.getExtension()->getInput("Force");
    // The opposite direction: the flow of the pump drives the force of the stick.
    service().addMappingData(mapping, levers->getOutput("flow"), &force, nullptr, nullptr);
    axis().setValue(0.5);
    setMode(eApplicationMode::kPlayback);
    // During playback the stick no longer reaches the pump, which keeps 0.5, while the flow still
    // reaches the stick.
    axis().setValue(0.25);
    TestContent::pumpOf(pump.get()).flow = 7.0;
    EXPECT_EQ(speed(), 0.5);
    EXPECT_EQ(force.toReal(), 7.0);
    setMode(eApplicationMode::kSimulating);
    // Nobody has moved the stick since playback ended, so the manager itself must bring the pump
    // up to the held 0.25.
    EXPECT_EQ(speed(), 0.25) << "the lever is still held";
}

TEST_F(ControlPresetModuleTest, mapsAgainWhatComesBack)
{
    Preset const preset = create("Mine");
    Mapping const mapping = preset->getDeviceMappings()[0];
    // The preset is found in two ways, as one of several and as the preferred one, and both have
    // to survive the same removals.
    for (bool const isPreferred : {false, true}) {
        service().setPreferredControlPreset(levers, isPreferred ? preset : Preset());
        runFrames();
        // Takes away each of the three parties in turn: the device, the machine and the preset.
        // The mapping must be cut each time and made again when the party returns.
        for (QvExtension* const extension :
            std::initializer_list<QvExtension*>{joystick.getExtension(), machine.get(), preset.getExtension()}) {
            (*application)->remove(extension);
            runFrames();
            EXPECT_FALSE(mapping->m_connected.getValue());
            (*application)->add(extension);
            runFrames();
            EXPECT_TRUE(mapping->m_connected.getValue()) << extension->getName() << isPreferred;
        }
        (*application)->remove(preset.getExtension());
        (*application)->remove(machine.get());
        (*application)->add(preset.getExtension());
        // The preset is back but its machine is not, so there is nothing to connect to yet.
        runFrames();
        EXPECT_FALSE(mapping->m_connected.getValue());
        (*application)->add(machine.get());
        runFrames();
        EXPECT_TRUE(mapping->m_connected.getValue()) << isPreferred;
    }
}

TEST_F(ControlPresetModuleTest, takesNoHeldLeverForOneAtRest)
{
    Preset const preset = create("Mine");
    QvData::FieldBase& shift = joystick.getExtension()->getOutput("Shift");
    axis().setValue(0.5);
    // Adds a shift button to a line whose stick is held. The button is not pressed, so the pump
    // must drop from 0.5 to 0; once it is pressed, the held 0.5 comes through without a move of
    // the stick.
    service().updateMappingData(preset->getDeviceMappings()[0], 0, &axis(), levers->getInput("speed"), &shift, nullptr);
    runFrames();
    EXPECT_EQ(speed(), 0);
    shift.setValue(true);
    EXPECT_EQ(speed(), 0.5);
}

TEST_F(ControlPresetModuleTest, mapsAPreferredPresetThatWasEditedWhileNobodyHadTheLevers)
{
    Preset const preset = create("Mine");
    service().setPreferredControlPreset(levers, preset);
    auto const driver = make<QvRole>("Driver");
    auto const seat = make<QvSeat>("Seat");
    // Moves the levers into a role. As long as no seat has that role, nobody has the levers.
    driver->add(levers);
    machine->add(driver);
    (*application)->add(seat);
    auto const second = makeJoystick("2");
    (*application)->add(second.getExtension());
    runFrames();
    // Edits the preferred preset in that time. The mapping of the first stick must still be
    // connected when the seat takes the role.
    service().addDeviceMapping(preset, "", levers, second, true);
    runFrames();
    QvRoleSeat::applyRole(driver.get(), seat.get());
    runFrames();
    axis().setValue(0.5);
    EXPECT_EQ(speed(), 0.5);
}

/// The role brings the default preset of the levers once for each seat.
TEST_F(ControlPresetModuleTest, followsALeverThatIsHeldWhenTwoSeatsTakeTheRole)
{
    auto const driver = make<QvRole>("Driver");
    driver->add(levers);
    machine->add(driver);
    auto const spare = makeJoystick("spare");
    (*application)->add(spare.getExtension());
    auto const seats = {make<QvSeat>("Left"), make<QvSeat>("Right")};
    for (auto const& seat : seats) {
        (*application)->add(seat);
    }
    runFrames();
    // The stick is held before anybody has the role, so the pump stays at 0.
    spare.getExtension()->getOutput("Axis").setValue(0.5);
    EXPECT_EQ(speed(), 0);
    for (auto const& seat : seats) {
        EXPECT_TRUE(QvRoleSeat::applyRole(driver.get(), seat.get()));
    }
    runFrames();
    // The stick has not been moved since, so the held value must have been passed on when the role
    // was applied, in spite of the second copy.
    EXPECT_EQ(speed(), 0.5);
}

TEST_F(ControlPresetModuleTest, connectsEveryMappingWhateverHappensToTheFirst)
{
    Preset const preset = create("Mine");
    // A second mapping for the same stick, without lines. The check at the end covers both.
    service().addDeviceMapping(preset, "", levers, joystick, true);
    runFrames();
    (*application)->remove(joystick.getExtension());
    joystick = makeJoystick("1");
    // Held before the application knows the device, so connecting the first mapping changes the
    // pump.
    axis().setValue(0.5);
    // Logs an error in the middle of that change. The second mapping must be connected all the
    // same.
    auto const observer =
        TestContent::pumpOf(pump.get()).speed.addObserver([](double) { Qv::LogError("The pump is broken."); });
    (*application)->add(joystick.getExtension());
    runFrames();
    EXPECT_EQ(speed(), 0.5);
    for (Mapping const& mapping : preset->getDeviceMappings()) {
        EXPECT_TRUE(mapping->m_connected.getValue());
    }
}

TEST_F(ControlPresetModuleTest, usesTheDefaultPresetUntilAnotherIsPreferred)
{
    auto const spare = makeJoystick("spare");
    (*application)->add(spare.getExtension());
    runFrames();
    QvData::FieldBase& spareAxis = spare.getExtension()->getOutput("Axis");
    spareAxis.setValue(0.5);
    EXPECT_EQ(speed(), 0.5);

    Preset const preset = create("Mine");
    // Saved so that the next run has the preset to which the preference refers.
    service().saveControlPresetToDataStore(preset);
    service().setPreferredControlPreset(levers, preset);
    runFrames();
    start();
    axis().setValue(0.75);
    EXPECT_EQ(speed(), 0.75);
    (*application)->add(makeJoystick("spare").getExtension());
    // After the restart another spare stick turns up. The default preset could use it, but the
    // preferred one keeps the pump at 0.75.
    runFrames();
    EXPECT_EQ(speed(), 0.75);
}

TEST_F(ControlPresetModuleTest, keepsThePresetOfWhoeverHasTheLevers)
{
    auto const spare = makeJoystick("spare");
    (*application)->add(spare.getExtension());
    Preset const preset = create("Mine");
    // The default preset drives the pump at this time, so the preference alone must not take the
    // levers from it.
    service().setPreferredControlPreset(levers, preset);
    runFrames();
    QvData::FieldBase& spareAxis = spare.getExtension()->getOutput("Axis");
    create("Others"); // has the presets mapped anew
    spareAxis.setValue(0.25);
    EXPECT_EQ(speed(), 0.25) << "the default preset";

    (*application)->remove(machine.get());
    (*application)->add(machine.get());
    // The machine has left and come back, which is when the preference takes effect: 0.5 from the
    // first stick counts and 0.75 from the spare one does not.
    runFrames();
    axis().setValue(0.5);
    spareAxis.setValue(0.75);
    EXPECT_EQ(speed(), 0.5) << "the preferred preset alone";

    // Without a preference the default preset takes over, and this time the machine need not leave
    // first.
    service().setPreferredControlPreset(levers, {});
    runFrames();
    spareAxis.setValue(0.25);
    EXPECT_EQ(speed(), 0.25);
}

/// A master that starts while an operator has the levers hears of his preset before the machine comes.
TEST_F(ControlPresetModuleTest, keepsThePresetOfWhoeverHadTheLeversBeforeTheMasterStarted)
{
    Preset const held = create("Mine");
    Preset const preferred = create("Others");
    (*application)->remove(machine.get());
    // The machine has to be gone before the message arrives, so that the message is about levers
    // that are not there yet.
    runFrames();
    EventData greeting;
    // Written in the order in which the event is read. The last two pairs of flag and id name the
    // preferred preset and then the one in use, and the test depends on their being different.
    greeting << std::uint32_t(0) << false << levers->getControlID() << machine->getName() << preferred->getName()
             << true << preferred.getExtension()->getContentID() << true << held.getExtension()->getContentID();
    // Handled during the call, so the knowledge is there before the machine is added.
    EventManagerInternal::sendEventLocallyImmediately(ControlPresetEvents::kPreferenceEvent, greeting);

    auto const driver = make<QvRole>("Driver");
    driver->add(levers);
    machine->add(driver);
    auto const seat = make<QvSeat>("Cabin");
    (*application)->add(seat);
    (*application)->add(machine.get());
    runFrames();
    // The first pass expects the preset from the message to stay in use, the second one the
    // preferred preset, because clearSeat() has ended the first use in between.
    for (Preset const& expected : {held, preferred}) { // The next operator gets what is preferred.
        EXPECT_TRUE(QvRoleSeat::applyRole(driver.get(), seat.get()));
        runFrames();
        for (Preset const& preset : {held, preferred}) {
            // Exactly one of the two presets may be connected, so both are checked in each pass.
            EXPECT_EQ(preset->getDeviceMappings()[0]->m_connected.getValue(), preset == expected)
                << preset->getName() << " in place of " << expected->getName();
        }
        QvRoleSeat::clearSeat(seat.get());
        runFrames();
    }
}

TEST_F(ControlPresetModuleTest, changesAtOnceWhatDrivesAMachineThatNobodyHas)
{
    Preset const former = create("Mine");
    service().setPreferredControlPreset(levers, former);
    (*application)->remove(machine.get());
    (*application)->add(machine.get());
    // The machine has come back, so the preference for the former preset is in effect.
    runFrames();
    // Leaves the former preset without a mapping. The new preference must then take effect without
    // the machine being removed and added again.
    service().removeDeviceMapping(former->getDeviceMappings()[0]);
    Preset const preset = create("Others");
    service().setPreferredControlPreset(levers, preset);
    runFrames();
    axis().setValue(0.5);
    EXPECT_EQ(speed(), 0.5);

    Mapping const mapping = preset->getDeviceMappings()[0];
    // The id fits no levers now, so the connection is cut and the pump keeps 0.5 while the stick
    // goes to 0.75.
    mapping->m_controlID = "another machine";
    runFrames();
    axis().setValue(0.75);
    EXPECT_EQ(speed(), 0.5);
    // Puts the id of the levers back. The pump takes up the held 0.75 without another move of the
    // stick.
    service().updateDeviceMapping(mapping, levers, joystick, false);
    runFrames();
    EXPECT_EQ(speed(), 0.75);
}

TEST_F(ControlPresetModuleTest, tellsDefaultPresetsOfOneNameApart)
{
    // The clone brings a default preset with the same name, so a preference that were stored by
    // name alone would fit both.
    Qv::QvSmartPtr<QvExtension> const second(machine->clone());
    second->setName("Second");
    QvSmartInterface<ControlInterface> const secondLevers(second->toObject()->getExtension(1));
    Preset const own = secondLevers->getDefaultControlPreset();
    ASSERT_EQ(own->getName(), levers->getDefaultControlPreset()->getName());
    // The cloned mapping is pointed at the levers of the clone, so that the preset is one for
    // them.
    own->getDeviceMappings()[0]->m_controlID = secondLevers->getControlID();
    (*application)->add(second.get());
    runFrames();
    EXPECT_TRUE(service().setPreferredControlPreset(secondLevers, own));
    runFrames();

    // The second machine is held by the test and outlives the application. It is added to the next
    // one as the same object, so its preset can be compared by identity.
    start();
    (*application)->add(second.get());
    runFrames();
    EXPECT_EQ(service().getPreferredControlPreset(secondLevers), own);
}

TEST_F(ControlPresetModuleTest, logsOnceWhichPresetDrivesAMachine)
{
    Preset const preset = create("Mine");
    service().addDeviceMapping(preset, "", levers, joystick, true);
    service().setPreferredControlPreset(levers, preset);
    runFrames();
    // Recording starts after the first mapping. The two mappings of the preset and the two
    // removals and returns below may add one such message in all.
    RecordedLog const log;
    for (QvExtension* const extension : std::initializer_list<QvExtension*>{machine.get(), joystick.getExtension()}) {
        (*application)->remove(extension);
        runFrames();
        (*application)->add(extension);
        runFrames();
    }
    auto const messages = log.messages();
    EXPECT_EQ(std::count_if(messages.begin(), messages.end(),
                  [](auto const& message) {
                      return message.text.find("mapped to preferred ControlPreset Mine") != std::string::npos;
                  }),
        1);
}

TEST_F(ControlPresetModuleTest, findsThePreferredPresetInTheNextRun)
{
    Preset const preset = create("Mine");
    // The file gets the name "Mine", while the preset is called "Ours" when it becomes preferred.
    // The preference has to lead to the saved preset in spite of the newer name.
    EXPECT_TRUE(service().saveControlPresetToDataStore(preset));
    runFrames();
    service().renameControlPreset(preset, "Ours"); // which nobody saves
    runFrames();
    EXPECT_TRUE(service().setPreferredControlPreset(levers, preset));
    runFrames();
    EXPECT_EQ(service().getPreferredControlPreset(levers), preset);
    EXPECT_TRUE(fileOf("Mine").exists());

    start();
    ASSERT_TRUE(service().getPreferredControlPreset(levers));
    // The new name was not saved, so the next run has the old one.
    EXPECT_EQ(service().getPreferredControlPreset(levers)->getName(), "Mine");
    axis().setValue(0.5);
    EXPECT_EQ(speed(), 0.5);

    // Taking the preference away is remembered as well: the run after this one must find none.
    EXPECT_TRUE(service().setPreferredControlPreset(levers, {}));
    runFrames();
    start();
    EXPECT_FALSE(service().getPreferredControlPreset(levers));
}

TEST_F(ControlPresetModuleTest, findsARenamedPresetForEveryMachineThatPrefersIt)
{
    Preset const preset = create("Mine");
    Qv::QvSmartPtr<QvExtension> const second(machine->clone());
    second->setName("Second");
    QvSmartInterface<ControlInterface> const secondLevers(second->toObject()->getExtension(1));
    (*application)->add(second.get());
    // Gives the preset a mapping for the second machine too, so that both can prefer it.
    service().addDeviceMapping(preset, "", secondLevers, joystick, true);
    service().setPreferredControlPreset(levers, preset);
    runFrames();
    service().setPreferredControlPreset(secondLevers, preset);
    runFrames();
    // Both preferences exist before the new name is saved. Saving has to carry over each of them,
    // not just that of the first machine.
    service().renameControlPreset(preset, "Ours");
    runFrames();
    service().saveControlPresetToDataStore(preset);
    runFrames();

    start();
    (*application)->add(second.get());
    runFrames();
    ASSERT_TRUE(find("Ours"));
    EXPECT_EQ(service().getPreferredControlPreset(levers), find("Ours"));
    EXPECT_EQ(service().getPreferredControlPreset(secondLevers), find("Ours"));
}

TEST_F(ControlPresetModuleTest, hasACopiedFileForAnotherPreset)
{
    Preset const preset = create("Mine");
    service().saveControlPresetToDataStore(preset);
    service().setPreferredControlPreset(levers, preset);
    runFrames();
    std::string const received = folder.directory().file("Received.qvpreset").toNativePath();
    // The first copy lies among the stored presets and is read at the start; the second lies
    // outside and is loaded by hand. Both files have the same content as "Mine".
    for (std::string const& copy : {fileOf("Backup of Mine").toNativePath(), received}) {
        std::filesystem::copy_file(fileOf("Mine").toNativePath(), copy);
    }
    start();
    // The copy goes by the name of its file, and the preference stays with the original.
    EXPECT_TRUE(find("Backup of Mine"));
    ASSERT_TRUE(find("Mine"));
    EXPECT_EQ(service().getPreferredControlPreset(levers), find("Mine"));
    std::size_t const count = service().getControlPresets({}).size();
    // Loading the same file again must not add it again: the count is one higher after the first
    // pass and the same after the second.
    for (int i = 0; i < 2; ++i) {
        service().loadControlPreset(received);
        runFrames();
        EXPECT_EQ(service().getControlPresets({}).size(), count + 1);
    }
}

TEST_F(ControlPresetModuleTest, hasThePresetsOfTheDataStoreUnderEverySetup)
{
    Preset const preset = create("Mine");
    service().saveControlPresetToDataStore(preset);
    service().setPreferredControlPreset(levers, preset);
    runFrames();
    (*application)->_reset();
    (*application)->add(machine.get());
    (*application)->add(joystick.getExtension());
    // The reset has cleared the content, and the test has put back the machine and the stick but
    // not the preset. The manager has to bring that back from the data store by itself.
    runFrames();
    EXPECT_TRUE(find("Mine"));
    EXPECT_EQ(service().getPreferredControlPreset(levers), find("Mine"));
}

TEST_F(ControlPresetModuleTest, keepsOneFileForEachPreset)
{
    Preset const preset = create("Mine");
    service().saveControlPresetToDataStore(preset);
    service().setPreferredControlPreset(levers, preset);
    runFrames();

    // A new name takes the file and the preference along.
    service().renameControlPreset(preset, "Ours");
    runFrames();
    service().saveControlPresetToDataStore(preset);
    runFrames();
    // Saving under the new name leaves no second file behind.
    EXPECT_FALSE(fileOf("Mine").exists());
    EXPECT_TRUE(fileOf("Ours").exists());

    // A copy does not overwrite the file of another preset.
    service().duplicateControlPreset(preset, "Copy");
    runFrames();
    Preset const copy = find("Copy");
    ASSERT_TRUE(copy);
    // Another file takes the place that the copy would use. Saving has to fail and leave it alone.
    std::ofstream(fileOf("Copy").toNativePath()) << "another preset";
    std::vector<bool> saved;
    auto const listener =
        (*application)
            ->getApplicationContext()
            .getEventManager()
            ->registerListener(ControlPresetsManager::kSaveControlPresetResult, [&](EventData const& data) {
                std::string name;
                std::string file;
                bool isSaved = false;
                // Read in the order in which the result was written: name, file, success.
                data >> name >> file >> isSaved;
                saved.push_back(isSaved);
            });
    service().saveControlPresetToDataStore(copy);
    runFrames();
    // One answer for one request, and it reports the failure.
    EXPECT_THAT(saved, ElementsAre(false));

    // Stored presets leave with their file only.
    service().renameControlPreset(preset, "Theirs");
    // With false the file is to be kept, and then the stored preset stays as well, along with its
    // preference.
    service().removeControlPreset(preset, false);
    runFrames();
    EXPECT_TRUE(find("Theirs"));
    EXPECT_EQ(service().getPreferredControlPreset(levers), preset);
    // With true the preset, its preference and its file go together. The file is still called
    // "Ours", because the name "Theirs" was not saved.
    service().removeControlPreset(preset, true);
    runFrames();
    EXPECT_FALSE(find("Theirs"));
    EXPECT_FALSE(service().getPreferredControlPreset(levers));
    EXPECT_FALSE(fileOf("Ours").exists());

    // The next run reads the folder anew, so this would show a file or an entry that was left
    // behind.
    start();
    EXPECT_FALSE(find("Ours"));
}

TEST_F(ControlPresetModuleTest, exportsCopies)
{
    std::string const exported = folder.directory().file("Exported.qvpreset").toNativePath();
    Preset const preset = create("Mine");
    service().saveControlPresetToDataStore(preset);
    service().saveControlPresetToFile(preset, exported);
    // Exports onto the file that the preset is stored in, which must not break the tie between
    // them.
    service().saveControlPresetToFile(preset, fileOf("Mine").toNativePath());
    runFrames();
    // The preset still belongs to its file in the store and not to the one exported last.
    EXPECT_EQ(preset.getObject()->getDefinitionFileName(), fileOf("Mine").toNativePath());
    service().removeControlPreset(preset, true);
    runFrames();
    EXPECT_FALSE(fileOf("Mine").exists());
    // The export is independent of the stored file, so it brings back the preset with its one
    // mapping after the removal.
    service().loadControlPreset(exported);
    runFrames();
    ASSERT_TRUE(find("Mine"));
    EXPECT_EQ(find("Mine")->getDeviceMappings().size(), 1u);

    // The default preset stays in the machine: only copies of it are written to files.
    Preset const own = levers->getDefaultControlPreset();
    // Saves under two names in turn. The preset itself gets no file name either time, yet the
    // second save has to replace the first copy, so "Own" is gone at the end.
    for (int i = 0; i < 2; ++i) {
        own->setName(i == 0 ? "Own" : "Still own");
        service().saveControlPresetToDataStore(own);
        service().saveControlPresetToFile(own, exported + "2");
        runFrames();
        EXPECT_TRUE(fileOf(own->getName().c_str()).exists());
        EXPECT_TRUE(own.getObject()->getDefinitionFileName().empty());
    }
    EXPECT_FALSE(fileOf("Own").exists());
}

TEST_F(ControlPresetModuleTest, tellsADefaultPresetFromItsCopyInTheDataStore)
{
    auto const controls = make<ControlInterface>("Controls");
    controls->createDefaultControlPreset();
    Preset const own = controls->getDefaultControlPreset();
    own->setName("Own");
    (*application)->add(controls.getExtension());
    service().saveControlPresetToDataStore(own);
    runFrames();
    (*application)->remove(controls.getExtension());
    // The next run reads the copy from the store while controls still holds the original, so both
    // exist side by side.
    start();
    EXPECT_TRUE(find("Own"));
    // Other processes know content by its raw id.
    auto const id = own.getExtension()->getContentID().getRawIDAsWords();
    // The copy must have another raw id than the original; with the same one this search would
    // find two.
    EXPECT_EQ(QvContentRegistry::getExtensionsFromRawID(id).size(), 1u);
}

TEST_F(ControlPresetModuleTest, goesOnAsIfNothingWasSaved)
{
    struct Listener : QvContentDispatcher::Listener
    {
        void onExtensionAdded(QvExtension*) override { ++changes; }

        void onExtensionRemoved(QvExtension*) override { ++changes; }

        int changes = 0;
    };
    Preset preset = create("Mine");
    axis().setValue(0.5);
    Qv::QvSmartPtr<Listener> const listener(new Listener);
    (*application)->getContentDispatcher()->registerListener(listener.get());
    // Counting starts here, so what was reported during the registration does not matter.
    listener->changes = 0;
    EXPECT_TRUE(QvObjectSerializer(machine.get()).save(machineFile(), 0));
    service().saveControlPresetToDataStore(preset);
    runFrames();
    // Saving must not take content out of the application for a moment and put it back, as that
    // would cut the connections.
    EXPECT_EQ(listener->changes, 0);
    (*application)->getContentDispatcher()->unregisterListener(listener.get());

    // What the connections need is no part of the file.
    application.reset();
    // Lets go of the last preset held here, so that what follows is read from the file alone.
    preset = {};
    QvObjectSerializer file;
    ASSERT_TRUE(file.load(fileOf("Mine").toNativePath(), 0));
    Mapping const mapping = Preset(file.getObject())->getDeviceMappings()[0];
    // The mapping was connected when it was saved, but that is a matter of the running application
    // and not of the file.
    EXPECT_FALSE(mapping->m_connected.getValue());
    EXPECT_EQ(mapping->getProxy()->getInputContainer()->size(), 1u);
    EXPECT_EQ(mapping->getProxy()->getOutputContainer()->size(), 1u);
}

TEST_F(ControlPresetModuleTest, editsTheLinesOfAMapping)
{
    Mapping const mapping = create("Mine")->getDeviceMappings()[0];
    // Taken before the first edit, with the single line from the stick to the pump.
    auto const before = service().getMappingDataRestorePoint(mapping);
    std::vector<double> values;
    auto* const module = dynamic_cast<ControlPresetModule*>(&service());
    auto const listener = module->registerMappingDataValueListener(
        mapping, 0, [&](QvData::FieldBase const& value) { values.push_back(value.toReal()); });
    axis().setValue(0.5);
    // The listener hears the current value, 0, when it is registered and each change after that.
    EXPECT_THAT(values, ElementsAre(0, 0.5));

    std::unique_ptr<TransferFunctionData> const doubled(
        TransferFunctionData::createPiecewiseLinearFunction(0, 0, -1, 1, 0, -2, 2));
    EXPECT_TRUE(service().updateMappingData(mapping, 0, &axis(), levers->getInput("speed"), nullptr, doubled.get()));
    runFrames();
    axis().setValue(0.25);
    EXPECT_EQ(speed(), 0.5);

    EXPECT_TRUE(service().removeMappingData(mapping, 0));
    runFrames();
    EXPECT_TRUE(mapping->m_data.empty());
    EXPECT_TRUE(service().restoreMappingData(mapping, before));
    // A restore point is used up by the first call, so the line is not put back twice.
    EXPECT_FALSE(service().restoreMappingData(mapping, before)) << "it restores once";
    runFrames();
    // The original line is back without the function: 0.75 arrives as 0.75.
    axis().setValue(0.75);
    EXPECT_EQ(speed(), 0.75);
}

TEST_F(ControlPresetModuleTest, letsAMappingOntoNothingDriveNothing)
{
    Mapping const mapping = create("Mine")->getDeviceMappings()[0];
    axis().setValue(0.5);
    // Neither levers nor a device: the pump stays at 0.5 whatever the stick does.
    EXPECT_TRUE(service().map(mapping, {}, {}));
    runFrames();
    axis().setValue(0.75);
    EXPECT_EQ(speed(), 0.5);
    // Mapping back makes the stick work without a new line, so the lines have outlasted the time
    // in between.
    EXPECT_TRUE(service().map(mapping, levers, joystick));
    runFrames();
    axis().setValue(0.25);
    EXPECT_EQ(speed(), 0.25);
}

TEST_F(ControlPresetModuleTest, answersAnyThreadWhilePresetsAreEdited)
{
    Preset const preset = create("Mine");
    Mapping const mapping = preset->getDeviceMappings()[0];
    // Shared by both threads, therefore atomic. It ends the loop of the panel thread.
    std::atomic<bool> isOver = false;
    // This thread asks questions until the end but edits in the first 100 rounds only. The main
    // thread changes the preset and renames the machine meanwhile.
    std::thread panel([&] {
        for (int edits = 0; !isOver; ++edits) {
            for (Preset const& listed : service().getControlPresets(levers)) {
                service().canSetControlPresetAsPreferred(levers, listed);
            }
            service().getPreferredControlPreset(levers);
            if (edits < 100) {
                // Each round adds a line and goes back to the point before it. The rounds cancel
                // out, and the single original line is left at the end.
                auto const before = service().getMappingDataRestorePoint(mapping);
                service().addMappingData(mapping, &axis(), levers->getInput("speed"), nullptr, nullptr);
                EXPECT_TRUE(service().restoreMappingData(mapping, before));
            }
        }
    });
    auto const isForLevers = [&] { return service().canSetControlPresetAsPreferred(levers, preset); };
    // The control id includes the name of the machine. As "Crane" the machine no longer fits the
    // original mapping, so the preset is not for these levers until the other mapping gets their
    // current id. Without that mapping it is unsuitable again, and it fits once more when the
    // machine is called "Machine".
    for (int i = 0; i < 100; ++i) {
        auto const other = make<DeviceMapping>("Other");
        preset->add(other);
        machine->setName("Crane");
        EXPECT_FALSE(isForLevers());
        other->m_controlID = levers->getControlID();
        EXPECT_TRUE(isForLevers());
        (*application)->update();
        preset->remove(other);
        EXPECT_FALSE(isForLevers());
        machine->setName("Machine");
        EXPECT_TRUE(isForLevers());
    }
    isOver = true;
    // Joined before the frames below and before the locals go out of scope, since the thread uses
    // them by reference.
    panel.join();
    runFrames();
    EXPECT_EQ(mapping->m_data.size(), 1u);
}

TEST_F(ControlPresetModuleTest, forgetsRequestsWhoseContentIsGone)
{
    Preset const preset = create("Mine");
    Mapping const mapping = preset->getDeviceMappings()[0];
    auto source = std::make_unique<QvData::Field<double>>("gone", nullptr);
    service().updateMappingData(mapping, 0, source.get(), levers->getInput("speed"), nullptr, nullptr);
    // The field is gone before the frames in which the request is handled. The request has to be
    // dropped, and the line keeps its former source.
    source.reset();
    runFrames();
    EXPECT_EQ(mapping->m_data[0].m_source.getValue(), "Outputs.Axis");

    EventData request;
    // Names an existing mapping and existing levers, but a device nobody knows. The request must
    // not be carried out in part.
    request << mapping.getExtension()->getContentID() << true << levers.getExtension()->getContentID() << true
            << QvContentID::createUnique();
    EventManagerInternal::sendEventLocallyImmediately(ControlPresetEvents::kMapObjectsEvent, request);
    EXPECT_TRUE(mapping->m_deviceID.isEqual(joystick->m_deviceID));
    service().map(mapping, levers, {});
    service().map(mapping, {}, {});
    runFrames();
    EXPECT_TRUE(mapping->m_deviceID.isEqual(joystick->m_deviceID));
    EXPECT_EQ(mapping->m_controlID.getValue(), levers->getControlID());

    EventData data;
    // An unknown preset is to be removed together with its file; the others have to stay.
    data << QvContentID::createUnique() << true;
    EventManagerInternal::sendEventLocallyImmediately(ControlPresetEvents::kRemoveEvent, data);
    EXPECT_TRUE(find("Mine"));

    service().setPreferredControlPreset(levers, preset);
    runFrames();
    EventData preference;
    // A preference for an unknown preset must not replace or clear the current one.
    preference << levers->getControlID() << machine->getName() << true << QvContentID::createUnique();
    EventManagerInternal::sendEventLocallyImmediately(ControlPresetEvents::kSetPreferredControlPresetEvent, preference);
    EXPECT_EQ(service().getPreferredControlPreset(levers), preset);
}

/// A slave that does not know the others yet may have a data store, too.
TEST_F(ControlPresetModuleTest, leavesRequestsOfOthersToTheDataStoreNode)
{
    // Runs the same messages through a master and then a slave, each in a new application with the
    // same data store.
    for (auto const model : {eCommunicationModel::kMaster, eCommunicationModel::kSlave}) {
        application.reset();
        application.emplace();
        (*application)->setCommunicationModel(model);
        (*application)->setDataStorePath(dataStore());
        InMemoryNetwork network;
        // A request that another process has sent is waiting before the first frame.
        network.channel().incoming.emplace_back(
            ControlPresetEvents::kCreatePresetEvent.getValue(), "another process", (EventData() << "Theirs").data());
        service().createControlPreset("Mine");
        runFrames();
        EXPECT_TRUE(find("Mine"));
        // Both carry out their own request, but the slave leaves the one from the other process
        // alone.
        EXPECT_EQ(find("Theirs").isValid(), model == eCommunicationModel::kMaster);
    }
}

/// Who got the preset from the process that has read it has only the saved names, which are no news.
TEST_F(ControlPresetModuleTest, tellsWhoeverReadsAPresetOnlyWhatWasEdited)
{
    Preset const preset = create("Mine");
    Mapping const mapping = preset->getDeviceMappings()[0];
    std::string const bring =
        QvSimEventID::getName(ExtensionBroadcasterImplementation::kBringExtensionEvent.getValue());
    std::string const rename = QvSimEventID::getName(ControlPresetEvents::kRenamedEvent.getValue());
    // The data that another process would have received for this preset. The hash made from it
    // lets two processes compare their versions without sending them.
    auto const payload =
        (*application)->getApplicationContext().getData()->m_extensionBroadcaster->_getPushData(preset.getExtension());
    auto const [first, second] = QvContentID::Identifier::hash(payload.data(), payload.size());
    // Built once before the edits, so it describes the preset as it was read in each of the cases.
    auto const question =
        (EventData() << preset.getExtension()->getContentID() << 1u << 1u << mapping.getExtension()->getContentID()
                     << first << second << preset->getName() << mapping->getName())
            .data();
    struct
    {
        std::function<void()> edit;
        bool isBrought;
        bool isRenamed;
    } const cases[] = {
        {[] {}, false, false},
        {[&] { mapping->m_enabled = false; }, true, false},
        {[&] { service().renameDeviceMapping(mapping, "Renamed"); }, true, true},
    };
    // The edits add up. After the first one nothing differs and nothing is sent. Then the disabled
    // mapping makes the preset differ, and the new name in the last case adds a rename message to
    // that.
    for (auto const& [edit, isBrought, isRenamed] : cases) {
        edit();
        runFrames();
        // A new network for each case, so that messages of the case before are not counted again.
        InMemoryNetwork network;
        network.channel().incoming.emplace_back(
            ControlPresetEvents::kPresetReadEvent.getValue(), "another process", question);
        runFrames();
        EXPECT_EQ(hasSent(network, bring), isBrought);
        EXPECT_EQ(hasSent(network, rename), isRenamed);
    }
}

/// A master that has just started does not know all presets yet.
TEST_F(ControlPresetModuleTest, saysOnlyOfRemovedPresetsThatTheyAreRemoved)
{
    Preset const removed = create("Mine");
    service().removeControlPreset(removed, true);
    runFrames();
    // One id belongs to a preset that was removed here, the other to none that this process has
    // ever had.
    for (QvContentID const& id : {removed.getExtension()->getContentID(), QvContentID::createFromWords(1, 2)}) {
        InMemoryNetwork network;
        network.channel().incoming.emplace_back(
            ControlPresetEvents::kRenamedEvent.getValue(), "another process", (EventData() << id << "Ours").data());
        runFrames();
        // Only the removed one gets an answer. For the unknown id the process must stay silent,
        // because the preset may exist elsewhere.
        EXPECT_EQ(hasSent(network, "Crossed Requests: What Holds"), id == removed.getExtension()->getContentID());
    }
}

TEST_F(ControlPresetModuleTest, takesWhatIsWholeOfATableOfPreferredPresets)
{
    Preset const preset = create("Mine");
    service().saveControlPresetToDataStore(preset);
    service().setPreferredControlPreset(levers, preset);
    runFrames();
    auto const path = folder.directory().file("ControlPresets/PreferredControlPresets").toNativePath();
    std::ifstream stream(path, std::ios::binary);
    std::string const whole(std::istreambuf_iterator<char>(stream), {});
    // Keeps the entries but puts a huge number in bytes 4 to 7. The real entry must still be read,
    // and the number must not be relied on.
    std::string const lyingCount = whole.substr(0, 4) + "\xff\xff\xff\x7f" + whole.substr(8);
    // Changes the first byte only; the whole table is then left aside.
    std::string const otherVersion = "\x01" + whole.substr(1);
    struct
    {
        std::string bytes;
        bool isPreferred;
    } const cases[] = {
        {whole, true},
        {lyingCount, true},
        {otherVersion, false},
        {whole.substr(0, whole.size() - 1), false},
        {"", false},
    };
    for (auto const& [bytes, isPreferred] : cases) {
        // The stream is a temporary that closes at the end of this statement, so the bytes are in
        // the file before start() reads it.
        std::ofstream(path, std::ios::binary) << bytes;
        start();
        EXPECT_EQ(service().getPreferredControlPreset(levers).isValid(), isPreferred) << bytes.size();
    }
}

TEST_F(ControlPresetModuleTest, replicatesDevicesWhileTheyAreCalibrated)
{
    std::atomic<bool> isEnabled = false;
    std::thread observer([&] {
        // Loops until this thread has seen the calibration enabled, which may be before or after
        // the main thread says so.
        for (bool isSeen = false; !isSeen;) {
            // Read before the question is asked. In the other order the flag could be set between
            // the two reads, and a correct answer of false would look wrong.
            bool const isExpected = isEnabled;
            isSeen = service().isDeviceCalibrationEnabled();
            ASSERT_TRUE(isSeen || !isExpected);
        }
    });
    EXPECT_TRUE(service().activateDeviceCalibration());
    runFrames();
    EXPECT_TRUE(service().isDeviceCalibrationEnabled());
    // Set once the main thread has seen the calibration enabled; from here on a different answer
    // to the observer is an error.
    isEnabled = true;
    // Waits for the observer before the calibration is switched off, as its loop might otherwise
    // miss that time and not end.
    observer.join();
    EXPECT_TRUE(service().deactivateDeviceCalibration());
    runFrames();
    EXPECT_FALSE(service().isDeviceCalibrationEnabled());
}
