/*
 * Checks which data types convert into each other and what the sink holds afterwards. CanConvert()
 * tells whether a pair fits, while TransferValueConverter() writes the value and returns whether
 * it converted. The two answers can differ: for fields of one type the first says yes and the
 * second no, and some arrays pass the first but fail in the conversion itself. Tables of type
 * codes and numbers come first; the later tests look at single families of types, at the rules of
 * the sink and at proxies.
 */
#include "QvData/TransferValueConverter.h"

#include "QvData/Field.h"
#include "QvData/FieldArray.h"
#include "QvData/FieldProducers.h"
#include "QvData/FilenameField.h"
#include "QvData/Proxy.h"
#include "QvData/Vector.h"
#include "QvMath/Curves.h"
#include "QvMath/Transformation.h"
#include "extensions/QvExtension.h"

#include <cmath>
#include <gtest/gtest.h>
#include <limits>
#include <map>
#include <memory>
#include <set>
#include <string_view>

using namespace QvData;
using Vector2 = QvMath::Vector2T<double>;
using Vector3 = QvMath::Vector3T<double>;
using Vector4 = QvMath::Vector4T<double>;
using Matrix = QvMath::Matrix44T<double>;
using Dimension = Qv::QvPhysicalDimension;

namespace {

const Qv::QvID id("field");

template <class T>
struct Value : Field<T>
{
    explicit Value(T const& value = ValueTraits<T>::defaultValue())
        : Field<T>(id, value, nullptr)
    {
    }
};

// Both forms of CanConvert() must agree with the conversion, so this helper suits only pairs that
// do convert. Pass a value for before that differs from the expected result, or a sink that was
// not written goes unnoticed.
template <class Sink, class Source>
Sink converted(Source const& source, Sink const& before = ValueTraits<Sink>::defaultValue())
{
    Value<Source> from(source);
    Value<Sink> to(before);
    EXPECT_TRUE(CanConvert(from, to));
    EXPECT_TRUE(CanConvert(from, ValueTraits<Sink>::kDataType));
    EXPECT_TRUE(TransferValueConverter(from, to));
    return to.getValue();
}

// The sixteen elements all differ, so a swapped or transposed one shows.
Matrix countingMatrix()
{
    double elements[16];
    for (int i = 0; i < 16; ++i)
        elements[i] = i;
    return Matrix(elements);
}

/// A field of any data type, also of those that have no class of their own.
class CodedField final : public FieldBase
{
public:
    explicit CodedField(Types::DataTypeEnum type)
        : FieldBase(id, type, nullptr)
    {
    }

    // The test of all pairs needs only the type and the dimension, so the remaining overrides do
    // nothing. Both clone() methods return null.
    void accept(FieldVisitor&) override {}

    bool copyValue(FieldBase const&) override { return false; }

    FieldBase* clone(Container*) const override { return nullptr; }

    FieldBase* clone(Qv::QvID const&, Container*) const override { return nullptr; }

    void reset() override {}
};

std::unique_ptr<FieldBase> makeField(int code)
{
    const auto type = static_cast<Types::DataTypeEnum>(code);
    std::unique_ptr<FieldBase> field;
    if (type == Types::kVectorType)
        field = std::make_unique<Vector<int>>(id, nullptr);
    else if (type != Types::kMaterialType)
        field.reset(Types::produce(type, id, nullptr));
    // Steps in when no field was made or when the field made reports another type, so each code
    // gets a field that carries exactly that code.
    if (!field || field->getType() != type)
        field = std::make_unique<CodedField>(type);
    // A vector and a matrix convert only if the vector has a dimension that names a part of the
    // matrix. Without one, such pairs would be refused here.
    field->setPhysicalDimension(Dimension::kLength);
    return field;
}

TEST(TransferValueConverterTest, EveryPairOfDataTypes)
{
    // Maps the code of a source to the codes of the sinks it converts into. A pair that is not
    // listed must be refused, so a new conversion needs an entry here.
    std::map<int, std::set<int>> const conversions = {
        {1, {2, 3, 6, 8, 11, 12, 24}},
        {2, {1, 3, 8, 11, 12}},
        {3, {1, 2, 8, 11, 12}},
        {4, {5, 33, 34, 35}},
        {5, {4, 35}},
        {6, {24, 25}},
        {7, {34}},
        {8, {1, 2, 3, 6, 11, 12, 24}},
        {11, {1, 2, 3, 6, 8, 12, 24}},
        {12, {1, 2, 3, 6, 8, 11, 24}},
        {24, {1, 2, 6, 8, 11, 12}},
        {25, {6}},
        {33, {4}},
        {34, {4, 7}},
        {35, {5}},
    };
    constexpr int item = 32, proxy = 48, count = 55;
    // A proxy without links stands for no data type yet.
    const auto standsFor = [](int code) { return code == proxy ? 0 : code; };
    for (int from = 0; from < count; ++from) {
        const std::unique_ptr<FieldBase> source = makeField(from);
        for (int to = 0; to < count; ++to) {
            const std::unique_ptr<FieldBase> sink = makeField(to);
            const auto type = static_cast<Types::DataTypeEnum>(to);
            const auto found = conversions.find(from);
            const bool converts = found != conversions.end() && found->second.contains(to);
            const bool hasItem = from == item || to == item;
            EXPECT_EQ(TransferValueConverter(*source, *sink), converts) << from << " into " << to;
            // Two fields of one type fit together although nothing is converted, except for the
            // item code. The proxy has no links and counts as 0, so codes 0 and 48 fit each other
            // too.
            EXPECT_EQ(CanConvert(*source, *sink), converts || (!hasItem && standsFor(from) == standsFor(to)))
                << from << " into " << to;
            // Asked with a bare type, a proxy is compared by its own code instead, and type 0 is
            // not accepted.
            EXPECT_EQ(CanConvert(*source, type), converts || (!hasItem && from == to && to != 0))
                << from << " into type " << to;
        }
    }
}

TEST(TransferValueConverterTest, EveryPairOfNumbers)
{
    struct Row
    {
        std::unique_ptr<FieldBase> source;
        /// In Integer, Short, Unsigned Integer, Unsigned Short, Boolean and Double.
        char const* results[6];
    };

    const auto value = []<class T>(T number) { return std::make_unique<Field<T>>(id, number, nullptr); };
    // Fractions are dropped first, then the low bits that fit are kept: 65537.5 becomes 65537 and,
    // in 16 bits, 1; -1.5 becomes -1 and, in 16 unsigned bits, 65535. Booleans look at the
    // unchanged number, so 0.5 is true although it gives 0 as an integer.
    Row rows[] = {
        {value(-1), {"-1", "-1", "4294967295", "65535", "true", "-1"}},
        {value(65537), {"65537", "1", "65537", "1", "true", "65537"}},
        {value(0), {"0", "0", "0", "0", "false", "0"}},
        {value(short(-2)), {"-2", "-2", "4294967294", "65534", "true", "-2"}},
        {value(4294967295u), {"-1", "-1", "4294967295", "65535", "true", "4294967295"}},
        {value((unsigned short)65535), {"65535", "-1", "65535", "65535", "true", "65535"}},
        {value(true), {"1", "1", "1", "1", "true", "1"}},
        {value(-1.5), {"-1", "-1", "4294967295", "65535", "true", "-1.5"}},
        {value(65537.5), {"65537", "1", "65537", "1", "true", "65537.5"}},
        {value(0.5), {"0", "0", "0", "0", "true", "0.5"}},
    };
    // Must keep the order of the columns in Row::results.
    const int sinks[] = {1, 11, 8, 12, 2, 3};
    for (Row const& row : rows) {
        for (int i = 0; i < 6; ++i) {
            const std::unique_ptr<FieldBase> sink = makeField(sinks[i]);
            // The sink starts with another value, so that the test sees when nothing is written.
            sink->setValue(std::string_view(row.results[i]) == "0" || std::string_view(row.results[i]) == "false");
            // Unlike TransferValueConverter(), copyValue() also accepts a source of the sink's own
            // type, so each row can run through all six sinks.
            EXPECT_TRUE(sink->copyValue(*row.source));
            EXPECT_EQ(sink->toString(), row.results[i]) << row.source->toString() << " into type " << sinks[i];
        }
    }
}

TEST(TransferValueConverterTest, EveryIntegerAndEnumerations)
{
    const Qv::QvEnum spline(&typeid(QvMath::eCurveType), 0);
    for (const int code : {1, 8, 11, 12}) {
        const std::unique_ptr<FieldBase> integer = makeField(code);
        Value<Qv::QvEnum> curve(Qv::QvEnum(&typeid(QvMath::eCurveType), 2));
        Value<std::string> text;
        EXPECT_TRUE(integer->copyValue(curve));
        EXPECT_EQ(integer->toInteger(), 2) << code;
        // Sets the enumeration back to 0, so that the 2 seen afterwards must have come from the
        // integer.
        curve.setValue(spline);
        EXPECT_TRUE(curve.copyValue(*integer));
        EXPECT_EQ(curve.getValue().toString(), "Catmull-Rom Spline") << code;
        // The integer has lost the enumeration's names, so the text is the number.
        EXPECT_TRUE(text.copyValue(*integer));
        EXPECT_EQ(text.getValue(), "2") << code;
    }
}

TEST(TransferValueConverterTest, NumbersKeepTheLowBitsThatFit)
{
    EXPECT_EQ((converted<int>(2.9)), 2);
    EXPECT_EQ((converted<int>(-2.9)), -2);
    EXPECT_EQ((converted<short>(65537.5)), 1);
    EXPECT_EQ((converted<unsigned short>(-1.0)), 65535);
    EXPECT_EQ((converted<unsigned int>(-1.0)), 4294967295u);
    EXPECT_EQ((converted<unsigned int>(4294967295.0)), 4294967295u);
    // The sign is extended before the bits are read as unsigned, so -1 fills all 32 bits. The
    // unsigned short 65535 further down is filled up with zeros and stays 65535.
    EXPECT_EQ((converted<unsigned int>(short(-1))), 4294967295u);
    EXPECT_EQ((converted<short>((unsigned short)65535)), -1);
    EXPECT_EQ((converted<short>(65537)), 1);
    EXPECT_EQ((converted<int>(4294967295u)), -1);
    EXPECT_EQ((converted<unsigned int>((unsigned short)65535)), 65535u);
    EXPECT_EQ((converted<double>(4294967295u)), 4294967295.0);
    EXPECT_EQ((converted<double>(true)), 1.0);
    EXPECT_EQ((converted<int>(true)), 1);
    // For a boolean only a comparison with zero counts: NaN and 1e-300 are not equal to zero,
    // while -0.0 is.
    EXPECT_TRUE((converted<bool>(std::nan(""))));
    EXPECT_TRUE((converted<bool>(1e-300)));
    EXPECT_FALSE((converted<bool>(-0.0, true)));
    // The low eight bits of 256 are all zero, so keeping low bits, as for the integers, could give
    // false here.
    EXPECT_TRUE((converted<bool>(256)));
}

TEST(TransferValueConverterTest, DoublesThatFitNoIntegerGiveTheSmallest)
{
    constexpr double infinity = std::numeric_limits<double>::infinity();
    for (const double value : {std::nan(""), infinity, -infinity, 1e300}) {
        EXPECT_EQ((converted<int>(value)), std::numeric_limits<int>::min());
        // The smallest int is -2147483648, whose low 16 bits are zero. An unsigned int gives 0 as
        // well, not 2147483648. Both sinks start at 1 to show that the zero was written.
        EXPECT_EQ((converted<short>(value, short(1))), 0);
        EXPECT_EQ((converted<unsigned int>(value, 1u)), 0u);
    }
    // Both numbers fit once the fraction is dropped: -2147483648.5 becomes -2147483648, and
    // 2147483647.5 becomes 2147483647.
    EXPECT_EQ((converted<int>(-2147483648.5)), std::numeric_limits<int>::min());
    EXPECT_EQ((converted<int>(2147483647.5)), std::numeric_limits<int>::max());
}

TEST(TransferValueConverterTest, EnumerationsKeepTheirType)
{
    const Qv::QvEnum bezier(&typeid(QvMath::eCurveType), 1);
    EXPECT_EQ((converted<int>(bezier)), 1);
    EXPECT_TRUE((converted<bool>(bezier)));
    EXPECT_EQ((converted<std::string>(bezier)), "Bezier");
    // The sink brings the enumeration type through before, and the source supplies only a number
    // or, in the next line, a name.
    EXPECT_EQ((converted<Qv::QvEnum>(2u, bezier)).toString(), "Catmull-Rom Spline");
    EXPECT_EQ((converted<Qv::QvEnum>(std::string("B-Spline"), bezier)).getValue(), 0);

    // A value that the enumeration does not know changes nothing and notifies nobody.
    Value<Qv::QvEnum> sink(bezier);
    int changes = 0;
    sink.addObserver([&](FieldBase const&) { ++changes; });
    // The result is still true because the pair of types converts; it does not tell whether the
    // value was taken.
    EXPECT_TRUE(TransferValueConverter(Value<int>(5), sink));
    EXPECT_TRUE(TransferValueConverter(Value<std::string>("Circle"), sink));
    EXPECT_EQ(sink.getValue().getValue(), 1);
    EXPECT_EQ(changes, 0);
}

TEST(TransferValueConverterTest, Texts)
{
    EXPECT_EQ((converted<std::string>(-7)), "-7");
    EXPECT_EQ((converted<std::string>(4294967295u)), "4294967295");
    // One of the 512 places is needed for the terminating zero, so 511 of the 600 characters
    // remain.
    const auto name = converted<Qv::QvString<512>>(std::string(600, 'x'));
    EXPECT_EQ((converted<std::string>(name)), std::string(511, 'x'));
}

TEST(TransferValueConverterTest, VectorsColoursAndTransforms)
{
    // The nines show that a component missing in the source is set to 0 and not left as it was.
    EXPECT_EQ((converted<Vector3>(Vector2(1, 2), Vector3(9, 9, 9))), Vector3(1, 2, 0));
    EXPECT_EQ((converted<Vector2>(Vector3(1, 2, 3))), Vector2(1, 2));
    EXPECT_EQ((converted<Vector4>(Vector3(1, 2, 3), Vector4(9, 9, 9, 9))), Vector4(1, 2, 3, 0));
    // A vector of three has no fourth component, and the colour gets 1 for it, where a vector of
    // four would get 0. The fractions used here are exact in float and double, so plain equality
    // works.
    EXPECT_EQ((converted<Qv::QvColor>(Vector3(0.5, 0.25, 0))), Qv::QvColor(0.5f, 0.25f, 0, 1));
    EXPECT_EQ((converted<Qv::QvColor>(Vector4(0.5, 0.25, 0, 0.125))), Qv::QvColor(0.5f, 0.25f, 0, 0.125f));
    EXPECT_EQ((converted<Vector4>(Qv::QvColor(0.5f, 0.25f, 0, 0.125f))), Vector4(0.5, 0.25, 0, 0.125));
    EXPECT_EQ((converted<Vector3>(Qv::QvColor(0.5f, 0.25f, 0, 0.125f))), Vector3(0.5, 0.25, 0));

    const Matrix matrix = countingMatrix();
    const auto transform = converted<Qv::QvTransform>(matrix);
    EXPECT_EQ((converted<Matrix>(transform)), matrix);
}

TEST(TransferValueConverterTest, DimensionNamesThePartOfAMatrix)
{
    using namespace QvMath::Transformation;
    // Rotation, scale and position have different numbers, so a value read from the wrong part
    // shows.
    const Matrix before = translateToT<double>(
        scaleToT<double>(rotateToT<double>(Matrix::kIdentity, Vector3(0.1, 0.2, 0.3)), Vector3(2, 3, 4)),
        Vector3(7, 8, 9));

    Value<Vector3> vector(Vector3(1, 2, 3));
    Value<Matrix> matrix(before);
    // The vector has no dimension yet, so neither direction knows which part of the matrix is
    // meant. Asked by type alone, the answer is yes all the same.
    EXPECT_FALSE(CanConvert(vector, matrix));
    EXPECT_FALSE(CanConvert(matrix, vector));
    EXPECT_FALSE(TransferValueConverter(vector, matrix));
    EXPECT_EQ(matrix.getValue(), before);
    EXPECT_TRUE(CanConvert(vector, Types::kMatrix44Type));

    vector.setPhysicalDimension(Dimension::kLength);
    EXPECT_TRUE(CanConvert(vector, matrix));
    EXPECT_TRUE(TransferValueConverter(vector, matrix));
    // Only the position is replaced; the rotation and scale set above must survive, as the reads
    // below confirm.
    EXPECT_EQ(matrix.getValue(), translateToT<double>(before, Vector3(1, 2, 3)));

    vector.setPhysicalDimension(Dimension::kScale);
    EXPECT_TRUE(TransferValueConverter(matrix, vector));
    // Expects the scale 2, 3, 4 from above, within a tolerance because it has to be worked out of
    // the combined matrix. The angles below are 0.1, 0.2 and 0.3.
    for (int i = 0; i < 3; ++i)
        EXPECT_NEAR(vector.getValue()[i], i + 2, 1e-12);
    vector.setPhysicalDimension(Dimension::kAngle);
    EXPECT_TRUE(TransferValueConverter(matrix, vector));
    for (int i = 0; i < 3; ++i)
        EXPECT_NEAR(vector.getValue()[i], (i + 1) / 10.0, 1e-12);
}

TEST(TransferValueConverterTest, SinkSetsTheValueByItsOwnRule)
{
    Value<double> sink(10);
    sink.setValidRange(0, 10);
    int changes = 0;
    sink.addObserver([&](FieldBase const&) { ++changes; });

    // The sink already holds 10, so nobody is notified.
    EXPECT_TRUE(TransferValueConverter(Value<int>(10), sink));
    EXPECT_EQ(changes, 0);
    // The 20 is limited to 10, which the sink held before, yet its observer hears of it once.
    EXPECT_TRUE(TransferValueConverter(Value<int>(20), sink));
    EXPECT_EQ(changes, 1);
    EXPECT_EQ(sink.getValue(), 10);
}

TEST(TransferValueConverterTest, ArraysOfNumbersAndVectors)
{
    Value<Vector3> vector(Vector3(1.5, -1, 3));
    FieldArray<Field<double>> doubles(id, nullptr);
    FieldArray<Field<unsigned int>> unsigneds(id, nullptr);
    FieldArray<Field<short>> shorts(id, nullptr);

    // The empty array grows to the three components of the vector.
    EXPECT_TRUE(TransferValueConverter(vector, doubles));
    ASSERT_EQ(doubles.size(), 3u);
    EXPECT_EQ(doubles[0].getValue(), 1.5);
    EXPECT_TRUE(TransferValueConverter(vector, unsigneds));
    EXPECT_EQ(unsigneds[1].getValue(), 4294967295u);
    // CanConvert() accepts the array, but the conversion itself refuses elements of type short.
    EXPECT_TRUE(CanConvert(vector, shorts));
    EXPECT_FALSE(TransferValueConverter(vector, shorts));

    Value<Vector2> two;
    Value<Vector3> three;
    // The number of elements must match: three do not go into a vector of two.
    EXPECT_FALSE(TransferValueConverter(doubles, two));
    EXPECT_TRUE(TransferValueConverter(doubles, three));
    EXPECT_EQ(three.getValue(), vector.getValue());

    // An array whose size cannot follow stays as it is.
    doubles.getSizeField().setValidRange(0, 3);
    // Four components need a size of 4, which the limit of 3 on the size field does not allow.
    EXPECT_FALSE(TransferValueConverter(Value<Vector4>(Vector4(1, 2, 3, 4)), doubles));
    EXPECT_EQ(doubles.size(), 3u);

    Value<Qv::QvTransform> transform, copy;
    const Matrix matrix = countingMatrix();
    transform.setValue(Qv::QvTransform(matrix));
    FieldArray<Field<int>> ints(id, nullptr);
    // A vector went into unsigned elements above, but a transform does not. It does go into an
    // array of int, one element for each of its 16 numbers.
    EXPECT_FALSE(TransferValueConverter(transform, unsigneds));
    EXPECT_TRUE(TransferValueConverter(transform, ints));
    ASSERT_EQ(ints.size(), 16u);
    EXPECT_EQ(ints[7].getValue(), 7);
    EXPECT_TRUE(TransferValueConverter(ints, copy));
    EXPECT_EQ(copy.getValue(), transform.getValue());
    // An array does not fit a single number. Two arrays do fit, although the conversion from int
    // to short elements then fails.
    EXPECT_FALSE(CanConvert(ints, Value<int>()));
    EXPECT_TRUE(CanConvert(ints, shorts));
    EXPECT_FALSE(TransferValueConverter(ints, shorts));
}

TEST(TransferValueConverterTest, PairsWithoutConversion)
{
    Value<double> number(1), other;
    Value<std::string> text("1");
    Container container(id, nullptr);
    Vector<int> ints(id, nullptr);
    Vector<double> doubles(id, nullptr);

    EXPECT_TRUE(CanConvert(number, other));
    // Both fields are doubles, so there is nothing to convert and the result is false.
    EXPECT_FALSE(TransferValueConverter(number, other));
    // Integers turn into text, but doubles do not, and text does not turn into a number.
    EXPECT_FALSE(CanConvert(number, text));
    EXPECT_FALSE(CanConvert(text, number));
    EXPECT_FALSE(TransferValueConverter(text, number));
    EXPECT_EQ(number.getValue(), 1);
    // Vectors fit only with the same element type: int and double do not mix, while a vector fits
    // itself.
    EXPECT_FALSE(CanConvert(ints, doubles));
    EXPECT_TRUE(CanConvert(ints, ints));
    EXPECT_FALSE(CanConvert(ints, container));
    EXPECT_FALSE(CanConvert(FieldBase::getInvalidField(), number));
    // The invalid field does not even fit itself, unlike other fields of equal type.
    EXPECT_FALSE(CanConvert(FieldBase::getInvalidField(), FieldBase::getInvalidField()));
    EXPECT_FALSE(TransferValueConverter(FieldBase::getInvalidField(), number));
    EXPECT_FALSE(CanConvert(number, Types::kUnknownType));
    EXPECT_FALSE(CanConvert(number, Types::kInvalidType));
}

TEST(TransferValueConverterTest, ProxiesStandForTheirLinkedFields)
{
    Container inputs(Qv::QvID("inputs"), nullptr, Types::kInput);
    Proxy proxy(Qv::QvID("proxy"), Types::kDoubleType, &inputs);
    Value<int> sink;
    // Even without links the proxy stands for the double type it was given, so it fits an int
    // field in both directions.
    EXPECT_TRUE(CanConvert(proxy, sink));
    EXPECT_TRUE(CanConvert(sink, proxy));
    // With a bare type the proxy counts as a proxy and not as a double.
    EXPECT_FALSE(CanConvert(proxy, Types::kIntegerType));
    // The types fit, but without a linked field there is no value to read.
    EXPECT_FALSE(TransferValueConverter(proxy, sink));

    const Qv::QvSmartPtr<QvSim::QvExtension> extension(new QvSim::QvExtension);
    FieldBase* const linked = extension->addInput(id, Types::kDoubleType, QvSim::QvExtension::kLastIndex);
    linked->setValue(2.5);
    ASSERT_TRUE(proxy.addLink(linked));
    EXPECT_TRUE(TransferValueConverter(proxy, sink));
    // The value comes from the linked field, and 2.5 loses its fraction on the way into the int.
    EXPECT_EQ(sink.getValue(), 2);
}

} // namespace
