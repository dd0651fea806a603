/*
 * Checks how QvContentID derives, compares, copies and prints its ids. Two word pairs run through
 * the cases: the runtime pair tells occurrences apart, while the raw pair ignores the file.
 * Expected pairs for bound files and instances are rebuilt from their parts by hashOf, with the
 * same hash function as the ids, so one case pins that function to a fixed result.
 */
#include "objects/QvContentID.h"

#include <gtest/gtest.h>
#include <iomanip>
#include <set>
#include <sstream>
#include <thread>

using namespace QvSim;

namespace {

using Words = std::pair<std::uint64_t, std::uint64_t>;
using Identifier = QvContentID::Identifier;

// Lays the pairs end to end, first word before second, and hashes the bytes: two pairs give four
// words, so 32 bytes. The order of the pairs matters, as it stands for the order in the chain.
Words hashOf(std::initializer_list<Words> ids)
{
    std::vector<std::uint64_t> words;
    for (Words const& id : ids) {
        words.insert(words.end(), {id.first, id.second});
    }
    Identifier const hash = Identifier::hash(words.data(), words.size() * 8);
    return {hash.first, hash.second};
}

QvContentID const x = QvContentID::createFromWords(1, 2);
QvContentID const y = QvContentID::createFromWords(3, 4);
QvContentID const z = QvContentID::createFromWords(5, 6);

TEST(QvContentIDTest, NullIdHasNoWords)
{
    for (QvContentID const& id : {QvContentID(), QvContentID::createFromUuid(QvUuid::NullUuid())}) {
        EXPECT_TRUE(id.isNull());
        EXPECT_EQ(id.getRawIDAsWords(), Words(0, 0));
        EXPECT_TRUE(id.getAncestors().empty());
        EXPECT_EQ(id.toString(), "0000000000000000-0000000000000000");
    }
}

TEST(QvContentIDTest, SameUuidGivesSameId)
{
    QvUuid const uuid("0f0e0d0c-0b0a-0908-0706-050403020100");
    QvContentID const id = QvContentID::createFromUuid(uuid);
    EXPECT_EQ(id, QvContentID::createFromUuid(uuid));
    EXPECT_FALSE(id.isNull());
    EXPECT_EQ(id.getRuntimeIDAsWords(), id.getRawIDAsWords());
}

TEST(QvContentIDTest, HashIsThePublishedOne)
{
    std::string const text = "The quick brown fox jumps over the lazy dog";
    EXPECT_EQ(Identifier::hash(text.data(), text.size()), (Identifier{0xe34bbc7bbc071b6c, 0x7a433ca9c49a9347}));
}

TEST(QvContentIDTest, FileChangesTheOccurrenceOnly)
{
    QvContentID a = x, b = x;
    a.setFile("a.qvo");
    b.setFile("b.qvo");
    Identifier const file = Identifier::hash("a.qvo", 5);
    EXPECT_EQ(a.getRuntimeIDAsWords(), hashOf({{file.first, file.second}, {1, 2}}));
    EXPECT_FALSE(a == b);
    EXPECT_TRUE(a.isRawIDSame(b));
    // Clearing the file must bring back the words 1 and 2, so the id has to keep them apart from
    // the hashed ones.
    a.setFile("");
    EXPECT_EQ(a, x);

    QvContentID null;
    null.setFile("a.qvo");
    EXPECT_TRUE(null.isNull());
}

TEST(QvContentIDTest, InstanceIdsFollowTheirAncestors)
{
    QvContentID fileBound = y;
    fileBound.setFile("a.qvo");
    QvContentID const instance = QvContentID::createFromParentInstance(x, fileBound);
    EXPECT_EQ(instance.getAncestors(), (std::vector{x, fileBound}));
    EXPECT_TRUE(instance.getIdentifier().isNull());
    // fileBound counts with its hashed words in the runtime pair, but with its plain 3 and 4 in
    // the raw pair.
    EXPECT_EQ(instance.getRuntimeIDAsWords(), hashOf({{1, 2}, fileBound.getRuntimeIDAsWords()}));
    EXPECT_EQ(instance.getRawIDAsWords(), hashOf({{1, 2}, {3, 4}}));

    // A deeper instance extends the parent's chain by the definition of the child.
    QvContentID const child = QvContentID::createFromParentInstance(QvContentID::createFromParentInstance(x, x), z);
    // The chain of child is x, x, z; only its last entry z is appended to x, fileBound.
    QvContentID const deeper = QvContentID::createFromParentInstance(instance, child);
    EXPECT_EQ(deeper.getAncestors(), (std::vector{x, fileBound, z}));

    QvContentID bound = instance;
    bound.setFile("b.qvo");
    EXPECT_EQ(bound, instance);
}

TEST(QvContentIDTest, InstancesMoveUnderAnotherParent)
{
    QvContentID instance = QvContentID::createFromParentInstance(x, y);
    instance.setParentID(z);
    EXPECT_EQ(instance.getAncestors(), (std::vector{z, y}));
    EXPECT_EQ(instance, QvContentID::createFromParentInstance(z, y));

    QvContentID plain = x;
    plain.setParentID(z);
    EXPECT_EQ(plain, x);
    EXPECT_TRUE(plain.getAncestors().empty());
}

TEST(QvContentIDTest, AssignmentMayTakeAnOwnAncestor)
{
    QvContentID copied = QvContentID::createFromParentInstance(QvContentID::createFromParentInstance(x, y), z);
    // The source lies inside the object being assigned, so its value must be taken before the old
    // ancestor list is released.
    copied = copied.getAncestors()[1];
    EXPECT_EQ(copied, y);

    QvContentID source = QvContentID::createFromParentInstance(x, y);
    QvContentID const moved = std::move(source);
    EXPECT_EQ(moved, QvContentID::createFromParentInstance(x, y));
    EXPECT_TRUE(source.isNull() && source.getAncestors().empty());

    copied.setFile("a.qvo");
    source = x;
    // The move leaves source with a null id, but with the file name that copied held before.
    copied = std::move(source);
    EXPECT_EQ(copied, x);
    EXPECT_TRUE(source.isNull());
    EXPECT_EQ(source.getFile(), "a.qvo");
}

TEST(QvContentIDTest, TextOfIdentifiersReadsBack)
{
    std::ostringstream out;
    // Writing the identifier must neither use the caller's fill character nor leave its own fill
    // or base behind: 11 still comes out in decimal, padded with stars.
    out << std::setfill('*') << Identifier{0xabcdef, 0xfedcba9876543210} << std::setw(4) << 11;
    EXPECT_EQ(out.str(), "0000000000ABCDEF-FEDCBA9876543210**11");

    // Either separator, lower case and missing leading zeros are accepted. The 11 checks that the
    // stream is back in decimal, as hexadecimal would read 17.
    for (char const* text : {"0000000000ABCDEF-FEDCBA9876543210 11", "abcdef:fedcba9876543210 11"}) {
        std::istringstream in(text);
        Identifier identifier;
        int decimal = 0;
        in >> identifier >> decimal;
        EXPECT_EQ(identifier, (Identifier{0xabcdef, 0xfedcba9876543210})) << text;
        EXPECT_EQ(decimal, 11);
    }
    std::istringstream in("no number");
    Identifier identifier;
    EXPECT_FALSE(in >> identifier);
}

TEST(QvContentIDTest, UniqueIdsDifferOnAllThreads)
{
    constexpr int count = 2000;
    std::vector<QvContentID> ids[4];
    std::vector<std::thread> threads;
    // Each thread appends only to its own list, so no lock is needed; the lists are read after the
    // joins.
    for (auto& list : ids) {
        threads.emplace_back([&list] {
            for (int i = 0; i < count; ++i) {
                list.push_back(QvContentID::createUnique());
            }
        });
    }
    for (std::thread& thread : threads) {
        thread.join();
    }
    std::set<Words> distinct;
    for (auto const& list : ids) {
        for (QvContentID const& id : list) {
            distinct.insert(id.getRuntimeIDAsWords());
            EXPECT_EQ(id.getRuntimeIDAsWords(), id.getRawIDAsWords());
        }
    }
    EXPECT_EQ(distinct.size(), 4u * count);
}

} // namespace
