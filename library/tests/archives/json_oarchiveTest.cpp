/*
 * Writes values and small object graphs through json_oarchive and compares the complete text that
 * toJson returns. The archive collects the document in memory and passes it to its stream when it
 * is destroyed, so the tests on failing streams let it die in a block of its own. Values are
 * written plainly by default; the object form adds the class and object information that is needed
 * to restore pointers.
 */
#include "archives/json_oarchive.h"

#include "JsonText.h"
#include "Toys.h"

#include <boost/serialization/map.hpp>
#include <gtest/gtest.h>

#include <cmath>
#include <limits>

using boost::archive::json_oarchive;
using boost::serialization::make_nvp;

namespace {

template <class T>
void put(json_oarchive& archive, char const* name, T const& value)
{
    archive << make_nvp(name, value);
}

} // namespace

TEST(json_oarchive, ValuesAreWrittenAsPeopleWouldWriteThem)
{
    double const notANumber = std::nan("");
    double const infinity = std::numeric_limits<double>::infinity();
    // Writes one value as the member "v", so each expectation shows the whole document.
    auto const member = [](auto value) { return toJson([&](json_oarchive& archive) { put(archive, "v", value); }); };
    EXPECT_EQ(member(true), R"({"v":true})");
    EXPECT_EQ(member(-3), R"({"v":-3})");
    EXPECT_EQ(member(4294967295u), R"({"v":4294967295})");
    EXPECT_EQ(member(-7l), R"({"v":-7})");
    EXPECT_EQ(member(std::string("a\"b")), R"({"v":"a\"b"})");
    EXPECT_EQ(member(2.0), R"({"v":2.0})");
    // JSON has neither NaN nor infinity, so the largest finite number stands in for them, with the
    // sign of the infinity.
    EXPECT_EQ(member(notANumber), R"({"v":1.7976931348623157e+308})");
    EXPECT_EQ(member(-infinity), R"({"v":-1.7976931348623157e+308})");
    // The limit is that of the value's own type: a float gives the largest float, which a reader
    // can still store in a float.
    EXPECT_EQ(member(std::numeric_limits<float>::infinity()), R"({"v":3.4028234663852886e+38})");
    EXPECT_EQ(member(QvMath::Vector3T<double>(1, notANumber, -infinity)),
        R"({"v":[1.0,1.7976931348623157e+308,-1.7976931348623157e+308]})");
    EXPECT_EQ(member(QvMath::QuaternionT<double>(1, 2, 3, 4)), R"({"v":[1.0,2.0,3.0,4.0]})");
    EXPECT_EQ(member(Qv::QvColor(1, 0, 0.5f)), R"({"v":[1.0,0.0,0.5,1.0]})");
    EXPECT_EQ(member(Qv::QvTransform(1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16)),
        R"({"v":[1.0,2.0,3.0,4.0,5.0,6.0,7.0,8.0,9.0,10.0,11.0,12.0,13.0,14.0,15.0,16.0]})");
    EXPECT_EQ(member(std::vector<int>{1, 2, 3}), R"({"v":[1,2,3]})");
    EXPECT_EQ(member(Qv::QvArray<std::string>()), R"({"v":[]})");
    // The keys are numbers and could not be member names, so a map becomes an array of pairs.
    EXPECT_EQ(member(std::map<int, bool>{{1, true}, {2, false}}),
        R"({"v":[{"first":1,"second":true},{"first":2,"second":false}]})");
    // Readers take no more than 32 bits.
    EXPECT_THROW(member(4294967295l), std::runtime_error);
}

TEST(json_oarchive, MembersAreNestedAndSortedAndTheLastOfANameStays)
{
    // The second "b" replaces the 1 of the first, and "a" stands before it although it was put
    // later.
    EXPECT_EQ(toJson([](json_oarchive& archive) {
        archive.save_start("top");
        put(archive, "b", 1);
        put(archive, "a", 2);
        put(archive, "b", 3);
        archive.save_end("top");
    }),
        R"({"top":{"a":2,"b":3}})");
}

TEST(json_oarchive, OnlyAWholeDocumentReachesTheStream)
{
    // An archive without members leaves the stream empty and does not even write {}.
    EXPECT_EQ(toJson([](json_oarchive&) {}), "");

    std::ostringstream failed;
    {
        json_oarchive archive(failed, 0);
        put(archive, "v", 1);
        // The member is already stored, but the stream fails before the archive ends, so no part
        // of the text may arrive.
        failed.setstate(std::ios_base::failbit);
    }
    EXPECT_EQ(failed.str(), "");

    struct Full : std::streambuf
    {
        // Stands for a device that fails in the middle of writing.
        std::streamsize xsputn(char const*, std::streamsize) override { throw std::runtime_error("disk full"); }
    } buffer;
    std::ostream full(&buffer);
    // With this mask the stream passes the buffer's exception on to the archive's destructor. It
    // has to stop there, because an exception that leaves a destructor ends the process; the
    // caller learns of the failure from bad().
    full.exceptions(std::ios_base::badbit);
    {
        json_oarchive archive(full, 0);
        put(archive, "v", 1);
    }
    EXPECT_TRUE(full.bad());
}

TEST(json_oarchive, PointersAndClassesStandInObjectFilesOnly)
{
    Box box;
    box.name = "chest";
    auto ball = std::make_unique<Ball>();
    ball->name = "red";
    ball->size = 7;
    box.holder = &box;
    box.toys.push_back(std::move(ball));
    auto const write = [&](json_oarchive& archive) { put(archive, "box", box); };
    // Without class information a pointer could not be restored, so the holder and the toy shrink
    // to empty objects.
    EXPECT_EQ(toJson(write), R"({"box":{"Toy":{"name":"chest"},"holder":{},"toys":[{}]}})");
    // The first object of a class tells about it, and an object that was written before is referred to.
    EXPECT_EQ(toJson(write, JsonForm::eObjects),
        R"({"box":{"Toy":{"class_id":1,"name":"chest","tracking":false},"class_id":0,)"
        R"("holder":{"class_id":0,"object_id":0},"object_id":0,)"
        R"("toys":[{"Toy":{"name":"red"},"class_id":2,"class_name":"Toys::Ball","class_version":620160428,)"
        R"("object_id":1,"size":7,"tracking":true}],"tracking":true}})");
}

TEST(json_oarchive, ContentThatNobodyCouldReadBackIsRefused)
{
    EXPECT_THROW(toJson([](json_oarchive& archive) {
        // None of the 2000 levels is closed. The error has to reach the caller as an exception,
        // instead of leaving a text that is nested too deeply for a reader.
        for (int depth = 0; depth < 2000; ++depth) {
            archive.save_start("a");
        }
    }),
        std::runtime_error);
}
