/*
 * Checks the 27-byte tag at the head of a saved file, both as the bytes that save writes and as
 * the values that load reads back. The writing tests compare a whole tag or its version letters;
 * the reading test runs a table of file beginnings and looks at what load leaves in the stream.
 * Positions 6 and 7 hold the version letters, 8 the file type, 9 the format, and 13 the length of
 * a name that follows the tag.
 */
#include "files/QvMagicTag.h"

#include "QvPlatform/QvVersion.h"
#include "RecordedLog.h"
#include "TemporaryFolder.h"

#include <gtest/gtest.h>
#include <sstream>
#include <string>

namespace {

using QvPersistence::QvFile;
using QvPersistence::QvMagicTag;

std::string save(QvMagicTag tag)
{
    std::ostringstream stream;
    tag.save(stream);
    return stream.str();
}

TEST(QvMagicTagTest, SaysWhatTheFileIs)
{
    QvMagicTag tag(2020, 3);
    tag.setFileType(QvFile::eObject);
    tag.setFileFormat(QvMagicTag::eBinary);
    EXPECT_EQ(save(tag), "<!--QvB3OB12000000000001-->");

    QvMagicTag current(-1, -1);
    current.setFileFormat(QvMagicTag::eJson);
    std::string const name = Qv::QvVersion::QuorinVersion.getMarketingName();
    // The 1 at position 12 announces a name: its length follows as one raw byte, and the name
    // itself comes after the tag. The tag above has no name of its own and carries 0 there.
    EXPECT_EQ(save(current), "<!--QvB30J121" + std::string(1, char(name.size())) + "0000000001-->" + name);
}

TEST(QvMagicTagTest, ReadsWhatFilesBeginWith)
{
    std::string const body = "{\"Setup\": {\"a\": 1, \"b\": 2}}";
    struct Case
    {
        std::string file;
        QvMagicTag::eFileFormat format;
        QvFile::eFileType type;
        unsigned int major;
        unsigned int minor;
        bool versionAsChar;
        char const* name;
        std::string rest;
    };
    std::string const current = Qv::QvVersion::QuorinVersion.getMarketingName();
    // A tag without a stored name gets one made of its version: z0 gives 2070 and 0, hence 2070.0.
    // The last two files have no tag, so load must take nothing from the stream.
    for (Case const& expected : {
             Case{"<!--QvB3OB12000000000001-->" + body, QvMagicTag::eBinary, QvFile::eObject, 2020, 3, false, "2020.3",
                 body},
             Case{"<!--QvB3KX02130000000001-->abc" + body, QvMagicTag::eXml, QvFile::eSimulationState, 2020, 3, true,
                 "abc", body},
             Case{"<!--Qvz0?J12000000000001-->" + body, QvMagicTag::eJson, QvFile::eUnknown, 2070, 0, false, "2070.0",
                 body},
             Case{"<!--Qv@!U?12000000000001-->" + body, QvMagicTag::eUnknown, QvFile::eGeneral, 9999, 0, false,
                 "9999.0", body},
             Case{"<!--QuorinBinaryFile0001-->" + body, QvMagicTag::eBinary, QvFile::eGeneral, 4, 9, true, "4.9", body},
             Case{"<!--QuorinXMLFile0000001-->" + body, QvMagicTag::eXml, QvFile::eGeneral, 4, 9, true, "4.9", body},
             Case{"<?xml version=\"1.0\" encoding=\"UTF-8\"?>", QvMagicTag::eXml, QvFile::eGeneral, 4, 2, true,
                 current.c_str(), "<?xml version=\"1.0\" encoding=\"UTF-8\"?>"},
             Case{body, QvMagicTag::eUnknown, QvFile::eUnknown, 0, 0, true, current.c_str(), body},
         }) {
        SCOPED_TRACE(expected.file);
        // The length of a name is a byte, not a digit.
        std::string file = expected.file;
        if (expected.name == std::string("abc")) {
            file[13] = 3;
        }
        std::istringstream stream(file);
        QvMagicTag tag(-1, -1);
        tag.load(stream);
        unsigned int major;
        unsigned int minor;
        tag.getQuorinVersion(major, minor);
        EXPECT_EQ(tag.getFileFormat(), expected.format);
        EXPECT_EQ(tag.getFileType(), expected.type);
        EXPECT_EQ(major, expected.major);
        EXPECT_EQ(minor, expected.minor);
        EXPECT_EQ(tag.getVersionSavedAsChar(), expected.versionAsChar);
        EXPECT_EQ(tag.getMarketingName(), expected.name);
        // Reads on from where load stopped, so a name that was not consumed would show up before
        // the body.
        EXPECT_EQ(std::string(std::istreambuf_iterator<char>(stream), {}), expected.rest);
    }
}

TEST(QvMagicTagTest, WritesOnlyVersionsThatHaveALetter)
{
    RecordedLog const log(Qv::eLogError);
    struct Case
    {
        unsigned int major;
        unsigned int minor;
        char const* letters;
        std::size_t errors;
    };
    QvMagicTag tag(2020, 3);
    // Years count up from 7 for 2016 through the digits and then the capitals, so 2022 is D; minor
    // 61 is z. The error counts add up because one log spans the loop. The tag is reused too: 2015
    // and 62 bring two more errors, and the 4 of the round before stays.
    for (auto const& [major, minor, letters, errors] : std::initializer_list<Case>{{2016, 0, "70", 0},
             {2022, 61, "Dz", 0}, {6, 1, "61", 0}, {9999, 2, "@2", 0}, {2023, 4, "@4", 1}, {2015, 62, "@4", 3}}) {
        tag.setQuorinVersion(major, minor);
        EXPECT_EQ(tag.getInternalBuffer().substr(6, 2), letters);
        EXPECT_EQ(log.messages().size(), errors);
    }
}

TEST(QvMagicTagTest, KeepsSignAndName)
{
    QvMagicTag tag(2020, 3);
    EXPECT_FALSE(tag.isSigned());
    tag.setSigned(100);
    EXPECT_TRUE(tag.isSigned());
    EXPECT_EQ(tag.getSign(), 79);

    // 200 does not fit into a signed char, so the length byte has to be read back as unsigned.
    std::string const name(200, 'n');
    tag.setMarketingName(name);
    RecordedLog const log(Qv::eLogFatal);
    // 256 is one more than a byte can hold. The call logs one message and leaves the former name,
    // which the file below confirms.
    tag.setMarketingName(std::string(256, 'x'));
    EXPECT_EQ(log.messages().size(), 1u);

    TemporaryFolder folder;
    std::string const file = folder.write("a.qvo", save(tag)).toNativePath();
    EXPECT_EQ(QvMagicTag::createFromFile(file).getMarketingName(), name);
    EXPECT_EQ(QvMagicTag::createFromFile(file + ".missing").getFileType(), QvFile::eUnknown);
}

} // namespace
