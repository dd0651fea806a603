/*
 * Reads short JSON texts through json_iarchive and checks the values, the exact error messages and
 * what stays untouched. The helpers pass a text to fromJson, which hands an open archive to a
 * function. The plain form carries bare values, where a missing member keeps the old value of its
 * target. The object form also carries class numbers, object numbers and tracking, and the later
 * tests check how these are resolved when members are missing or incomplete.
 */
#include "archives/json_iarchive.h"

#include "JsonText.h"
#include "Toys.h"

#include <boost/serialization/list.hpp>
#include <gmock/gmock.h>

#include <limits>

using boost::archive::archive_exception;
using boost::archive::json_iarchive;
using boost::archive::json_oarchive;
using boost::serialization::make_nvp;
using testing::ElementsAre;
using testing::StartsWith;

namespace {

// The value passed in comes back unchanged if the archive has no member of that name, which lets a
// test tell "missing" from "read".
template <class T>
T get(json_iarchive& archive, char const* name, T value = T())
{
    archive >> make_nvp(name, value);
    return value;
}

/// Reads the member "v" of the text.
template <class T>
T read(std::string const& text, T value = T(), JsonForm form = JsonForm::eValues)
{
    fromJson(
        text, [&](json_iarchive& archive) { archive >> make_nvp("v", value); }, form);
    return value;
}

// Gives the message of the exception, or "none" if the function returns normally, so that tests
// can compare whole messages.
std::string failureOf(std::function<void()> const& function)
{
    try {
        function();
    } catch (std::exception const& error) {
        return error.what();
    }
    return "none";
}

} // namespace

TEST(json_iarchive, ReadsWhatIsThereAndKeepsTheRest)
{
    fromJson(R"(/* by hand */ {"top": {"a": 3, "unknown": [1]}, "b": 2.5})", [](json_iarchive& archive) {
        // A failed load_start enters nothing and therefore gets no load_end. The next lookup
        // starts from the same place.
        EXPECT_FALSE(archive.load_start("missing"));
        ASSERT_TRUE(archive.load_start("top"));
        EXPECT_EQ(get(archive, "a", 0), 3);
        // The enclosing object has a "b" of 2.5, but a lookup stays inside the member that was
        // entered, so the default 7 remains.
        EXPECT_EQ(get(archive, "b", 7), 7);
        archive.load_end("top");
        EXPECT_EQ(get(archive, "b", 0.0), 2.5);
    });
    // A document whose root is no object has no member "v", which counts as missing and not as an
    // error.
    for (char const* text : {"[1, 2]", "3", "null"}) {
        EXPECT_EQ(read(text, 5), 5);
    }
}

TEST(json_iarchive, ConvertsNumbersOrRefusesThem)
{
    EXPECT_EQ(read<int>(R"({"v": 3.0})"), 3);
    EXPECT_EQ(read<long>(R"({"v": -1})"), -1);
    // The largest 32-bit number fits an unsigned long. Below, the same text is refused for a long.
    EXPECT_EQ(read<unsigned long>(R"({"v": 4294967295})"), 4294967295);
    // A number may become a string, but the string "3" is not turned into a number further down.
    EXPECT_EQ(read<std::string>(R"({"v": 12})"), "12");
    EXPECT_EQ(read<double>(R"({"v": 1.7976931348623157e+308})"), std::numeric_limits<double>::max());
    // This is the largest float written with the digits of a double, and it must not be taken for
    // an overflow.
    EXPECT_EQ(read<float>(R"({"v": 3.4028234663852886e+38})"), std::numeric_limits<float>::max());

    EXPECT_THROW(read<int>(R"({"v": "3"})"), std::runtime_error);
    EXPECT_THROW(read<long>(R"({"v": 4294967295})"), std::runtime_error);
    EXPECT_THROW(read<unsigned int>(R"({"v": -1})"), std::runtime_error);
    EXPECT_THROW(read<std::string>(R"({"v": {}})"), std::runtime_error);
    EXPECT_THROW(read<bool>(R"({"v": [true]})"), std::runtime_error);
}

TEST(json_iarchive, CompactValuesMayBeShorterOrLonger)
{
    using Vector = QvMath::Vector3T<double>;
    // Elements that the text lacks become 0 and do not keep the former 7. A fourth element is
    // ignored in the next case.
    EXPECT_EQ(read(R"({"v": [1, 2]})", Vector(7, 7, 7)), Vector(1, 2, 0));
    EXPECT_EQ(read(R"({"v": [1, 2, 3, 4]})", Vector()), Vector(1, 2, 3));
    EXPECT_EQ(read(R"({"v": null})", Vector(7, 7, 7)), Vector(0, 0, 0));
    EXPECT_EQ(read(R"({"v": [1, 0, 0.5, 1]})", Qv::QvColor()), Qv::QvColor(1, 0, 0.5f));
    for (char const* text : {R"({"v": 1})", R"({"v": "1"})", R"({"v": {"x": 1}})", R"({"v": [1, "2", 3]})"}) {
        // A refused value leaves its target as it was. In [1, "2", 3] the first number is
        // readable, so the elements may not be stored before the whole value has been accepted;
        // otherwise 1, 7, 7 would remain.
        Vector vector(7, 7, 7);
        EXPECT_THROW(
            fromJson(text, [&](json_iarchive& archive) { archive >> make_nvp("v", vector); }), std::runtime_error)
            << text;
        EXPECT_EQ(vector, Vector(7, 7, 7));
    }
}

TEST(json_iarchive, WalksArraysAndObjects)
{
    // Reading replaces the old elements, also where there were more of them than in the text.
    EXPECT_THAT(read(R"({"v": [4, 5]})", std::vector<int>{1, 2, 3}), ElementsAre(4, 5));
    // An object is walked like an array in the order of its member names, so "a" with 4 comes
    // first although the text starts with "b".
    EXPECT_THAT(read(R"({"v": {"b": 5, "a": 4}})", std::vector<int>()), ElementsAre(4, 5));
    // A plain number has no elements, which empties the container without an error.
    EXPECT_THAT(read(R"({"v": 3})", std::vector<int>{1}), ElementsAre());
    // The former form, which kept one element at most.
    EXPECT_THAT(read(R"({"v": {"count": 1, "item": 4, "item_version": 0}})", std::list<int>{1, 2}), ElementsAre(4));
    // A count without elements, which containers of the standard library would take memory for.
    EXPECT_THROW(
        read(R"({"v": 4000000000})", boost::serialization::collection_size_type()), boost::archive::archive_exception);
    fromJson("[1]", [](json_iarchive& archive) {
        EXPECT_EQ(archive.startArrayValue(), 1u);
        archive.startArrayValueItem();
        archive.endArrayValueItem();
        // The only element has been consumed, so a further start must throw instead of going past
        // the end.
        EXPECT_THROW(archive.startArrayValueItem(), std::runtime_error);
    });
}

TEST(json_iarchive, TellsWhereTheTextIsNoJson)
{
    auto const open = [](std::string const& text) { return failureOf([&] { fromJson(text, [](json_iarchive&) {}); }); };
    // The text is a single blank, so the error is reported just behind it, in column 2.
    EXPECT_EQ(open(" "), "Invalid JSON file : * Line 1, Column 2\n  Syntax error: value, object or array expected.\n");
    // Deeper than any content: reading it could take all of the stack.
    EXPECT_THAT(open(std::string(100000, '[')), StartsWith("Invalid JSON file : "));

    std::istringstream good("{}");
    std::istringstream bad("{\n\"a\" 1}");
    std::string errors = "none";
    EXPECT_TRUE(json_iarchive::validateSyntax(good, &errors));
    // The string is left alone when the text is valid, so callers cannot rely on it being emptied.
    EXPECT_EQ(errors, "none");
    EXPECT_FALSE(json_iarchive::validateSyntax(bad, &errors));
    // On the second line "a" takes columns 1 to 3 and the blank column 4, so the colon is missed
    // at the 1 in column 5.
    EXPECT_EQ(errors, "* Line 2, Column 5\n  Missing ':' after object member name\n");
}

TEST(json_iarchive, ReadsObjectFilesBack)
{
    Box box;
    box.name = "chest";
    box.toys.push_back(std::make_unique<Ball>());
    auto inner = std::make_unique<Box>();
    inner->name = "tray";
    // The tray points back to the box that contains it. Reading has to resolve this reference
    // while the box itself is still being read.
    inner->holder = &box;
    box.toys.push_back(std::move(inner));
    std::string const text =
        toJson([&](json_oarchive& archive) { archive << make_nvp("box", box); }, JsonForm::eObjects);

    Box loaded;
    auto const load = [&](json_iarchive& archive) { archive >> make_nvp("box", loaded); };
    fromJson(text, load, JsonForm::eObjects);
    EXPECT_EQ(loaded.describe(), "chest(:0 tray()in chest )");

    // Without tracking there are no pointers.
    loaded.holder = &box;
    // The holder was set just before, so a null pointer shows that reading cleared it. This call
    // uses the default form, in which the class number alone gives no object.
    fromJson(R"({"box": {"holder": {"class_id": 0}}})", load);
    EXPECT_EQ(loaded.holder, nullptr);
}

TEST(json_iarchive, ObjectsNeedTheirClassInformation)
{
    auto const failure = [](std::string const& text) {
        return failureOf([&] {
            fromJson(
                text,
                [&](json_iarchive& archive) {
                    // Enters a member first, so that the message shows how the stack is listed:
                    // innermost name first, as b/a/.
                    ASSERT_TRUE(archive.load_start("a"));
                    Ball ball;
                    archive >> make_nvp("b", ball);
                },
                JsonForm::eObjects);
        });
    };
    // Both tracking and object_id are missing here, and tracking is the one reported because it is
    // looked up first.
    EXPECT_EQ(failure(R"({"a": {"b": {"size": 3}}})"), "tracking is not found. JSON stack is b/a/");
    EXPECT_EQ(failure(R"({"a": {"b": {"tracking": true}}})"), "object_id is not found. JSON stack is b/a/");

    auto const pointer = [&](std::string const& className) {
        return failureOf([&] {
            // Takes over the object that a successful read would have created.
            std::unique_ptr<Toy> toy(read<Toy*>(
                R"({"v": {"class_id": 0, "class_name": ")" + className + "\"}}", nullptr, JsonForm::eObjects));
        });
    };
    EXPECT_EQ(pointer("Toys::Bell"), "unregistered class - Toys::Bell");
    // A name of 127 characters passes the length check and fails as unknown, while 128 are refused
    // for their length.
    EXPECT_THAT(pointer(std::string(127, 'x')), StartsWith("unregistered class - xxx"));
    EXPECT_EQ(pointer(std::string(128, 'x')), "class name too long");
}

/// The first object of a class is the one that tells about it.
TEST(json_iarchive, AMissingMemberDoesNotTakeTheClassOfOthersAlong)
{
    fromJson(R"({"second": {"object_id": 1, "size": 3}})",
        [](json_iarchive& archive) {
            Ball first;
            Ball second;
            // The text has no "first", so nothing is read for it. "second" comes without tracking
            // and version, as the writer leaves them out after the first object of a class, and
            // must still be read with version 620160428 and not with 0.
            archive >> make_nvp("first", first);
            archive >> make_nvp("second", second);
            EXPECT_EQ(second.size, 3u);
            EXPECT_EQ(second.readVersion, 620160428u);
        },
        JsonForm::eObjects);
}

/// Pointers name classes by numbers, which count those of the missing members, too.
TEST(json_iarchive, AMissingMemberDoesNotChangeTheClassesOfPointers)
{
    fromJson(R"({"known": {"class_id": 0, "object_id": 3, "size": 3},
                 "first": {"class_id": 4, "class_name": "Toys::Box", "tracking": true, "object_id": 5},
                 "second": {"class_id": 4, "object_id": 7}})",
        [](json_iarchive& archive) {
            Ball missing;
            // The missing ball still uses up class number 0, which "known" refers to. Number 4
            // gets its name from "first", and "second" gives the bare number, so it depends on
            // "first" being remembered.
            archive >> make_nvp("missing", missing);
            auto const known = QvPersistence::loadOwned<Ball>(archive, "known");
            auto const first = QvPersistence::loadOwned<Toy>(archive, "first");
            auto const second = QvPersistence::loadOwned<Toy>(archive, "second");
            EXPECT_EQ(known->size, 3u);
            EXPECT_EQ(known->readVersion, 620160428u);
            EXPECT_TRUE(dynamic_cast<Box*>(first.get()));
            EXPECT_TRUE(dynamic_cast<Box*>(second.get()));
        },
        JsonForm::eObjects);
}
