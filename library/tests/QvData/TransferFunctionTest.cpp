/*
 * Checks that a transfer function receives the source value as a double and that its result is cut
 * to the type of the sink. The helper applied() runs one such transfer between two fresh fields;
 * the later tests cover refused types and an empty function, which must leave the sink as it was.
 */
#include "QvData/TransferFunction.h"

#include "QvData/Field.h"
#include "QvData/Proxy.h"

#include <cmath>
#include <gtest/gtest.h>

using namespace QvData;

namespace {

const Qv::QvID id("field");

double same(double value)
{
    return value;
}

template <class Sink, class Source>
Sink applied(Source value, std::function<double(double)> const& function)
{
    const Field<Source> source(id, value, nullptr);
    // The sink starts at 1 for a source of zero and at 0 otherwise, so with same() a missing write
    // shows.
    Field<Sink> sink(id, Sink(value == 0), nullptr);
    EXPECT_TRUE(CanApplyTransferFunction(source, sink));
    EXPECT_TRUE(ApplyTransferFunction(source, sink, function));
    return sink.getValue();
}

TEST(TransferFunctionTest, SinkTakesWhatTheFunctionMakesOfTheSource)
{
    EXPECT_EQ((applied<int>(2.7, same)), 2);
    EXPECT_EQ((applied<int>(-2.7, same)), -2);
    EXPECT_EQ((applied<double>(true, same)), 1.0);
    EXPECT_EQ((applied<short>(true, same)), 1);
    // The fraction is dropped first, then the low 16 bits are kept: 65537.9 becomes 65537, and
    // 65537 - 65536 is 1.
    EXPECT_EQ((applied<short>(0, [](double) { return 65537.9; })), 1);
    EXPECT_EQ((applied<unsigned int>(1, [](double x) { return -x; })), 4294967295u);
    EXPECT_EQ((applied<double>(4294967295u, same)), 4294967295.0);
    EXPECT_EQ((applied<double>(1.5, [](double x) { return 2 * x; })), 3);
}

TEST(TransferFunctionTest, BooleanSinksNeedAMagnitude)
{
    // The limit lies between 5e-8 and 2e-7 and ignores the sign. NaN counts as false.
    for (const auto& [result, expected] :
        {std::pair(5e-8, false), std::pair(-2e-7, true), std::pair(std::nan(""), false)})
        EXPECT_EQ((applied<bool>(0, [result = result](double) { return result; })), expected) << result;
}

TEST(TransferFunctionTest, OtherTypesAreRefused)
{
    const Field<QvMath::Vector3T<double>> vector(id, nullptr);
    const Proxy proxy(id, Types::kDoubleType, nullptr);
    Field<double> sink(id, 4.0, nullptr);
    // A refused pair must not even call the function.
    const auto unexpected = [](double x) {
        ADD_FAILURE() << "called";
        return x;
    };
    for (FieldBase const* source :
        std::initializer_list<FieldBase const*>{&vector, &proxy, &FieldBase::getInvalidField()}) {
        EXPECT_FALSE(CanApplyTransferFunction(*source, sink));
        EXPECT_FALSE(ApplyTransferFunction(*source, sink, unexpected));
    }
    EXPECT_EQ(sink.getValue(), 4);
}

TEST(TransferFunctionTest, EmptyFunctionThrowsAndChangesNothing)
{
    const Field<double> source(id, 1.0, nullptr);
    Field<double> sink(id, 4.0, nullptr);
    EXPECT_THROW(ApplyTransferFunction(source, sink, {}), std::bad_function_call);
    EXPECT_EQ(sink.getValue(), 4);
}

} // namespace
