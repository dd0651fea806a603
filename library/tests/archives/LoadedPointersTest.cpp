/*
 * Checks who owns objects that were loaded through pointers, and that none are leaked. Shelves
 * written by writeShelves() are loaded through LoadedPointers, whose take() hands each object out
 * once, and deeply nested boxes go through loadOwned(). Toy::sAlive is a count shared by the
 * tests, so a toy left over by one of them makes later checks for zero fail.
 */
#include "archives/LoadedPointers.h"

#include "Bytes.h"
#include "Qv/QvSmartPtr.h"
#include "Toys.h"
#include "extensions/QvExtension.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sstream>
#include <stdexcept>

namespace {

using boost::serialization::make_nvp;
using QvPersistence::BinaryInArchive;
using QvPersistence::BinaryOutArchive;
using QvPersistence::LoadedPointers;

/// Two shelves: the first holds a ball twice, the second holds that and one of its own.
std::string writeShelves()
{
    Ball red;
    red.name = "red";
    Ball blue;
    blue.name = "blue";
    std::ostringstream stream;
    BinaryOutArchive archive(stream, 0);
    Qv::QvArray<Toy*> const first = {&red, nullptr, &red};
    Qv::QvArray<Toy*> const second = {&red, &blue};
    // Both lists go into one archive, so the pointers to red in the second refer to the object
    // stored with the first.
    archive << make_nvp("first", first) << make_nvp("second", second);
    return stream.str();
}

TEST(LoadedPointersTest, GivesEveryObjectToOneOwner)
{
    std::istringstream stream(writeShelves());
    BinaryInArchive archive(stream, 0);
    LoadedPointers<Toy> first(archive);
    archive >> make_nvp("first", first.pointers);
    // The function is asked for a copy when an object has been given away already: the first
    // pointer gets red itself, the third "red again", and null stays null.
    auto const firstToys = first.take([](Toy const& toy) {
        auto copy = std::make_unique<Ball>();
        copy->name = toy.name + " again";
        return copy.release();
    });
    ASSERT_EQ(firstToys.size(), 3u);
    EXPECT_EQ(firstToys[0]->name, "red");
    EXPECT_EQ(firstToys[1], nullptr);
    EXPECT_EQ(firstToys[2]->name, "red again");

    LoadedPointers<Toy> second(archive);
    archive >> make_nvp("second", second.pointers);
    auto const secondToys = second.take();
    ASSERT_EQ(secondToys.size(), 2u);
    // Red went to the first list, and without a function to copy it its place is null. The size
    // stays 2, so positions still match.
    EXPECT_EQ(secondToys[0], nullptr);
    EXPECT_EQ(secondToys[1]->name, "blue");
}

TEST(LoadedPointersTest, ExceptionsLeaveNothingBehind)
{
    std::istringstream stream(writeShelves());
    EXPECT_THROW(
        {
            BinaryInArchive archive(stream, 0);
            LoadedPointers<Toy> toys(archive);
            archive >> make_nvp("first", toys.pointers);
            throw std::runtime_error("the owner does not want them");
        },
        std::runtime_error);
    EXPECT_EQ(Toy::sAlive, 0);
}

TEST(LoadedPointersTest, NestingEndsBeforeTheStack)
{
    constexpr int kDepth = 256;
    std::unique_ptr<Toy> toy = std::make_unique<Ball>();
    for (int level = 0; level < kDepth; ++level) {
        auto box = std::make_unique<Box>();
        // The toy moves into the box before the box becomes the toy, so each round adds one level
        // around the former ones.
        box->toys.push_back(std::move(toy));
        toy = std::move(box);
    }
    std::ostringstream out;
    Toy const* const outermost = toy.get();
    // The temporary archive ends with this statement, so everything is in the stream before its
    // bytes are taken.
    BinaryOutArchive(out, 0) << outermost;
    std::string bytes = out.str();
    {
        std::istringstream in(bytes);
        BinaryInArchive archive(in, 0);
        EXPECT_EQ(QvPersistence::loadOwned<Toy>(archive, "toy")->describe(), toy->describe());
    }
    // Each box begins as the second one does, with its class, its number, no name and one toy. The innermost box would
    // need a ball, which is missing.
    std::string const second = number(0, 2) + number(1, 4) + text("") + number(1, 8);
    std::size_t const position = bytes.find(second);
    ASSERT_NE(position, std::string::npos);
    // Cutting before the second box keeps the outermost one, and the loop adds 999 more. 256
    // levels have to load and 1000 have to be refused, with the message about nesting and not one
    // about the end of the data.
    bytes.resize(position);
    for (std::size_t level = 1; level < 1000; ++level) {
        bytes += number(0, 2) + number(level, 4) + text("") + number(1, 8);
    }
    std::istringstream in(bytes);
    BinaryInArchive archive(in, 0);
    EXPECT_THAT([&] { QvPersistence::loadOwned<Toy>(archive, "toy"); },
        testing::ThrowsMessage<std::runtime_error>("objects are nested too deeply"));
    // The original toys go first, so anything still counted would come from the loading that
    // failed halfway.
    toy = nullptr;
    EXPECT_EQ(Toy::sAlive, 0);
}

class Arm : public QvSim::QvExtension
{
public:
    explicit Arm(bool& isAlive)
        : m_isAlive(isAlive)
    {
        m_isAlive = true;
    }

    ~Arm() override { m_isAlive = false; }

private:
    // The flag belongs to the test and has to outlive the object, whose destructor writes to it.
    bool& m_isAlive;
};

TEST(LoadedPointersTest, DiscardedExtensionsStayWithTheirOwners)
{
    bool isAlive = false;
    QvSim::QvExtension* const unowned = new Arm(isAlive);
    boost::serialization::access::destroy(unowned);
    EXPECT_FALSE(isAlive);

    // The new object sets the flag again. destroy() deleted the extension that nobody owned, but
    // has to leave this one to its smart pointer, which would otherwise delete it a second time.
    Qv::QvSmartPtr<QvSim::QvExtension> const owned(new Arm(isAlive));
    boost::serialization::access::destroy(owned.get());
    EXPECT_TRUE(isAlive);
}

} // namespace
