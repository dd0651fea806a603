/*
 * Checks the functions that are built from transfer function parameters. A data object holds a
 * type and one parameter group for each kind of conversion. The creator turns it into a callable,
 * or into an empty one when no type is set or the range is reversed. The tests change fields,
 * create the function again and compare points, among them the edges of ranges and NaN.
 */
#include "connections/TransferFunctionCreator.h"

#include "Qv/QvEnum.h"
#include "connections/TransferFunctionData.h"

#include <cmath>
#include <gtest/gtest.h>
#include <memory>
#include <string>
#include <vector>

using namespace QvSim;

namespace {

using Data = std::unique_ptr<TransferFunctionData>;
using Names = std::vector<std::string>;

Names namesOf(QvData::Container const& container)
{
    Names names;
    for (QvData::FieldBase const* const field : container.getChildren()) {
        names.emplace_back(field->getID().str());
    }
    return names;
}

void expectPoints(TransferFunctionData const& data, std::initializer_list<std::pair<double, double>> points)
{
    // The function is built anew in each call, so it sees the field values of that moment. The
    // assertion below leaves this helper only, and the calling test goes on.
    auto const function = TransferFunctionCreator::create(data);
    ASSERT_TRUE(function);
    for (auto const& [x, y] : points) {
        EXPECT_DOUBLE_EQ(function(x), y) << x;
    }
}

TEST(TransferFunctionCreatorTest, PiecewiseLinear)
{
    TransferFunctionData data(Qv::QvID("data"), nullptr);
    EXPECT_FALSE(TransferFunctionCreator::create(data));
    data.functionType.setValue(TransferFunctionData::PiecewiseLinear);
    // The default is the identity between -1 and 1. Input beyond that is held at the ends, so -3
    // gives -1, and NaN gives the upper end.
    expectPoints(data, {{0.5, 0.5}, {0, 0}, {-1, -1}, {-3, -1}, {2, 1}, {std::nan(""), 1}});

    PiecewiseLinearData& parameters = data.piecewiseLinearData;
    auto const before = TransferFunctionCreator::create(data);
    parameters.sourceDeadbandRange.setValue(0.5);
    // A function keeps the parameters it was created with: the new deadband does not reach this
    // one.
    EXPECT_DOUBLE_EQ(before(0.25), 0.25);
    // The ramp now runs from 0.5 to 1, so 0.75 lies halfway and gives 0.5.
    expectPoints(data, {{0.25, 0}, {0.5, 0}, {0.75, 0.5}, {-0.75, -0.5}, {-0.5, 0}});

    // Both ramps have no width: the output jumps.
    parameters.sourceDeadbandRange.setValue(5);
    parameters.destinationValueForSourceRestValue.setValue(0.25);
    // A deadband of 5 covers the whole source range. The lower end itself already gives the
    // minimum, while the upper end still gives the rest value.
    expectPoints(data, {{-1, -1}, {-0.9, 0.25}, {1, 0.25}, {1.5, 1}});

    // A negative deadband is stored as 0.
    parameters.sourceDeadbandRange.setValue(-2);
    EXPECT_EQ(parameters.sourceDeadbandRange.getValue(), 0);
    parameters.sourceMinimumValue.setValue(1);
    parameters.sourceMaximumValue.setValue(-1);
    EXPECT_FALSE(TransferFunctionCreator::create(data));
}

TEST(TransferFunctionCreatorTest, BetweenNumbersAndBooleans)
{
    Data const plain(TransferFunctionData::createToBoolFunction(0, 0.5, false));
    // True means further than 0.5 from 0, on either side. The limit itself does not count, nor
    // does NaN.
    expectPoints(*plain, {{0.5, 0}, {0.6, 1}, {-0.6, 1}, {std::nan(""), 0}});
    Data const inverted(TransferFunctionData::createToBoolFunction(0, 0.5, true));
    expectPoints(*inverted, {{0.5, 1}, {0.6, 0}, {-0.6, 0}, {std::nan(""), 1}});
    Data const numeric(TransferFunctionData::createFromBoolFunction(7, -3));
    // 1e-15 is taken for zero and gives the false value -3, while NaN counts as true.
    expectPoints(*numeric, {{0, -3}, {1e-15, -3}, {1, 7}, {-2, 7}, {std::nan(""), 7}});
}

TEST(TransferFunctionCreatorTest, ParametersAreFieldsWithTheirNames)
{
    Data const data(TransferFunctionData::createPiecewiseLinearFunction(1, 2, 3, 4, 5, 6, 7));
    EXPECT_STREQ(data->getID().str(), "createPiecewiseLinearFunction");
    EXPECT_EQ(data->getParent(), nullptr);
    EXPECT_EQ(namesOf(*data), (Names{"Transfer Function Type", "Piecewise Linear Data", "Conversion To Bool Data",
                                  "Conversion from Bool Data"}));
    EXPECT_EQ(data->at(0).toString(), "PiecewiseLinear");

    QvData::Container const& parameters = data->piecewiseLinearData;
    EXPECT_EQ(namesOf(parameters),
        (Names{"Source Rest Value", "Source Deadband Range", "Source Minimum Value", "Source Maximum Value",
            "Destination Value for Source Rest Value", "Destination Value for Source Minimum Value",
            "Destination Value for Source Maximum Value"}));
    // The arguments were 1 to 7, so field i holds i + 1 only if arguments and fields have the same
    // order.
    for (std::size_t i = 0; i < parameters.size(); ++i) {
        EXPECT_EQ(parameters.at(i).toReal(), i + 1.0);
    }
}

} // namespace
