/*
 * Checks how fields that point to extensions are stored and find their targets again. A target is
 * stored by its place in the file and by its content id. The fixture supplies an object with two
 * children, and inFile surrounds a transfer with the file and current object that places are
 * resolved against. Targets are looked up only when the file's callbacks run at the end of inFile,
 * so the tests check them after it returns. Where id and place disagree, the tests show which one
 * wins.
 */
#include "QvData/ExtensionFieldArray.h"
#include "StoredForms.h"
#include "archives/FieldStorage.h"
#include "archives/FileStackHelper.h"
#include "archives/LoadedPointers.h"
#include "files/QvFile.h"
#include "objects/QvObject.h"

#include <gmock/gmock.h>

#include <functional>
#include <regex>

using namespace QvData;
using boost::serialization::make_nvp;
using QvSim::QvContentID;
using QvSim::QvExtension;
using QvSim::QvObject;
using testing::ElementsAre;

namespace {

using ExtensionField = Field<QvExtension*>;

/// An object with the children "a" and "b", and files around it.
class ExtensionFieldStorageTest : public testing::Test
{
protected:
    ExtensionFieldStorageTest()
    {
        m_root->setName("root");
        for (char const* const name : {"a", "b"}) {
            Qv::QvSmartPtr<QvExtension> const child(new QvExtension);
            child->setName(name);
            m_root->add(child.get());
        }
    }

    // The pointer is borrowed; the root keeps the child alive.
    QvExtension* child(std::size_t index) const { return m_root->getExtension(index); }

    /// Reads or writes as the body of a file does.
    template <class Archive, class Transfer>
    void inFile(Archive& archive, Transfer transfer)
    {
        // The root has to be known to the file and the archive before the transfer, since places
        // are given relative to it. The callbacks come last, when everything has been read, and
        // while the file is still on the archive's stack.
        Qv::QvSmartPtr<QvPersistence::QvFile> const file(new QvPersistence::QvFile);
        file->registerReferencableObject(m_root.get());
        archive.setCurrentObject(m_root.get());
        QvPersistence::FileStackHelper const inProgress(archive, file.get());
        transfer();
        file->processCallbacks();
    }

    Qv::QvSmartPtr<QvObject> m_root{new QvObject};
};

TEST_F(ExtensionFieldStorageTest, FormIsFixed)
{
    // A fixed id keeps the expected text the same in each run; 255 appears as FF at its end.
    child(0)->_setContentID(QvContentID::createFromWords(1, 255));
    ExtensionField field("f", child(0), nullptr);
    field.setInterfaceId("I");
    EXPECT_EQ(store(field).xml,
        R"(<v class_id="0" tracking_level="1" version="620170120" object_id="_0">)"
        R"(<FieldBase class_id="1" tracking_level="1" version="620150922" object_id="_1">)"
        R"(<name class_id="2" tracking_level="0" version="0"><id>f</id></name><datatype>27</datatype>)"
        R"(<minimal>1</minimal><fieldinternal class_id="-1"></fieldinternal></FieldBase>)"
        R"(<value>qv://root/a</value><Reference class_id="4" tracking_level="0" version="620141219">)"
        R"(<ContentID class_id="5" tracking_level="0" version="620151206">)"
        R"(<Ancestry class_id="6" tracking_level="0" version="0"><count>0</count>)"
        R"(<item_version>620151206</item_version></Ancestry>)"
        R"(<ContentID class_id="7" tracking_level="0" version="0"><String>0000000000000001-00000000000000FF</String>)"
        R"(</ContentID><ReferencedFile class_id="8" tracking_level="0" version="520121031"><filename></filename>)"
        R"(</ReferencedFile></ContentID></Reference><Has_Range>0</Has_Range>)"
        R"(<interfaceType><id>I</id></interfaceType></v>)");
    // As a value it has the place in the file, which people edit, before the id.
    Container container("c", nullptr);
    // The clone becomes a member of the container, which stores it as a value under its name,
    // without the field's own class record.
    field.clone(&container);
    EXPECT_EQ(toJson([&](auto& archive) { inFile(archive, [&] { archive << make_nvp("v", container); }); }),
        R"({"v":{"f":{"QvExtension":{"Path":"base:///QvObject/root/QvExtension/a","Reference":{"ContentID":)"
        R"({"Ancestry":[],"ContentID":{"String":"0000000000000001-00000000000000FF"},)"
        R"("ReferencedFile":{"class_version":520121031,"filename":""},"class_version":620151206},)"
        R"("class_version":620141219}}}}})");
}

TEST_F(ExtensionFieldStorageTest, DocumentsKeepPointersAtWhatIsMissing)
{
    // Writes one container as JSON, reads it into the other and returns the text, so that a test
    // can edit it and read it again.
    auto const copy = [&](Container const& from, Container& to) {
        std::string const text =
            toJson([&](auto& archive) { inFile(archive, [&] { archive << make_nvp("v", from); }); });
        fromJson(text, [&](auto& archive) { inFile(archive, [&] { archive >> make_nvp("v", to); }); });
        return text;
    };
    Qv::QvSmartPtr<QvExtension> outside(new QvExtension);
    QvContentID const id = outside->getContentID();
    Container first("c", nullptr);
    ExtensionField const written("f", outside.get(), &first);
    Container second("c", nullptr);
    copy(first, second);
    EXPECT_EQ(second["f"].toExtension(), outside.get());

    // The fields don't own their target, so this ends it. The second container has no target to
    // write any more but still passes on the id, and a new extension given that id is found by the
    // third.
    outside = nullptr;
    Container third("c", nullptr);
    std::string const text = copy(second, third);
    EXPECT_FALSE(third["f"].toExtension());
    outside = new QvExtension;
    outside->_setContentID(id);
    EXPECT_EQ(third["f"].toExtension(), outside.get());

    // Who edits the document clears the pointer by its place.
    std::string const edited = std::regex_replace(text, std::regex(R"("Path":"")"), R"("Path":"null")");
    // The text has an empty path because the target was missing when it was written. The word null
    // in its place clears the pointer, although the id beside it belongs to a living extension
    // again.
    fromJson(edited, [&](auto& archive) { inFile(archive, [&] { archive >> make_nvp("v", third); }); });
    EXPECT_FALSE(third["f"].toExtension());
}

/// The id decides, also when a JSON document first names something else by its place; nobody is told of the value.
TEST_F(ExtensionFieldStorageTest, IDComesBeforePlace)
{
    Qv::QvSmartPtr<QvExtension> const outside(new QvExtension);
    QvContentID stored;
    // The change runs between writing and reading, so that the stored place or id is out of date.
    // The id is noted at writing because a change may replace it on the target.
    auto const changeAndRead = [&](QvExtension* target, std::function<void()> change, auto check) {
        throughFiles(
            [&](auto& archive) {
                ExtensionField field("f", target, nullptr);
                stored = field.getContentId();
                inFile(archive, [&] { archive << make_nvp("v", field); });
            },
            [&](auto& archive) {
                change();
                ExtensionField field("f", nullptr);
                inFile(archive, [&] {
                    archive >> make_nvp("v", field);
                    // Until the callbacks have run the field has no value, even if its target
                    // exists.
                    EXPECT_FALSE(field.getValue());
                });
                check(field);
            });
    };
    auto const exchangeNames = [&] {
        std::string const name = child(0)->getName();
        child(0)->setName(child(1)->getName().c_str());
        child(1)->setName(name.c_str());
    };
    // The stored place now leads to the other child, as the two have exchanged names. The id still
    // leads to the first.
    changeAndRead(child(0), exchangeNames, [&](auto& field) { EXPECT_EQ(field.getValue(), child(0)); });
    // This target lies outside the root, so only its id can find it.
    changeAndRead(
        outside.get(), [] {}, [&](auto& field) { EXPECT_EQ(field.getValue(), outside.get()); });
    changeAndRead(
        nullptr, [] {}, [](auto& field) { EXPECT_TRUE(field.getContentId().isNull()); });

    // Somebody else has taken the place of an extension that is no more.
    auto const renew = [&] { child(0)->_setContentID(QvContentID::createUnique()); };
    // The stored id fits nothing any more, so the place decides, and the field takes over the new
    // id of what it finds there.
    changeAndRead(child(0), renew, [&](auto& field) {
        EXPECT_EQ(field.getValue(), child(0));
        EXPECT_EQ(field.getContentId(), child(0)->getContentID());
    });

    // It comes later.
    auto const lose = [&] { outside->_setContentID(QvContentID::createUnique()); };
    // Neither id nor place leads anywhere at first, but the field keeps the stored id. Once an
    // extension takes that id, the field finds it and tells its observers once. This also gives
    // the target back its id for a further pass.
    changeAndRead(outside.get(), lose, [&](auto& field) {
        int heard = 0;
        field.addObserver([&](FieldBase const&) { ++heard; });
        EXPECT_FALSE(field.getValue());
        EXPECT_EQ(field.getContentId(), stored);
        outside->_setContentID(stored);
        EXPECT_EQ(field.getValue(), outside.get());
        EXPECT_EQ(heard, 1);
    });
}

TEST_F(ExtensionFieldStorageTest, ArraysComeBack)
{
    FieldArray<ExtensionField> array("pumps", nullptr);
    array.resize(3);
    array[0] = child(0);
    array[2] = child(1);
    array[2].setInterfaceId("I");
    throughFiles(
        [&](auto& archive) {
            inFile(archive, [&] {
                // The pointer has the type of the base, so the archive must store the real class
                // for the reader to create the array again.
                FieldBase* const pointer = &array;
                archive << make_nvp("v", pointer);
            });
        },
        [&](auto& archive) {
            std::unique_ptr<FieldBase> read;
            inFile(archive, [&] { read = QvPersistence::loadOwned<FieldBase>(archive, "v"); });
            ASSERT_TRUE(read);
            EXPECT_TRUE(read->isEqual(array));
            auto& copy = dynamic_cast<FieldArray<ExtensionField>&>(*read);
            // The targets are collected after inFile, when the callbacks have filled them in. The
            // element that was left empty must come back as null, and the elements belong to the
            // array, so they aren't deletable by themselves.
            std::vector<QvExtension*> targets;
            for (std::size_t index = 0; index < copy.size(); ++index) {
                targets.push_back(copy[index].getValue());
                EXPECT_FALSE(copy[index].isDeletable());
            }
            EXPECT_THAT(targets, ElementsAre(child(0), nullptr, child(1)));
        });
}

/// A document that lacks something leaves it as it is, one that names nothing clears it.
TEST_F(ExtensionFieldStorageTest, DocumentsSetWhatTheyName)
{
    Qv::QvSmartPtr<QvExtension> const outside(new QvExtension);
    struct Case
    {
        char const* value;
        QvExtension* target;
        int heard;
    };
    // A missing field or an empty one keeps the target and tells nobody. A place that doesn't
    // exist clears the pointer just as null does, and both count as one change.
    Case const cases[] = {
        {R"({})", outside.get(), 0},
        {R"({"f": {}})", outside.get(), 0},
        {R"({"f": {"QvExtension": {"Path": "base:///QvObject/root/QvExtension/b"}}})", child(1), 1},
        {R"({"f": {"QvExtension": {"Path": "base:///QvObject/root/QvExtension/c"}}})", nullptr, 1},
        {R"({"f": {"QvExtension": {"Path": "null"}}})", nullptr, 1},
    };
    for (Case const& c : cases) {
        SCOPED_TRACE(c.value);
        Container container("c", nullptr);
        ExtensionField field("f", outside.get(), &container);
        int heard = 0;
        field.addObserver([&](FieldBase const&) { ++heard; });
        // What is there already is no change.
        for (int times = 0; times < 2; ++times) {
            fromJson(std::string("{\"v\":") + c.value + "}",
                [&](auto& archive) { inFile(archive, [&] { archive >> make_nvp("v", container); }); });
            // The counter isn't reset between the two passes, so the second reading must add
            // nothing.
            EXPECT_EQ(field.getValue(), c.target);
            EXPECT_EQ(heard, c.heard);
        }
    }
}

TEST_F(ExtensionFieldStorageTest, FormerVersionsAreRead)
{
    // The id belongs to child a, while the places below name child b. The target that a case finds
    // therefore shows whether the id or the place was used.
    child(0)->_setContentID(QvContentID::createFromWords(1, 255));
    std::string const place = R"(<value class_id="4" tracking_level="0" version="0">)"
                              "<Path>base:///QvObject/root/QvExtension/b</Path></value>";
    // Later versions have the place as plain text instead of an element with a path.
    std::string const path = "<value>qv://b</value>";
    // The id inside is in an older form too, with its identifier as plain text.
    std::string const reference =
        R"(<Reference class_id="5" tracking_level="0" version="620141219">)"
        R"(<ContentID class_id="6" tracking_level="0" version="620151200"><ContentID>0000000000000001-00000000000000FF)"
        "</ContentID></ContentID></Reference>";
    std::string const noRange = "<Has_Range>0</Has_Range>";
    struct Case
    {
        unsigned int version;
        int type;
        std::string members;
        int typeRead;
        char const* interfaceRead;
        QvExtension* target;
    };
    // Older versions told the kind of target by the data type: 50, 36 and 44 are read as 27 with
    // the name of an interface, while 48 gives no name. From 620170120 on the interface is stored
    // itself, so type 44 stays 44 and the name is I. Cases with a reference find child a by its
    // id, the others child b by its place.
    Case const cases[] = {
        {620131126, 27, place + "<forceObservers>0</forceObservers>", 27, "", child(1)},
        {620131127, 50, place + "<forceObservers>0</forceObservers>" + noRange, 27, "QvGraphics::Skeleton", child(1)},
        {620141027, 36, place + noRange, 27, "QvDynamics::Part", child(1)},
        {620161103, 44, place + reference + noRange, 27, "QvGraphics::Node", child(0)},
        {620170119, 48, path + reference + noRange, 27, "", child(0)},
        {620170120, 44, path + reference + noRange + "<interfaceType><id>I</id></interfaceType>", 44, "I", child(0)},
    };
    for (Case const& c : cases) {
        SCOPED_TRACE(c.version);
        // The common part is written out by hand, because the current writer can't produce the
        // older versions. Only the version, the data type and the members differ between the
        // cases.
        std::istringstream stream(
            R"(<v class_id="0" tracking_level="1" version=")" + std::to_string(c.version) +
            R"(" object_id="_0"><FieldBase class_id="1" tracking_level="1" version="620150922" object_id="_1">)"
            R"(<name class_id="2" tracking_level="0" version="0"><id>f</id></name><datatype>)" +
            std::to_string(c.type) +
            R"(</datatype><minimal>1</minimal><fieldinternal class_id="-1"></fieldinternal></FieldBase>)" + c.members +
            "</v>");
        QvPersistence::XmlInArchive archive(stream, 0, boost::archive::no_header);
        ExtensionField field("f", nullptr);
        inFile(archive, [&] { archive >> make_nvp("v", field); });
        // The target is checked after inFile, as it isn't set before the callbacks have run.
        EXPECT_EQ(field.getValue(), c.target);
        EXPECT_EQ(field.getType(), c.typeRead);
        EXPECT_STREQ(field.getInterfaceId().str(), c.interfaceRead);
    }
}

} // namespace
