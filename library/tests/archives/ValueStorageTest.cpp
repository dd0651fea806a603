/*
 * Checks what values look like in binary, XML and JSON files and that they come back from them.
 * store() gives the stored forms of a value and storeAndRead() the copies read from them, while
 * readJson() takes hand-written text, so that a test can choose versions and members that writing
 * would not produce. Some tests also set state that belongs to the whole process, such as the
 * counter for default names and Boost's serializers.
 */
#include "archives/ValueStorage.h"

#include "QvData/Container.h"
#include "QvData/Field.h"
#include "RecordedLog.h"
#include "StoredForms.h"
#include "TemporaryFolder.h"
#include "archives/ContentIDStorage.h"

#include <boost/archive/binary_iarchive.hpp>
#include <boost/archive/binary_oarchive.hpp>
#include <boost/serialization/array.hpp>
#include <boost/serialization/deque.hpp>
#include <boost/serialization/forward_list.hpp>
#include <boost/serialization/list.hpp>
#include <boost/serialization/map.hpp>
#include <boost/serialization/set.hpp>
#include <boost/serialization/unordered_map.hpp>
#include <boost/serialization/unordered_set.hpp>
#include <boost/serialization/vector.hpp>
#include <gmock/gmock.h>

#include <sstream>

using boost::archive::json_iarchive;
using boost::serialization::make_nvp;
using testing::Each;
using testing::HasSubstr;

namespace {

enum class eGear
{
    kNeutral = 0,
    // The number 4 differs from the position 1, so a file that held positions would show.
    kDrive = 4
};

// Made before the tests run and kept until the process ends; without it, eGear would be as unknown
// as eGone is below.
Qv::QvEnum::Register const sGears(QvSim::QvEnumTable::EnumType(&typeid(eGear), "eGear")
                                      .addValue(eGear::kNeutral, "Neutral")
                                      .addValue(eGear::kDrive, "Drive"));

struct Case
{
    char const* type;
    StoredForms forms;
    StoredForms expected;
};

class Part : public Qv::QvBase
{
public:
    char const* getClassName() const override { return "Part"; }
};

/// Takes one byte in a file, or none.
template <bool kHasValue>
struct Cell
{
    template <class Archive>
    void serialize(Archive& archive, unsigned int)
    {
        if (kHasValue) {
            archive& make_nvp("value", value);
        }
    }

    bool operator==(Cell const&) const = default;

    bool value = false;
};

/// While it lives, some code in the process can save objects of the class through pointers.
template <class T>
class SavedThroughPointers
{
public:
    // With the default tracking, Boost follows objects by address once a pointer serializer is
    // set, and writes a second object at an address already seen as a mere reference to the first.
    SavedThroughPointers() { set(true); }

    // The mark is cleared rather than set back to its former state, so only one of these may live
    // per class.
    ~SavedThroughPointers() { set(false); }

private:
    template <class Archive>
    static void setIn(bool isSaved)
    {
        using namespace boost::archive::detail;
        using boost::serialization::singleton;
        // Any serializer will do: only its presence is checked.
        using Any = pointer_oserializer<Archive, QvData::Container>;
        singleton<oserializer<Archive, T>>::get_mutable_instance().set_bpos(
            isSaved ? &singleton<Any>::get_mutable_instance() : nullptr);
    }

    static void set(bool isSaved)
    {
        setIn<QvPersistence::BinaryOutArchive>(isSaved);
        setIn<QvPersistence::XmlOutArchive>(isSaved);
        setIn<boost::archive::json_oarchive>(isSaved);
    }
};

// The text is read into the value passed in, which shows whether members that the text lacks keep
// or reset it.
template <class T>
T readJson(std::string const& text, T value = T())
{
    fromJson(text, [&](json_iarchive& archive) { archive >> make_nvp("v", value); });
    return value;
}

} // namespace

/// Files that are there for years hold these bytes.
TEST(ValueStorage, FormsAreFixed)
{
    // Doubles have 17 decimals in XML and floats 9, enough to restore them exactly. Vectors and
    // colours are plain arrays in JSON, the others objects. The adjacent literals of a binary form
    // join into one string.
    Case const cases[] = {
        {"vector 3", store(QvMath::Vector3T<double>(1, 2, -2)),
            {"010200000000000000"
             "00000000"
             "000000000000f03f"
             "0000000000000040"
             "00000000000000c0",
                R"(<v class_id="0" tracking_level="1" version="2" object_id="_0"><x>1.00000000000000000e+00</x>)"
                "<y>2.00000000000000000e+00</y><z>-2.00000000000000000e+00</z></v>",
                R"({"v":[1.0,2.0,-2.0]})"}},
        {"quaternion", store(QvMath::QuaternionT<float>(1, 2, 0, 0)),
            {"000000000000000000"
             "0000803f"
             "00000040"
             "00000000"
             "00000000",
                R"(<v class_id="0" tracking_level="0" version="0"><w>1.000000000e+00</w><x>2.000000000e+00</x>)"
                "<y>0.000000000e+00</y><z>0.000000000e+00</z></v>",
                R"({"v":{"w":1.0,"x":2.0,"y":0.0,"z":0.0}})"}},
        {"colour", store(Qv::QvColor(1, 0, 2)),
            {"000000000000000000"
             "0000803f"
             "00000000"
             "00000040"
             "0000803f",
                R"(<v class_id="0" tracking_level="0" version="0"><r>1.000000000e+00</r><g>0.000000000e+00</g>)"
                "<b>2.000000000e+00</b><a>1.000000000e+00</a></v>",
                R"({"v":[1.0,0.0,2.0,1.0]})"}},
        {"id", store(Qv::QvID("ab")),
            {"000000000000000000"
             "0200000000000000"
             "6162",
                R"(<v class_id="0" tracking_level="0" version="0"><id>ab</id></v>)", R"({"v":{"id":"ab"}})"}},
        {"text", store(Qv::QvString<256>("ab")),
            {"000000000000000000"
             "0200000000000000"
             "6162",
                R"(<v class_id="0" tracking_level="0" version="0"><txt>ab</txt></v>)", R"({"v":{"txt":"ab"}})"}},
        {"enumeration", store(Qv::QvEnum(&typeid(eGear), 4)),
            {"000000000000000000"
             "0500000000000000"
             "6547656172"
             "0500000000000000"
             "4472697665"
             "04000000",
                R"(<v class_id="0" tracking_level="0" version="0"><typeId>eGear</typeId>)"
                "<valueString>Drive</valueString><value>4</value></v>",
                R"({"v":{"typeId":"eGear","value":4,"valueString":"Drive"}})"}},
    };
    for (Case const& c : cases) {
        EXPECT_EQ(c.forms.binary, c.expected.binary) << c.type;
        EXPECT_EQ(c.forms.xml, c.expected.xml) << c.type;
        EXPECT_EQ(c.forms.json, c.expected.json) << c.type;
    }
    // Row 1 and column 2 of four columns hold the number 1 * 4 + 2 = 6; below, a31 holds 3 * 4 + 1
    // = 13.
    EXPECT_THAT(store(QvMath::Matrix44T<double>(0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15)).xml,
        HasSubstr("<m12>6.00000000000000000e+00</m12>"));
    EXPECT_THAT(store(Qv::QvTransform(0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15)).xml,
        HasSubstr("<a31>1.30000000000000000e+01</a31>"));
}

TEST(ValueStorage, EveryValueComesBack)
{
    using namespace QvMath;
    // Each list holds four copies: from binary, XML and both forms of JSON. The empty braces are
    // the start value that reading has to overwrite.
    EXPECT_THAT(storeAndRead(Vector2T<double>(1, 2), {}), Each(Vector2T<double>(1, 2)));
    EXPECT_THAT(storeAndRead(Vector3T<double>(1, 2, 3), {}), Each(Vector3T<double>(1, 2, 3)));
    EXPECT_THAT(storeAndRead(Vector3T<float>(1, 2, 3), {}), Each(Vector3T<float>(1, 2, 3)));
    EXPECT_THAT(storeAndRead(Vector4T<double>(1, 2, 3, 4), {}), Each(Vector4T<double>(1, 2, 3, 4)));
    EXPECT_THAT(storeAndRead(QuaternionT<double>(1, 2, 3, 4), {}), Each(QuaternionT<double>(1, 2, 3, 4)));
    EXPECT_THAT(storeAndRead(QuaternionT<float>(1, 2, 3, 4), {}), Each(QuaternionT<float>(1, 2, 3, 4)));
    Matrix44T<double> const matrix(0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15);
    EXPECT_THAT(storeAndRead(matrix, {}), Each(matrix));
    Matrix44T<float> const small(0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15);
    EXPECT_THAT(storeAndRead(small, {}), Each(small));
    EXPECT_THAT(storeAndRead(Qv::QvTransform(matrix), {}), Each(Qv::QvTransform(matrix)));
    // 0.1f has no exact binary form, so the text forms need enough digits to give the same float.
    EXPECT_THAT(storeAndRead(Qv::QvColor(0.1f, 0, 2, 0.5f), {}), Each(Qv::QvColor(0.1f, 0, 2, 0.5f)));
    EXPECT_THAT(storeAndRead(Qv::QvID("speed"), {}), Each(Qv::QvID("speed")));
    EXPECT_THAT(storeAndRead(Qv::QvString<256>("a <b>"), {}), Each(Qv::QvString<256>("a <b>")));
    for (auto const& box : storeAndRead(BoundingBoxT<double>(1, 2, 3, 4, 5, 6), {})) {
        EXPECT_EQ(box.getMin(), Vector3T<double>(1, 2, 3));
        EXPECT_EQ(box.getMax(), Vector3T<double>(4, 5, 6));
    }
    // A plug-in's class may keep its numbers in a plain vector.
    std::vector<double> const numbers{1.5, -2};
    // Reading replaces the start value: were the numbers appended to 3.0, the copies would hold
    // three.
    EXPECT_THAT(storeAndRead(numbers, {3.0}), Each(numbers));
}

TEST(ValueStorage, EveryContainerComesBackFromTheEndOfAFile)
{
    auto const comesBack = [](auto const& value) { EXPECT_THAT(storeAndRead(value, {}), Each(value)); };
    comesBack(std::array<double, 3>{1, 2, 3});
    comesBack(std::list<int>{1, 2, 3});
    comesBack(std::forward_list<int>{1, 2, 3});
    comesBack(std::deque<Cell<true>>{{true}, {}});
    comesBack(std::set<int>{1, 2});
    comesBack(std::map<std::string, int>{{"a", 1}, {"b", 2}});
    comesBack(std::unordered_map<int, std::string>{{1, "a"}, {2, "b"}});
    // Far more buckets than bytes.
    std::unordered_set<short> roomy{1, 2};
    // Boost stores the number of buckets as well, here at least 10000 for two elements.
    roomy.reserve(10000);
    comesBack(roomy);
    // At one byte a cell, the count equals the bytes that the cells take in a binary file; the 100
    // cells on the next line have no value to write, so their count exceeds what they take.
    comesBack(std::vector<Cell<true>>(10000));
    comesBack(std::vector<Cell<false>>(100));
}

/// Archives find such objects by their addresses. Copies of values follow one another on the stack.
TEST(ValueStorage, CopiesAreWrittenWholeWhateverPluginsSave)
{
    SavedThroughPointers<Qv::QvString<512>> const names;
    SavedThroughPointers<Qv::QvColor> const colors;
    SavedThroughPointers<QvSim::QvContentID::Identifier> const identifiers;
    Qv::QvColor const red(1, 0, 0);
    Qv::QvColor const blue(0, 0, 1);
    std::vector<QvSim::QvContentReference> references;
    for (char const* file : {"/a", "/b"}) {
        QvSim::QvContentID id = QvSim::QvContentID::createUnique();
        id.setFile(file);
        references.emplace_back(id);
    }
    throughFiles(
        [&](auto& archive) {
            for (Qv::QvColor const& color : {red, blue}) {
                // The field of the second round can take the address of the first, so a tracked
                // blue would be written as a reference to red.
                QvData::Field<Qv::QvColor> field("color", color, nullptr);
                serializeFieldValue(archive, color == red ? "red" : "blue", field);
            }
            archive << make_nvp("references", references);
        },
        [&](auto& archive) {
            QvData::Field<Qv::QvColor> field("color", nullptr);
            for (Qv::QvColor const& color : {red, blue}) {
                serializeFieldValue(archive, color == red ? "red" : "blue", field);
                EXPECT_EQ(field.getValue(), color);
            }
            std::vector<QvSim::QvContentReference> read;
            archive >> make_nvp("references", read);
            ASSERT_EQ(read.size(), references.size());
            for (std::size_t i = 0; i < read.size(); ++i) {
                EXPECT_EQ(read[i].getContentID(), references[i].getContentID());
                EXPECT_EQ(read[i].getContentID().getFile(), references[i].getContentID().getFile());
            }
        });
}

TEST(ValueStorage, LongTextsAreCut)
{
    // Of 300 characters, 255 remain: the 256th place is for the final null.
    EXPECT_EQ(readJson<Qv::QvString<256>>(R"({"v": {"txt": ")" + std::string(300, 'x') + "\"}}"),
        Qv::QvString<256>(std::string(255, 'x')));
}

TEST(ValueStorage, FileNamesMoveWithTheirFolder)
{
    using FileName = Qv::QvString<512>;
    TemporaryFolder before;
    TemporaryFolder after;
    FileName const picture = before.write("pictures/a.png").toNativePath();
    FileName const moved = after.write("pictures/a.png").toNativePath();
    // The scene has to exist in both folders: a base that is missing would be taken for a folder
    // itself when the name becomes a full path.
    std::string const file = before.write("scene").toNativePath();
    std::string const laterFile = after.write("scene").toNativePath();

    EXPECT_THAT(store(picture, file).json, HasSubstr(R"("filename":"pictures/a.png")"));
    EXPECT_THAT(storeAndRead(picture, {}, file, laterFile), Each(moved));
    // A name that leads nowhere is not lost.
    EXPECT_THAT(storeAndRead<FileName>("D:\\a.png", {}, file, laterFile), Each(FileName("D:/a.png")));
    // At 301 characters the name fits into FileName, but its one part of 300 is longer than common
    // file systems allow, so looking it up on disk can fail.
    std::string const tooLong = "/" + std::string(300, 'x');
    EXPECT_THAT(storeAndRead<FileName>(tooLong, {}, file, laterFile), Each(FileName(tooLong)));

    // In this version the name stands in "txt" and comes back as it is, still relative.
    EXPECT_EQ(readJson<FileName>(R"({"v": {"class_version": 520121030, "txt": "../a.png"}})"), FileName("../a.png"));
    // One version later, a file without the name gives an empty one and does not leave the start
    // value "old".
    EXPECT_EQ(readJson<FileName>(R"({"v": {"class_version": 520121031}})", "old"), FileName());
}

TEST(ValueStorage, EnumerationsGoByTheirText)
{
    EXPECT_THAT(storeAndRead(Qv::QvEnum(&typeid(eGear), 4), {}), Each(Qv::QvEnum(&typeid(eGear), 4)));
    // The text decides: "Drive" gives 4 although the file says 0, so files survive a new
    // numbering.
    EXPECT_EQ(readJson<Qv::QvEnum>(R"({"v": {"typeId": "eGear", "valueString": "Drive", "value": 0}})").getValue(), 4);
    // An enumeration that nobody registered has no type, but keeps its name, text and number, so
    // that writing it again loses nothing.
    auto const unknown = readJson<Qv::QvEnum>(R"({"v": {"typeId": "eGone", "valueString": "x", "value": 7}})");
    EXPECT_EQ(unknown.getType(), nullptr);
    EXPECT_THAT(store(unknown).json, R"({"v":{"typeId":"eGone","value":7,"valueString":"x"}})");
}

TEST(ValueStorage, NewNamesAvoidThoseThatWereRead)
{
    struct
    {
        char const* name;
        // The counter before the name is read and the one expected after it. The name
        // default_Foo_7 lifts 3 to 8, one past its number, but leaves 20 alone. With "x" in the
        // number's place, 0 becomes 1, as if the number were 0. Names without the prefix or a
        // class part change nothing, nor does 4294967295, after which a 32-bit counter would wrap
        // to 0.
        unsigned int before, after;
    } const cases[] = {{"default_Foo_7", 3, 8}, {"default_Foo_7", 20, 20}, {"default_Foo_x", 0, 1}, {"default_7", 3, 3},
        {"default__7", 3, 3}, {"Foo_7", 3, 3}, {"default_Foo_4294967295", 3, 3}};
    Part part;
    for (auto const& [name, before, after] : cases) {
        // The counter is shared by the whole process, so each case sets its own start.
        Qv::QvBase::s_defaultQvBaseCounter = before;
        fromJson(std::string(R"({"v": {"Name": ")") + name + "\"}}",
            [&](json_iarchive& archive) { archive >> make_nvp("v", static_cast<Qv::QvBase&>(part)); });
        EXPECT_EQ(part.getName(), name);
        EXPECT_EQ(Qv::QvBase::s_defaultQvBaseCounter, after) << name;
    }
}

TEST(ValueStorage, TheFirstVersionOfVectorsIsNotRead)
{
    using Vector = boost::serialization::NoTracking<QvMath::Vector3T<double>>;
    RecordedLog log;
    // The 9 for x does not get in: the vector keeps its start value and the log gets one message.
    Vector const vector = readJson(R"({"v": {"class_version": 1, "x": 9}})", Vector({1, 2, 3}));
    EXPECT_EQ(vector.value, (QvMath::Vector3T<double>(1, 2, 3)));
    ASSERT_EQ(log.messages().size(), 1u);
    EXPECT_EQ(log.messages()[0].text, "File format is no longer supported.\n");
}

TEST(ValueStorage, LeavesTheArchivesOfOthersAlone)
{
    std::vector<std::string> const texts{"one", "two"};
    std::vector<std::string> read;
    std::stringstream stream;
    // Both archives are temporaries, so writing ends before reading begins. They are Boost's own,
    // and the header under test has to leave their way of storing vectors as it is.
    boost::archive::binary_oarchive(stream) << texts;
    boost::archive::binary_iarchive(stream) >> read;
    EXPECT_EQ(read, texts);
}
