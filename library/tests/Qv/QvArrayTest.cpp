/*
 * Checks an array class for its growth, for inserting and erasing, for reuse of storage and for
 * what it leaves behind when an allocation or a copy fails. Capacities are compared with exact
 * numbers, so a change to the growth rules shows up here. Many cases pass an element of the array
 * itself as the argument, as the array may overwrite or move it before it is done. Element types
 * that count their living instances reveal objects destroyed too early, twice or not at all.
 */
#include "Qv/QvArray.h"

#include "Qv/QvSmartPtr.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <limits>
#include <list>
#include <new>
#include <stdexcept>
#include <string>
#include <vector>

namespace {

using Qv::QvArray;
using testing::ElementsAre;

/// Texts that are longer than what std::string holds in place, so that a sanitizer sees every wrong copy.
class Text
{
public:
    // Not explicit, so that the tests can pass a plain literal wherever a Text is expected.
    Text(char const* name = "")
        : m_text(std::string(name) + "________________________________")
    {
    }

    friend bool operator==(Text const&, Text const&) = default;

private:
    std::string m_text;
};

TEST(QvArray, GrowsByItsTwoRules)
{
    QvArray<int> array;
    EXPECT_EQ(array.capacity(), 0u);
    std::vector<unsigned long> capacities;
    for (int value = 0; value < 12; ++value) {
        array.push_back(value);
        capacities.push_back(array.capacity());
    }
    // Each step follows n + n / 2 + 1: 4 becomes 4 + 2 + 1 = 7, then 7 + 3 + 1 = 11, then 11 + 5 +
    // 1 = 17.
    EXPECT_THAT(capacities, ElementsAre(1, 2, 4, 4, 7, 7, 7, 11, 11, 11, 11, 17));
    EXPECT_THAT(array, ElementsAre(0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11));

    QvArray<int> resized;
    resized.resize(3);
    EXPECT_EQ(resized.capacity(), 3u);
    resized.resize(5, 9);
    // Doubled from 3. The rule for push_back would have given 3 + 1 + 1 = 5.
    EXPECT_EQ(resized.capacity(), 6u);
    EXPECT_THAT(resized, ElementsAre(0, 0, 0, 9, 9));

    resized.reserve(6);
    EXPECT_EQ(resized.capacity(), 6u);
    // Reserving takes exactly what is asked for, here 8, and neither a smaller request nor a
    // smaller size gives storage back.
    resized.reserve(8);
    EXPECT_EQ(resized.capacity(), 8u);
    resized.resize(1);
    EXPECT_EQ(resized.capacity(), 8u);
    EXPECT_THAT(resized, ElementsAre(0));
}

/// Each change is made with room to spare and on a full array: elements shift in the one and move out in the other.
TEST(QvArray, InsertsAndRemovesInTheRightPlaces)
{
    using Array = QvArray<Text>;
    // A list has no random access, so inserting a range has to work with iterators that can only
    // step.
    std::list<Text> const range{"r1", "r2"};

    struct Case
    {
        char const* what;
        // A plain function pointer, so the lambdas below cannot capture anything and get the range
        // as an argument.
        void (*change)(Array&, std::list<Text> const& range);
        std::vector<Text> expected;
    };

    // Arguments taken from the array must be read before elements shift: with a[2] inserted at 1,
    // slot 2 holds "b" afterwards, yet "c" is expected. Even with std::move the source still reads
    // "c", so the value is copied. "few copies" inserts 2 in front of 3 elements, "many copies"
    // inserts 3 in front of 2, so that the new ones reach past the old end.
    Case const cases[] = {
        {"first",
            [](Array& a, auto&) {
                // The returned pointer has to lie in the current storage, which is a new one if
                // the array was full.
                Text* const x = a.insert(a.begin(), "x");
                EXPECT_EQ(x, a.begin());
            },
            {"x", "a", "b", "c", "d"}},
        {"last",
            [](Array& a, auto&) {
                Text* const x = a.insert(a.end(), "x");
                EXPECT_EQ(x, a.end() - 1);
            },
            {"a", "b", "c", "d", "x"}},
        {"own element", [](Array& a, auto&) { a.insert(a.begin() + 1, a[2]); }, {"a", "c", "b", "c", "d"}},
        {"own element, moved", [](Array& a, auto&) { a.insert(a.begin(), std::move(a[2])); },
            {"c", "a", "b", "c", "d"}},
        {"own element behind", [](Array& a, auto&) { a.push_back(a[0]); }, {"a", "b", "c", "d", "a"}},
        {"few copies", [](Array& a, auto&) { a.insert(a.begin() + 1, 2, a[3]); }, {"a", "d", "d", "b", "c", "d"}},
        {"many copies", [](Array& a, auto&) { a.insert(a.begin() + 2, 3, a[3]); }, {"a", "b", "d", "d", "d", "c", "d"}},
        {"no copies", [](Array& a, auto&) { a.insert(a.begin() + 2, 0, a[3]); }, {"a", "b", "c", "d"}},
        {"range in front", [](Array& a, auto& r) { a.insert(a.begin(), r.begin(), r.end()); },
            {"r1", "r2", "a", "b", "c", "d"}},
        {"range near the end", [](Array& a, auto& r) { a.insert(a.begin() + 3, r.begin(), r.end()); },
            {"a", "b", "c", "r1", "r2", "d"}},
        {"erase", [](Array& a, auto&) { EXPECT_EQ(a.erase(a.begin() + 1), a.begin() + 1); }, {"a", "c", "d"}},
        {"erase own element", [](Array& a, auto&) { EXPECT_TRUE(a.eraseOnce(a[1])); }, {"a", "c", "d"}},
        {"erase what is not there", [](Array& a, auto&) { EXPECT_FALSE(a.eraseOnce("x") || a.eraseAll("x")); },
            {"a", "b", "c", "d"}},
    };
    for (Case const& testCase : cases) {
        for (unsigned long const capacity : {4, 20}) {
            SCOPED_TRACE(std::string(testCase.what) + ", capacity " + std::to_string(capacity));
            Array array;
            array.reserve(capacity);
            for (char const* name : {"a", "b", "c", "d"}) {
                array.push_back(name);
            }
            testCase.change(array, range);
            EXPECT_EQ(std::vector<Text>(array.begin(), array.end()), testCase.expected);
        }
    }
}

TEST(QvArray, RemovesEqualElements)
{
    QvArray<std::string> once{"a", "b", "a"};
    EXPECT_TRUE(once.eraseOnce("a"));
    EXPECT_THAT(once, ElementsAre("b", "a"));

    QvArray<std::string> all{"a", "b", "a", "c", "a"};
    // The argument refers to slot 0, which holds "b" once the first "a" is gone. Comparing through
    // it from then on would remove the wrong elements.
    EXPECT_EQ(all.eraseAll(all[0]), 3u) << "the value is overwritten on the way";
    EXPECT_THAT(all, ElementsAre("b", "c"));
}

TEST(QvArray, CopiesIntoTheStorageThatIsThere)
{
    EXPECT_EQ(QvArray<Text>(QvArray<Text>()).capacity(), 0u);

    QvArray<Text> const two{"a", "b"};
    QvArray<Text> const three{"c", "d", "e"};
    QvArray<Text> array(two);
    EXPECT_EQ(array.capacity(), 2u);
    array = three;
    EXPECT_EQ(array.capacity(), 3u);
    // The smaller content goes into the storage for 3, and the next assignment has to create the
    // third element in it again.
    array = two;
    EXPECT_EQ(array.capacity(), 3u);
    EXPECT_THAT(array, ElementsAre("a", "b"));
    array = three;
    EXPECT_THAT(array, ElementsAre("c", "d", "e"));
    array = *&array;
    EXPECT_THAT(array, ElementsAre("c", "d", "e"));

    // The storage is handed over, not copied, which leaves the source with a capacity of 0.
    QvArray<Text> const moved(std::move(array));
    EXPECT_EQ(array.capacity(), 0u);
    EXPECT_EQ(moved.size(), 3u);
}

TEST(QvArray, KeepsTheObjectsOfItsPointersWhileItGrows)
{
    struct Object : Qv::QvRefCount
    {
        explicit Object(int& living)
            : living(living)
        {
            ++living;
        }

        ~Object() override { --living; }

        int& living;
    };

    int living = 0;
    QvArray<Qv::QvSmartPtr<Object>> array;
    for (int index = 0; index < 40; ++index) {
        // Inserting in the middle makes elements shift as well as move to new storage. The count
        // shows after each step that no object was released or kept twice.
        array.insert(array.begin() + index / 2, new Object(living));
        ASSERT_EQ(living, index + 1);
    }
    Object const* const next = array[8].get();
    // The argument is the slot that gets overwritten by its successor, so the object must be
    // released once and the one behind it must move to index 7.
    array.eraseOnce(array[7]);
    EXPECT_EQ(living, 39);
    EXPECT_EQ(array[7].get(), next);
    array.clear();
    EXPECT_EQ(living, 0);
}

/// Throws when the copy that was chosen is made.
struct FailingCopy
{
    FailingCopy() { ++living; }

    // Throws before it counts, because no destructor runs for an object whose constructor failed.
    // Declaring this constructor also leaves the type without a move constructor, so growing has
    // to copy and can fail.
    FailingCopy(FailingCopy const&)
    {
        if (--copiesLeft < 0) {
            throw std::runtime_error("copy");
        }
        ++living;
    }

    FailingCopy& operator=(FailingCopy const&) = default;

    ~FailingCopy() { --living; }

    static inline int living = 0;
    static inline int copiesLeft = 0;
};

TEST(QvArray, SurvivesGrowthThatFails)
{
    // Enough for the set-up, so that only the insertions below run out of copies.
    FailingCopy::copiesLeft = 100;
    {
        QvArray<FailingCopy> array;
        array.resize(4);
        // Growing from 4 to 7 elements takes 7 copies, so with 0 to 5 allowed it fails each time,
        // at a different point.
        for (int copies = 0; copies < 6; ++copies) {
            FailingCopy::copiesLeft = copies;
            FailingCopy const value;
            EXPECT_THROW(array.insert(array.begin() + 2, 3, value), std::runtime_error);
            EXPECT_EQ(array.size(), 4u);
            // The 4 elements of the array and the value itself; whatever was copied before the
            // failure has been destroyed again.
            EXPECT_EQ(FailingCopy::living, 5);
        }
    }
    EXPECT_EQ(FailingCopy::living, 0);

    QvArray<double> numbers;
    // Multiplied by 8 bytes this count wraps around to 8, so an unchecked size would ask for far
    // too little memory and succeed.
    EXPECT_THROW(numbers.reserve(std::numeric_limits<unsigned long>::max() / 8 + 2), std::bad_alloc);
    numbers = {1, 2, 3};
    EXPECT_THROW(numbers.resize(std::numeric_limits<unsigned long>::max()), std::bad_alloc);
}

} // namespace
