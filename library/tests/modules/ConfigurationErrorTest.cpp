/*
 * Compares the text of ConfigurationError with the exact wording for the types tested here, and
 * checks that a text outlives the renaming of its configuration. Named holds a bare extension with
 * a name, and NamedConfiguration puts a Configuration on one, so the errors can be built without
 * an application. The names and actions in the texts come from the arguments of the error's
 * constructor.
 */
#include "extensions/QvExtension.h"
#include "modules/Configuration.h"

#include <gtest/gtest.h>

#include <string>

using namespace QvContent;
using Type = eConfigurationErrorType;
using Action = eConfigurationAction;

namespace {

struct Named
{
    explicit Named(char const* name)
        : extension(new QvSim::QvExtension)
    {
        extension->setName(name);
    }

    Qv::QvSmartPtr<QvSim::QvExtension> extension;
};

struct NamedConfiguration : Named
{
    using Named::Named;

    // Initialized after the base class, so the extension exists already when it is passed on.
    Configuration* configuration = new Configuration(extension.get());
};

} // namespace

TEST(ConfigurationErrorTest, SaysWhatStandsAgainstTheStep)
{
    NamedConfiguration const night("Night");
    NamedConfiguration const day("Day");
    Named const lamp("Lamp");
    // Night and Lamp are the same in all cases; a case picks the type, the action and what stands
    // against it.
    auto const text = [&](Type type, Action action, Configuration const* other, Action otherAction) {
        return ConfigurationError(type, night.configuration, lamp.extension.get(), action, other, otherAction)
            .toString();
    };
    EXPECT_EQ(text(Type::kActivationConflict, Action::kRemoveOnActivation, day.configuration, Action::kModify),
        "Error activating configuration 'Night' : Extension 'Lamp' with action 'Remove on activation' is in conflict "
        "with action 'Modify' in configuration 'Day'.\n");
    // Without another configuration the text says that the action is not permitted, and
    // otherAction does not appear. With Day, as in the next case, the same type names the
    // conflicting action and its configuration.
    EXPECT_EQ(text(Type::kAddConflict, Action::kAddOnActivation, nullptr, Action::kModify),
        "Error adding extension 'Lamp' with action 'Add on activation' to configuration 'Night' : Action is not "
        "permitted.\n");
    EXPECT_EQ(text(Type::kAddConflict, Action::kAddOnActivation, day.configuration, Action::kModify),
        "Error adding extension 'Lamp' with action 'Add on activation' to configuration 'Night' : Extension is in "
        "conflict with action 'Modify' in configuration 'Day'.\n");
    EXPECT_EQ(text(Type::kInvalidRestoreParameter, Action::kModify, nullptr, Action::kModify),
        "Cannot restore configuration 'Night' : the restoration parameter is invalid.\n");
    EXPECT_EQ(text(Type::kNotInContent, Action::kModify, nullptr, Action::kModify),
        "Configuration 'Night' is not in the content.\n");
    EXPECT_EQ(text(Type::kChangeActionConflict, Action::kAddOnActivation, nullptr, Action::kModify),
        "Error changing action to Add on activation on extension 'Lamp' in configuration 'Night' : Action is not "
        "permitted.\n");
    EXPECT_EQ(text(Type::kChangeActionConflict, Action::kAddOnActivation, day.configuration, Action::kModify),
        "Error changing action to Add on activation on extension 'Lamp' in configuration 'Night' : Extension is in "
        "conflict with action Modify in configuration 'Day'.\n");
    // Although another configuration is passed, here Night itself, the text has no part about a
    // conflict.
    EXPECT_EQ(text(Type::kNotInConfiguration, Action::kModify, night.configuration, Action::kModify),
        "Cannot perform action Modify on Extension 'Lamp'. It is not in configuration 'Night'.\n");
    EXPECT_EQ(text(Type::kEditingModeOnly, Action::kModify, nullptr, Action::kModify),
        "Configuration 'Night' can only be modified in Editing mode.\n");
    // An error made without arguments has an empty text.
    EXPECT_EQ(ConfigurationError().toString(), "");
}

TEST(ConfigurationErrorTest, KeepsTheTextThatItOnceHad)
{
    NamedConfiguration const night("Night");
    ConfigurationErrors errors;
    errors.add(ConfigurationError(Type::kNotInContent, night.configuration));
    // Taken before the renaming. The comparison below fails if an error, or a copy of it in
    // another list, asks the extension for its name only when toString() is called, as that would
    // give 'Noon'.
    std::string const text = errors[0].toString();
    night.extension->setName("Noon");
    EXPECT_EQ(ConfigurationErrors(errors)[0].toString(), text);
}
