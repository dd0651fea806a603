#include "archives/FieldStorage.h"

#include "QvData/FieldArray.h"
#include "QvData/FieldInternal.h"
#include "QvData/ValueTypeList.h"
#include "QvData/Vector.h"
#include "StoredForms.h"
#include "archives/LoadedPointers.h"

#include <gmock/gmock.h>

using namespace QvData;
using boost::serialization::make_nvp;

namespace {

enum class eWeather
{
    kDry = 0,
    kWet = 3
};

Qv::QvEnum::Register const sWeathers(QvSim::QvEnumTable::EnumType(&typeid(eWeather), "eWeather")
                                         .addValue(eWeather::kDry, "Dry")
                                         .addValue(eWeather::kWet, "Wet"));

/// Some value that is not the type's default, another one for another number.
template <class T>
T sample(int number)
{
    if constexpr (std::is_same_v<T, std::string> || std::is_same_v<T, Qv::QvString<512>>) {
        return "/tmp/" + std::to_string(number);
    } else if constexpr (std::is_same_v<T, Qv::QvEnum>) {
        return Qv::QvEnum(&typeid(eWeather), number % 2 ? 3 : 0);
    } else if constexpr (std::is_arithmetic_v<T>) {
        return static_cast<T>(std::is_same_v<T, bool> ? number % 2 : number - 4);
    } else {
        T value;
        auto* const numbers =
            reinterpret_cast<std::conditional_t<sizeof(T) % 8 || std::is_same_v<T, Qv::QvColor>, float, double>*>(
                &value);
        numbers[0] = number;
        numbers[1] = -0.25;
        return value;
    }
}

/// Stores the field through a pointer to its base in every kind of archive and gives what comes back to the check.
template <class Check>
void throughPointers(FieldBase& field, Check check)
{
    throughFiles(
        [&](auto& archive) {
            FieldBase* const pointer = &field;
            archive << make_nvp("field", pointer);
        },
        [&](auto& archive) {
            auto const read = QvPersistence::loadOwned<FieldBase>(archive, "field");
            ASSERT_TRUE(read);
            ASSERT_TRUE(typeid(*read) == typeid(field)) << typeid(*read).name();
            EXPECT_TRUE(read->isEqual(field));
            check(*read);
        });
}

template <class... Values>
void storeFields(ValueTypeList<Values...>)
{
    auto const storeField = []<class T>(std::type_identity<T>) {
        SCOPED_TRACE(ValueTraits<T>::kFieldName);
        Field<T> field("speed", nullptr);
        field.setValue(sample<T>(7));
        throughPointers(field, [](FieldBase&) {});

        FieldArray<Field<T>> array("speeds", nullptr);
        array.resize(3);
        array[0].setValue(sample<T>(7));
        array[2].setValue(sample<T>(9));
        throughPointers(array, [](FieldBase&) {});
    };
    (storeField(std::type_identity<Values>()), ...);
}

template <class... Values>
void storeVectors(ValueTypeList<Values...>)
{
    auto const storeVector = []<class T>(std::type_identity<T>) {
        SCOPED_TRACE(ValueTraits<T>::kVectorName);
        Vector<T> vector("speeds", nullptr);
        vector.setElements({sample<T>(7), sample<T>(2), sample<T>(9)});
        throughPointers(vector, [](FieldBase&) {});
    };
    (storeVector(std::type_identity<Values>()), ...);
}

} // namespace

TEST(FieldStorage, EveryFieldComesBack)
{
    storeFields(ValueTypeList<int, unsigned int, short, unsigned short, bool, double, std::string, Qv::QvString<512>,
        Qv::QvEnum, Qv::QvColor, Qv::QvTransform, QvMath::Vector2T<double>, QvMath::Vector3T<double>,
        QvMath::Vector4T<double>, QvMath::QuaternionT<double>, QvMath::Matrix44T<double>>());
    storeVectors(ValueTypeList<int, unsigned int, short, unsigned short, bool, double, std::string, Qv::QvColor,
        Qv::QvTransform, QvMath::Vector2T<double>, QvMath::Vector3T<double>, QvMath::Vector4T<double>,
        QvMath::QuaternionT<double>, QvMath::Matrix44T<double>>());
}

/// In JSON a field is its value and nothing more.
TEST(FieldStorage, FieldsKeepWhatDescribesThem)
{
    Container car("car", nullptr);
    Field<double> declared("declared", &car);
    auto& engine = static_cast<Container&>(*car.addField("engine", Types::kContainerType));
    auto& power = static_cast<Field<double>&>(*engine.addField("power", Types::kDoubleType));
    power.setValidRange(0, 300);
    power = 250;
    power.setDescription("at 5000/min");
    power.setPhysicalDimension(Qv::QvPhysicalDimension::kMass);
    power.setVisible(false);
    throughPointers(engine, [&](FieldBase& read) {
        auto const& copy = dynamic_cast<Field<double> const&>(read["power"]);
        EXPECT_TRUE(copy.isDeletable());
        double minimum;
        double maximum;
        bool const isWhole = copy.getValidRange(minimum, maximum);
        if (isWhole) {
            EXPECT_EQ(read.getID(), "engine");
            EXPECT_EQ(maximum, 300);
            EXPECT_EQ(copy.getDescription(), "at 5000/min");
            EXPECT_EQ(copy.getPhysicalDimension(), Qv::QvPhysicalDimension::kMass);
            EXPECT_TRUE(copy.getMetadataAsBool(kMetadataHidden));
        }
    });
}
