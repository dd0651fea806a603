/*
 * Compares the error texts of an extension with a plain vector that goes through the same changes.
 * The list of texts changes at once, while the fields follow only when show() is called, so both
 * sides are read separately as getListed() and getShown(). Two tests run through all sequences of
 * four changes, once directly and once from inside a field observer. The others write to the
 * fields themselves and check how that flows back into the list.
 */
#include "extensions/ExtensionTexts.h"

#include "QvData/DelegateConnection.h"
#include "extensions/QvExtension.h"
#include "extensions/QvInputOutputContainer.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstddef>
#include <functional>
#include <string>
#include <utility>
#include <vector>

namespace {

using namespace QvSim;
using List = std::vector<std::string>;

/// The errors of an extension, with the same list as plain texts. Changes reach the fields when a test calls show(), as
/// after those of other threads.
struct Errors
{
    using Change = void (Errors::*)();

    // A text that is already listed is not added again and keeps its place.
    void add(std::string const& text)
    {
        texts.add(text);
        if (std::find(list.begin(), list.end(), text) == list.end()) {
            list.push_back(text);
        }
    }

    void addFirst() { add("a"); }

    void addSecond() { add("b"); }

    // The new text takes the place of the old one, so a, b becomes c, b. If "a" is not listed, "c"
    // goes to the end, and if "c" is already there, "a" just disappears.
    void replaceFirst()
    {
        texts.replace("a", "c");
        auto place = std::find(list.begin(), list.end(), "a");
        if (place != list.end()) {
            // The position that erase() returns is where "c" has to go in; the old iterator is no
            // longer valid.
            place = list.erase(place);
        }
        if (std::find(list.begin(), list.end(), "c") == list.end()) {
            list.insert(place, "c");
        }
    }

    // On an empty list this does nothing, and the sequences do reach that case.
    void removeFront()
    {
        texts.remove(0);
        if (!list.empty()) {
            list.erase(list.begin());
        }
    }

    void removeSecond()
    {
        // An empty replacement means removal.
        texts.replace("b", {});
        std::erase(list, "b");
    }

    void clear()
    {
        texts.clear();
        list.clear();
    }

    void show() { texts.show(); }

    // The index in this table serves as a digit in forEachSequence(), so a change added here is
    // tried in all combinations. With seven entries, four steps make 7 * 7 * 7 * 7 = 2401
    // sequences.
    static constexpr Change kChanges[] = {&Errors::addFirst, &Errors::addSecond, &Errors::replaceFirst,
        &Errors::removeFront, &Errors::removeSecond, &Errors::clear, &Errors::show};

    List getListed() const
    {
        List listed;
        for (std::size_t i = 0; i < texts.size(); ++i) {
            listed.push_back(texts.at(i));
        }
        return listed;
    }

    List getShown() const
    {
        List shown;
        for (auto const* const field : texts.getFields().items()) {
            shown.push_back(field->getValue());
        }
        return shown;
    }

    // Has to stand before `texts`, which refers into this extension and is initialized after it.
    Qv::QvSmartPtr<QvExtension> const extension{new QvExtension};
    ExtensionTexts& texts = extension->getFieldsContainer()->_getErrorTexts();
    List list;
};

/// Calls the function with every choice of so many changes.
void forEachSequence(std::size_t length, std::function<void(std::vector<Errors::Change> const&)> const& function)
{
    constexpr std::size_t kKinds = std::size(Errors::kChanges);
    std::size_t count = 1;
    for (std::size_t i = 0; i < length; ++i) {
        count *= kKinds;
    }
    for (std::size_t number = 0; number < count; ++number) {
        std::vector<Errors::Change> changes;
        // Reads the number in base 7 with the lowest digit first: 9 gives 2, 1, 0, 0, that is
        // replaceFirst, addSecond, addFirst, addFirst. The loop counts changes and not digits, so
        // small numbers are filled up with the first change.
        for (std::size_t rest = number; changes.size() < length; rest /= kKinds) {
            changes.push_back(Errors::kChanges[rest % kKinds]);
        }
        function(changes);
    }
}

TEST(ExtensionTexts, TheFieldsShowTheListWhateverHasChangedSinceTheLastTime)
{
    forEachSequence(4, [](auto const& changes) {
        Errors errors;
        // A first text lets even the opening change meet a list that is not empty.
        errors.addSecond();
        for (Errors::Change const change : changes) {
            (errors.*change)();
            ASSERT_EQ(errors.getListed(), errors.list);
        }
        errors.show();
        ASSERT_EQ(errors.getShown(), errors.list);
    });
}

TEST(ExtensionTexts, WhoeverHearsOfATextMayChangeTheList)
{
    forEachSequence(4, [](auto const& changes) {
        Errors errors;
        errors.addFirst();
        errors.addSecond();
        errors.show();
        auto reaction = changes.begin();
        auto const observer = errors.extension->addObserver([&](QvData::FieldBase const&) {
            // Each notification uses up one change. The iterator moves on before the change runs,
            // so a show() that notifies again from in here takes the next one, and the nesting
            // ends with the sequence.
            if (reaction != changes.end()) {
                (errors.*(*reaction++))();
            }
        });
        errors.add("d");
        errors.removeFront();
        errors.show();
        ASSERT_EQ(errors.getListed(), errors.list);
        ASSERT_EQ(errors.getShown(), errors.list);
    });
}

TEST(ExtensionTexts, WhoeverHearsOfATextMayTakeFieldsAway)
{
    struct Case
    {
        char const* name;
        std::function<void(ExtensionTexts::Fields&)> react;
        List expected;
    };
    // The observer runs while show() is still filling in a, b, c and d. Dropping the first of more
    // than two fields takes away a when c arrives and b when d arrives, which leaves c, d. Cutting
    // back to two fields leaves a, b. The list must lose the same texts as the fields.
    Case const cases[] = {
        {"all", [](auto& fields) { fields.clear(); }, {}},
        {"the oldest", [](auto& fields) { fields.remove(fields.size() > 2 ? 0 : fields.size()); }, {"c", "d"}},
        {"the newest", [](auto& fields) { fields.resize(std::min<std::size_t>(fields.size(), 2)); }, {"a", "b"}},
    };
    for (Case const& test : cases) {
        SCOPED_TRACE(test.name);
        Errors errors;
        auto const observer =
            errors.extension->addObserver([&](QvData::FieldBase const&) { test.react(errors.texts.getFields()); });
        for (char const* const text : {"a", "b", "c", "d"}) {
            errors.texts.add(text);
        }
        errors.show();
        EXPECT_EQ(errors.getListed(), test.expected);
        EXPECT_EQ(errors.getShown(), test.expected);
    }
}

TEST(ExtensionTexts, ATextOfTheListTellsWhatToRemove)
{
    for (bool const exact : {false, true}) {
        Errors errors;
        errors.addFirst();
        errors.addSecond();
        // The text to remove is read from the very list that the call changes.
        errors.extension->removeError(errors.extension->getError(1), exact);
        EXPECT_EQ(errors.getListed(), List{"a"});
    }
}

TEST(ExtensionTexts, ATextThatStandsInSeveralFieldsLeavesAll)
{
    Errors errors;
    errors.addFirst();
    errors.addSecond();
    errors.show();
    // Writing to a field can create a duplicate that add() would have refused: both fields now say
    // "b".
    errors.texts.getFields()[0] = "b";
    errors.texts.replace("b", {});
    EXPECT_EQ(errors.getListed(), List());
}

TEST(ExtensionTexts, TextsOfOtherThreadsSurviveWhatSomebodyWritesToTheFields)
{
    struct Case
    {
        char const* name;
        std::function<void(ExtensionTexts::Fields&)> write;
        List expected;
    };
    // At the time of the write the fields still show a, b, but the list already holds b, c. Field
    // 1 therefore stands for "b", which turns into "d" or goes away. The empty copy removes only
    // what was shown, so "c" survives in each case.
    Case const cases[] = {
        {"one text", [](auto& fields) { fields[1] = "d"; }, {"d", "c"}},
        {"the array", [](auto& fields) { fields.remove(std::size_t(1)); }, {"c"}},
        {"a copy", [](auto& fields) { fields.copyValue(ExtensionTexts::Fields("Errors", nullptr)); }, {"c"}},
    };
    for (Case const& test : cases) {
        SCOPED_TRACE(test.name);
        Errors errors;
        errors.addFirst();
        errors.addSecond();
        errors.show();
        errors.texts.remove(0);
        errors.texts.add("c");
        test.write(errors.texts.getFields());
        errors.show();
        EXPECT_EQ(errors.getListed(), test.expected);
        EXPECT_EQ(errors.getShown(), test.expected);
    }
}

} // namespace
