/*
 * Pins the binary archive format byte by byte and checks that the reader refuses damaged input.
 * Expected bytes are put together with number, text and Header, then compared with what write
 * returns, as hexadecimal text so that a difference can be read in the report. The reading tests
 * go the other way: they build or damage such bytes and pass them to a BinaryInArchive. Numbers
 * for classes and objects are given in the order of first appearance, so expected bytes depend on
 * everything written earlier to the same archive.
 */
#include "Bytes.h"
#include "RecordedLog.h"
#include "Toys.h"

#include <boost/archive/archive_exception.hpp>
#include <cmath>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sstream>
#include <string>
#include <vector>

namespace {

using boost::archive::archive_exception;
using QvPersistence::BinaryInArchive;
using QvPersistence::BinaryOutArchive;

// The values go into one archive in argument order, so they share its class and object numbers.
// The text is taken while the archive still exists, which works only if it holds no bytes back.
template <class... Values>
std::string write(unsigned int flags, Values const&... values)
{
    std::ostringstream stream;
    BinaryOutArchive archive(stream, flags);
    (archive << ... << values);
    return stream.str();
}

TEST(BinaryArchiveTest, ValuesFollowTheHeaderAtTheirWidths)
{
    Ball ball;
    ball.name = "red";
    ball.size = 7;
    // The widths don't follow the C++ types throughout: an unsigned int takes eight bytes, an int
    // four, a long eight, a bool one, a short two. A string is an eight-byte length and its
    // characters. The last number is the bit pattern of the double 1.0.
    std::string const body = number(5, 8) + number(std::size_t(-2), 4) + number(-3, 8) + number(1, 1) + number(9, 2) +
                             text("ab") + number(0x3ff0000000000000, 8);
    EXPECT_EQ(toHex(write(0, 5u, -2, -3l, true, short(9), std::string("ab"), 1.0)), toHex(Header().bytes() + body));

    // Class records: tracking and version. The base has none of its own number, and is not tracked.
    std::string const toy = number(0, 1) + number(0, 8) + text("red");
    // After tracking and version, the four-byte zero is the number of the object, which only
    // tracked classes have. The base part follows, then the size 7.
    EXPECT_EQ(toHex(write(0, static_cast<Ball const&>(ball))),
        toHex(Header().bytes() + number(1, 1) + number(620160428, 8) + number(0, 4) + toy + number(7, 8)));
    // Only the lowest byte of a version is kept with this flag: 620160428 is 172 modulo 256, which
    // is 0xac.
    EXPECT_EQ(toHex(write(QvPersistence::QvArchive::eOneByteClassVersions, static_cast<Ball const&>(ball))),
        toHex(Header().bytes() + number(1, 1) + "\xac" + number(0, 4) + number(0, 1) + number(0, 1) + text("red") +
              number(7, 8)));
}

TEST(BinaryArchiveTest, PointersNameClassesOnceAndObjectsOnce)
{
    Ball ball;
    ball.name = "red";
    Toy* const toy = &ball;
    Toy* const none = nullptr;
    std::string const null = number(0xffff, 2);
    // The first pointer to a class gives class number 0, the class name, the class record and
    // object number 0, followed by the contents. A null pointer is just the class number 0xffff.
    std::string const first = number(0, 2) + text("Toys::Ball") + number(1, 1) + number(620160428, 8) + number(0, 4) +
                              number(0, 1) + number(0, 8) + text("red") + number(0, 8);
    // A repeated pointer needs six bytes, the class number and the object number.
    std::string const again = number(0, 2) + number(0, 4);
    EXPECT_EQ(toHex(write(0, none, toy, toy)), toHex(Header().bytes() + null + first + again));

    // Readers would make two objects of this one.
    EXPECT_THROW(write(0, toy, static_cast<Ball const&>(ball)), archive_exception);

    // Each of many is known again.
    std::vector<Ball> const many(1000);
    // The first pass stores the contents of the 1000 balls, the second only references to them.
    // The vector doesn't change in between, as objects are recognised by their addresses. Cutting
    // the text at the old length leaves the second pass, where the ball at index 5 must appear as
    // class 0, object 5.
    std::ostringstream stream;
    BinaryOutArchive archive(stream, 0);
    auto const writeAll = [&] {
        for (Ball const& one : many) {
            Toy const* const pointer = &one;
            archive << pointer;
        }
    };
    writeAll();
    std::size_t const length = stream.str().size();
    writeAll();
    std::string references;
    for (std::size_t index = 0; index < many.size(); ++index) {
        references += number(0, 2) + number(index, 4);
    }
    EXPECT_EQ(toHex(stream.str().substr(length)), toHex(references));
}

TEST(BinaryArchiveTest, ArraysAreTheirSizeAndTheirElements)
{
    std::string const noClassInfo = number(0, 1) + number(0, 8);
    Qv::QvArray<float> const floats = {1, 2};
    Qv::QvArray<std::string> const texts = {"a"};
    std::string const bytes = write(0, floats, texts);
    EXPECT_EQ(toHex(bytes), toHex(Header().bytes() + noClassInfo + number(2, 8) + number(0x3f800000, 4) +
                                  number(0x40000000, 4) + noClassInfo + number(1, 8) + text("a")));
    std::istringstream stream(bytes);
    BinaryInArchive archive(stream, 0);
    // Three old elements and a stored size of two show that reading replaces the contents and
    // doesn't append.
    Qv::QvArray<float> readFloats = {7, 8, 9};
    Qv::QvArray<std::string> readTexts;
    archive >> readFloats >> readTexts;
    EXPECT_THAT(readFloats, testing::ElementsAre(1, 2));
    EXPECT_THAT(readTexts, testing::ElementsAre("a"));
}

TEST(BinaryArchiveTest, HeaderIsChecked)
{
    struct Case
    {
        char const* what;
        void (*change)(Header&);
        int code;
    };
    // Positions in boostPart follow from its layout: eight bytes of length, 22 characters, then
    // the version at 30. Changing byte 6 therefore makes the length huge, while changing byte 9
    // spoils the second letter of the name. In signature, byte 25 is the closing zero.
    for (auto const& [what, change, code] : std::initializer_list<Case>{
             {"this system's", [](Header&) {}, archive_exception::no_exception},
             {"the former signature",
                 [](Header& header) { header.signature.replace(0, 25, "BinaryNoTrackingArchiveID"); },
                 archive_exception::no_exception},
             {"another signature", [](Header& header) { header.signature[3] = 'x'; },
                 archive_exception::invalid_signature},
             {"a longer signature", [](Header& header) { header.signature[25] = 'x'; },
                 archive_exception::invalid_signature},
             {"not Boost's", [](Header& header) { header.boostPart[9] = 'x'; }, archive_exception::invalid_signature},
             {"an endless signature of Boost", [](Header& header) { header.boostPart[6] = 'x'; },
                 archive_exception::input_stream_error},
             {"an earlier Boost, whose version takes a byte",
                 [](Header& header) { header.boostPart = text("serialization::archive") + '\5'; },
                 archive_exception::no_exception},
             {"a later Boost", [](Header& header) { header.boostPart.replace(30, 2, number(15, 2)); },
                 archive_exception::unsupported_version},
         }) {
        SCOPED_TRACE(what);
        Header header;
        change(header);
        std::istringstream stream(header.bytes() + number(5, 8));
        // The exception may come from the constructor or from the read. Both ways out compare the
        // code, so a case that should fail can't pass by succeeding.
        try {
            BinaryInArchive archive(stream, 0);
            unsigned int value = 0;
            archive >> value;
            EXPECT_EQ(value, 5u);
            EXPECT_EQ(code, archive_exception::no_exception);
        } catch (archive_exception const& error) {
            EXPECT_EQ(error.code, code);
        }
    }
}

TEST(BinaryArchiveTest, ReadsTheWidthsOfOtherWriters)
{
    Header header;
    // The sizes are those of int and long, then of float and double; \10 is octal for eight. With
    // this older version and a long of four bytes, the unsigned int also takes four. The negative
    // long must be extended by its sign, and a bool byte of 2 counts as true.
    header.archiveVersion = number(0, 8);
    header.sizes = "\4\4\4\10";
    std::istringstream stream(header.bytes() + number(5, 4) + number(std::size_t(-3), 4) + '\2');
    BinaryInArchive archive(stream, 0);
    unsigned int small = 0;
    long negative = 0;
    bool isSet = false;
    archive >> small >> negative >> isSet;
    EXPECT_EQ(small, 5u);
    EXPECT_EQ(negative, -3);
    EXPECT_TRUE(isSet);

    // Odd sizes and a reversed byte order are logged and don't throw. The constructor gives the
    // first three messages, reading the long gives the fourth, so the log must exist before the
    // archive.
    RecordedLog const log(Qv::eLogError);
    header.sizes = "\2\3\4\10";
    header.byteOrder = number(0x01000000, 4);
    std::istringstream strange(header.bytes() + number(std::size_t(-3), 8));
    BinaryInArchive strangeArchive(strange, 0);
    strangeArchive >> negative;
    EXPECT_EQ(negative, -3);
    ASSERT_EQ(log.messages().size(), 4u);
    EXPECT_EQ(log.messages()[0].text, "BinaryInArchive::_init, invalid size of int 2, system: 4\n");
    EXPECT_EQ(log.messages()[1].text, "BinaryInArchive::_init, invalid size of long 3, expected 4 or 8\n");
    EXPECT_EQ(log.messages()[2].text, "BinaryInArchive::_init, bad endianess\n");
    EXPECT_EQ(log.messages()[3].text, "BinaryInArchive::load(long & t), invalid size of long 3, expected 4 or 8\n");
}

/// A file of a few kilobytes could ask for gigabytes if every array inside another one could announce the rest of it.
TEST(BinaryArchiveTest, ArraysInsideOthersLeaveThemTheirBytes)
{
    using Array = Qv::QvArray<int>;
    Qv::QvArray<Array> arrays;
    arrays.resize(10000, Array{7});
    std::string bytes = write(0, arrays);
    std::string const sizeOfFirst = number(1, 8) + number(7, 4);
    std::size_t const position = bytes.find(sizeOfFirst);
    // The false size is the largest that the bytes behind it could fill. An inner array takes
    // twelve bytes here, so 10000 of them leave (120000 - 8) / 4 = 29998 numbers. That would fit
    // if the 9999 arrays still to come needed nothing.
    unsigned long const rest = (bytes.size() - position - 8) / sizeof(int);
    bytes.replace(position, 8, number(rest, 8));

    std::istringstream stream(bytes);
    BinaryInArchive archive(stream, 0);
    EXPECT_THROW(archive >> arrays, archive_exception);
    // The array still has its one element from before, so it wasn't enlarged to the false size.
    EXPECT_EQ(arrays[0].size(), 1u);
}

TEST(BinaryArchiveTest, CompactFormKeepsFloatsAndNoPointers)
{
    Ball ball;
    ball.name = "red";
    Toy* pointer = &ball;
    std::ostringstream out;
    {
        BinaryOutArchive archive(out, 0, BinaryOutArchive::eCompact, boost::archive::no_header);
        archive << static_cast<Ball const&>(ball) << pointer << 0.5;
    }
    // Tracking bytes and object numbers are gone, and versions take four bytes. The pointer is
    // stored as null although it points to the ball, and the double becomes a float. 0.5 has an
    // exact float, so it can be compared exactly below.
    EXPECT_EQ(toHex(out.str()), toHex(number(620160428, 4) + number(0, 4) + text("red") + number(0, 8) +
                                      number(0xffff, 2) + number(0x3f000000, 4)));
    std::istringstream in(out.str());
    // Without a header nothing in the stream tells its form, so the reader has to be given the
    // same one as the writer.
    BinaryInArchive archive(in, 0, BinaryInArchive::eCompact, boost::archive::no_header, 1);
    Ball copy;
    double half = 0;
    archive >> copy >> pointer >> half;
    EXPECT_EQ(copy.name, "red");
    EXPECT_EQ(pointer, nullptr);
    EXPECT_EQ(half, 0.5);
}

TEST(BinaryArchiveTest, CompactFormKeepsRigidTransformsAsRotationAndTranslation)
{
    // A quarter turn about z, then one that is no number in its place.
    Qv::QvTransform const rigid(0, 1, 0, 0, -1, 0, 0, 0, 0, 0, 1, 0, 1, 2, 3, 1);
    Qv::QvTransform const broken(0, 1, 0, 0, -1, 0, 0, 0, 0, 0, 1, 0, 1, 2, std::nan(""), 1);
    // The size shows which form was chosen: 41 bytes for the rigid transform, 69 for the one with
    // a NaN in its translation.
    for (auto const& [transform, size] : {std::pair(rigid, 41u), std::pair(broken, 69u)}) {
        std::stringstream stream;
        BinaryOutArchive(stream, 0, BinaryOutArchive::eCompact, boost::archive::no_header) << transform;
        EXPECT_EQ(stream.str().size(), size);
        Qv::QvTransform copy;
        BinaryInArchive(stream, 0, BinaryInArchive::eCompact, boost::archive::no_header, 1) >> copy;
        for (int index = 0; index < 14; ++index) {
            EXPECT_NEAR(copy[index], transform[index], 1e-6);
        }
        // Element 14 is the one that may be NaN, which EXPECT_NEAR would refuse even against
        // another NaN.
        EXPECT_EQ(std::isnan(copy[14]), std::isnan(transform[14]));
    }
}

/// Each of these records would make Boost's own reader access memory outside of its tables, or take all memory.
TEST(BinaryArchiveTest, RefusesRecordsThatCannotBe)
{
    // These are the bytes after the class name: tracking, version and object number, then the base
    // with an empty name, then the size.
    std::string const ball =
        number(1, 1) + number(0, 8) + number(0, 4) + number(0, 1) + number(0, 8) + text("") + number(0, 8);
    std::string const first = number(0, 2) + text("Toys::Ball") + ball;
    std::string const box = number(0, 2) + text("Toys::Box") + number(1, 1) + number(0, 8) + number(0, 4) +
                            number(0, 1) + number(0, 8) + text("") + number(0, 1) + number(0, 8);
    struct Case
    {
        char const* what;
        std::string pointers;
        int code;
    };
    // Reading the first ball gives number 0 to its class and 1 to the base, so the next new class
    // must be 2 and the next object 1. The cases break this numbering or announce more than the
    // stream holds: 1000 toys need at least 2000 bytes, since even a null pointer takes two.
    // Cutting 16 bytes from first removes the empty name and the size, which makes room for a name
    // length of all ones.
    for (auto const& [what, pointers, code] : std::initializer_list<Case>{
             {"a ball twice", first + number(0, 2) + number(0, 4), archive_exception::no_exception},
             {"a class before the first", number(0xfffe, 2), archive_exception::unregistered_class},
             {"a class behind the next", number(7, 2) + text("Toys::Ball") + ball,
                 archive_exception::unregistered_class},
             {"an unknown name", number(0, 2) + text("Toys::Bell") + ball, archive_exception::unregistered_class},
             {"an endless name", number(0, 2) + text(std::string(200, 'B')), archive_exception::invalid_class_name},
             {"a known class as a new one", first + number(2, 2) + text("Toys::Ball") + ball,
                 archive_exception::unregistered_class},
             {"the base as the object's class", first + number(1, 2), archive_exception::unregistered_class},
             {"an object behind the next", first + number(0, 2) + number(2, 4), archive_exception::input_stream_error},
             {"more toys than bytes", box + number(1000, 8) + std::string(1000, '\0'),
                 archive_exception::input_stream_error},
             {"a name longer than the file", first.substr(0, first.size() - 16) + number(-1, 8),
                 archive_exception::input_stream_error},
         }) {
        SCOPED_TRACE(what);
        std::istringstream stream(Header().bytes() + pointers);
        BinaryInArchive archive(stream, 0);
        QvPersistence::LoadedPointers<Toy> toys(archive);
        // Both places exist before reading, so the archive fills elements that don't move.
        toys.pointers.resize(2);
        try {
            archive >> toys.pointers[0] >> toys.pointers[1];
            EXPECT_EQ(toys.pointers[0], toys.pointers[1]);
            EXPECT_EQ(code, archive_exception::no_exception);
        } catch (archive_exception const& error) {
            EXPECT_EQ(error.code, code);
        }
    }
    // No toy may be left over, neither from a read that failed halfway nor from the case where two
    // pointers share one ball.
    EXPECT_EQ(Toy::sAlive, 0);
}

} // namespace
