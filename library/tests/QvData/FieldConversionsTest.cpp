/*
 * Pins down how a field's value turns into text, numbers, truth values and other types. The tests
 * wrap a value in a field without a parent, often through the Value helper, and read it back, so
 * no tree or observer is involved. The conversion methods answer with a default when a type has no
 * meaningful result, whereas the typed setValue() tells by its result whether the value was taken.
 */
#include "QvData/Container.h"
#include "QvData/ExtensionField.h"
#include "QvData/Field.h"
#include "QvData/FilenameField.h"
#include "QvData/Proxy.h"
#include "QvMath/Curves.h"
#include "QvMath/Scalar.h"
#include "extensions/QvExtension.h"

#include <cmath>
#include <gtest/gtest.h>
#include <limits>

using namespace QvData;
using Vector2 = QvMath::Vector2T<double>;
using Vector3 = QvMath::Vector3T<double>;
using Vector4 = QvMath::Vector4T<double>;

namespace {

const Qv::QvID id("field");

template <class T>
struct Value : Field<T>
{
    Value(T const& value)
        : Field<T>(id, value, nullptr)
    {
    }
};

template <class T>
std::string textOf(T const& value)
{
    return Value<T>(value).toString();
}

TEST(FieldConversionsTest, Texts)
{
    EXPECT_EQ(textOf(-7), "-7");
    EXPECT_EQ(textOf((unsigned short)65535), "65535");
    EXPECT_EQ(textOf(true), "true");
    // A double is written with up to 17 significant digits, enough to read back the same number,
    // hence the final 1. The float components of a colour use fewer, so 0.1f below stays "0.1".
    EXPECT_EQ(textOf(0.1), "0.10000000000000001");
    EXPECT_EQ(textOf(1e20), "1e+20");
    EXPECT_EQ(textOf(100000.0), "100000");
    EXPECT_EQ(textOf(Vector2(1, -0.5)), "[1 -0.5]");
    EXPECT_EQ(textOf(Vector3(1, 2, 3)), "[1 2 3]");
    EXPECT_EQ(textOf(Vector4(1, 2, 3, 4)), "[1 2 3 4]");
    EXPECT_EQ(textOf(Qv::QvColor()), "[1 1 1 1]");
    EXPECT_EQ(textOf(Qv::QvColor(0.1f, 0, 0, 1)), "[0.1 0 0 1]");
    EXPECT_EQ(textOf(std::string("a b")), "a b");
    EXPECT_EQ(textOf(Qv::QvString<512>("a.qvo")), "a.qvo");
    EXPECT_EQ(textOf(Qv::QvEnum(&typeid(QvMath::eCurveType), 1)), "Bezier");
    EXPECT_EQ(textOf(QvMath::Matrix44T<double>()), "[[1 0 0 0][0 1 0 0][0 0 1 0][0 0 0 1]]");
    EXPECT_EQ(Container(id, nullptr).toString(), "");
    EXPECT_EQ(FieldBase::getInvalidField().toString(), "");
}

TEST(FieldConversionsTest, TextsOfTransformsAndQuaternions)
{
    // The last row holds the translation 5, 6, 7. The upper part turns x into y and y into -x, a
    // quarter turn about z, which appears as 1.5707963267948966 in the third angle.
    const double values[] = {0, 1, 0, 0, -1, 0, 0, 0, 0, 0, 1, 0, 5, 6, 7, 1};
    EXPECT_EQ(
        Value<Qv::QvTransform>(QvMath::Matrix44T<double>(values)).toString(), "[[5 6 7][-0 0 1.5707963267948966]]");
    EXPECT_EQ(textOf(QvMath::QuaternionT<double>()), "[[0 1 0] 0]");
}

TEST(FieldConversionsTest, ExtensionsAndProxies)
{
    const Qv::QvSmartPtr<QvSim::QvExtension> extension(new QvSim::QvExtension);
    extension->setName("Seat");
    Field<QvSim::QvExtension*> pointer(id, nullptr);
    EXPECT_EQ(pointer.toString(), "null ptr");
    EXPECT_EQ(pointer.toExtension(), nullptr);
    pointer.setValue(extension.get());
    EXPECT_EQ(pointer.toString(),
        "Seat - " + extension->getContentID().toString() + " - " + extension->getCreationKey().toString());
    EXPECT_EQ(pointer.toExtension(), extension.get());

    Proxy proxy(id, Types::kDoubleType, nullptr);
    proxy.addLink(QvSim::QvContentReference(extension.get()), "Inputs.a");
    // The separator follows each link, so the text ends with a comma and a space even for a single
    // link.
    EXPECT_EQ(proxy.toString(), "Field Proxy, links(1) : " + proxy.getLinks()[0].toString() + ", ");
}

TEST(FieldConversionsTest, Numbers)
{
    constexpr double epsilon = Qv::QV_SMALL_REAL<double>::epsilon;
    EXPECT_EQ(Value<bool>(true).toReal(), 1.0);
    EXPECT_EQ(Value<unsigned int>(4294967295u).toReal(), 4294967295.0);
    // An unsigned value keeps its 32 bits, so 4294967295 reads as -1. A double is instead cut
    // towards zero, as -2.7 to -2, and held at the limits of int, as 1e10 to 2147483647.
    EXPECT_EQ(Value<unsigned int>(4294967295u).toInteger(), -1);
    EXPECT_EQ(Value<std::string>("  2.5 m").toReal(), 2.5);
    EXPECT_EQ(Value<std::string>("12abc").toInteger(), 12);
    EXPECT_EQ(Value<std::string>("abc").toInteger(), 0);
    EXPECT_EQ(Value<double>(-2.7).toInteger(), -2);
    EXPECT_EQ(Value<double>(1e10).toInteger(), std::numeric_limits<int>::max());
    EXPECT_EQ(Value<double>(-1e10).toInteger(), std::numeric_limits<int>::min());
    EXPECT_EQ(Value<double>(std::nan("")).toInteger(), 0);
    EXPECT_EQ(Value<Qv::QvEnum>(Qv::QvEnum(&typeid(QvMath::eCurveType), 1)).toInteger(), 1);
    EXPECT_EQ(Value<Vector2>(Vector2(1, 1)).toReal(), 0.0);

    // A text is true when it is not empty, whatever it says. A double is false only close to zero:
    // half an epsilon is false, but -2 epsilons and NaN are true.
    EXPECT_TRUE(Value<std::string>("false").toBoolean());
    EXPECT_FALSE(Value<std::string>("").toBoolean());
    EXPECT_FALSE(Value<double>(epsilon / 2).toBoolean());
    EXPECT_TRUE(Value<double>(-2 * epsilon).toBoolean());
    EXPECT_TRUE(Value<double>(std::nan("")).toBoolean());
    EXPECT_FALSE(Value<Qv::QvEnum>(Qv::QvEnum(&typeid(QvMath::eCurveType), 1)).toBoolean());
}

TEST(FieldConversionsTest, OtherTypesNeedTheirOwn)
{
    const Value<Vector2> vector(Vector2(1, 2));
    EXPECT_EQ(vector.toVector2(), Vector2(1, 2));
    EXPECT_EQ(vector.toVector3(), Vector3(0, 0, 0));
    EXPECT_EQ(vector.toColor(), Qv::QvColor(1, 1, 1, 1));
    EXPECT_EQ(vector.toTransform(), Qv::QvTransform::kIdentity);
    EXPECT_EQ(vector.toExtension(), nullptr);
}

TEST(FieldConversionsTest, TypedAccessConverts)
{
    Value<double> number(2.7);
    FieldBase& field = number;
    EXPECT_EQ(field.getValue<int>(), 2);
    EXPECT_EQ(field.getValue<double>(), 2.7);
    // Typed access converts between numbers but does not parse text, so "12" gives 0 here,
    // although toInteger() does read leading digits.
    EXPECT_EQ(Value<std::string>("12").FieldBase::getValue<int>(), 0);

    number.setValidRange(0, 10);
    // The int 20 is converted to double and then held at the upper limit 10. The call still
    // returns true, so success does not mean that the value was stored unchanged.
    EXPECT_TRUE(field.setValue(20));
    EXPECT_EQ(number.getValue(), 10);
    EXPECT_TRUE(field.setValue(3.5));
    EXPECT_EQ(number.getValue(), 3.5);
    EXPECT_FALSE(field.setValue("4"));
    EXPECT_EQ(number.getValue(), 3.5);

    Value<std::string> text("");
    EXPECT_TRUE(static_cast<FieldBase&>(text).setValue("4"));
    EXPECT_EQ(text.getValue(), "4");
}

} // namespace
