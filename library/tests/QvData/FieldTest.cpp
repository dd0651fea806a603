#include "QvData/Field.h"

#include "QvData/Container.h"
#include "QvData/EnumField.h"
#include "RecordedLog.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>
#include <memory>
#include <string>
#include <tuple>

using namespace QvData;
using Vector3 = QvMath::Vector3T<double>;
using Quaternion = QvMath::QuaternionT<double>;

namespace {

/// Counts the notifications of a field.
class Changes
{
public:
    explicit Changes(FieldBase const& field)
    {
        field.addObserver([this](FieldBase const&) { ++m_count; });
    }

    int take() { return std::exchange(m_count, 0); }

private:
    int m_count = 0;
};

template <class T>
struct Sample;

template <>
struct Sample<int>
{
    static constexpr int kCode = 1;

    static int other() { return -5; }
};

template <>
struct Sample<unsigned int>
{
    static constexpr int kCode = 8;

    static unsigned int other() { return 4000000000u; }
};

template <>
struct Sample<short>
{
    static constexpr int kCode = 11;

    static short other() { return -5; }
};

template <>
struct Sample<unsigned short>
{
    static constexpr int kCode = 12;

    static unsigned short other() { return 65535; }
};

template <>
struct Sample<bool>
{
    static constexpr int kCode = 2;

    static bool other() { return true; }
};

template <>
struct Sample<double>
{
    static constexpr int kCode = 3;

    static double other() { return 0.1; }
};

template <>
struct Sample<std::string>
{
    static constexpr int kCode = 6;

    static std::string other() { return "text"; }
};

template <>
struct Sample<Qv::QvColor>
{
    static constexpr int kCode = 5;

    static Qv::QvColor other() { return Qv::QvColor(1, 1, 1, 0.5f); }
};

template <>
struct Sample<QvMath::Vector2T<double>>
{
    static constexpr int kCode = 33;

    static QvMath::Vector2T<double> other() { return {0, 1}; }
};

template <>
struct Sample<Vector3>
{
    static constexpr int kCode = 4;

    static Vector3 other() { return {0, 0, 1}; }
};

template <>
struct Sample<QvMath::Vector4T<double>>
{
    static constexpr int kCode = 35;

    static QvMath::Vector4T<double> other() { return {0, 0, 0, 1}; }
};

template <>
struct Sample<Quaternion>
{
    static constexpr int kCode = 29;

    static Quaternion other() { return {-1, 0, 0, 0}; }
};

template <>
struct Sample<QvMath::Matrix44T<double>>
{
    static constexpr int kCode = 34;

    static QvMath::Matrix44T<double> other()
    {
        auto matrix = QvMath::Matrix44T<double>::kIdentity;
        matrix(3, 3) = 2;
        return matrix;
    }
};

template <>
struct Sample<Qv::QvTransform>
{
    static constexpr int kCode = 7;

    static Qv::QvTransform other()
    {
        Qv::QvTransform transform = Qv::QvTransform::kIdentity;
        transform[12] = 2;
        return transform;
    }
};

template <class T>
class EveryFieldTest : public ::testing::Test
{
};

using ValueTypes = ::testing::Types<int, unsigned int, short, unsigned short, bool, double, std::string, Qv::QvColor,
    QvMath::Vector2T<double>, Vector3, QvMath::Vector4T<double>, Quaternion, QvMath::Matrix44T<double>,
    Qv::QvTransform>;
TYPED_TEST_SUITE(EveryFieldTest, ValueTypes);

TYPED_TEST(EveryFieldTest, StoresCopiesComparesClonesAndResets)
{
    TypeParam const other = Sample<TypeParam>::other();
    Container parent("parent", nullptr);
    Field<TypeParam> field("field", nullptr);
    Field<TypeParam> copy("copy", nullptr);
    Changes changes(field);
    EXPECT_EQ(field.getType(), Sample<TypeParam>::kCode);

    field = other;
    field = other;
    EXPECT_EQ(changes.take(), 1);
    EXPECT_FALSE(field.isEqual(copy));
    EXPECT_TRUE(copy.copyValue(field));
    EXPECT_TRUE(field.isEqual(copy));
    EXPECT_TRUE(copy.getValue() == other);

    auto* const clone = static_cast<Field<TypeParam>*>(field.clone(&parent));
    EXPECT_TRUE(clone->getValue() == other);
    EXPECT_TRUE(clone->isDeletable());
    EXPECT_EQ(clone->getPath(), "parent.field");

    TypeParam raw{};
    EXPECT_TRUE(field.getRawValue(&raw));
    EXPECT_TRUE(raw == other);
    field.reset();
    EXPECT_EQ(changes.take(), 1);
    EXPECT_TRUE(field.isEqual(Field<TypeParam>()));
    EXPECT_TRUE(field.setRawValue(&raw));
    EXPECT_TRUE(field.getValue() == other);
    EXPECT_FALSE(field.getRawValue(nullptr));
    EXPECT_FALSE(field.setRawValue(nullptr));
}

TEST(FieldTest, NewFieldsHoldTheDefaultOfTheirType)
{
    EXPECT_EQ(Field<int>().getValue(), 0);
    EXPECT_EQ(Field<bool>().getValue(), false);
    EXPECT_EQ(Field<std::string>().getValue(), "");
    EXPECT_TRUE(Field<Vector3>().getValue() == Vector3(0, 0, 0));
    EXPECT_TRUE(Field<Quaternion>().getValue() == Quaternion(1, 0, 0, 0));
    EXPECT_TRUE(Field<Qv::QvColor>().getValue() == Qv::QvColor(1, 1, 1, 1));
    EXPECT_TRUE(Field<Qv::QvTransform>().getValue() == Qv::QvTransform::kIdentity);
    EXPECT_TRUE(Field<QvMath::Matrix44T<double>>().getValue() == QvMath::Matrix44T<double>::kIdentity);
    EXPECT_EQ(Field<Qv::QvEnum>().getValue().getType(), nullptr);
}

TEST(FieldTest, AStoreNotifiesEvenWhenTheRangeBringsTheOldValueBack)
{
    Field<int> field("field", 10, nullptr);
    Changes changes(field);
    EXPECT_TRUE(field.setValidRange(0, 10));
    EXPECT_EQ(changes.take(), 0);
    field = 15;
    EXPECT_EQ(field.getValue(), 10);
    EXPECT_EQ(changes.take(), 1);

    EXPECT_FALSE(field.setValidRange(5, 4));
    EXPECT_TRUE(field.isInRange(0));
    EXPECT_FALSE(field.isInRange(11));
    EXPECT_TRUE(field.setValidRange(20, 30));
    EXPECT_EQ(field.getValue(), 20);
    EXPECT_EQ(changes.take(), 1);
    field.clearValidRange();
    field = 0;
    EXPECT_EQ(field.getValue(), 0);
}

TEST(FieldTest, ResettingGoesToTheNearerBoundAndNotifiesEveryTime)
{
    Field<unsigned int> field("field", 7, nullptr);
    field.setValidRange(5, 9);
    Changes changes(field);
    for (int i = 0; i < 2; ++i) {
        field.reset();
        EXPECT_EQ(field.getValue(), 5u);
        EXPECT_EQ(changes.take(), 1);
    }
}

TEST(FieldTest, ComponentsHaveRangesOfTheirOwn)
{
    Container parent("parent", nullptr);
    Field<Vector3> field("field", Vector3(10, -10, 0), &parent);
    std::string heard;
    parent.addPropertyObserver([&](FieldBase const&) { heard += "property "; });
    field.addObserver([&](FieldBase const&) { heard += "value "; });
    field.setValidRange(Vector3(3, 0, 0), Vector3(1, 5, 5));
    EXPECT_EQ(heard, "property value ");
    Vector3 minimum;
    Vector3 maximum;
    EXPECT_TRUE(field.getValidRange(minimum, maximum));
    EXPECT_TRUE(minimum == Vector3(1, 0, 0));
    EXPECT_TRUE(maximum == Vector3(3, 5, 5));
    EXPECT_TRUE(field.getValue() == Vector3(3, 0, 0));

    Field<Quaternion> rotation("rotation", nullptr);
    rotation.setValidRange(Quaternion(0, 0, 0, 0), Quaternion(0.5, 1, 1, 1));
    rotation = Quaternion(0.7, 0.7, 0, 0);
    EXPECT_TRUE(rotation.getValue() == Quaternion(0.5, 0.7, 0, 0)) << "nothing normalises it";
}

TEST(FieldTest, NotANumberIsAlwaysAChangeAndNeverBounded)
{
    Field<double> field("field", nullptr);
    field.setValidRange(0, 1);
    Changes changes(field);
    field = std::numeric_limits<double>::quiet_NaN();
    field = std::numeric_limits<double>::quiet_NaN();
    EXPECT_TRUE(std::isnan(field.getValue()));
    EXPECT_EQ(changes.take(), 2);
}

TEST(FieldTest, TheLastRowOfATransformIsNoChange)
{
    Field<Qv::QvTransform> field("field", nullptr);
    Changes changes(field);
    Qv::QvTransform transform = Qv::QvTransform::kIdentity;
    transform[3] = 5;
    field = transform;
    EXPECT_EQ(changes.take(), 0);
    EXPECT_EQ(field.getValue()[3], 0);
}

TEST(FieldTest, AValueFunctionAnswersInsteadOfTheStoredValue)
{
    Field<int> field("field", 1, nullptr);
    field.setValidRange(0, 10);
    int result = 20;
    field.setValueFunction([&] { return result; });
    EXPECT_EQ(field.getValue(), 10);
    EXPECT_TRUE(field.isEqual(Field<int>("twenty", 20, nullptr))) << "comparing does not look at the range";

    std::unique_ptr<FieldBase> const clone(field.clone(nullptr));
    result = 5;
    EXPECT_EQ(static_cast<Field<int>&>(*clone).getValue(), 20);
    EXPECT_EQ(field.getValue(), 5);

    Changes changes(field);
    field = 2;
    EXPECT_EQ(changes.take(), 1);
    EXPECT_EQ(field.getValue(), 5);
    field.setValueFunction(nullptr);
    EXPECT_EQ(field.getValue(), 2);
}

TEST(FieldTest, ObserversTakeTheFieldOrItsValue)
{
    Field<std::string> field("field", nullptr);
    std::string heard;
    field.addObserver([&](std::string const& value) { heard += value + " "; });
    field.addObserver([&](FieldBase const& source) { heard += source.getID().str(); });
    field = "text";
    EXPECT_EQ(heard, "text field");
}

TEST(FieldTest, AFieldOfAnotherTypeIsNotEqualAndNotCopiedWithoutAConversion)
{
    Field<Qv::QvColor> color("color", nullptr);
    Field<Qv::QvTransform> transform("transform", nullptr);
    EXPECT_FALSE(color.isEqual(transform));
    EXPECT_FALSE(color.copyValue(transform));
}

enum class Weather
{
    kSun,
    kRain
};

Qv::QvEnum::Register const weather(QvSim::QvEnumTable::EnumType(&typeid(Weather), "Weather")
                                       .addValue(Weather::kSun, "Sun")
                                       .addValue(Weather::kRain, "Rain"));

TEST(EnumFieldTest, IsATypedViewOfAnEnumField)
{
    Container container("container", nullptr);
    {
        Field<Weather> field("weather", Weather::kRain, &container);
        ASSERT_EQ(container.size(), 1u);
        Weather heard = Weather::kRain;
        field.addObserver([&](Field<Weather> const& view) { heard = view.getValue(); });
        static_cast<Field<Qv::QvEnum>&>(container[0]) = 0;
        EXPECT_EQ(field.getValue(), Weather::kSun);
        EXPECT_EQ(heard, Weather::kSun);

        Field<Weather> view(field.getField());
        view = Weather::kRain;
        EXPECT_EQ(field.getValue(), Weather::kRain);
    }
    EXPECT_TRUE(container.empty()) << "the view deletes the field that it made";
}

TEST(EnumFieldTest, AValueOfAnotherEnumerationIsRefusedButReported)
{
    RecordedLog const log;
    Field<Weather> field("weather", Weather::kRain, nullptr);
    Changes changes(*field.getField());
    *field.getField() = Qv::QvEnum(&typeid(Types::DataTypeEnum), Types::kDoubleType);
    EXPECT_EQ(field.getValue(), Weather::kRain);
    EXPECT_EQ(changes.take(), 1);
    EXPECT_EQ(log.messages().size(), 1u);
}

TEST(EnumFieldTest, AViewMayOutliveTheFieldThatItMade)
{
    auto container = std::make_unique<Container>("container", nullptr);
    Field<Weather> const field("weather", Weather::kRain, container.get());
    field.getField()->_setDeletable(true);
    container = nullptr;
}

} // namespace
