/*
 * Checks a single extension: how it gets and cleans its name, how fields are added and removed at
 * run time, how its list of errors is kept, and how the content registry finds it by its id.
 * Observers are used in two ways, to count notifications and to change the error list in the
 * middle of a change. The other thread in one test reports errors while the main thread alters
 * name, mode and observers.
 */
#include "extensions/QvExtension.h"

#include "QvData/Field.h"
#include "QvData/Reference.h"
#include "RecordedLog.h"
#include "extensions/IExtension.h"
#include "extensions/QvExtensionSorter.h"
#include "extensions/QvInputOutputContainer.h"
#include "objects/QvContentRegistry.h"
#include "objects/QvObject.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstddef>
#include <functional>
#include <stdexcept>
#include <string>
#include <thread>

namespace {

using namespace QvSim;
using QvData::Types::kDoubleType;
using testing::ElementsAre;
using testing::MatchesRegex;

// The result holds the sole reference, so setting it to null destroys the extension. Without a
// name the extension keeps the one it gives itself.
Qv::QvSmartPtr<QvExtension> makeExtension(char const* name = nullptr)
{
    Qv::QvSmartPtr<QvExtension> extension(new QvExtension);
    if (name) {
        extension->setName(name);
    }
    return extension;
}

std::string const& nameField(QvExtension const& extension)
{
    return extension.getFieldsContainer()->getNameField().getValue();
}

class Implementation : public IExtension
{
public:
    explicit Implementation(QvExtension* proxy)
        : IExtension(proxy, 1)
    {
    }

    ~Implementation() override = default;
};

TEST(QvExtension, TakesItsNameFromItsTypeUntilItIsNamed)
{
    auto const unkeyed = makeExtension();
    EXPECT_THAT(unkeyed->getName(), MatchesRegex("default_QvExtension_[0-9]+"));
    EXPECT_EQ(nameField(*unkeyed), unkeyed->getName());

    auto const keyed = makeExtension();
    keyed->_setCreationKey(QvFactoryKey(QvUuid(), "Simulation", "Crane", ""));
    EXPECT_EQ(keyed->getName(), "Crane");
    keyed->setName("Derrick");
    keyed->_setCreationKey(QvFactoryKey(QvUuid(), "Simulation", "Truck", ""));
    EXPECT_EQ(keyed->getName(), "Derrick");
    // An empty name withdraws the chosen one. The name then follows the latest key, which is
    // Truck, although it had no effect when it was set.
    keyed->setName("");
    EXPECT_EQ(keyed->getName(), "Truck");

    // A type without text comes from a damaged file.
    auto const damaged = makeExtension();
    // The length is passed because the literal would otherwise end at its leading null character.
    // The type is thus not empty as a std::string but has no text when read as a C string.
    damaged->_setCreationKey(QvFactoryKey(QvUuid(), "Simulation", std::string("\0Truck", 6), ""));
    EXPECT_THAT(damaged->getName(), MatchesRegex("Simulationdefault_QvExtension_[0-9]+"));
}

TEST(QvExtension, KeepsItsNameCleanAndTellsPropertyObserversOfEveryRenaming)
{
    auto const extension = makeExtension("Start");
    int renamings = 0;
    extension->addPropertyObserver([&](QvData::FieldBase const& field) {
        // Adds 1 for the name field and 0 for any other, so notifications about other properties
        // do not disturb the count.
        renamings += &field == &extension->getFieldsContainer()->getNameField();
    });
    extension->setName("Plain");
    EXPECT_EQ(renamings, 1);
    extension->setName("Plain");
    EXPECT_EQ(renamings, 1);

    // A new value of the field renames the extension as well.
    extension->getFieldsContainer()->getNameField() = "left/right:middle";
    EXPECT_EQ(extension->getName(), "left_right_middle");
    EXPECT_EQ(nameField(*extension), "left_right_middle");
    // How many notifications the cleaning of the value causes is left open, so any increase will
    // do.
    EXPECT_GT(renamings, 1);
}

TEST(QvExtension, AddsFieldsAtAPositionUnderAFreeID)
{
    auto const extension = makeExtension();
    auto& inputs = *extension->getInputContainer();
    ASSERT_TRUE(extension->addInput("a", kDoubleType, 0));
    // kLastIndex appends, as does an index equal to the number of fields, like the 3 for "d"
    // below. The 1 for "b" puts it between "a" and "c", and the 5 for "e" lies beyond the four
    // fields and is refused.
    ASSERT_TRUE(extension->addInput("c", kDoubleType, QvExtension::kLastIndex));
    ASSERT_TRUE(extension->addInput("b", typeid(std::string), 1));
    ASSERT_TRUE(extension->addInput("d", kDoubleType, 3));
    EXPECT_FALSE(extension->addInput("e", kDoubleType, 5));

    // An id that is taken does not stop the addition: the new field goes to the requested place
    // under another id.
    auto* const second = extension->addInput("a", kDoubleType, 4);
    ASSERT_TRUE(second);
    EXPECT_NE(second->getID(), Qv::QvID("a"));
    std::vector<std::string> ids;
    for (auto const* const field : inputs) {
        ids.emplace_back(field->getID().str());
    }
    EXPECT_THAT(ids, ElementsAre("a", "b", "c", "d", second->getID().str()));
    EXPECT_EQ(extension->getInput("b").getType(), QvData::Types::kStringType);
    EXPECT_FALSE(extension->getInput("e").isValid());
    EXPECT_EQ(extension->findFieldFromPath("Inputs.b"), &extension->getInput("b"));
}

TEST(QvExtension, RemovesOnlyFieldsThatWereAddedAtRunTime)
{
    auto const extension = makeExtension();
    QvData::Field<double> member("member", extension->getOutputContainer());
    extension->addOutput("added", kDoubleType, QvExtension::kLastIndex);

    // kLastIndex stands for "nothing removed" here, both for a field that was not added by
    // addOutput and for an unknown one. A successful removal returns the former index, which is 1
    // for "added" because "member" holds 0.
    EXPECT_EQ(extension->removeOutput("member"), QvExtension::kLastIndex);
    EXPECT_EQ(extension->removeOutput("missing"), QvExtension::kLastIndex);

    // A dying field has left its container before others are told of its end.
    QvData::Reference<QvData::FieldBase> const added(&extension->getOutput("added"));
    QvData::Reference<QvData::FieldBase> watched = added;
    std::size_t left = 0;
    // Records the size at the moment of the notice. A 2 would mean that the dying field could
    // still be found in its container.
    watched.setInvalidNotifier([&](QvData::FieldBase*) { left = extension->getOutputContainer()->size(); });
    EXPECT_EQ(extension->removeOutput("added"), 1u);
    EXPECT_FALSE(added);
    EXPECT_EQ(left, 1u);
    EXPECT_EQ(extension->getOutputContainer()->size(), 1u);
}

TEST(QvExtension, ListsEachErrorOnce)
{
    auto const extension = makeExtension("Pump");
    RecordedLog const log;
    // The repeat is neither listed nor logged again, and the empty text is dropped. "no oil
    // pressure" contains an earlier text but is a different one, so it gets its own entry.
    extension->addError("no oil", true);
    extension->addError("no oil", true);
    extension->addError("", true);
    extension->addError("no oil pressure", false);
    extension->addError("hot", false);
    ASSERT_EQ(log.messages().size(), 1u);
    EXPECT_EQ(log.messages()[0].text, "Pump: no oil\n");
    EXPECT_EQ(log.messages()[0].level, Qv::eLogWarn);
    EXPECT_EQ(extension->getAllErrors(false), "Pump: no oil\nPump: no oil pressure\nPump: hot\n");
    EXPECT_EQ(extension->getError(2), "hot");
    EXPECT_EQ(extension->getError(3), "");

    // With true the whole text has to match, so "no oil pressure" stays. With false, as below, a
    // part such as "oil" is enough.
    extension->removeError("no oil", true);
    EXPECT_EQ(extension->getErrorCount(), 2u);
    extension->removeError("oil", false);
    EXPECT_EQ(extension->getError(0), "hot");
    // An index past the end is ignored.
    extension->removeError(7);
    extension->removeError(0ul);
    EXPECT_FALSE(extension->hasError(false));

    extension->addInfo("ready", false);
    EXPECT_EQ(extension->getAllInfos(false), "ready\n");
}

/// Long lists are not searched for each new text.
TEST(QvExtension, ALongListKeepsEachErrorOnceWhateverOthersDoToIt)
{
    constexpr std::size_t kCount = 100;
    auto const extension = makeExtension();
    auto& errors = extension->getFieldsContainer()->getErrors();
    // Tells whether the text got an entry of its own, that is, whether the list did not know it
    // yet.
    auto const add = [&](std::string const& text) {
        std::size_t const before = errors.size();
        extension->addError(text, false);
        return errors.size() > before;
    };
    // After the change, gone must be accepted as a new text, and present must be recognised as one
    // that is already listed.
    struct Change
    {
        char const* name;
        std::function<void()> make;
        std::string gone;
        std::string present;
    };
    Change const changes[] = {
        {"written", [&] { errors[5] = "other"; }, "5", "other"},
        {"last one written", [&] { errors[kCount - 1] = "other"; }, "99", "other"},
        {"removed", [&] { errors.remove(std::size_t(5)); }, "5", "99"},
        {"replaced by one at the end",
            [&] {
                // Leaves as many entries as before, so the size alone does not reveal the change.
                errors.remove(std::size_t(5));
                errors.add() = "other";
            },
            "5", "other"},
        {"inserted", [&] { *errors.insert(std::size_t(5)) = "other"; }, "new", "other"},
        {"taken and given back elsewhere",
            [&] {
                // Between take and give the text is outside the list, and it is altered there, so
                // the list itself sees no write.
                auto* const text = errors.take(std::size_t(5));
                *text = "other";
                errors.give(text, std::size_t(7));
            },
            "5", "other"},
        {"cleared", [&] { errors.clear(); }, "5", "5"},
    };
    // An extension that rests in a simulation calls no observers.
    for (bool const rests : {false, true}) {
        extension->getFieldsContainer()->setApplicationModeIsEditing(!rests);
        for (Change const& change : changes) {
            SCOPED_TRACE(std::string(change.name) + (rests ? ", at rest" : ""));
            extension->clearErrors();
            for (std::size_t i = 0; i < kCount; ++i) {
                ASSERT_TRUE(add(std::to_string(i)));
            }
            // Shows that repeats are recognised before the change, so that the checks after it
            // test the change itself.
            ASSERT_FALSE(add("99"));
            change.make();
            // For "cleared" both texts are "5": the first call adds it to the empty list and the
            // second one finds it there.
            EXPECT_TRUE(add(change.gone));
            EXPECT_FALSE(add(change.present));
        }
    }
}

/// A tool that shows each error and then removes it has such an observer.
TEST(QvExtension, AnObserverMayClearTheErrorsAtEveryChange)
{
    auto const extension = makeExtension();
    for (char const* const text : {"no oil", "no oil pressure", "oil too hot", "no fuel"}) {
        extension->addError(text, false);
    }
    extension->addObserver([&](QvData::FieldBase const&) { extension->clearErrors(); });
    // Three of the four texts contain "oil", but the observer empties the list at the first
    // removal. removeError must not go on with positions it worked out before.
    extension->removeError("oil", false);
    EXPECT_EQ(extension->getErrorCount(), 0u);
    extension->addError("no water", false);
    EXPECT_EQ(extension->getErrorCount(), 0u);
}

TEST(QvExtension, AnObserverThatFailsOrRemovesOtherErrorsLeavesNoneWithoutText)
{
    auto const extension = makeExtension();
    extension->addError("no oil", false);
    auto const removal =
        extension->addObserver([&](QvData::FieldBase const&) { extension->removeError("oil", false); });
    // The observer removes "no oil" while this entry is being added, so the new entry moves from
    // place 1 to place 0 and still has to get its text.
    extension->addError("no water", false);
    removal.destroy();
    ASSERT_EQ(extension->getErrorCount(), 1u);
    EXPECT_EQ(extension->getError(0), "no water");

    extension->addObserver([](QvData::FieldBase const&) { throw std::runtime_error("no room"); });
    // The exception reaches the caller, yet the entry stays and has its text.
    EXPECT_THROW(extension->addError("no fuel", false), std::runtime_error);
    EXPECT_EQ(extension->getError(1), "no fuel");
}

TEST(QvExtension, GetsErrorsFromOtherThreadsWhileItsStateChanges)
{
    constexpr int kRounds = 2000;
    auto const pump = makeExtension("pump");
    std::thread reports([&] {
        for (int i = 0; i < kRounds; ++i) {
            pump->addError("broken " + std::to_string(i % 7), false);
            // Both names that the main thread switches between begin with "pump", so this holds
            // whenever the renaming happens. The list is not empty here, as this thread alone adds
            // and removes errors.
            EXPECT_TRUE(pump->getError().starts_with("pump"));
            pump->removeError("broken", false);
        }
        pump->addError("leaks", false);
    });
    Qv::QvInputOutputContainer& fields = *pump->getFieldsContainer();
    for (int i = 0; i < kRounds; ++i) {
        fields.setApplicationModeIsEditing(i % 2 == 0);
        // Each round has to pair this with the decrement below, or the count would grow from round
        // to round.
        fields._incrementManageCount();
        fields._setExtensionIsAccumulatingNotifications(i % 2 == 0);
        fields._decrementManageCount();
        // The long name is beyond what common strings store in place, so the renaming also
        // allocates and frees memory while the other thread reads the name.
        pump->setName(i % 2 == 0 ? "pump with a name that needs room" : "pump");
        pump->addObserver([](QvData::FieldBase const&) {}).destroy();
        EXPECT_TRUE(QvSim::QvExtensionSorter::instance().getConnections(pump.get()).empty());
    }
    reports.join();
    // The last removal took every "broken" text, which leaves "leaks".
    EXPECT_EQ(pump->getErrorCount(), 1u);
}

TEST(QvExtension, IsFoundByItsContentIDWhileItLives)
{
    auto extension = makeExtension();
    QvContentID const first = extension->getContentID();
    EXPECT_EQ(QvContentRegistry::getExtension(first), extension.get());

    QvContentID const second = QvContentID::createUnique();
    // The registry has to follow the change at once: the old id becomes free and the new one leads
    // to the extension.
    extension->_setContentID(second);
    EXPECT_FALSE(QvContentRegistry::isRegistered(first));
    EXPECT_EQ(QvContentRegistry::getExtension(second), extension.get());

    extension = nullptr;
    EXPECT_FALSE(QvContentRegistry::isRegistered(second));
}

TEST(QvExtension, LeavesAnIDToItsHolder)
{
    auto const original = makeExtension();
    QvContentID const id = original->getContentID();
    auto const copy = makeExtension();
    // The id is already held, so the registry goes on returning the original.
    copy->_setContentID(id);
    EXPECT_EQ(QvContentRegistry::getExtension(id), original.get());

    // The copy was refused this id, so it does not give it up either.
    QvContentID const own = QvContentID::createUnique();
    copy->_setContentID(own);
    EXPECT_EQ(QvContentRegistry::getExtension(id), original.get());
    EXPECT_EQ(QvContentRegistry::getExtension(own), copy.get());
}

void throwOnError(Qv::eLogLevel level, char const*, va_list)
{
    if (level == Qv::eLogError) {
        throw std::runtime_error("error log");
    }
}

TEST(QvExtension, LeavesTheRegistryEvenWhenTheErrorLogThrows)
{
    Qv::QvSmartPtr<QvObject> const owner(new QvObject);
    auto* const extension = new QvExtension;
    QvContentID const id = extension->getContentID();
    // An owner that is still set at the end makes the destructor log an error, and the handler
    // turns that into an exception.
    extension->_setOwner(owner.get());

    // The handler applies to the whole process, so it is in place for the deletion alone and the
    // former one returns before anything is checked.
    Qv::LogHandler const former = Qv::LogSetHandler(&throwOnError);
    delete extension;
    Qv::LogSetHandler(former);
    EXPECT_FALSE(QvContentRegistry::isRegistered(id));
}

} // namespace
