/*
 * Checks that a field can be named by the ids that lead from the fields container of an extension
 * down to it. A path taken from a field of one extension is looked up in another one of the same
 * build and sent through a stream. Further tests cover paths that end nowhere, elements of
 * vectors, paths below other paths and a stream with a count too large to believe. Paths come from
 * the fields of Content or, through pathOf, from bare numbers.
 */
#include "distribution/ExtensionFieldPath.h"

#include "QvData/Field.h"
#include "QvData/Vector.h"
#include "QvPlatform/MurmurHash3.h"
#include "distribution/QvSerializationUtils.h"
#include "extensions/QvExtension.h"
#include "extensions/QvInputOutputContainer.h"

#include <gtest/gtest.h>

#include <sstream>

using QvSim::ExtensionFieldPath;

namespace {

Qv::QvID const kGroup("group");
Qv::QvID const kNumber("number");

struct Content
{
    Content()
        : group(kGroup, extension->getInputContainer())
        , number(kNumber, &group)
        , vector(Qv::QvID("vector"), &group)
    {
    }

    // Comes first, because the initialiser of group already asks the extension for its input
    // container.
    Qv::QvSmartPtr<QvSim::QvExtension> extension{new QvSim::QvExtension};
    QvData::Container group;
    QvData::Field<int> number;
    QvData::Vector<int> vector;
};

// Fills in the ids only and leaves m_hash as the constructor set it, so it suits tests that do not
// look at the hash.
ExtensionFieldPath pathOf(std::vector<int> ids)
{
    ExtensionFieldPath path;
    path.m_ids = std::move(ids);
    return path;
}

} // namespace

TEST(ExtensionFieldPath, LeadsToTheSameFieldElsewhere)
{
    Content here;
    Content there;
    ExtensionFieldPath const path(here.number);
    std::vector<int> const ids{here.extension->getFieldsContainer()->getID().getValue(),
        here.extension->getInputContainer()->getID().getValue(), kGroup.getValue(), kNumber.getValue()};
    EXPECT_EQ(path.m_ids, ids);
    int hash = 0;
    MurmurHash3_x86_32(ids.data(), 16, 0, &hash);
    EXPECT_EQ(path.m_hash, hash);
    EXPECT_EQ(&path.findFieldFromExtension(*there.extension), &there.number);

    std::stringstream stream;
    path.serialize(stream);
    // A count of 8 bytes, four ids of 4 bytes each and the hash of 4 bytes make 28.
    EXPECT_EQ(stream.str().size(), 8u + 16 + 4);
    ExtensionFieldPath received;
    received.deserialize(stream);
    EXPECT_EQ(received.m_ids, ids);
    EXPECT_EQ(received.m_hash, hash);
}

TEST(ExtensionFieldPath, LeadsNowhereWithoutAField)
{
    Content content;
    std::vector<int> const ids = ExtensionFieldPath(content.number).m_ids;
    std::vector<int> const wrongRoot{5, ids[1], ids[2], ids[3]};
    std::vector<int> const belowANumber{ids[0], ids[1], ids[2], ids[3], ids[3]};
    // No id at all, the root alone, a wrong root, a child that the root lacks, and one id more
    // than leads to the number, which has nothing below it.
    for (auto const& path : {std::vector<int>(), {ids[0]}, wrongRoot, {ids[0], 5}, belowANumber}) {
        EXPECT_FALSE(pathOf(path).findFieldFromExtension(*content.extension).isValid()) << path.size();
    }
}

TEST(ExtensionFieldPath, AnElementHasThePathOfItsVector)
{
    Content content;
    content.vector.resize(3);
    ExtensionFieldPath element;
    auto const observer = content.extension->getFieldsContainer()->QvData::FieldBase::addObserver(
        [&](QvData::FieldBase const& changed) { element = ExtensionFieldPath(changed); });
    content.vector.setValue(1, 5);
    EXPECT_EQ(element.m_ids, ExtensionFieldPath(content.vector).m_ids);
    // The observer writes to element, which is destroyed before content.
    observer.destroy();
}

TEST(ExtensionFieldPath, IncludesWhatLiesBelow)
{
    ExtensionFieldPath const path = pathOf({1, 2});
    EXPECT_TRUE(path.includes(pathOf({1, 2})));
    EXPECT_TRUE(path.includes(pathOf({1, 2, 3})));
    EXPECT_FALSE(path.includes(pathOf({1})));
    EXPECT_FALSE(path.includes(pathOf({1, 3, 2})));
    // The empty path neither includes another one nor is included, though it is a prefix of them
    // all.
    EXPECT_FALSE(path.includes(pathOf({})));
    EXPECT_FALSE(pathOf({}).includes(path));
}

TEST(ExtensionFieldPath, ImplausiblePathsAreRefused)
{
    std::uint64_t const count = 102401;
    // The stream ends after the count. The ids that path had before must survive the refusal.
    std::stringstream stream(std::string(reinterpret_cast<char const*>(&count), sizeof count));
    ExtensionFieldPath path = pathOf({1, 2});
    EXPECT_THROW(path.deserialize(stream), QvSim::QvSerializationUtils::SuspiciousData);
    EXPECT_EQ(path.m_ids.size(), 2u);
}
