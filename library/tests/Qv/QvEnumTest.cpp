/*
 * Exercises enum values that know their type at run time: reading them from stored data,
 * converting between number and text, assigning across types, and registering type descriptions.
 * The fixture registers two small enumerations for the length of a test and records the log.
 * Values come either from a type_info, already bound to their type, or through the specialised
 * serialize(), which leaves only names and numbers to be matched against the table later.
 */
#include "Qv/QvEnum.h"

#include "QvPlatform/Log.h"
#include "RecordedLog.h"

#include <gtest/gtest.h>
#include <stdexcept>
#include <string>
#include <typeinfo>
#include <utility>

namespace {

// Has a negative value and a gap between 0 and 4, so a number is not the same as a position in the
// list.
enum eGear : int
{
    eReverse = -1,
    eNeutral = 0,
    eDrive = 4
};

enum class eLamp : unsigned char
{
    kOff = 0,
    // Needs the full unsigned range: read as a signed byte, 200 would become -56.
    kBlinking = 200
};

/// What a file holds of an enum value.
struct StoredEnum
{
    char const* typeName;
    char const* text;
    int value;
};

} // namespace

// Stands in for an archive and fills the members directly. It lies outside the unnamed namespace
// because a specialisation must be declared in a namespace that encloses the class.
template <>
void Qv::QvEnum::serialize(StoredEnum const& stored, unsigned int)
{
    m_typeName = stored.typeName;
    m_text = stored.text;
    m_value = stored.value;
    // Without a type the value counts as unbound, and the getters have to find it through the
    // stored type name.
    m_type = nullptr;
}

namespace {

using Qv::QvEnum;
using QvSim::QvEnumTable;

class QvEnumTest : public testing::Test
{
protected:
    static QvEnum gear(eGear value) { return QvEnum(&typeid(eGear), value); }

    static QvEnum read(StoredEnum const& stored)
    {
        QvEnum value;
        value.serialize(stored, 0);
        return value;
    }

    std::string lastMessage() const { return log.messages().empty() ? "" : log.messages().back().text; }

    // Registers the type for the lifetime of the fixture. The two descriptions come before the
    // log, so they are registered before recording starts.
    QvEnum::Register const gears{QvEnumTable::EnumType(&typeid(eGear), "Test::eGear")
                                     .addValue(eReverse, "Reverse")
                                     .addValue(eNeutral, "Neutral")
                                     .addValue(eDrive, "Drive")};
    QvEnum::Register const lamps{QvEnumTable::EnumType(&typeid(eLamp), "Test::eLamp")
                                     .addValue(eLamp::kOff, "Off")
                                     .addValue(eLamp::kBlinking, "Blinking")};
    RecordedLog const log{Qv::eLogDebug};
};

TEST_F(QvEnumTest, BindsWhatAFileHolds)
{
    struct Case
    {
        StoredEnum stored;
        bool bound;
        int value;
        char const* text;
    };

    // A known text beats the number: Drive with 7 gives 4. With an empty or unknown text a known
    // number decides, so 4 gives Drive. If the type is known but neither fits, a value with a text
    // stays unbound, while one without text binds and has an empty name. The curve type is not
    // registered by the fixture; the library brings it.
    Case const cases[] = {
        {{"Test::eGear", "Drive", 7}, true, 4, "Drive"},
        {{"Test::eGear", "", 4}, true, 4, "Drive"},
        {{"Test::eGear", "Old name", 4}, true, 4, "Drive"},
        {{"Test::eGear", "Overdrive", 9}, false, 9, "Overdrive"},
        {{"Test::eGear", "", 9}, true, 9, ""},
        {{"Test::eLamp", "Blinking", 0}, true, 200, "Blinking"},
        {{"Test::eGone", "Drive", 4}, false, 4, "Drive"},
        {{"QvMath::eCurveType", "Bezier", 7}, true, 1, "Bezier"},
        {{"QvMath::eCurveType", "", 2}, true, 2, "Catmull-Rom Spline"},
    };
    for (Case const& testCase : cases) {
        SCOPED_TRACE(std::string(testCase.stored.typeName) + " " + testCase.stored.text);
        // Each check reads the value afresh, so that each getter has to do the binding itself and
        // can't profit from an earlier one.
        EXPECT_EQ(read(testCase.stored).getValue(), testCase.value);
        EXPECT_EQ(read(testCase.stored).toString(), testCase.text);
        EXPECT_EQ(read(testCase.stored).getType() != nullptr, testCase.bound);
        EXPECT_EQ(read(testCase.stored).getTypeString(), testCase.stored.typeName);
        // Binding leaves the raw pair alone: for Drive with 7 it is still 7, although getValue()
        // answers 4.
        EXPECT_EQ(
            read(testCase.stored).getRawValues(), std::pair(testCase.stored.value, std::string(testCase.stored.text)));
    }
}

// A bound value accepts only what its type knows; a refused text or number is logged and leaves it
// unchanged.
TEST_F(QvEnumTest, TakesKnownValuesAndTexts)
{
    QvEnum value = gear(eNeutral);
    EXPECT_TRUE(value.fromString("Reverse"));
    EXPECT_EQ(value, gear(eReverse));
    value.setValue(eDrive);
    EXPECT_EQ(value.toString(), "Drive");
    EXPECT_TRUE(log.messages().empty());

    // The text of type_info::name() depends on the compiler, so the expected messages are put
    // together from it.
    std::string const type = typeid(eGear).name();
    EXPECT_FALSE(value.fromString("Fifth"));
    EXPECT_EQ(lastMessage(), "QvEnum:: Cannot find value Fifth in enumeration " + type + ".\n");
    value.setValue(5);
    EXPECT_EQ(lastMessage(), "QvEnum: 5 is not a valid enum value for " + type + ".\n");
    EXPECT_EQ(value, gear(eDrive));

    QvEnum unbound = read({"Test::eGone", "Drive", 4});
    EXPECT_FALSE(unbound.fromString("Drive"));
    unbound.setValue(5);
    EXPECT_EQ(
        lastMessage(), "QvEnum::setValue can not work on type Test::eGone that is not registered in the reflection.\n");
    // With no type to check against, setValue() complains but stores the 5 and drops the old text,
    // which no longer fits.
    EXPECT_EQ(unbound, read({"Test::eGone", "", 5}));
}

// A value without a type takes over that of its first assignment and then defends it against other
// bound types. An unbound source is matched by its content instead.
TEST_F(QvEnumTest, KeepsItsTypeWhenAssigned)
{
    QvEnum value;
    value = gear(eDrive);
    EXPECT_EQ(value, gear(eDrive));

    value = QvEnum(&typeid(eLamp), 200);
    EXPECT_EQ(value, gear(eDrive));
    EXPECT_EQ(lastMessage(), std::string("QvEnum: Cannot assign a ") + typeid(eLamp).name() + " to a " +
                                 typeid(eGear).name() + " variable.");

    // The text wins over the number here too: 0 would be eNeutral, but Reverse gives -1.
    value = read({"Test::eGone", "Reverse", 0});
    EXPECT_EQ(value, gear(eReverse)) << "the text is known to the type of the target";
    value = read({"Test::eGone", "Flying", 77});
    EXPECT_EQ(value.getType(), nullptr);
    // The target loses its binding and keeps the foreign text and number, but under its own type
    // name.
    EXPECT_EQ(value, read({"Test::eGear", "Flying", 77}));
    EXPECT_FALSE(value == gear(eDrive));
}

// addValue() compares the type of the constant with the described one. A description without a
// type accepts nothing.
TEST_F(QvEnumTest, RefusesValuesOfOtherTypes)
{
    QvEnumTable::EnumType description(&typeid(eGear), "Test::eOther");
    description.addValue(eLamp::kOff, "Off");
    EXPECT_TRUE(description.getValues().empty());
    EXPECT_EQ(lastMessage(), std::string("Unable to add value of type ") + typeid(eLamp).name() +
                                 " to enumeration of type " + typeid(eGear).name() + "\n");

    QvEnumTable::EnumType none;
    none.addValue(eDrive, "Drive");
    EXPECT_TRUE(none.getValues().empty());
    // The flag tells the miss, not the -1, which is also the number of eReverse.
    EXPECT_EQ(none.getValueFromString("Drive"), std::pair(false, -1));
}

/// A plug-in that describes a type of the library once more must neither end the process nor take the type along.
TEST_F(QvEnumTest, KeepsTheFirstRegistration)
{
    // Static, because the handler below captures nothing and can reach the text only this way.
    static std::string message;
    Qv::LogHandler const former = Qv::LogSetHandler([](Qv::eLogLevel level, char const* format, va_list arguments) {
        char text[500];
        std::vsnprintf(text, sizeof(text), format, arguments);
        message = text;
        if (level == Qv::eLogError) {
            // An error turns into an exception here, so a clash that is logged as an error would
            // break the test. A clash must be reported at a milder level.
            throw std::runtime_error(text);
        }
    });
    {
        // The name is taken. The test class serves as a type that has no registration of its own.
        QvEnum::Register const sameName(QvEnumTable::EnumType(&typeid(QvEnumTest), "Test::eGear"));
        EXPECT_EQ(message, std::string("QvEnum: Trying to register enum ") + typeid(QvEnumTest).name() +
                               " but the type id Test::eGear is already taken by " + typeid(eGear).name() + ".");
        // The reverse clash: a new name for a type that is already described.
        QvEnum::Register const sameType(QvEnumTable::EnumType(&typeid(eGear), "Test::eGearbox"));
        EXPECT_EQ(message, std::string("QvEnum: Trying to register enum ") + typeid(eGear).name() +
                               " but the type id Test::eGearbox is already taken by " + typeid(eGear).name() + ".");
    }
    Qv::LogSetHandler(former);
    // Both rejected registrations have ended by now, and their end must not have removed the entry
    // of the fixture.
    EXPECT_EQ(gear(eDrive).toString(), "Drive");
    EXPECT_FALSE(QvEnum::isTypeEnum(&typeid(QvEnumTest)));
}

} // namespace
