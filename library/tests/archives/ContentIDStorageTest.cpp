/*
 * Fixes the stored forms of content ids, references and UUIDs, and checks that they can be read
 * back. The store and storeAndRead helpers take a value through the archive kinds, while readJson
 * reads handwritten documents. Reading starts from an existing id, because parts that a document
 * lacks keep their former value. The path of the file being written or read matters too, since an
 * id may refer to that very file.
 */
#include "archives/ContentIDStorage.h"

#include "StoredForms.h"
#include "TemporaryFolder.h"

#include <gmock/gmock.h>

using namespace QvSim;
using boost::archive::json_iarchive;
using boost::serialization::make_nvp;
using testing::Each;
using testing::HasSubstr;

namespace {

QvContentID makeID(std::uint64_t second, std::string const& file = "")
{
    QvContentID id = QvContentID::createFromWords(1, second);
    id.setFile(file);
    return id;
}

// The id is passed by value: it brings the values to start from and is returned with whatever the
// document changed. The path must be set before reading, as the id may take its file from it.
QvContentID readJson(std::string const& text, QvContentID id, std::string const& path = "")
{
    fromJson(text, [&](json_iarchive& archive) {
        archive.setCurrentPath(path);
        archive >> make_nvp("v", id);
    });
    return id;
}

} // namespace

TEST(ContentIDStorage, FormsAreFixed)
{
    StoredForms const forms = store(makeID(255));
    // A class record is a tracking byte and a version with its lowest byte first, so a6c1f624 is
    // 620151206. The length 0x21 is 33: two groups of 16 digits and the hyphen. The second word,
    // 255, ends the text as FF.
    EXPECT_EQ(forms.binary, "00a6c1f62400000000"                 // the id's class
                            "00000000000000000000000000000000"   // ancestors: their class, no element ...
                            "00a6c1f624"                         // ... and the version of elements
                            "0000000000000000002100000000000000" // the identifier's class, its text
                            "303030303030303030303030303030312d30303030303030303030303030304646"
                            "00c76a001f000000000000000000000000"); // a file name, which is empty
    EXPECT_EQ(forms.xml, R"(<v class_id="0" tracking_level="0" version="620151206">)"
                         R"(<Ancestry class_id="1" tracking_level="0" version="0">)"
                         "<count>0</count><item_version>620151206</item_version></Ancestry>"
                         R"(<ContentID class_id="2" tracking_level="0" version="0">)"
                         "<String>0000000000000001-00000000000000FF</String></ContentID>"
                         R"(<ReferencedFile class_id="3" tracking_level="0" version="520121031">)"
                         "<filename></filename></ReferencedFile></v>");
    // JSON leaves out versions that are zero, so the inner ContentID has no class_version, and
    // ancestors are a plain array.
    std::string const json = R"({"Ancestry":[],"ContentID":{"String":"0000000000000001-00000000000000FF"},)"
                             R"("ReferencedFile":{"class_version":520121031,"filename":""},)"
                             R"("class_version":620151206})";
    EXPECT_EQ(forms.json, R"({"v":)" + json + "}");
    EXPECT_EQ(store(QvContentReference(makeID(255))).json,
        R"({"v":{"ContentID":)" + json + R"(,"class_version":620141219}})");
    QvUuid const uuid("3a6c7474-6a01-5f06-ac36-c3a0d7cad4bf");
    EXPECT_EQ(store(uuid).json, R"({"v":{"Id":"3a6c7474-6a01-5f06-ac36-c3a0d7cad4bf"}})");
}

TEST(ContentIDStorage, IdsComeBackWithTheirAncestors)
{
    QvContentID id = makeID(1);
    // Each round puts the id so far in front of a new one that has a parent itself, which gives a
    // chain of several ancestors.
    for (std::uint64_t second = 2; second < 5; ++second) {
        id =
            QvContentID::createFromParentInstance(id, QvContentID::createFromParentInstance(makeID(second), makeID(7)));
    }
    QvContentReference const reference(id);
    for (QvContentID const& copy : storeAndRead(id, makeID(9))) {
        EXPECT_EQ(copy, id);
        EXPECT_EQ(copy.getAncestors(), id.getAncestors());
    }
    for (QvContentReference const& copy : storeAndRead(reference, QvContentReference())) {
        EXPECT_EQ(copy.getContentID(), id);
    }
    QvUuid const uuid;
    EXPECT_THAT(storeAndRead(uuid, QvUuid()), Each(uuid));
}

TEST(ContentIDStorage, TheFileItselfKeepsBeingTheFileItself)
{
    // The path stored equals that of the file being written, so on reading it becomes the path of
    // the file being read, even if that is empty.
    for (QvContentID const& copy : storeAndRead(makeID(2, "/a/scene"), {}, "/a/scene", "/b/scene")) {
        EXPECT_EQ(copy.getFile(), "/b/scene");
        EXPECT_EQ(copy, makeID(2, "/b/scene"));
    }
    // An empty file name stays empty: it replaces the old name and isn't filled with the current
    // path.
    for (QvContentID const& copy : storeAndRead(makeID(2), makeID(2, "/old"), "/a/scene", "/b/scene")) {
        EXPECT_EQ(copy.getFile(), "");
    }
    for (QvContentID const& copy : storeAndRead(makeID(2, "/a/scene"), {}, "/a/scene", "")) {
        EXPECT_EQ(copy.getFile(), "");
    }
}

TEST(ContentIDStorage, OlderFormsAreRead)
{
    std::string const text = "0000000000000001-00000000000000FF";
    QvContentID const known = readJson("{}", makeID(2, "/known"));
    // This version has the identifier as plain text and no file, so the file known before remains.
    QvContentID id = readJson(R"({"v": {"class_version": 620151200, "ContentID": ")" + text + "\"}}", known, "/file");
    EXPECT_EQ(id, makeID(255, "/known"));
    // Here an empty file name means the file being read, unlike in the current version, where it
    // stays empty.
    id = readJson(R"({"v": {"class_version": 620151201, "ContentID": {"String": ")" + text +
                      R"("}, "ReferencedFile": {"class_version": 520121031, "filename": ""}}})",
        known, "/file");
    EXPECT_EQ(id, makeID(255, "/file"));
    // Parts whose members are missing keep their values.
    EXPECT_EQ(readJson(R"({"v": {"class_version": 620151206, "Ancestry": []}})", known, "/file"), known);
}
