/*
 * Checks the JSON form of whole containers in both directions. write() and read() wrap a container
 * as the member "v" of a document, and make() reads a document into an empty container and reports
 * the resulting types, or the message of the error, as one string. The tests compare this text
 * with what is expected, so a change to the type rules or to the wording of an error shows up
 * here.
 */
#include "JsonText.h"
#include "QvData/FieldArray.h"
#include "QvData/ValueTypeList.h"
#include "QvData/Vector.h"
#include "archives/Storable.h"

#include <gmock/gmock.h>

#include <functional>
#include <numeric>
#include <vector>

using namespace QvData;
using boost::archive::json_iarchive;
using boost::archive::json_oarchive;
using boost::serialization::make_nvp;

namespace {

std::string write(Container const& container)
{
    return toJson([&](json_oarchive& archive) { archive << make_nvp("v", container); });
}

void read(std::string const& value, Container& container)
{
    fromJson("{\"v\":" + value + "}", [&](json_iarchive& archive) { archive >> make_nvp("v", container); });
}

/// The names, types and values of the fields that a document makes, or what is wrong with it.
std::string make(std::string const& value)
{
    // The name appears in the messages of errors, which the test below compares word for word.
    Container container("car", nullptr);
    // The lambda calls itself for children, which needs a variable with a declared type; with auto
    // it could not name itself.
    std::function<std::string(FieldBase const&)> const describe = [&](FieldBase const& field) {
        std::string text = Types::nameFor(field.getType());
        if (auto const* const vector = dynamic_cast<VectorBase const*>(&field)) {
            text += std::string(" of ") + Types::nameFor(vector->getDataType());
        } else if (auto const* const array = dynamic_cast<FieldArrayBase const*>(&field)) {
            // The text is replaced, not extended, and the items are not visited: five integers
            // give "Array of 5 Integer".
            text = "Array of " + std::to_string(array->size()) + " " + Types::nameFor(array->getItemType());
        } else {
            // Nesting has no brackets, so {"a": 1, "b": {"c": 2.5}} becomes "Data Container
            // a:Integer b:Data Container c:Double".
            for (FieldBase const* const child : field.getChildren()) {
                text += std::string(" ") + child->getID().str() + ":" + describe(*child);
            }
        }
        return text;
    };
    try {
        read(value, container);
    } catch (std::runtime_error const& error) {
        return error.what();
    }
    return describe(container);
}

} // namespace

TEST(JsonFields, FieldsAreWrittenAsPeopleWouldWriteThem)
{
    // The container comes first because the fields register with it. Being destroyed in reverse
    // order, they are gone before it is.
    Container car("car", nullptr);
    Field<double> const b("b", 2.5, &car);
    Field<int> const a("a", 3, &car);
    Field<unsigned int> const u("u", 4294967295u, &car);
    Field<std::string> const s("s", "text", &car);
    Field<QvMath::Vector2T<double>> const p("p", {1, 2}, &car);
    Field<Qv::QvColor> const c("c", Qv::QvColor(1, 0, 0), &car);
    Field<Qv::QvString<512>> const n("n", "/data/a.png", &car);
    Container const inner("inner", &car);
    Vector<double> v("v", &car);
    v.setElements({1.5, 2});
    Vector<Qv::QvColor> w("w", &car);
    w.setElements({Qv::QvColor(1, 0, 0)});
    FieldArray<Field<int>> f("f", &car);
    f.resize(3);
    // Members come out sorted by name, though b was added before a. Doubles keep their ".0",
    // without which they would be read back as integers, and the largest unsigned number is
    // written as -1.
    EXPECT_EQ(write(car), R"({"v":{"a":3,"b":2.5,"c":{"QvColor":[1.0,0.0,0.0,1.0]},"f":[0,0,0],"inner":{},)"
                          R"("n":{"QvFilename":"/data/a.png"},"p":[1.0,2.0],"s":"text","u":-1,)"
                          R"("v":{"Vector":[1.5,2.0]},"w":{"Vector":{"QvColor":[[1.0,0.0,0.0,1.0]]}}}})");

    // A single field without a JSON form makes writing the whole container fail.
    Vector<float> const unknown("x", &car);
    EXPECT_THROW(write(car), std::runtime_error);
}

TEST(JsonFields, DocumentsMakeTheFieldsThatTheyHold)
{
    struct Case
    {
        char const* value;
        char const* field;
    };
    // Numbers take the narrowest fitting type: 2147483648 is one too many for int and becomes
    // unsigned, while a point or exponent makes a double. Lists of 2, 3, 4 or 16 numbers are
    // vectors or a transform, and 5 numbers are an array. A tag such as QvColor counts only if its
    // content fits; otherwise it is the name of a child.
    Case const cases[] = {
        {"3", "Integer"},
        {"-5", "Integer"},
        {"2147483648", "Unsigned Integer"},
        {"3.0", "Double"},
        {"3e0", "Double"},
        {"true", "Boolean"},
        {"\"a\"", "String"},
        {"[1, 2]", "Vector 2"},
        {"[1, 2, 3]", "Vector 3"},
        {"[1, 2, 3, 4]", "Vector 4"},
        {"[1,2,3,4,5,6,7,8,9,10,11,12,13,14,15,16]", "Transform"},
        {"[1, 2, 3, 4, 5]", "Array of 5 Integer"},
        {"[\"a\", \"b\"]", "Array of 2 String"},
        {"[[1, 2, 3]]", "Array of 1 Vector 3"},
        {"[]", "Array of 0 Data Container"},
        {R"([{"a": 1, "b": 2}])", "Array of 1 Data Container"},
        {R"([{"QvColor": [1, 0, 0, 1]}])", "Array of 1 Color"},
        {R"({"QvColor": [1, 0, 0, 1]})", "Color"},
        {R"({"QvQuaternion": [1, 0, 0, 0]})", "Quaternion"},
        {R"({"QvQuaternion": {"w": 1, "x": 0, "y": 0, "z": 0}})", "Quaternion"},
        {R"({"QvEnum": {"typeId": "", "valueString": "", "value": 3}})", "Enumeration"},
        {R"({"QvFilename": "a.png"})", "Filename"},
        {R"({"Vector": []})", "Vector of Double"},
        {R"({"Vector": ["a"]})", "Vector of String"},
        {R"({"Vector": [1, 2147483647]})", "Vector of Integer"},
        {R"({"Vector": [1, 4294967295]})", "Vector of Unsigned Integer"},
        {R"({"Vector": [[1.0, 2.0]]})", "Vector of Vector 2"},
        {R"({"Vector": {"Matrix44": []}})", "Vector of Matrix 4x4"},
        {"{}", "Data Container"},
        {R"({"a": 1, "b": {"c": 2.5}})", "Data Container a:Integer b:Data Container c:Double"},
        // Containers whose only child is called like a tag.
        {R"({"QvColor": 3})", "Data Container QvColor:Integer"},
        {R"({"Vector": 3})", "Data Container Vector:Integer"},
        {R"({"Vector": {"a": 3}})", "Data Container Vector:Data Container a:Integer"},
        {R"({"Vector": [{"a": 3}]})", "Data Container Vector:Array of 1 Data Container"},
    };
    for (Case const& c : cases) {
        // Each value is the member x of an outer container, hence the common start of the expected
        // text. The value is printed on failure, since all cases share this line.
        EXPECT_EQ(make("{\"x\":" + std::string(c.value) + "}"), std::string("Data Container x:") + c.field) << c.value;
    }
    EXPECT_EQ(make(R"({"x": null})"), "JSONInArchive trying to load invalid data for QvData::Field in 'car'.");
    for (char const* value : {"[[1]]", "[null]"}) {
        EXPECT_EQ(make("{\"x\":" + std::string(value) + "}"),
            "JSONInArchive trying to load invalid data for Json tag 'x' in 'car'.");
    }
    // Items of a Vector are judged more strictly than those of a plain list: [[1.0, 2.0]] makes
    // items of type Vector 2, but [[1, 2]] is refused.
    for (char const* value : {"[[1, 2]]", "[[1.5]]", "[null]"}) {
        EXPECT_EQ(make(R"({"x": {"Vector": )" + std::string(value) + "}}"),
            "JSONInArchive trying to read invalid JSON data in car.");
    }
}

TEST(JsonFields, ObserversOfVectorsSeeTheNewElements)
{
    Container car("car", nullptr);
    Vector<double> vector("v", &car);
    std::vector<double> sums;
    // The vector is already a child named "v", so reading fills it instead of making a field. A
    // single sum of 3.5 proves one call after both elements are in place; calls for each element
    // would add further sums.
    vector.addObserver([&](FieldBase const&) {
        // The start value has to be 0.0: with an int the sum would be cut to 1 after the first
        // element and end at 3.
        sums.push_back(std::accumulate(vector.getElements().begin(), vector.getElements().end(), 0.0));
    });
    read(R"({"v": {"Vector": [1.5, 2]}})", car);
    EXPECT_THAT(sums, testing::ElementsAre(3.5));
}
