/*
 * Checks how field trees are turned into byte records and back. The helpers write a field to a
 * string, feed a string to a field and build expected records from plain numbers, so that the
 * tests can compare exact bytes as well as values. The first tests fix the layout of single
 * values; the later ones cover containers, differences, vectors and extensions. Several feed
 * short, oversized or mismatched records and check both the stream state and what the field holds
 * afterwards. The layout is shared between processes, so a changed expectation here means a
 * changed format.
 */
#include "distribution/QvSerializationUtils.h"

#include "QvData/ContainerDiff.h"
#include "QvData/EnumField.h"
#include "QvData/ExtensionField.h"
#include "QvData/FieldArray.h"
#include "QvData/FilenameField.h"
#include "QvData/Proxy.h"
#include "QvData/Vector.h"
#include "QvMath/Curves.h"
#include "RecordedLog.h"
#include "distribution/VectorSerializer.h"
#include "objects/QvObject.h"

#include <cstring>
#include <gtest/gtest.h>
#include <memory>
#include <sstream>

using namespace QvSim;
using namespace QvSim::QvSerializationUtils;
using namespace QvData;
using Vector3 = QvMath::Vector3T<double>;
using Matrix = QvMath::Matrix44T<double>;

namespace {

Qv::QvID const id("field");
FieldFilter const all = [](FieldBase&, Types::DataTypeEnum) { return true; };

// The result holds raw bytes and may contain zeros, so it must be handled by size and not as a C
// string.
std::string recordOf(FieldBase const& field)
{
    std::stringstream stream;
    EXPECT_TRUE(serializeFieldTree(field, stream, nullptr, nullptr, true));
    return stream.str();
}

/// Reads the record and answers how many bytes it left.
std::size_t apply(
    FieldBase& field, Types::DataTypeEnum type, std::string const& record, FieldFilter const& filter = all)
{
    // A failed stream reports position -1, which would make the returned remainder meaningless;
    // the check for failure therefore comes before tellg.
    std::stringstream stream(record);
    EXPECT_TRUE(deserializeFieldTree(field, type, stream, getVersion(), nullptr, filter, true));
    EXPECT_FALSE(stream.fail());
    return record.size() - static_cast<std::size_t>(stream.tellg());
}

// Appends the memory of the arguments one after the other, without padding between them and in the
// byte order of the machine. The type of a literal decides its width: 3 adds an int, 3.0 a double,
// and lengths need an explicit std::uint64_t.
template <class... Numbers>
std::string bytesOf(Numbers... numbers)
{
    std::string bytes;
    (bytes.append(reinterpret_cast<char const*>(&numbers), sizeof numbers), ...);
    return bytes;
}

// Compares the bytes before reading them back, since a writer and a reader that share the same
// mistake would still pass a plain round trip. The target starts without a value of its own, and
// the remainder of 0 shows that the reader took exactly what was written.
template <class T>
void expectRoundTrip(T const& value, std::string const& expected)
{
    Field<T> const source(id, value, nullptr);
    Field<T> target(id, nullptr);
    std::string const record = recordOf(source);
    EXPECT_EQ(record, expected) << source.toString();
    EXPECT_EQ(apply(target, source.getType(), record), 0u);
    EXPECT_TRUE(target.isEqual(source)) << source.toString();
}

TEST(QvSerializationUtilsTest, SingleValuesHaveTheLayoutThatAllProcessesShare)
{
    expectRoundTrip(-2, bytesOf(-2));
    expectRoundTrip(true, bytesOf(char(1)));
    expectRoundTrip(2.5, bytesOf(2.5));
    expectRoundTrip(7u, bytesOf(7u));
    expectRoundTrip(short(-3), bytesOf(short(-3)));
    expectRoundTrip((unsigned short)65535, bytesOf((unsigned short)65535));
    expectRoundTrip(QvMath::Vector2T<double>(1, 2), bytesOf(1.0, 2.0));
    expectRoundTrip(Vector3(1, 2, 3), bytesOf(1.0, 2.0, 3.0));
    expectRoundTrip(QvMath::Vector4T<double>(1, 2, 3, 4), bytesOf(1.0, 2.0, 3.0, 4.0));
    expectRoundTrip(QvMath::QuaternionT<double>(0, 1, 0, 0), bytesOf(0.0, 1.0, 0.0, 0.0));
    expectRoundTrip(Qv::QvColor(0.5f, 0, 0, 1), bytesOf(0.5f, 0.0f, 0.0f, 1.0f));
    // Text is a 64-bit length followed by the characters without a terminator; the fixed-size
    // string below has the same form and does not fill up to 512.
    expectRoundTrip(std::string("abc"), bytesOf(std::uint64_t(3)) + "abc");
    expectRoundTrip(Qv::QvString<512>("a.qvo"), bytesOf(std::uint64_t(5)) + "a.qvo");

    // Each element holds its own index, so the expected numbers show the order directly: the
    // record takes elements 0, 4, 8, 12 first, which is the transpose of the memory order.
    double m[16];
    for (int i = 0; i < 16; ++i) {
        m[i] = i;
    }
    expectRoundTrip(Matrix(m), bytesOf(0., 4., 8., 12., 1., 5., 9., 13., 2., 6., 10., 14., 3., 7., 11., 15.));
    // A transform leaves out the last four numbers of the matrix record, 3, 7, 11 and 15, and so
    // takes 12 doubles instead of 16.
    expectRoundTrip(Qv::QvTransform(Matrix(m)), bytesOf(0., 4., 8., 12., 1., 5., 9., 13., 2., 6., 10., 14.));
}

TEST(QvSerializationUtilsTest, EnumerationsKeepTheTypeOfTheReader)
{
    // The record is a bare number and names no enumeration. The text "Bezier" for 1 can come only
    // from the type that the target had before reading.
    Field<Qv::QvEnum> target(id, Qv::QvEnum(&typeid(QvMath::eCurveType), 0), nullptr);
    apply(target, Types::kEnumerationType, bytesOf(1));
    EXPECT_EQ(target.toString(), "Bezier");
}

TEST(QvSerializationUtilsTest, OutsideValuesAreCleaned)
{
    // The twelve numbers carry the translation 5, 6, 7 at every fourth place. The reader has to
    // move 5 to m[12] and supply the four numbers that are not sent: 0 for m[3], m[7] and m[11],
    // and 1 for m[15].
    Field<Qv::QvTransform> transform(id, nullptr);
    apply(transform, Types::kTransformType, bytesOf(1., 0., 0., 5., 0., 1., 0., 6., 0., 0., 1., 7.));
    double const* const m = transform.getValue();
    EXPECT_EQ((std::vector<double>{m[3], m[7], m[11], m[12], m[15]}), (std::vector<double>{0, 0, 0, 5, 1}));

    // The text is longer than the field can hold, so 600 characters are cut to 511. The helper
    // still requires a good stream, so cutting does not count as a failure.
    Field<Qv::QvString<512>> file(id, nullptr);
    apply(file, Types::kFilenameType, bytesOf(std::uint64_t(600)) + std::string(600, 'x'));
    EXPECT_EQ(file.toString(), std::string(511, 'x'));

    // The byte is neither 0 nor 1; any bit that is set has to give a proper true.
    Field<bool> flag(id, nullptr);
    apply(flag, Types::kBooleanType, "\x80");
    EXPECT_EQ(flag.toString(), "true");

    // Reading respects the valid range of the receiving field, so 99 ends at the upper bound 10.
    Field<int> bounded(id, 5, nullptr);
    bounded.setValidRange(0, 10);
    apply(bounded, Types::kIntegerType, bytesOf(99));
    EXPECT_EQ(bounded.getValue(), 10);
}

TEST(QvSerializationUtilsTest, ShortRecordsFailTheStreamAndChangeNothing)
{
    Field<Vector3> vector(id, Vector3(7, 8, 9), nullptr);
    Field<std::string> text(id, "before", nullptr);
    Vector<int> numbers(id, nullptr);
    Vector<std::string> texts(id, nullptr);
    FieldArray<Field<int>> array(id, nullptr);

    // The fields are held by reference and some serve several cases, so each case relies on the
    // one before having changed nothing. The lengths go from slightly short to absurd: the largest
    // 64-bit length would wrap if anything were added to it. One int vector has a byte size that
    // fits its count, 1000000000 * 4 = 4000000000, while the next claims the same count with only
    // 4 bytes. The last array record names a size of 5 but ends before the first element.
    const struct
    {
        FieldBase& field;
        std::string record;
    } cases[] = {
        {vector, bytesOf(1.0, 2.0)},
        {text, bytesOf(std::uint64_t(100)) + "abc"},
        {text, bytesOf(~std::uint64_t(0)) + "abc"},
        {numbers, bytesOf(1, 1000000000, 4000000000u) + "abc"},
        {numbers, bytesOf(1, 1000000000, 4, 5)},
        {texts, bytesOf(6, 4000000000u, std::uint64_t(1)) + "a"},
        {array, bytesOf(4000000000u, 8, Qv::QvID("size").getValue(), 3900000000u)},
        {array, bytesOf(1, 8, Qv::QvID("size").getValue(), 5)},
    };

    for (auto const& [field, record] : cases) {
        std::stringstream stream(record);
        // The field's own record serves as a snapshot, which works for every type in the table
        // without comparing values type by type.
        std::string const before = recordOf(field);
        deserializeFieldTree(field, field.getType(), stream, 0, nullptr, all, true);
        EXPECT_TRUE(stream.fail()) << field.getType();
        EXPECT_EQ(recordOf(field), before) << field.getType();
    }
}

// A container with plain, nested, repeated and proxy fields. Members are built in the order of
// their declaration, so inner has to stay ahead of second, which takes it as its parent.
struct Tree : Container
{
    explicit Tree(int value = 0)
        : Container(Qv::QvID("tree"), nullptr)
        , first(Qv::QvID("first"), value, this)
        , proxy(Qv::QvID("proxy"), Types::kIntegerType, this)
        , inner(Qv::QvID("inner"), this)
        , second(Qv::QvID("second"), value, &inner)
        , numbers(Qv::QvID("numbers"), this)
        , last(Qv::QvID("last"), value, this)
    {
        // The value is also the element count and must not be negative, since the cast would turn
        // it into a huge size.
        numbers.resize(static_cast<std::size_t>(value));
    }

    Field<int> first;
    Proxy proxy;
    Container inner;
    Field<int> second;
    FieldArray<Field<int>> numbers;
    Field<int> last;
};

TEST(QvSerializationUtilsTest, TreesFindTheirFieldsByName)
{
    // The record starts with the number of direct fields, then type, id and value of the first
    // one. Here that is 5, because second belongs to inner and is counted there.
    Tree source(3);
    source.numbers[2].setValue(9);
    std::string const record = recordOf(source);
    EXPECT_EQ(record.substr(0, 16), bytesOf(5, 1, source.first.getID().getValue(), 3));

    // This tree has no elements in numbers, so reading has to grow the array to 3 before the 9 has
    // a place.
    Tree target;
    EXPECT_EQ(apply(target, Types::kContainerType, record), 0u);
    EXPECT_EQ(recordOf(target), record);

    // Unknown fields and fields of another type are read and dropped; the others follow.
    Container partial(id, nullptr);
    // These two are added in the opposite order to the record, so matching by position would give
    // the wrong result. Reading 3 into last also shows that the dropped fields before it were
    // passed over to the exact byte.
    Field<int> last(Qv::QvID("last"), 0, &partial);
    Field<std::string> first(Qv::QvID("first"), "text", &partial);
    EXPECT_EQ(apply(partial, Types::kContainerType, record), 0u);
    EXPECT_EQ(last.getValue(), 3);
    EXPECT_EQ(first.getValue(), "text");

    // A container record for a field that is no container is consumed to its end and reported as
    // success, with the value kept.
    Field<int> noContainer(id, 4, nullptr);
    EXPECT_EQ(apply(noContainer, Types::kContainerType, record), 0u);
    EXPECT_EQ(noContainer.getValue(), 4);
}

TEST(QvSerializationUtilsTest, AnObserverMayDestroyTheContainerThatIsRead)
{
    Container source(id, nullptr);
    Container sourceGroup(Qv::QvID("group"), &source);
    Field<int> first(Qv::QvID("first"), 1, &sourceGroup);
    Field<int> second(Qv::QvID("second"), 2, &sourceGroup);
    Field<int> last(Qv::QvID("last"), 3, &source);

    Container target(id, nullptr);
    // The clone is owned here and not by target, so the observer can delete it while the reader is
    // still inside the group. The value 2 of the second field then has no receiver, but its bytes
    // must still be passed over for last to get 3.
    std::unique_ptr<FieldBase> group(sourceGroup.clone(&target));
    Field<int> targetLast(Qv::QvID("last"), 0, &target);
    (*group)[first.getID()].reset();
    (*group)[first.getID()].addObserver([&](FieldBase const&) { group.reset(); });
    EXPECT_EQ(apply(target, Types::kContainerType, recordOf(source)), 0u);
    EXPECT_EQ(group, nullptr);
    EXPECT_EQ(targetLast.getValue(), 3);
}

TEST(QvSerializationUtilsTest, FilterDecidesWhatIsTaken)
{
    // Refusing a container does not refuse what is inside it: inner is filtered out, yet second
    // below it becomes 3. The filter is asked about each of them separately.
    std::string const record = recordOf(Tree(3));
    Tree target;
    apply(target, Types::kContainerType, record,
        [&](FieldBase& field, Types::DataTypeEnum) { return &field != &target.first && &field != &target.inner; });
    EXPECT_EQ(target.first.getValue(), 0);
    EXPECT_EQ(target.second.getValue(), 3);
    EXPECT_EQ(target.last.getValue(), 3);
}

TEST(QvSerializationUtilsTest, DeepNestingEndsTheReading)
{
    std::string record;
    // Each round adds one more level: a count of one, then the type and id of a field whose own
    // content is the next round. Reading that followed this without a depth limit could use up the
    // stack.
    for (int i = 0; i < 100000; ++i) {
        record += bytesOf(1, 26, 5);
    }
    std::stringstream stream(record);
    Container target(id, nullptr);
    EXPECT_FALSE(deserializeFieldTree(target, Types::kContainerType, stream, 0, nullptr, all, true));
    EXPECT_TRUE(stream.fail());
}

TEST(QvSerializationUtilsTest, DifferencesArriveWithTheirStoredFields)
{
    // The two roots differ in a changed number, in an added vector and in an added group with a
    // text, so the record has to carry whole fields and not just values.
    Container before(Qv::QvID("root"), nullptr), after(Qv::QvID("root"), nullptr);
    Field<int> old(Qv::QvID("number"), 1, &before), changed(Qv::QvID("number"), 2, &after);
    Vector<double> values(Qv::QvID("values"), &after);
    values.resize(3);
    Container group(Qv::QvID("group"), &after);
    Field<std::string> text(Qv::QvID("text"), "abc", &group);
    ContainerDiff source(Qv::QvID("diff"), nullptr);
    source.diff(before, after);

    // The receiver holds other differences of the same fields already.
    Container other(Qv::QvID("root"), nullptr);
    Vector<int> otherValues(Qv::QvID("values"), &other);
    Container otherGroup(Qv::QvID("group"), &other);
    Field<int> surplus(Qv::QvID("surplus"), 1, &otherGroup);
    ContainerDiff target(Qv::QvID("diff"), nullptr);
    // In these differences the vector holds ints instead of doubles and the group has a field that
    // the record does not know. Equal records afterwards show that such leftovers are replaced and
    // not merged.
    target.diff(before, other);
    std::string const record = recordOf(source);
    EXPECT_EQ(apply(target, Types::kContainerType, record), 0u);
    EXPECT_EQ(recordOf(target), record);
    EXPECT_TRUE(target.apply(before));
    EXPECT_TRUE(before.isEqual(after));
}

TEST(QvSerializationUtilsTest, DifferencesKeepThePathsOfTheirItems)
{
    ContainerDiff::Item item(id, nullptr);
    int const path = Qv::QvID("fieldPath").getValue();
    // The record has two fields: the path, wrongly sent as the integer 7, and an integer 8 with id
    // 5. The path keeps its text type and stays empty, while the unknown id becomes the stored
    // field.
    apply(item, Types::kContainerType, bytesOf(2, 1, path, 7, 1, 5, 8));
    EXPECT_EQ(item.size(), 2u);
    EXPECT_EQ(item.getFieldPath(), "");
    ASSERT_TRUE(item.getField());
    EXPECT_EQ(item.getField()->toInteger(), 8);
}

TEST(QvSerializationUtilsTest, VectorsGoAsBlocks)
{
    Vector<double> source(id, nullptr), target(id, nullptr);
    source.resize(3);
    source.setValue(1, 2.5);
    std::string const record = recordOf(source);
    // The header is element type, element count and byte size, here 3 * 8 = 24, followed by the
    // elements as one block.
    EXPECT_EQ(record, bytesOf(3, 3, 24, 0.0, 2.5, 0.0));
    int changes = 0;
    // The observer runs once for the whole block, and the new elements are already in place when
    // it does.
    target.addObserver([&](FieldBase const&) {
        ++changes;
        EXPECT_EQ(target.getValue(1), 2.5);
    });
    apply(target, Types::kVectorType, record);
    EXPECT_TRUE(target.isEqual(source));
    EXPECT_EQ(changes, 1);

    Vector<bool> flags(id, nullptr);
    // The zero is appended as a char, because a string literal holding it would end before it and
    // add nothing.
    apply(flags, Types::kVectorType, bytesOf(2, 2, 2) + "\x02" + '\0');
    char value;
    // The stored byte is copied out as a char, since a bool could hide that 2 had been kept
    // instead of 1.
    std::memcpy(&value, flags.getRawMemory(), 1);
    EXPECT_EQ(value, 1);

    Vector<std::string> texts(id, nullptr), copy(id, nullptr);
    texts.resize(2);
    texts.setValue(1, "abc");
    // Strings differ in size, so their header has no byte size; every element brings its own
    // 64-bit length, also the empty one.
    EXPECT_EQ(recordOf(texts), bytesOf(6, 2, std::uint64_t(0), std::uint64_t(3)) + "abc");
    apply(copy, Types::kVectorType, recordOf(texts));
    EXPECT_TRUE(copy.isEqual(texts));

    // Text elements do not fit a vector of doubles: reading answers false and the three elements
    // remain.
    std::stringstream stream(recordOf(texts));
    EXPECT_FALSE(deserializeFieldTree(target, Types::kVectorType, stream, 0, nullptr, all, true));
    EXPECT_EQ(target.size(), 3u);
}

TEST(QvSerializationUtilsTest, TypesWithoutRecordWriteAndReadNothing)
{
    std::stringstream stream;
    EXPECT_FALSE(serializeFieldTree(Proxy(id, Types::kIntegerType, nullptr), stream, nullptr, nullptr, true));
    EXPECT_FALSE(serializeFieldTree(FieldBase::getInvalidField(), stream, nullptr, nullptr, true));
    EXPECT_EQ(stream.str(), "");
    Field<int> target(id, nullptr);
    // The stream is empty, so trying to read even one byte would have failed it.
    EXPECT_TRUE(deserializeFieldTree(target, Types::kFloatType, stream, 0, nullptr, all, true));
    EXPECT_FALSE(stream.fail());
}

TEST(QvSerializationUtilsTest, WarningsEndAfterTwenty)
{
    RecordedLog const log;
    Field<int> target(id, nullptr);
    std::stringstream stream(bytesOf(1));
    for (int i = 0; i < 25; ++i) {
        // Each round gives two kinds of warning, for a version that is too new and for an unknown
        // type number. Both are limited separately: 2 * 20 warnings and 2 closing notes make the
        // 42 messages.
        EXPECT_FALSE(deserializeFieldTree(target, Types::kIntegerType, stream, getVersion() + 1, nullptr, all, true));
        EXPECT_FALSE(deserializeFieldTree(target, static_cast<Types::DataTypeEnum>(60), stream, 0, nullptr, all, true));
    }
    // Both refusals come before the first byte is taken, so the stream still stands at its start.
    EXPECT_EQ(stream.tellg(), 0);
    auto const messages = log.messages();
    ASSERT_EQ(messages.size(), 42u);
    EXPECT_EQ(
        messages[0].text, "QvSerializationUtils: Field field cannot be read with this version of QuorinToolkit.\n");
    EXPECT_EQ(messages[1].text, "QvSerializationUtils::deserializeFieldTree: Field field can't be restored, the data "
                                "type is unknown.\n");
    EXPECT_EQ(messages[41].text, "QvContentSerialization: suppressing further field type warnings.\n");
}

TEST(QvSerializationUtilsTest, PlainValuesAreReadUpToALimit)
{
    // A 64-bit count precedes the numbers. The second count is one above the limit and throws
    // before values is touched.
    std::stringstream stream(bytesOf(std::uint64_t(2), 5, 6, std::uint64_t(102401)));
    std::vector<int> values;
    readVectorPODS(stream, values);
    EXPECT_EQ(values, (std::vector{5, 6}));
    EXPECT_THROW(readVectorPODS(stream, values), SuspiciousData);
    EXPECT_EQ(values, (std::vector{5, 6}));

    // Exactly 102400 elements are still accepted; as ints they need 102400 * 4 = 409600 bytes.
    std::stringstream largest(bytesOf(std::uint64_t(102400)) + std::string(409600, '\0'));
    readVectorPODS(largest, values);
    EXPECT_EQ(values.size(), 102400u);
    EXPECT_FALSE(largest.fail());
}

TEST(QvSerializationUtilsTest, ExtensionsAreFoundByPathOrRawId)
{
    Qv::QvSmartPtr<QvObject> const root(new QvObject);
    Qv::QvSmartPtr<QvExtension> const holder(new QvExtension), seat(new QvExtension);
    holder->setName("Holder");
    seat->setName("Seat");
    root->add(holder.get());
    root->add(seat.get());
    EXPECT_EQ(rootOf(seat.get()), root.get());
    EXPECT_EQ(rootOf(root.get()), root.get());
    EXPECT_EQ(rootOf(nullptr), nullptr);

    // The cast holds only because the input is created with the extension type.
    auto& field =
        static_cast<Field<QvExtension*>&>(*holder->addInput(id, Types::kExtensionType, QvExtension::kLastIndex));
    field.setValue(seat.get());
    auto const [first, second] = seat->getContentID().getRawIDAsWords();
    std::string const record = recordOf(field);
    EXPECT_EQ(record, bytesOf(std::uint64_t(9)) + "qv://Seat" + bytesOf(first, second));

    field.setValue(nullptr);
    apply(field, Types::kExtensionType, record);
    EXPECT_EQ(field.getValue(), seat.get());
    apply(field, Types::kExtensionType, bytesOf(std::uint64_t(0), std::uint64_t(0), std::uint64_t(0)));
    EXPECT_EQ(field.getValue(), nullptr);
    // The path is empty here, so the seat can be found by its id alone. The record type is also
    // another one than the field was created with.
    apply(field, Types::kPartType, bytesOf(std::uint64_t(0), first, second));
    EXPECT_EQ(field.getValue(), seat.get());
}

} // namespace
