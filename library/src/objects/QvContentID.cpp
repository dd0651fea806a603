/*
 * Makes, combines and prints the 128-bit ids by which content is known. An id holds its own
 * identifier, a runtime and a raw one derived from it, and an origin, which carries the file name
 * and the chain of ancestors. Changing the file or the ancestors replaces the origin first and
 * then computes the derived identifiers anew, since that computation reads the origin. New ids
 * come from a random generator, from the hash of a uuid or from joining the chains of a parent and
 * a child.
 */
#include "objects/QvContentID.h"

#include "Qv/SharedValues.h"
#include "QvPlatform/MurmurHash3.h"

#include <pthread.h>

#include <array>
#include <istream>
#include <mutex>
#include <ostream>
#include <random>

namespace QvSim {

namespace {

using Identifier = QvContentID::Identifier;

// Identifiers are hashed as they lie in memory: 16 bytes, least significant first.
static_assert(sizeof(Identifier) == 16);

/// The one random source of the process's ids. Ids are stored in files and must never meet again: the seed fills a good
/// part of the generator's state, a single word would make equal series likely after some ten thousand process starts.
class RandomIdentifiers
{
public:
    RandomIdentifiers()
    {
        // A forked process has a series of its own.
        pthread_atfork(nullptr, nullptr, [] { s_isSeeded = false; });
    }

    // The flag is read and set under the lock, so one thread seeds and the others draw afterwards.
    // After a fork the child finds it false and seeds again at its first call.
    Identifier next()
    {
        std::lock_guard const lock(m_mutex);
        if (!std::exchange(s_isSeeded, true)) {
            seed();
        }
        std::uint64_t const first = m_generator();
        return {first, m_generator()};
    }

private:
    void seed()
    {
        std::random_device device("default");
        // 16 words of 32 bits give 512 bits of entropy, which the seed sequence spreads over the
        // generator's 312 words of 64 bits.
        std::array<std::uint32_t, 16> words;
        for (std::uint32_t& word : words) {
            word = device();
        }
        std::seed_seq seed(words.begin(), words.end());
        m_generator.seed(seed);
    }

    static inline bool s_isSeeded = false;
    std::mutex m_mutex;
    std::mt19937_64 m_generator;
};

// Writes 16 hexadecimal digits, a dash and 16 more. There is no terminating zero, so callers must
// pass on the size.
std::array<char, 33> textOf(Identifier const& identifier)
{
    static constexpr char digits[] = "0123456789ABCDEF";
    std::array<char, 33> text;
    for (int i = 0; i < 16; ++i) {
        // The shift runs from 60 down to 0, so the highest digit comes first. A word of 0x2A
        // yields '2' at i = 14, with shift 4, and 'A' at i = 15, with shift 0.
        text[i] = digits[identifier.first >> (60 - 4 * i) & 15];
        text[17 + i] = digits[identifier.second >> (60 - 4 * i) & 15];
    }
    text[16] = '-';
    return text;
}

} // namespace

Identifier Identifier::hash(void const* data, std::size_t length)
{
    Identifier result;
    // The seed stays 0, so equal bytes give equal identifiers in every process.
    MurmurHash3_x64_128(data, static_cast<int>(length), 0, &result);
    return result;
}

Identifier Identifier::createFromFile(std::string const& fileName, Identifier const& identifier)
{
    // Without a file name the identifier stays as it is, and a null one stays null whatever the
    // file.
    if (fileName.empty() || identifier.isNull()) {
        return identifier;
    }
    // The name is reduced to 16 bytes first, so the block always has 32 bytes, however long the
    // name is.
    Identifier const block[] = {hash(fileName.data(), fileName.size()), identifier};
    return hash(block, sizeof block);
}

QvContentID::Ancestor::Ancestor(QvContentID const& id)
    : m_id(id)
{
    // An id without ancestors counts as a chain of one, itself, so that it can be merged like an
    // instance.
    if (id.getAncestors().empty()) {
        m_own.push_back(id);
    }
}

QvContentID::QvContentID(QvContentID&& source) noexcept
    : m_runtimeID(std::exchange(source.m_runtimeID, {}))
    , m_rawID(std::exchange(source.m_rawID, {}))
    , m_identifier(std::exchange(source.m_identifier, {}))
    , m_origin(std::move(source.m_origin))
{
}

// The source gets the former file name of this id, without ancestors, so getFile() must be read
// before the last line overwrites it. As `taken` is const, that line selects the copy assignment
// and doesn't call this operator again.
QvContentID& QvContentID::operator=(QvContentID&& source) noexcept
{
    QvContentID const taken(std::move(source));
    source.m_origin = makeOrigin(getFile(), {});
    return *this = taken;
}

std::shared_ptr<QvContentID::Origin const> QvContentID::makeOrigin(
    std::string fileName, std::vector<QvContentID> ancestors)
{
    // Ids with ancestors get an origin of their own. Only those with nothing but a file name share
    // one, which is why comparing the names is enough below.
    if (!ancestors.empty()) {
        return std::make_shared<Origin const>(Origin{std::move(fileName), std::move(ancestors)});
    }
    if (fileName.empty()) {
        return nullptr;
    }
    // All ids of a file have its name.
    constexpr auto isBefore = [](Origin const& left, Origin const& right) { return left.fileName < right.fileName; };
    // Never destroyed, so ids made during the shutdown of the process can still use it.
    static auto& files = *new Qv::SharedValues<Origin, decltype(isBefore)>;
    return files.share({std::move(fileName), {}});
}

QvContentID QvContentID::createFromWords(std::uint64_t first, std::uint64_t second)
{
    QvContentID id;
    // With neither file nor ancestors the three are equal, just as _computeIDsWithAncestry() would
    // leave them.
    id.m_runtimeID = id.m_rawID = id.m_identifier = {first, second};
    return id;
}

QvContentID QvContentID::createUnique()
{
    static auto& source = *new RandomIdentifiers;
    Identifier const identifier = source.next();
    return createFromWords(identifier.first, identifier.second);
}

QvContentID QvContentID::createFromUuid(QvUuid const& uuid)
{
    // The null uuid must give the null id, as its hash would look like that of real content.
    if (uuid == QvUuid::NullUuid()) {
        return {};
    }
    auto const& bytes = uuid.getBytes();
    Identifier const identifier = Identifier::hash(&bytes[0], 16);
    return createFromWords(identifier.first, identifier.second);
}

// The chain of the parent is followed by the last ancestor of the child: [A, B] and [C, D] give
// [A, B, D].
QvContentID QvContentID::createFromParentInstance(QvContentID const& parent, QvContentID const& child)
{
    QvContentID id;
    id._setAncestors(_mergeAncestries(Ancestor(parent).chain(), Ancestor(child).chain()));
    return id;
}

void QvContentID::setParentID(QvContentID const& parent)
{
    // Only an instance has a parent to exchange. An id without ancestors is left unchanged.
    if (!getAncestors().empty()) {
        _setAncestors(_mergeAncestries(Ancestor(parent).chain(), getAncestors()));
    }
}

void QvContentID::setFile(std::string const& fileName)
{
    m_origin = makeOrigin(fileName, getAncestors());
    _computeIDsWithAncestry();
}

void QvContentID::_setAncestors(std::vector<QvContentID> ancestors)
{
    m_origin = makeOrigin(getFile(), std::move(ancestors));
    _computeIDsWithAncestry();
}

std::pair<std::uint64_t, std::uint64_t> QvContentID::getRuntimeIDAsWords() const
{
    return {m_runtimeID.first, m_runtimeID.second};
}

std::pair<std::uint64_t, std::uint64_t> QvContentID::getRawIDAsWords() const
{
    return {m_rawID.first, m_rawID.second};
}

std::string QvContentID::toString() const
{
    auto const text = textOf(m_runtimeID);
    return {text.data(), text.size()};
}

// Takes the identifiers as given and computes none, so the caller must pass ones that fit
// together.
QvContentID QvContentID::_createFromFields(Identifier const& runtimeID, Identifier const& rawID,
    Identifier const& identifier, std::string fileName, std::vector<QvContentID> ancestors)
{
    QvContentID id;
    id.m_runtimeID = runtimeID;
    id.m_rawID = rawID;
    id.m_identifier = identifier;
    id.m_origin = makeOrigin(std::move(fileName), std::move(ancestors));
    return id;
}

void QvContentID::_computeIDsWithAncestry()
{
    auto const& ancestors = getAncestors();
    if (ancestors.empty()) {
        // The same content in two files differs in its runtime id but keeps one raw id.
        m_runtimeID = Identifier::createFromFile(getFile(), m_identifier);
        m_rawID = m_identifier;
        return;
    }
    std::vector<Identifier> ids(ancestors.size());
    auto const hashOf = [&](Identifier QvContentID::*id) {
        for (std::size_t i = 0; i < ids.size(); ++i) {
            ids[i] = ancestors[i].*id;
        }
        // The order of the ancestors counts, and a single ancestor is hashed too, so an instance
        // never simply takes over its identifier.
        return Identifier::hash(ids.data(), ids.size() * sizeof(Identifier));
    };
    m_runtimeID = hashOf(&QvContentID::m_runtimeID);
    m_rawID = hashOf(&QvContentID::m_rawID);
}

// The child's chain must not be empty, because its last element is taken.
std::vector<QvContentID> QvContentID::_mergeAncestries(
    std::vector<QvContentID> const& parentChain, std::vector<QvContentID> const& childChain)
{
    std::vector<QvContentID> merged;
    merged.reserve(parentChain.size() + 1);
    merged = parentChain;
    merged.push_back(childChain.back());
    return merged;
}

std::ostream& operator<<(std::ostream& stream, QvContentID::Identifier const& identifier)
{
    auto const text = textOf(identifier);
    return stream.write(text.data(), text.size());
}

std::istream& operator>>(std::istream& stream, QvContentID::Identifier& identifier)
{
    // The flags are put back at the end, otherwise the caller would go on reading numbers as
    // hexadecimal.
    std::ios_base::fmtflags const flags = stream.flags();
    char separator;
    stream >> std::hex >> std::skipws >> identifier.first >> separator >> identifier.second;
    stream.flags(flags);
    return stream;
}

} // namespace QvSim
