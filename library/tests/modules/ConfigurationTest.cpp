/*
 * Tests what a configuration does for its user: it records edits, undoes and reapplies them, gives
 * references up and takes them back, and refuses what is not permitted. The fixture puts a pump
 * and the configuration Night into the application; the tests add references, switch with
 * activate() and read the pump's fields. Edits made in editing mode while Night is active become
 * part of it, and switching it off brings the former values back. Refusals arrive as
 * ConfigurationErrors, whose texts are compared word for word.
 */
#include "ConfiguredApplication.h"

#include <stdexcept>
#include <string>

using QvContent::ConfigurationErrors;
using QvSim::eApplicationMode;

namespace {

class ConfigurationTest : public ConfiguredApplication
{
protected:
    // Lists the references in their order, each name followed by a space and "-" standing for a
    // missing extension, so a comparison such as "Pump Other Third " also checks the positions.
    std::string referenceNames() const
    {
        std::string names;
        for (auto const* const reference : m_night->getExtensionConfigurations().items()) {
            QvSim::QvExtension const* const extension = reference->getExtensionField().getValue();
            names += (extension ? extension->getName() : "-") + " ";
        }
        return names;
    }

    Pump m_pump = makePump("Pump");
    Configuration m_night = makeConfiguration("Night");
};

} // namespace

TEST_F(ConfigurationTest, RecordsWhatTheUserChangesWhileItIsActive)
{
    m_pump->speed = 1;
    m_pump->size = 10;
    m_night->addReference(m_pump.extension, Action::kModify);
    activate(m_night);
    EXPECT_TRUE(m_night.isActivated());
    // Nothing has been recorded yet, so the activation leaves the pump as it was.
    EXPECT_EQ(m_pump.speed(), 1);
    m_pump->speed = 2;
    // Of several edits the last one counts: the next activation gives 3, not 2.
    m_pump->speed = 3;
    m_pump->size = 20;
    m_pump->flow = 5;
    m_application->update();
    activate(m_night, false);
    EXPECT_FALSE(m_night.isActivated());
    EXPECT_EQ(m_pump.speed(), 1);
    EXPECT_EQ(m_pump->size.getValue(), 10);
    // The edit of flow is not undone, unlike those of speed and size, so it does not belong to
    // what the configuration records.
    EXPECT_EQ(m_pump->flow.getValue(), 5);
    activate(m_night);
    EXPECT_EQ(m_pump.speed(), 3);
    EXPECT_EQ(m_pump->size.getValue(), 20);
    // Removing an active configuration undoes its changes just as switching it off does.
    m_application->remove(m_night);
    EXPECT_EQ(m_pump.speed(), 1);
}

/// A later version of a plug-in may call them otherwise.
TEST_F(ConfigurationTest, TellsOfFieldsThatItDoesNotFindAnyMore)
{
    // A parameter added at run time can be given another id below.
    QvData::FieldBase& power =
        *m_pump.extension->addParameter("power", QvData::Types::kDoubleType, QvSim::QvExtension::kLastIndex);
    m_night->addReference(m_pump.extension, Action::kModify);
    activate(m_night);
    m_pump->speed = 5;
    power.setValue(50.0);
    m_application->update();
    activate(m_night, false);
    // Renamed while the configuration is off, so the next activation looks for the recorded
    // "power" in vain. The speed must get its 5 all the same, and the missing field is told as one
    // error on the configuration's extension.
    power.setID("torque");
    activate(m_night);
    EXPECT_EQ(m_pump.speed(), 5);
    ASSERT_EQ(m_night.extension->getErrorCount(), 1u);
    EXPECT_EQ(m_night.extension->getError(0), QvContent::ConfigurationError::kMissingFields);

    activate(m_night, false);
    // Once the field is found under its old id again, the next activation clears the error.
    power.setID("power");
    activate(m_night);
    EXPECT_EQ(m_night.extension->getErrorCount(), 0u);
}

TEST_F(ConfigurationTest, RecordsNothingOutsideEditingMode)
{
    record(m_night, m_pump, 2);
    activate(m_night);
    m_application->_setApplicationMode(eApplicationMode::kSimulating);
    // Night is active, but the mode is not editing. The 7 must neither survive the deactivation,
    // which gives 0, nor replace the recorded 2.
    m_pump->speed = 7;
    m_application->update();
    m_application->_setApplicationMode(eApplicationMode::kEditing);
    activate(m_night, false);
    EXPECT_EQ(m_pump.speed(), 0);
    activate(m_night);
    EXPECT_EQ(m_pump.speed(), 2);
}

TEST_F(ConfigurationTest, RefusesReferencesThatCannotBe)
{
    Configuration const day = makeConfiguration("Day");
    Configuration const unused = makeUnusedConfiguration("Unused");
    // The box contains Inner, so the cases can refer from a configuration to its own parent.
    auto const box = TestContent::makeBox("Box");
    Configuration const inner = makeUnusedConfiguration("Inner");
    box->add(inner);
    m_application->add(box.get());
    // The first case collides with this reference.
    m_night->addReference(m_pump.extension, Action::kAddOnActivation);

    // The cases run in this order on the same configurations, and accepted references stay.
    // Another configuration, or the box around the configuration itself, may be modified but not
    // added or removed. The last case is accepted although Night refers to the same pump. A null
    // error stands for a reference that is accepted.
    struct
    {
        Configuration const& configuration;
        Qv::QvSmartPtr<QvSim::QvExtension> extension;
        Action action;
        char const* error;
    } const cases[] = {
        {m_night, m_pump.extension, Action::kModify,
            "Error adding extension 'Pump' with action 'Modify' to configuration 'Night' : Extension is in conflict "
            "with action 'Add on activation' in configuration 'Night'.\n"},
        {m_night, day.extension, Action::kRemoveOnActivation,
            "Error adding extension 'Day' with action 'Remove on activation' to configuration 'Night' : Action is not "
            "permitted.\n"},
        {inner, box, Action::kAddOnActivation,
            "Error adding extension 'Box' with action 'Add on activation' to configuration 'Inner' : Action is not "
            "permitted.\n"},
        {m_night, nullptr, Action::kModify,
            "Error adding extension '' with action 'Modify' to configuration 'Night' : Action is not permitted.\n"},
        {m_night, day.extension, Action::kModify, nullptr},
        {inner, box, Action::kModify, nullptr},
        {unused, m_pump.extension, Action::kRemoveOnActivation, nullptr},
    };
    for (auto const& [configuration, extension, action, error] : cases) {
        ConfigurationErrors errors;
        // canAddReference() has to foretell the outcome of addReference() below and give the same
        // reason for a refusal.
        EXPECT_EQ(configuration->canAddReference(extension, action, &errors), !error);
        EXPECT_EQ(errors.empty() ? "" : errors[0].toString(), error ? error : "");
        std::size_t const count = configuration->getReferencedExtensions().size();
        EXPECT_EQ(configuration->addReference(extension, action).size(), error ? 1u : 0u);
        // A refused reference leaves the list as it was; an accepted one makes it longer by one.
        EXPECT_EQ(configuration->getReferencedExtensions().size(), count + (error ? 0 : 1));
    }

    m_application->_setApplicationMode(eApplicationMode::kSimulating);
    // The pump is in conflict here as well, but the mode is what gets reported.
    EXPECT_EQ(m_night->addReference(m_pump.extension, Action::kModify)[0].toString(),
        "Configuration 'Night' can only be modified in Editing mode.\n");
}

TEST_F(ConfigurationTest, BringsARemovedReferenceBackOnce)
{
    Configuration const day = makeConfiguration("Day");
    Pump const other = makePump("Other");
    Pump const third = makePump("Third");
    record(m_night, m_pump, 2);
    m_night->addReference(other.extension, Action::kModify);
    m_night->addReference(third.extension, Action::kRemoveOnActivation);
    activate(m_night);
    // The configuration is active, so giving up the reference undoes its change at once. The
    // handle is needed to bring it back.
    auto const handle = m_night->removeReference(m_pump.extension);
    EXPECT_EQ(m_pump.speed(), 0);
    EXPECT_EQ(referenceNames(), "Other Third ");

    std::string const invalid = "Cannot restore configuration 'Day' : the restoration parameter is invalid.\n";
    // A handle is good only for the configuration that it came from.
    EXPECT_EQ(day->restoreReference(handle)[0].toString(), invalid);
    m_application->_setApplicationMode(eApplicationMode::kSimulating);
    // This refusal does not use up the handle: the same one works below, after the return to
    // editing mode.
    EXPECT_EQ(m_night->restoreReference(handle)[0].toString(),
        "Configuration 'Night' can only be modified in Editing mode.\n");
    m_application->_setApplicationMode(eApplicationMode::kEditing);

    EXPECT_TRUE(m_night->restoreReference(handle).empty());
    // The reference returns to its former place in front, not to the end, and its 2 is applied at
    // once as Night is active.
    EXPECT_EQ(referenceNames(), "Pump Other Third ");
    EXPECT_EQ(m_pump.speed(), 2);
    // The handle has been used up by now. The next two lines expect a refusal as well, for an
    // extension that was never referenced and for a null handle.
    EXPECT_EQ(m_night->restoreReference(handle).size(), 1u);
    EXPECT_EQ(m_night->restoreReference(m_night->removeReference(day.extension)).size(), 1u);
    EXPECT_EQ(m_night->restoreReference(nullptr).size(), 1u);

    // Third was at index 2. When it is restored the list is empty, so the old place lies beyond
    // the end, and the reference must be put in regardless.
    auto const last = m_night->removeReference(third.extension);
    m_night->removeReference(m_pump.extension);
    m_night->removeReference(other.extension);
    EXPECT_TRUE(m_night->restoreReference(last).empty());
    EXPECT_EQ(referenceNames(), "Third ");
}

TEST_F(ConfigurationTest, KeepsWhatWasRecordedWhenAnObserverFails)
{
    record(m_night, m_pump, 2);
    activate(m_night);
    // From here on each change of the speed throws, in both directions.
    auto const observer =
        m_pump->speed.addObserver([](QvData::FieldBase const&) { throw std::runtime_error("observer"); });
    // The failing observer does not get in the way of the removal: no exception comes out, and
    // both fields return to 0.
    auto const handle = m_night->removeReference(m_pump.extension);
    EXPECT_EQ(m_pump.speed(), 0);
    EXPECT_EQ(m_pump->size.getValue(), 0);
    // Here the exception does reach the caller, but only after the work is complete: the size has
    // its recorded 2 as well as the speed.
    EXPECT_THROW(m_night->restoreReference(handle), std::runtime_error);
    EXPECT_EQ(m_pump.speed(), 2);
    EXPECT_EQ(m_pump->size.getValue(), 2);
    // Without the observer the last step can show that the restored reference still knows the
    // former value 0.
    observer.destroy();
    activate(m_night, false);
    EXPECT_EQ(m_pump.speed(), 0);
}

TEST_F(ConfigurationTest, ChangesWhatHappensToAnExtension)
{
    Configuration const day = makeConfiguration("Day");
    record(m_night, m_pump, 2);
    m_night->addReference(day.extension, Action::kModify);
    activate(m_night);
    // Asking for the action that the reference already has is no error.
    EXPECT_TRUE(m_night->changeAction(m_pump.extension, Action::kModify).empty());
    // Night is active, so a change of action takes effect at once: the pump gets its former 0 back
    // and leaves the content. The next change returns it with 2, so the recorded value outlasts
    // the time of its removal.
    EXPECT_TRUE(m_night->changeAction(m_pump.extension, Action::kRemoveOnActivation).empty());
    EXPECT_EQ(m_pump.speed(), 0);
    EXPECT_FALSE(isPresent(m_pump));
    EXPECT_TRUE(m_night->changeAction(m_pump.extension, Action::kAddOnActivation).empty());
    EXPECT_EQ(m_pump.speed(), 2);
    EXPECT_TRUE(isPresent(m_pump));
    // The references have kept their order through the changes.
    EXPECT_EQ(referenceNames(), "Pump Day ");

    EXPECT_EQ(m_night->changeAction(day.extension, Action::kAddOnActivation)[0].toString(),
        "Error changing action to Add on activation on extension 'Day' in configuration 'Night' : Action is not "
        "permitted.\n");
    EXPECT_EQ(day->changeAction(m_pump.extension, Action::kModify)[0].toString(),
        "Cannot perform action Modify on Extension 'Pump'. It is not in configuration 'Day'.\n");
    m_application->_setApplicationMode(eApplicationMode::kSimulating);
    EXPECT_EQ(m_night->changeAction(m_pump.extension, Action::kModify)[0].toString(),
        "Configuration 'Night' can only be modified in Editing mode.\n");
    // The refused change has left the action as it was.
    EXPECT_EQ(m_night->getReferencedExtensions()[0].action, Action::kAddOnActivation);
}

TEST_F(ConfigurationTest, TellsWhetherItCanBeActivated)
{
    ConfigurationErrors errors;
    EXPECT_TRUE(m_night->canActivate(&errors));
    Configuration const unused = makeUnusedConfiguration("Unused");
    EXPECT_FALSE(unused->canActivate(&errors));
    EXPECT_EQ(errors[0].toString(), "Configuration 'Unused' is not in the content.\n");
    m_application->_setApplicationMode(eApplicationMode::kSimulating);
    EXPECT_FALSE(m_night->canActivate(&errors));
    // The same list is passed to each call, and the latest reason is found at index 0, so
    // canActivate() does not append to what an earlier call has left there.
    EXPECT_EQ(errors[0].toString(), "Configuration 'Night' can only be modified in Editing mode.\n");
}

TEST_F(ConfigurationTest, OldDataHaveTheReferencesBesideTheParameters)
{
    // Two adjacent version numbers show where the conversion ends: with the lower one the
    // references move from the top level into Parameters, with the higher one they stay where they
    // are.
    for (int const version : {20161023, 20161024}) {
        QvData::Container data("data", nullptr);
        data.addField("Parameters", QvData::Types::kContainerType);
        data.addField("ExtensionConfigurations", QvData::Types::kContainerType);
        // Called directly on data built by hand, so no file of the older version is needed.
        m_night->onLoading(data, version);
        EXPECT_EQ(data.find("ExtensionConfigurations") == data.end(), version == 20161023);
        EXPECT_EQ(data["Parameters"]["ExtensionConfigurations"].isValid(), version == 20161023);
    }
}
