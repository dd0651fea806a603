/*
 * Feeds arbitrary input to the binary, XML and JSON archive readers and checks that no object
 * outlives the read. For each format, write turns the same nested box into a valid seed, and read
 * loads an input as a Toy, uses it and compares the number of living toys. A difference aborts the
 * process, so the fuzzer sees it as a crash.
 */
#include "../archives/Toys.h"
#include "FuzzTarget.h"

#include <sstream>

namespace {

/// A box in a box, toys of both classes, pointers to what is there and to what is being read.
std::unique_ptr<Box> makeBox()
{
    auto ball = std::make_unique<Ball>();
    ball->name = "red";
    auto inner = std::make_unique<Box>();
    inner->name = "in";
    inner->toys.push_back(std::make_unique<Ball>());
    auto box = std::make_unique<Box>();
    box->name = "out";
    // Points back to the outer box, which is still being read when this pointer is reached.
    inner->holder = box.get();
    box->toys.push_back(std::move(ball));
    box->toys.push_back(std::move(inner));
    box->toys.push_back(std::make_unique<Ball>());
    return box;
}

/// JSON archives read and write pointers on request only.
template <class Archive>
void enablePointers(Archive& archive)
{
    // Decided at compile time: for an archive without this method the body is dropped.
    if constexpr (requires { archive.enableBoostPointerTracking(true); }) {
        archive.enableBoostPointerTracking(true);
    }
}

template <class OutArchive, class... Arguments>
std::vector<std::string> write(Arguments... arguments)
{
    std::unique_ptr<Box> const box = makeBox();
    std::ostringstream stream;
    {
        // The archive has to be destroyed before the text is taken, as it may write its end only
        // then.
        OutArchive archive(stream, 0, arguments...);
        enablePointers(archive);
        // Writing through a pointer to the base class makes the archive store which class the
        // object has.
        Toy const* const toy = box.get();
        archive << boost::serialization::make_nvp("toy", toy);
    }
    return {stream.str()};
}

template <class InArchive, class... Arguments>
void read(std::string const& input, Arguments... arguments)
{
    int const aliveBefore = Toy::sAlive;
    {
        std::istringstream stream(input);
        InArchive archive(stream, 0, arguments...);
        enablePointers(archive);
        if (auto const toy = QvPersistence::loadOwned<Toy>(archive, "toy")) {
            toy->describe();
        }
    }
    // Checked after the inner block, when the toy, the archive and the stream are gone.
    if (Toy::sAlive != aliveBefore) {
        std::abort();
    }
}

FuzzTarget const sBinary(
    "binaryArchive", [] { return write<QvPersistence::BinaryOutArchive>(); },
    [](std::string const& input) { read<QvPersistence::BinaryInArchive>(input); });

FuzzTarget const sXml(
    "xmlArchive", [] { return write<QvPersistence::XmlOutArchive>(0u); },
    [](std::string const& input) { read<QvPersistence::XmlInArchive>(input, 0u); });

FuzzTarget const sJson(
    "jsonArchive", [] { return write<boost::archive::json_oarchive>(); },
    [](std::string const& input) { read<boost::archive::json_iarchive>(input); });

} // namespace
