/*
 * Exercises an array whose elements are child fields named by their index, next to a child field
 * that holds the count. The fixture logs item events and field changes into one string in the
 * order in which they are told, and values() checks that index, name and child position agree.
 * Later tests let observers copy, change or destroy the array in the middle of an operation, or
 * throw, and check what is left. A shared list of changes drives several of these tests.
 */
#include "QvData/FieldArray.h"

#include "QvData/ContainerDiff.h"
#include "QvData/FieldInternal.h"
#include "QvData/FieldListener.h"
#include "QvData/Reference.h"
#include "RecordingConnection.h"

#include <gtest/gtest.h>

#include <functional>
#include <iterator>
#include <limits>
#include <map>
#include <memory>
#include <stdexcept>
#include <string>
#include <vector>

using namespace QvData;

namespace {

using Array = FieldArray<Field<int>>;

/// An array of three elements with the values 0, 1 and 2, and everything that it tells.
class FieldArrayTest : public ::testing::Test
{
protected:
    // The observers are added last, so the setup leaves nothing in the log.
    FieldArrayTest()
    {
        m_array.resize(3);
        for (int i = 0; i < 3; ++i) {
            m_array[i] = i;
        }
        m_array.addItemObserver([this](FieldArrayBase::ItemEvent event) {
            // The event type is the index into this table, so its order must match the
            // enumerators.
            static char const* const kinds[] = {"added", "removed", "moved"};
            m_heard += std::string(kinds[event.type]) + std::to_string(event.position) + " ";
        });
        // This observer also hears of changes in the children, so the log names the source: "size"
        // for the count, "array" for the array itself, "0" for an element.
        m_array.addObserver([this](FieldBase const& source) { m_heard += std::string(source.getID().str()) + " "; });
    }

    // Reading empties the log, so each check covers only what was told since the previous one.
    std::string heard() { return std::exchange(m_heard, ""); }

    /// The values of the elements, each found by its index, its name and its place among the children.
    std::string values(Array const& array) const
    {
        std::string text;
        EXPECT_EQ(array.getSizeField().getValue(), array.size());
        // The count field is child 0, so element i is child i + 1. A field put beside the elements
        // would break this check.
        EXPECT_EQ(array.getChildren().size(), array.size() + 1);
        for (std::size_t i = 0; i < array.size(); ++i) {
            EXPECT_EQ(&array[std::to_string(i)], &array[i]);
            EXPECT_EQ(array.getChildren()[i + 1], &array[i]);
            EXPECT_FALSE(array[i].isDeletable());
            // Digits are joined without a separator: "012" means three elements with the values 0,
            // 1 and 2.
            text += std::to_string(array[i].getValue());
        }
        return text;
    }

    std::string values() const { return values(m_array); }

    // Declared before the array, so that the parent still exists when the array is destroyed.
    Container m_parent{"parent", nullptr};
    Array m_array{"array", &m_parent};
    std::string m_heard;
};

TEST_F(FieldArrayTest, TheCountFieldAndTheElementsFollowEachOther)
{
    // The array already has three elements, so this succeeds without an event.
    EXPECT_TRUE(m_array.resize(3));
    EXPECT_EQ(heard(), "");
    // Writing the count resizes the array. Here the items are told first, then the count, then the
    // array; growth goes upwards from 3 to 4, and the clearing below goes down from the last
    // element.
    m_array.getSizeField() = 5u;
    EXPECT_EQ(values(), "01200");
    EXPECT_EQ(heard(), "added3 added4 size array ");
    m_array.clear();
    EXPECT_EQ(values(), "");
    EXPECT_EQ(heard(), "removed4 removed3 removed2 removed1 removed0 size array ");
    // The assignment acts on the returned element, so its "0" comes after the events of the
    // growth.
    m_array.add() = 7;
    EXPECT_EQ(values(), "7");
    EXPECT_EQ(heard(), "added0 size array 0 ");
}

TEST_F(FieldArrayTest, ElementsComeAndGoAtAnyPlace)
{
    *m_array.insert(0) = 5;
    EXPECT_EQ(values(), "5012");
    // Unlike growth by resize() or add(), an insertion tells the count and the array before the
    // item event.
    EXPECT_EQ(heard(), "size array added0 0 ");
    EXPECT_TRUE(m_array.remove(2));
    EXPECT_EQ(values(), "502");
    EXPECT_EQ(heard(), "size array removed2 ");
    EXPECT_TRUE(m_array.removeField("0")) << "an element that the container gives away is still the array's";
    // This leaves "02", and the next insertion makes "502" again. Had removeField() already
    // shortened the array, the result would be "52".
    EXPECT_TRUE(m_array.erase(0));
    *m_array.insert(0) = 5;
    EXPECT_EQ(values(), "502");

    // A taken element belongs to the caller: it has no parent, is deletable, and its former index
    // is now its whole path.
    std::unique_ptr<Field<int>> const taken(m_array.take(0));
    EXPECT_EQ(values(), "02");
    EXPECT_EQ(taken->getParent(), nullptr);
    EXPECT_TRUE(taken->isDeletable());
    EXPECT_EQ(taken->getPath(), "0");
    // With two elements left, position 2 would append and 3 is out of range. After the refusal the
    // caller still owns the element.
    EXPECT_FALSE(m_array.give(taken.get(), 3));
    EXPECT_EQ(taken->getParent(), nullptr);
    // The position equals the size, so this appends. The array takes ownership and replaces the
    // name "given" by the index.
    EXPECT_TRUE(m_array.give(std::make_unique<Field<int>>("given", 9, nullptr).release(), 2));
    EXPECT_EQ(values(), "029");

    // Elements of an array are not the caller's to give.
    Array other("other", nullptr);
    EXPECT_FALSE(other.give(&m_array[0], 0));
    // The form with an iterator reports a refusal by returning end().
    EXPECT_EQ(other.give(&m_array[0], other.items().begin()), other.items().end());
    EXPECT_FALSE(m_array.give(&m_array[0], 2));
    EXPECT_EQ(values() + values(other), "029");

    Field<double> wrong("wrong", nullptr);
    // The field is free to give but is not of the element type. Being refused, it stays a local
    // object of this test.
    EXPECT_FALSE(m_array.give(&wrong, 0));
    // The first positions out of range for three elements: an insertion may still use the size
    // itself, while remove() and take() must name an existing element.
    EXPECT_EQ(m_array.insert(4), nullptr);
    EXPECT_FALSE(m_array.remove(3));
    EXPECT_EQ(m_array.take(3), nullptr);
}

TEST_F(FieldArrayTest, MovesElements)
{
    // One attempt with its answer and the values and log after it. The rows run in turn on one
    // array, so each starts from what the previous one left.
    struct Move
    {
        std::size_t from, to;
        bool answer;
        char const* values;
        char const* heard;
    };

    // Adding one to this value wraps round to 0, so a bounds check that computes to + 1 would let
    // it pass.
    std::size_t const wrapping = std::numeric_limits<std::size_t>::max();
    for (Move const& move : {
             Move{0, 2, true, "120", "size array moved0 "},
             Move{2, 0, true, "012", "size array moved2 "},
             Move{1, 1, true, "012", ""},
             Move{0, 1, true, "102", "size array moved0 "},
             Move{0, 3, false, "102", ""},
             Move{3, 0, false, "102", ""},
             Move{0, wrapping, false, "102", ""},
         }) {
        // The target is the index after the move: in "012", moving 0 to 2 gives "120". The event
        // names the old position, and a move onto itself tells nothing.
        EXPECT_EQ(m_array.move(move.from, move.to), move.answer);
        EXPECT_EQ(values(), move.values);
        EXPECT_EQ(heard(), move.heard);
    }
}

TEST_F(FieldArrayTest, TheRangeOfTheCountBoundsEveryOperation)
{
    // A range from 3 to 3 freezes the size, so both growth and removal are refused.
    m_array.getSizeField().setValidRange(3, 3);
    Field<int> given("given", nullptr);
    // add() returns a reference and has no value for a refusal, so it throws where insert()
    // returns null.
    EXPECT_THROW(m_array.add(), std::out_of_range);
    EXPECT_EQ(m_array.insert(0), nullptr);
    EXPECT_FALSE(m_array.give(&given, 0));
    EXPECT_FALSE(m_array.resize(4));
    EXPECT_FALSE(m_array.remove(0));
    EXPECT_EQ(m_array.take(0), nullptr);
    m_array.clear();
    EXPECT_EQ(values(), "012");

    m_array.getSizeField().setValidRange(1, 3);
    // Clearing goes only as far as the smallest allowed count, which leaves one element.
    m_array.clear();
    EXPECT_EQ(values(), "0");

    Array source("source", nullptr);
    // Nine elements are cut to the three that the range allows, and the copy still succeeds. The 5
    // at index 2 is the last value that fits, hence "005".
    source.resize(9);
    source[2] = 5;
    EXPECT_TRUE(m_array.copyValue(source));
    EXPECT_EQ(values(), "005");
    m_array.clear();
    // The same limit holds when the source pushes its fields into an array that has only one
    // element left.
    source.copyFieldsTo(&m_array);
    EXPECT_EQ(values(), "005");
}

TEST_F(FieldArrayTest, ACountBeyondItsFieldIsRefused)
{
    // With a 32-bit count this number would become 0 if only its low bits were kept, and the array
    // would be emptied instead of the request being refused.
    EXPECT_FALSE(m_array.resize(std::size_t(1) << 32));
    Container source("source", nullptr);
    // A negative count cannot become a size, so three elements stay. The value of "0" is still
    // copied, which turns "012" into "812".
    Field<int> count("size", -1, &source);
    Field<int> first("0", 8, &source);
    EXPECT_TRUE(m_array.copyValue(source));
    EXPECT_EQ(values(), "812");
}

TEST_F(FieldArrayTest, TakesTheValuesOfAnyContainerWithACount)
{
    Container source("source", nullptr);
    // This source has neither a count nor elements, so nothing changes, yet the copy succeeds.
    EXPECT_TRUE(m_array.copyValue(source));
    EXPECT_EQ(values(), "012");
    Field<unsigned int> count("size", 2, &source);
    // Elements are matched by name and not by order, so "1" may come before "0". The field "other"
    // has no counterpart in the array and is passed over.
    Field<int> second("1", 6, &source);
    Field<int> first("0", 5, &source);
    Field<int> other("other", 7, &source);
    EXPECT_TRUE(m_array.copyValue(source));
    EXPECT_EQ(values(), "56");
}

TEST_F(FieldArrayTest, ClonesHaveElementsMetadataAndPrototypeOfTheirOwn)
{
    m_array[1].setMetadata(kMetadataReplicated, true);
    m_array[1].setDescription("axle");
    m_array[1].setPhysicalDimension(Qv::QvPhysicalDimension::kMass);
    m_array[1].setValidRange(1, 5);
    m_array.getSizeField().setValidRange(1, 4);
    m_array.setPrototype(std::make_unique<Field<int>>("prototype", 4, nullptr));
    auto* const copy = static_cast<Array*>(m_array.clone("copy", &m_parent));
    EXPECT_EQ(values(*copy), "012");
    EXPECT_TRUE((*copy)[1].getMetadataAsBool(kMetadataReplicated));
    EXPECT_EQ((*copy)[1].getDescription(), "axle");
    EXPECT_EQ((*copy)[1].getPhysicalDimension(), Qv::QvPhysicalDimension::kMass);
    EXPECT_FALSE((*copy)[1].isInRange(6));
    EXPECT_FALSE(copy->getSizeField().isInRange(5));
    // A new element starts as a copy of the prototype, so the 4 at the end shows that the clone
    // took the prototype along. It is also the last element that the copied range allows.
    copy->add();
    EXPECT_EQ(values(*copy), "0124");
    // An array cannot be cloned into itself; the refusal is a null pointer.
    EXPECT_EQ(m_array.clone(&m_array), nullptr);
    EXPECT_TRUE(copy->resize(3));
    EXPECT_TRUE(copy->isEqual(m_array));

    // This child is neither the count nor an element. The child count in values() would now fail,
    // so only isEqual() is used from here on.
    m_array.addField("note", Types::kStringType);
    std::unique_ptr<FieldBase> const whole(m_array.clone(nullptr));
    EXPECT_TRUE(whole->isEqual(m_array)) << "with what lies beside the elements";
}

TEST_F(FieldArrayTest, InitialisesFromAnotherArray)
{
    Array target("target", nullptr);
    m_array.setMetadata(kMetadataHidden, true);
    EXPECT_TRUE(target.initializeFrom(m_array));
    EXPECT_EQ(values(target), "012");
    EXPECT_TRUE(target.getMetadataAsBool(kMetadataHidden));
    // This is stricter than copyValue(), which accepts a plain container.
    EXPECT_FALSE(target.initializeFrom(m_parent));

    // Files may hold a short list of numbers as a vector.
    Field<QvMath::Vector2T<double>> vector("vector", {7.5, 8}, nullptr);
    vector.setMetadata(kMetadataReplicated, true);
    EXPECT_TRUE(target.initializeFrom(vector));
    // The two components give the count, and 7.5 becomes 7 in an integer element.
    EXPECT_EQ(values(target), "78");
    EXPECT_TRUE(target.getMetadataAsBool(kMetadataReplicated));
    FieldArray<Field<std::string>> texts("texts", nullptr);
    EXPECT_FALSE(texts.initializeFrom(vector));
    EXPECT_TRUE(texts.empty());
}

TEST_F(FieldArrayTest, ContainersOfAnyClassAreSerializedAsPlainOnes)
{
    FieldArray<Container> array("array", nullptr);
    array.resize(2);
    Field<int> speed("speed", 3, &array[1]);
    // Two things have to survive the copy: a field inside element 1 and this one beside the
    // elements.
    Field<int> note("note", 4, &array);
    std::unique_ptr<FieldArrayBase> const copy(array._cloneForSerialization("copy", nullptr));
    ASSERT_EQ(copy->size(), 2u);
    EXPECT_TRUE(copy->at(1)["speed"].isEqual(speed));
    EXPECT_TRUE((*copy)[Qv::QvID("note")].isEqual(note)) << "beside the elements";
}

TEST_F(FieldArrayTest, WhoHearsOfAnElementsDeathMayChangeTheArray)
{
    Reference<FieldBase> second(&m_array[1]);
    // This runs while element 1 is on its way out and removes another one. From "012" first 1 and
    // then 0 goes, which leaves "2", so the outer removal must not rely on positions found before.
    second.setInvalidNotifier([this](FieldBase*) { m_array.remove(0); });
    EXPECT_TRUE(m_array.remove(1));
    EXPECT_EQ(values(), "2");

    m_array.resize(3);
    Reference<FieldBase> last(&m_array[2]);
    last.setInvalidNotifier([this](FieldBase*) { m_array.clear(); });
    // Shrinking to 2 deletes the last element, whose notifier clears the rest. The answer is true
    // although the array ends up empty.
    EXPECT_TRUE(m_array.resize(2));
    EXPECT_EQ(values(), "");
}

TEST_F(FieldArrayTest, AnObserverMayTakeANewElementAway)
{
    m_array.addItemObserver([this](FieldArrayBase::ItemEvent event) {
        if (event.type == FieldArrayBase::kItemAdded) {
            m_array.remove(event.position);
        }
    });
    // The element is gone before it can be returned, so add() throws and insert() gives null.
    // give() still answers true, because the array did take ownership.
    EXPECT_THROW(m_array.add(), std::out_of_range);
    EXPECT_EQ(m_array.insert(3), nullptr);
    EXPECT_TRUE(m_array.give(new Field<int>("given", nullptr), 0));
    EXPECT_EQ(values(), "012");
}

TEST(FieldArrayConnectionTest, WhoHearsOfTheEndOfAConnectionFindsTheElementWhole)
{
    using Texts = FieldArray<Field<std::string>>;
    // Copies the array at the moment when a connection to the sink ends, which reads the element
    // that is about to go.
    struct Listener : FieldListener
    {
        explicit Listener(Texts& array)
            : m_array(array)
        {
        }

        void onIncomingConnectionRemoved(Qv::QvConnectionBase*) override { EXPECT_TRUE(m_copy.copyValue(m_array)); }

        Texts& m_array;
        Texts m_copy{"copy", nullptr};
    };
    Texts array("array", nullptr);
    Field<std::string> sink("sink", nullptr);
    Listener listener(array);
    sink.registerListener(&listener);
    // This is too long for the internal buffer of common string classes, so the text lies on the
    // heap and a read from a destroyed element would not pass unnoticed so easily.
    std::string const text(100, 'x');
    for (auto const& change : std::vector<std::function<void()>>{[&] { array.remove(1); }, [&] { array.resize(1); },
             [&] { delete array.take(1); }, [&] { array.clear(); }}) {
        array.resize(2);
        array[1] = text;
        // A copy left from the previous round must not satisfy the checks below.
        listener.m_copy.clear();
        // The connection is not deleted here; it goes with its source element.
        new RecordingConnection(array[1], sink, [](FieldBase const&) {});
        change();
        // Two elements must still be there even for take() and clear(), so connections have to end
        // before the element leaves the array.
        ASSERT_EQ(listener.m_copy.size(), 2u);
        EXPECT_EQ(listener.m_copy[1].getValue(), text);
    }
    // The listener is declared after the sink and is destroyed first, so the sink must forget it
    // here.
    sink.unregisterListener(&listener);
}

/// Changes that give elements other names and tell observers of the new names and of the count.
std::vector<std::function<void(Array&)>> const changes{
    [](Array& array) { array.insert(0); },
    [](Array& array) { array.give(new Field<int>("7", nullptr), 1); },
    [](Array& array) { array.remove(0); },
    [](Array& array) { delete array.take(0); },
    [](Array& array) { array.move(0, 2); },
    [](Array& array) { array.move(2, 0); },
};

TEST_F(FieldArrayTest, WhoHearsOfAChangeCopiesTheNewElements)
{
    std::vector<std::string> copies;
    auto const copy = [&](auto const&) {
        Array target("target", nullptr);
        target.copyValue(m_array);
        std::unique_ptr<FieldBase> const clone(m_array.clone(nullptr));
        copies.push_back(values(target));
        copies.push_back(values(static_cast<Array const&>(*clone)));
    };
    m_array.addObserver(copy);
    m_array.addItemObserver(copy);
    for (auto const& change : changes) {
        m_array.resize(3);
        copies.clear();
        change(m_array);
        // Each change tells three times, for the count, the array and the item, and each time two
        // copies are made. All six must equal the final values, so nobody may be told before the
        // new order and names are in place.
        EXPECT_EQ(copies, std::vector<std::string>(6, values()));
    }
}

/// Elements get their names late while no observer follows them. An observer may join at any time.
TEST(FieldArrayNamesTest, TheIndexIsTheNameWheneverSomebodyAsks)
{
    using Step = void (*)(Array&);
    constexpr Step kSteps[] = {
        [](Array& array) { array.insert(0); },
        [](Array& array) { array.remove(0); },
        [](Array& array) { array.move(0, array.size() - 1); },
        [](Array& array) { array.move(array.size() - 1, 1); },
        [](Array& array) {
            Field<int>* const taken = array.take(1);
            // The taken element keeps the index it had, so a name that is still pending must be
            // settled before the element leaves.
            EXPECT_STREQ(taken->getID().str(), "1");
            array.give(taken, array.size());
        },
    };
    constexpr int kCount = std::size(kSteps);
    // Five steps in three places make 125 sequences, read as digits to base 5 from the lowest:
    // sequence 7 runs step 2, then 1, then 0.
    for (int sequence = 0; sequence < kCount * kCount * kCount; ++sequence) {
        // Two choices in one number: half of it is the step before which the observer joins, and
        // an odd number means that it reads all names first. So 5 joins before step 2 with the
        // names read.
        for (int joining = 0; joining < 6; ++joining) {
            SCOPED_TRACE(std::to_string(sequence) + " " + std::to_string(joining));
            int const joinsAt = joining / 2;
            bool const readsAllFirst = joining % 2 == 1;
            Array array("array", nullptr);
            // Two steps can remove at most two of the four elements, so index 1 still exists for
            // the third step.
            array.resize(4);
            std::map<FieldBase const*, std::string> names;
            auto const note = [&](FieldBase const& field) { names[&field] = field.getID().str(); };
            for (int step = 0, rest = sequence; step < 3; ++step, rest /= kCount) {
                if (step == joinsAt) {
                    for (std::size_t i = 0; readsAllFirst && i < array.size(); ++i) {
                        note(array[i]);
                    }
                    array.addPropertyObserver(note);
                }
                kSteps[rest % kCount](array);
            }
            for (std::size_t i = 0; i < array.size(); ++i) {
                auto const known = names.find(&array[i]);
                // An element may be missing from the notes only if the observer did not read the
                // names first. A noted name must be the present index, so whoever has seen a name
                // must hear when it changes, and a reader of all names must also hear of new
                // elements.
                EXPECT_TRUE(known == names.end() ? !readsAllFirst : known->second == std::to_string(i));
                EXPECT_EQ(array.indexOf(array[i]), i);
                EXPECT_EQ(array[i].getPath(), "array." + std::to_string(i));
            }
        }
    }
}

TEST_F(FieldArrayTest, AnObserverOfNewNamesMayChangeTheArray)
{
    // The argument is the index in the new name. One answer removes the renamed element, the other
    // appends two more.
    std::vector<std::function<void(std::size_t)>> const answers{
        [this](std::size_t renamed) { m_array.remove(renamed); },
        [this](std::size_t) {
            m_array.add();
            m_array.insert(m_array.size());
        },
    };
    for (auto const& answer : answers) {
        bool armed = false;
        auto observer = m_array.addPropertyObserver([&](FieldBase const& element) {
            // Disarmed before answering, because the answer changes the array and may call this
            // observer again.
            if (std::exchange(armed, false)) {
                answer(std::stoul(element.getID().str()));
            }
        });
        for (auto const& change : changes) {
            m_array.resize(3);
            // Armed only after the resize, so that preparing the round triggers no answer.
            armed = true;
            change(m_array);
            // If it were still armed, the change would have told no new name and the round would
            // have tested nothing.
            EXPECT_FALSE(armed);
            EXPECT_FALSE(values().empty());
        }
        // The observer refers to armed, which ends with this round.
        observer.destroy();
    }
}

TEST_F(FieldArrayTest, AnObserverThatFailsStopsNothing)
{
    /// The values and the number of calls after the change, of which one call fails.
    auto const run = [&](auto const& change, int failing) {
        // Each run gets a fresh parent and array with equal values, so that its result can be
        // compared with those of the other runs.
        Container parent("parent", nullptr);
        Array array("array", &parent);
        array.copyValue(m_array);
        int calls = 0;
        auto const hear = [&](auto const&) {
            // Counting starts at 1, so a failing value of 0 matches no call and that run only
            // counts.
            if (++calls == failing) {
                throw std::runtime_error("observer");
            }
        };
        array.addItemObserver(hear);
        // The base class version is named because the count field has its own addObserver() for
        // observers of the number.
        array.getSizeField().FieldBase::addObserver(hear);
        for (FieldBase const* const field : {static_cast<FieldBase*>(&array), static_cast<FieldBase*>(&parent)}) {
            field->addObserver(hear);
            field->addPropertyObserver(hear);
        }
        try {
            change(array);
        } catch (std::runtime_error const&) { // Not of take(): its caller gets the element.
        }
        return std::pair(values(array), calls);
    };
    auto all = changes;
    all.emplace_back([](Array& array) { array.resize(5); });
    all.emplace_back([](Array& array) { array.clear(); });
    all.emplace_back([](Array& array) { array.getSizeField() = 1u; });
    for (auto const& change : all) {
        // The undisturbed run gives the expected values and number of calls. Then each call fails
        // once in its turn, and the equal count shows that the remaining observers were still
        // called.
        auto const expected = run(change, 0);
        for (int failing = 1; failing <= expected.second; ++failing) {
            EXPECT_EQ(run(change, failing), expected);
        }
    }

    m_array.getSizeField().addObserver([](unsigned int) { throw std::runtime_error("observer"); });
    std::unique_ptr<FieldBase> const taken(m_array.take(0));
    EXPECT_TRUE(taken) << "the caller owns it";
}

TEST_F(FieldArrayTest, APrototypeThatMakesOtherElementsIsRefused)
{
    // Its copies are plain containers.
    FieldArray<ContainerDiff::Item> array("array", nullptr);
    array.setPrototype(std::make_unique<ContainerDiff::Item>("prototype", nullptr));
    EXPECT_EQ(array.insert(0), nullptr);
    EXPECT_THROW(array.add(), std::out_of_range);
    // Only the count field is left, so the refused copies did not stay behind as children.
    EXPECT_EQ(array.getChildren().size(), 1u);
}

TEST(FieldArrayDestructionTest, AnObserverOfAChangeMayDestroyTheArray)
{
    std::unique_ptr<Array> array;
    // It takes either kind of argument, so one lambda serves item observers and field observers.
    auto const destroy = [&](auto const&) { array.reset(); };
    std::vector<std::function<void()>> const watches{
        [&] { array->addItemObserver(destroy); },
        [&] { array->addObserver(destroy); },
        [&] { array->addPropertyObserver(destroy); },
    };
    for (auto const& watch : watches) {
        for (auto const& change : changes) {
            array = std::make_unique<Array>("array", nullptr);
            array->resize(3);
            watch();
            // The array is gone before the operation returns, so the operation must not touch its
            // members once the observer has destroyed it.
            change(*array);
            EXPECT_EQ(array, nullptr);
        }
    }

    Array other("other", nullptr);
    other.resize(3);
    Field<QvMath::Vector3T<double>> const vector("vector", {1, 2, 3}, nullptr);
    std::vector<std::function<void()>> const valueChanges{
        [&] { array->reset(); },
        [&] { array->copyValue(other); },
        [&] { array->initializeFrom(other); },
        [&] { array->copyValue(vector); },
        [&] { array->initializeFrom(vector); },
    };
    for (auto const& change : valueChanges) {
        array = std::make_unique<Array>("array", nullptr);
        array->resize(3);
        // Makes the values 1, 0, 0, which differ from the result of each change below: 0, 0, 0
        // from reset() and the other array, 1, 2, 3 from the vector. Without a difference nothing
        // would be reported.
        array->at(0) = 1;
        array->addObserver(destroy);
        change();
        EXPECT_EQ(array, nullptr);
    }
    // One count shrinks the array of three and the other makes it grow.
    for (unsigned int const count : {0, 5}) {
        array = std::make_unique<Array>("array", nullptr);
        array->resize(3);
        array->getSizeField().addObserver([&](unsigned int) { array.reset(); });
        // The observer of the count destroys the array within the call, and resize() then answers
        // false.
        EXPECT_FALSE(array->resize(count));
    }
}

TEST(FieldArrayDestructionTest, DeletesTheElementsInTheirOrderAndTellsNobody)
{
    std::string died;
    // Declared outside the block, so the references are still there to note the deaths of the
    // elements.
    std::vector<Reference<FieldBase>> references;
    Container parent("parent", nullptr);
    {
        Array array("array", &parent);
        array.resize(3);
        references.resize(3);
        for (int i = 0; i < 3; ++i) {
            references[i] = &array[i];
            references[i].setInvalidNotifier([&died, i](FieldBase*) { died += std::to_string(i); });
        }
        // If the destruction were told as a change, "heard" would show up among the digits.
        array.addObserver([&](FieldBase const&) { died += "heard"; });
    }
    EXPECT_EQ(died, "012");
    // The array also leaves its parent when it is destroyed, so no dangling child remains.
    EXPECT_TRUE(parent.empty());
}

} // namespace
