/*
 * Writes fields, field arrays and vectors to archives, reads them back and expects equal ones. The
 * checks of single types and values go through store(), which writes a field through a pointer to
 * its base and as an object, then compares class, value and, outside JSON, the text of describe().
 * sample() supplies the values and addDescription() the rest of what has to survive. Other tests
 * read into a field that a container has already, hand a loaded field to a container, and give
 * hand-written XML of various class versions to read(), whose result is the text of describe()
 * followed by the value.
 */
#include "archives/FieldStorage.h"

#include "NumbersIn.h"
#include "QvData/FieldArray.h"
#include "QvData/FieldInternal.h"
#include "QvData/ValueTypeList.h"
#include "QvData/Vector.h"
#include "StoredForms.h"
#include "archives/LoadedPointers.h"

#include <gmock/gmock.h>

#include <concepts>
#include <initializer_list>
#include <limits>
#include <memory>
#include <stdexcept>

using namespace QvData;
using boost::serialization::make_nvp;
using testing::HasSubstr;

namespace {

// The gap between the numbers tells a value from a position: if the index of kWet were stored, 1
// would come back instead of 3.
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
        // Odd numbers give kWet and even ones kDry, so 7 and 9 are the same value here, while 2
        // differs from both.
        return Qv::QvEnum(&typeid(eWeather), number % 2 ? 3 : 0);
    } else if constexpr (std::is_arithmetic_v<T>) {
        // The offset turns 7, 2 and 9 into 3, -2 and 5, so signed types get a negative number too.
        // In unsigned types -2 wraps, to 65534 in 16 bits. Passing 4 would give 0, the default.
        return static_cast<T>(std::is_same_v<T, bool> ? number % 2 : number - 4);
    } else {
        T value = ValueTraits<T>::defaultValue();
        // The numbers have to refer to the components inside the value, because the value is what
        // is returned after the two writes. -0.25 and small whole numbers are exact in single
        // precision as well, so they survive a conversion to double and back.
        auto const numbers = QvPersistence::numbersIn(value);
        numbers[0] = number;
        numbers[1] = -0.25;
        return value;
    }
}

/// Everything but the value of the field and of the fields below it.
std::string describe(FieldBase const& field)
{
    // A double f with dimension 3 and a range gives "f Double '' 3 from 0 to 20". Fields of the
    // internal part follow in brackets with their values, children on lines of their own without
    // theirs.
    std::string text = std::string(field.getID().str()) + " " + Types::nameFor(field.getType()) + " '" +
                       field.getDescription() + "' " + std::to_string(field.getPhysicalDimension());
    FieldValueTypes::visit(field, [&]<class T>(Field<T> const& typed) {
        // Types whose fields have no range skip this at compile time. For the others the bounds
        // count only if the call returns true, and temporary fields turn them into the same text
        // that a value would have.
        if constexpr (requires(T bound) { typed.getValidRange(bound, bound); }) {
            T minimum{};
            T maximum{};
            if (typed.getValidRange(minimum, maximum)) {
                text += " from " + Field<T>("", minimum, nullptr).toString();
                text += " to " + Field<T>("", maximum, nullptr).toString();
            }
        }
    });
    // A hidden field can be told from a visible one here: visibility is kept in an internal field,
    // which reads as [MetaData Integer '' 0 = 64] when the field is hidden.
    if (field.hasInternal() && field.getInternal()->hasFields()) {
        for (FieldBase const* const child : *field.getInternal()->get()) {
            text += " [" + describe(*child) + " = " + child->toString() + "]";
        }
    }
    for (FieldBase const* const child : field.getChildren()) {
        text += "\n" + describe(*child);
    }
    return text;
}

/// In JSON a field is its value and nothing more.
template <class Archive>
constexpr bool kIsDescribed = !std::is_same_v<Archive, boost::archive::json_iarchive>;

/// Vectors of single precision have no form in JSON.
template <class FieldType>
constexpr bool kHasJson = true;
// The answer follows from the list of field types: a vector is expected to have a JSON form if a
// field can hold its items. An item type that joins FieldValueTypes is therefore tested in JSON
// without a change here.
template <class T>
constexpr bool kHasJson<Vector<T>> = FieldValueTypes::find(ValueTraits<T>::kDataType, [](auto) {});

/// Stores the field in every kind of archive and expects an equal one back: through a pointer to its base, and as an
/// object that the reader has.
template <class FieldType>
void store(FieldType& field)
{
    // Without a JSON form, writing itself has to throw; a document that silently lacks the
    // elements would be a failure.
    auto const throughAll = [](auto const& write, auto const& read) {
        if constexpr (kHasJson<FieldType>) {
            throughFiles(write, read);
        } else {
            throughBinaryAndXml(write, read);
            EXPECT_THROW(toJson(write, JsonForm::eObjects), std::runtime_error);
        }
    };
    auto const expectEqual = [&]<class Archive>(Archive&, FieldBase const& copy) {
        // An ASSERT leaves only the lambda it stands in. A wrong class thus skips the two
        // comparisons below, while the caller goes on.
        ASSERT_TRUE(typeid(copy) == typeid(field)) << typeid(copy).name();
        EXPECT_TRUE(copy.isEqual(field));
        if (kIsDescribed<Archive>) {
            EXPECT_EQ(describe(copy), describe(field));
        }
    };
    throughAll(
        [&](auto& archive) {
            // The static type is FieldBase, so the archive has to record the class of the object,
            // and the reader has to make that class again from the record alone.
            FieldBase* const pointer = &field;
            archive << make_nvp("field", pointer);
        },
        [&](auto& archive) {
            auto const copy = QvPersistence::loadOwned<FieldBase>(archive, "field");
            ASSERT_TRUE(copy);
            expectEqual(archive, *copy);
        });
    auto const write = [&](auto& archive) { archive << make_nvp("field", field); };
    auto const read = [&](auto& archive) {
        // The copy starts without a name or container, so a name, range or description that
        // matches later can only have come from the archive.
        FieldType copy("", nullptr);
        archive >> make_nvp("field", copy);
        expectEqual(archive, copy);
    };
    throughAll(write, read);
    // This adds the JSON form without pointer tracking, the default of toJson() and fromJson().
    // kIsDescribed is false for that archive, so class and value are compared but not the
    // description.
    if constexpr (!std::derived_from<FieldType, VectorBase>) {
        fromJson(toJson(write), read);
    }
}

/// Only fields that were made at run time are stored with what describes them: others have it from their code.
void addDescription(FieldBase& field)
{
    // Without this mark the three properties below would not be written, and describe() would
    // differ after loading.
    field._setDeletable(true);
    // Angle brackets have a meaning in XML, so this text comes back whole only if they are
    // escaped.
    field.setDescription("at <5000> \"rpm\"");
    field.setPhysicalDimension(Qv::QvPhysicalDimension::kMass);
    field.setVisible(false);
}

template <class T>
void storeFields()
{
    SCOPED_TRACE(ValueTraits<T>::kFieldName);
    Field<T> field("speed", nullptr);
    field.setValue(sample<T>(7));
    addDescription(field);
    if constexpr (requires(T bound) { field.setValidRange(bound, bound); }) {
        // For numbers other than bool the range is 2 to 5, around the value 3 set above. A value
        // outside its range would not come back as it was, since reading cuts it to the nearest
        // bound.
        field.setValidRange(sample<T>(6), sample<T>(9));
    }
    store(field);

    FieldArray<Field<T>> array("speeds", nullptr);
    array.resize(3);
    // The middle item is left at its default value and is only hidden, so a default between two
    // set values has to keep its place.
    array[0].setValue(sample<T>(7));
    array[2].setValue(sample<T>(9));
    array[1].setVisible(false);
    addDescription(array);
    store(array);
}

template <class T>
void storeVectors()
{
    SCOPED_TRACE(ValueTraits<T>::kVectorName);
    Vector<T> vector("speeds", nullptr);
    vector.setElements({sample<T>(7), sample<T>(2), sample<T>(9)});
    addDescription(vector);
    store(vector);
}

template <class... Values>
void storeFieldsOfAll(ValueTypeList<Values...>)
{
    (storeFields<Values>(), ...);
}

template <class... Values>
void storeVectorsOfAll(ValueTypeList<Values...>)
{
    (storeVectors<Values>(), ...);
}

template <class T>
void storeValues(std::initializer_list<T> values)
{
    // The same values are stored twice, as the elements of one vector and as an array with a field
    // for each of them.
    SCOPED_TRACE(ValueTraits<T>::kVectorName);
    Vector<T> vector("values", nullptr);
    vector.setElements(values);
    store(vector);
    FieldArray<Field<T>> array("values", nullptr);
    array.resize(values.size());
    for (std::size_t index = 0; T const& value : values) {
        array[index++].setValue(value);
    }
    store(array);
}

template <class T>
void storeLimits()
{
    using Limits = std::numeric_limits<T>;
    // For double, min() is the smallest normal positive number and lowest() the most negative one.
    // For integers both are the same and denorm_min() is 0, so int stores -2147483648, 2147483647,
    // -2147483648 and 0.
    storeValues<T>({Limits::lowest(), Limits::max(), Limits::min(), Limits::denorm_min()});
}

} // namespace

TEST(FieldStorage, EveryFieldComesBack)
{
    storeFieldsOfAll(ValueTypeList<int, unsigned int, short, unsigned short, bool, double, std::string,
        Qv::QvString<512>, Qv::QvEnum, Qv::QvColor, Qv::QvTransform, QvMath::Vector2T<double>, QvMath::Vector3T<double>,
        QvMath::Vector4T<double>, QvMath::QuaternionT<double>, QvMath::Matrix44T<double>>());
    storeVectorsOfAll(VectorItemTypes());
}

TEST(FieldStorage, ExtremeValuesComeBack)
{
    storeLimits<int>();
    storeLimits<unsigned int>();
    storeLimits<short>();
    storeLimits<unsigned short>();
    storeLimits<double>();
    // Each string is a trap for some text form: white space alone, line ends that XML parsers
    // normalize, control characters that XML 1.0 forbids, markup, a backslash sequence that must
    // not become "A", and bytes that are not valid UTF-8. The length 3 is needed because a plain
    // literal would end at the zero byte.
    storeValues<std::string>({"", " ", "a\r\n\tb\n", "\x01\x1f\x7f", std::string("a\0b", 3), "<a>&amp;\"']]>",
        "\\u0041", "\xc3\xa4", "5 m\xb3 of sand", "\xe4\xff"});
}

/// What stays of fields that lie in a container already and read themselves, as members of a plug-in's class do.
TEST(FieldStorage, DeclaredFieldsStayWhatTheyAre)
{
    Container container("c", nullptr);
    for (int index = 0; index < 100; ++index) {
        container.addField("f" + std::to_string(index), Types::kIntegerType);
    }
    auto declared = std::make_unique<Field<int>>("declared", &container);
    Field<int> const stored("renamed", 7, nullptr);
    // The stored field has another name on purpose. Loading may change the value, but the field
    // must remain one that its container does not delete, and the container must find it under
    // whatever ID it has afterwards.
    throughFiles([&](auto& archive) { archive << make_nvp("field", stored); },
        [&](auto& archive) {
            archive >> make_nvp("field", *declared);
            EXPECT_EQ(declared->getValue(), 7);
            EXPECT_FALSE(declared->isDeletable());
            EXPECT_EQ(&container[declared->getID()], declared.get());
        });
    // The field has to be gone before the lookups: no entry may be left under the old or the
    // stored name. Looking up an unknown name gives an invalid field.
    declared = nullptr;
    EXPECT_FALSE(container["declared"].isValid());
    EXPECT_FALSE(container["renamed"].isValid());
}

/// A container takes, names and deletes only what it may.
TEST(FieldStorage, FieldsThatComeWithTheirPointersAreFreeToBeTaken)
{
    Field<int> stored("f", 7, nullptr);
    FieldBase* const pointer = &stored;
    throughFiles([&](auto& archive) { archive << make_nvp("field", pointer); },
        [](auto& archive) {
            Container container("c", nullptr);
            // release() gives up ownership because setParent() passes the field to the container.
            // The container is made anew for each reading, so the name "taken" is free.
            FieldBase* const field = QvPersistence::loadOwned<FieldBase>(archive, "field").release();
            ASSERT_TRUE(field);
            EXPECT_TRUE(field->setID("taken"));
            EXPECT_TRUE(field->setParent(&container));
            EXPECT_EQ(container["taken"].toInteger(), 7);
        });
}

namespace {

/// Reads a field as XML archives hold it: the members of the part that all fields have, then those of the class. Tells
/// what has become of the field.
template <class T>
std::string read(unsigned int baseVersion, std::string const& base, unsigned int version, std::string const& members)
{
    // Class numbers 0 to 2 and the objects _0 and _1 are used up here. Members that bring a class
    // or object of their own need later ones, as the vector below does with 4 and _2.
    std::istringstream stream(
        R"(<v class_id="0" tracking_level="1" version=")" + std::to_string(version) +
        R"(" object_id="_0"><FieldBase class_id="1" tracking_level="1" version=")" + std::to_string(baseVersion) +
        R"(" object_id="_1"><name class_id="2" tracking_level="0" version="0"><id>f</id></name>)" + base +
        "</FieldBase>" + members + "</v>");
    Field<T> field;
    // The range set beforehand shows whether the archive replaces it: 0 to 20 in the result means
    // that no stored range was accepted.
    if constexpr (std::is_arithmetic_v<T>) {
        field.setValidRange(0, 20);
    }
    // The text starts with the element itself, so the archive must not look for a header.
    QvPersistence::XmlInArchive(stream, 0, boost::archive::no_header) >> make_nvp("v", field);
    return describe(field) + " = " + field.toString() + (field.isDeletable() ? ", deletable" : "");
}

} // namespace

TEST(FieldStorage, FormerVersionsAreRead)
{
    // What all fields have in common has grown from version to version.
    std::string base = R"(<container class_id="-1"></container>)";
    // base is captured by reference, so each call sees the elements appended so far. They have to
    // be appended in the order in which they are read.
    auto const readBase = [&](unsigned int version) {
        return read<double>(version, base, 620170120, "<value>2</value><Has_Range>0</Has_Range>");
    };
    EXPECT_EQ(readBase(0), "f Double '' 0 from 0 to 20 = 2");
    base += "<deletable>1</deletable><dimension>3</dimension>";
    EXPECT_EQ(readBase(520110622), "f Double '' 3 from 0 to 20 = 2, deletable");
    base += "<visible>0</visible>";
    EXPECT_EQ(readBase(620130910), "f Double '' 3 from 0 to 20 [MetaData Integer '' 0 = 64] = 2, deletable");
    base += "<description>d</description>";
    EXPECT_EQ(readBase(620140609), "f Double 'd' 3 from 0 to 20 [MetaData Integer '' 0 = 64] = 2, deletable");
    base += R"(<fieldinternal class_id="-1"></fieldinternal>)";
    // A class number of -1 stands for a null pointer. The internal part that is read replaces the
    // one that held the visibility, and so the bracket disappears.
    EXPECT_EQ(readBase(620141010), "f Double 'd' 3 from 0 to 20 = 2, deletable");
    base += "<datatype>3</datatype>";
    EXPECT_EQ(readBase(620150921), "f Double 'd' 3 from 0 to 20 = 2, deletable");

    // The minimal form leaves out container, dimension and description, which stay at their
    // defaults, yet the field becomes deletable.
    base = "<datatype>1</datatype><minimal>1</minimal><fieldinternal class_id=\"-1\"></fieldinternal>";
    std::string const flag = "<value>15</value><forceObservers>1</forceObservers>";
    std::string const range = "<Has_Range>1</Has_Range><Minimum>0</Minimum><Maximum>10</Maximum>";
    auto const readInt = [&](unsigned int version, std::string const& members) {
        return read<int>(620150922, base, version, members);
    };
    EXPECT_EQ(readInt(620131126, flag), "f Integer '' 0 from 0 to 20 = 15, deletable");
    // The range is applied to the value too: 15 lies above the stored maximum and becomes 10.
    EXPECT_EQ(readInt(620140716, flag + range), "f Integer '' 0 from 0 to 10 = 10, deletable");
    EXPECT_EQ(readInt(620140717, "<value>15</value>" + range), "f Integer '' 0 from 0 to 10 = 10, deletable");
    // A range that is the wrong way round.
    EXPECT_EQ(readInt(620170120, "<value>15</value><Has_Range>1</Has_Range><Minimum>1</Minimum><Maximum>0</Maximum>"),
        "f Integer '' 0 from 0 to 20 = 15, deletable");
    // Strings have no range, but its elements still have to be read past, and "15" stays as it is.
    EXPECT_EQ(
        read<std::string>(620150922, base, 620170120, "<value>15</value>" + range), "f String '' 0 = 15, deletable");
    EXPECT_EQ(
        read<QvMath::Vector3T<double>>(620150922, base, 620151006,
            R"(<value class_id="4" tracking_level="1" version="2" object_id="_2"><x>1</x><y>2</y><z>3</z></value>)"
            "<Has_Range>0</Has_Range>"),
        "f Vector 3 '' 0 = [1 2 3], deletable");
}
