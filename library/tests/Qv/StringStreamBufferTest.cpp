/*
 * Checks a growing stream buffer through ordinary streams on top of it. It has one position for
 * writing and one for reading, and it can be read up to its capacity, written or not. Copies take
 * the bytes and both positions along, while resize() and assign() put both positions back to the
 * start.
 */
#include "Qv/StringStreamBuffer.h"

#include <gtest/gtest.h>

#include <istream>
#include <iterator>
#include <ostream>

namespace {

using QvSim::StringStreamBuffer;

// Leaves the read position at the end, so a second call finds nothing unless the buffer was
// rewound or has grown.
std::string readAll(StringStreamBuffer& buffer)
{
    std::istream stream(&buffer);
    return {std::istreambuf_iterator<char>(stream), {}};
}

TEST(StringStreamBuffer, GrowsByItsRuleAndKeepsWhatWasWritten)
{
    StringStreamBuffer buffer;
    EXPECT_EQ(buffer.capacity(), 1024u);
    EXPECT_EQ(buffer.psize(), 0u);
    EXPECT_EQ(buffer.gsize(), 0u);

    std::ostream out(&buffer);
    std::string const bytes(1024, '\xFF');
    out << bytes;
    EXPECT_EQ(buffer.capacity(), 1024u);
    out << 'x';
    // The growths in these tests fit 1.4 times the old capacity, rounded down, plus 100: 1024
    // gives 1433 + 100 = 1533, 0 gives 100 and 4 gives 105.
    EXPECT_EQ(buffer.capacity(), 1533u);
    EXPECT_EQ(buffer.psize(), 1025u);
    EXPECT_EQ(readAll(buffer), bytes + 'x' + std::string(1533 - 1025, '\0'));

    buffer.resize(0);
    EXPECT_EQ(readAll(buffer), "");
    out << 'y';
    EXPECT_EQ(buffer.capacity(), 100u);
    EXPECT_EQ(buffer.psize(), 1u);
}

TEST(StringStreamBuffer, ReadsOnWhileItGrows)
{
    StringStreamBuffer buffer;
    buffer.assign("abcd", 4);
    std::istream in(&buffer);
    std::ostream out(&buffer);
    EXPECT_EQ(in.get(), 'a');
    EXPECT_EQ(in.get(), 'b');
    // assign() left the write position at 0, so this replaces "abcd" and grows the buffer for the
    // fifth character. Reading goes on at index 2, which now holds 'C'.
    out << "ABCDE";
    EXPECT_EQ(buffer.capacity(), 105u);
    EXPECT_EQ(buffer.gsize(), 2u);
    EXPECT_EQ(in.get(), 'C');
}

TEST(StringStreamBuffer, CopiesBytesAndPositions)
{
    StringStreamBuffer buffer;
    std::ostream(&buffer) << "0123456789";
    std::istream(&buffer).ignore(4);

    StringStreamBuffer copy(buffer);
    StringStreamBuffer assigned;
    // Gives the target a smaller buffer of its own, which the assignment has to replace.
    assigned.resize(3);
    assigned = buffer;
    std::ostream(&buffer) << "more";
    buffer.rewind();
    std::ostream(&buffer) << "overwritten";

    for (StringStreamBuffer* each : {&copy, &assigned}) {
        EXPECT_EQ(each->psize(), 10u);
        EXPECT_EQ(each->gsize(), 4u);
        EXPECT_EQ(each->capacity(), 1024u);
        std::ostream(each) << "A";
        EXPECT_EQ(readAll(*each).substr(0, 8), std::string("456789A\0", 8));
    }

    auto& same = copy;
    copy = same;
    EXPECT_EQ(copy.psize(), 11u);
}

TEST(StringStreamBuffer, RewindsWhenItsBytesAreReplaced)
{
    StringStreamBuffer buffer;
    std::ostream(&buffer) << "0123456789";

    buffer.rewind();
    EXPECT_EQ(buffer.psize(), 0u);
    EXPECT_EQ(std::string(buffer.c_str(), 10), "0123456789");

    std::ostream(&buffer) << "abc";
    // The bytes are "abc3456789" here, and the first five stay. The cut ones must not come back
    // when the buffer grows to 7 below.
    buffer.resize(5);
    EXPECT_EQ(buffer.psize(), 0u);
    EXPECT_EQ(readAll(buffer), "abc34");
    EXPECT_EQ(buffer.gsize(), 5u);

    buffer.resize(7);
    EXPECT_EQ(readAll(buffer), std::string("abc34\0\0", 7));

    buffer.assign("x\0y", 3);
    EXPECT_EQ(readAll(buffer), std::string("x\0y", 3));
}

} // namespace
