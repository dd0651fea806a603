/*
 * Runs the upgrade of stored files on real files in a temporary folder and checks both the
 * returned entries and what is on disk afterwards. Each case writes a file with an old version,
 * lets getFiles, upgradeFiles or upgradeObject work on it, and reads the outcome from
 * errorMessage, where an empty text means success. A further upgrade that returns no entries shows
 * that the rewritten file now counts as current. The materials case steers its serializer through
 * static flags, so the order of its steps matters.
 */
#include "files/QvObjectUpgrade.h"

#include "QvPlatform/QvVersion.h"
#include "StoredContent.h"
#include "TemporaryFolder.h"
#include "archives/QvArchive.h"
#include "extensions/TypeUuids.h"
#include "files/ApplicationConfigSerializer.h"
#include "files/ILoadSave.h"
#include "files/QvMagicTag.h"

#include <fstream>
#include <gtest/gtest.h>

namespace {

using QvSim::QvObjectUpgrade;

TEST(QvObjectUpgradeTest, SaysWhichVersionsItCannotRead)
{
    // An empty text means that the version can be read. The current version, 2020.3, is itself
    // accepted.
    EXPECT_EQ(QvObjectUpgrade::validateVersion(2017, 0, "a"), "");
    EXPECT_EQ(QvObjectUpgrade::validateVersion(2020, 3, "a"), "");
    EXPECT_EQ(QvObjectUpgrade::validateVersion(2030, 1, "a"),
        "File 'a' was saved using Quorin version 2030.1, it cannot be used in the current version 2020.3.\n");
    // The minor number counts within the same year: 4 is above 3, so 2020.4 is refused. The
    // comparison covers just the 46 characters up to the version.
    EXPECT_EQ(
        QvObjectUpgrade::validateVersion(2020, 4, "a").substr(0, 46), "File 'a' was saved using Quorin version 2020.4");
    // Versions that are too old get advice on top of the refusal, which the message for 2030.1
    // lacks.
    EXPECT_EQ(QvObjectUpgrade::validateVersion(2016, 5, "a"),
        "File 'a' was saved using Quorin version 2016.5, it cannot be used in the current version 2020.3. Please use a "
        "previous version of the Quorin Tavrel Editor to load and save your file before using it in the current "
        "version.\n");
}

/// Gives a file the tag of an earlier release.
void makeOld(std::string const& path)
{
    // The tag is read from the file first so that its format and type stay as they are and only
    // the version changes.
    QvPersistence::QvMagicTag tag = QvPersistence::QvMagicTag::createFromFile(path);
    tag.setQuorinVersion(2018, 1);
    // Opening for both reading and writing keeps the content. An output stream alone would
    // truncate the file, and nothing but the tag would be left.
    std::fstream stream(path, std::ios::in | std::ios::out | std::ios::binary);
    tag.save(stream);
}

TEST(QvObjectUpgradeTest, RewritesOldFilesAndThoseThatTheyNeed)
{
    using namespace StoredContent;
    TemporaryFolder folder;
    auto const path = [&](char const* name) { return folder.directory().file(name).toNativePath(); };
    {
        // The smart pointers go at the end of this block, so the steps below start from the files.
        auto const definition = make<Tank>("Definition");
        auto const scene = make<Tank>("Scene");
        // XML is chosen so that the binary format found after the upgrade proves that the file was
        // written anew.
        ASSERT_TRUE(save(definition, path("definition"), QvPersistence::QvArchive::eXml));
        // Two instances share one definition, yet its file has to be listed once: scene and
        // definition make two entries, not three.
        for (int i = 0; i < 2; ++i) {
            scene->toObject()->add(definition->toObject()->instantiate().get());
        }
        ASSERT_TRUE(save(scene, path("scene")));
    }
    // Only the definition becomes old. The scene keeps the current version and so must be left out
    // of the upgrade.
    makeOld(path("definition"));
    QvObjectUpgrade::Files const files = QvObjectUpgrade::getFiles(path("scene"));
    ASSERT_EQ(files.size(), 2u);
    // The definition comes before the scene that needs it.
    EXPECT_EQ(files[0].majorVersion, 2018);

    QvObjectUpgrade::Files const upgraded = QvObjectUpgrade::upgradeFiles(files);
    ASSERT_EQ(upgraded.size(), 1u);
    EXPECT_EQ(upgraded[0].fileName, path("definition"));
    EXPECT_EQ(upgraded[0].errorMessage, "");
    EXPECT_EQ(QvPersistence::QvMagicTag::createFromFile(path("definition")).getFileFormat(),
        QvPersistence::QvMagicTag::eBinary);
    // With the definition rewritten, no file of the scene is outdated, so there is nothing to
    // report.
    EXPECT_TRUE(QvObjectUpgrade::upgradeObject(path("scene")).empty());
    // Forty letters hold no tag. The failure is reported in the entry of the file, not by leaving
    // the file out.
    EXPECT_EQ(
        QvObjectUpgrade::upgradeFiles({folder.write("note", std::string(40, 'x')).toNativePath()}).at(0).errorMessage,
        "Could not load file, file type is not recognized");
}

/// Names the file of the materials that an object uses.
struct MaterialTable : QvSim::IExtension
{
    explicit MaterialTable(QvSim::QvExtension* proxy)
        : IExtension(proxy, 1)
        , file("Material table file", proxy->getParameterContainer())
    {
    }

    // The test sets this field by its name through getParameter, so the two names must match.
    QvData::Field<Qv::QvString<512>> file;
};

/// Reads and writes such files: a tag is all that they hold here.
struct MaterialSerializer : QvSim::IExtension, QvPersistence::ILoadSave
{
    explicit MaterialSerializer(QvSim::QvExtension* proxy)
        : IExtension(proxy, 1)
    {
    }

    // Nothing is read; the flag alone decides the outcome that the upgrade sees.
    bool load(std::string const&) override { return sCanLoad; }

    bool save(std::string const& fileName) override
    {
        // A refused save leaves the file untouched, which is why the old version can still be read
        // from it afterwards.
        if (sCanSave) {
            writeMaterials(fileName, Qv::QvVersion::QuorinVersion.getMajor(), Qv::QvVersion::QuorinVersion.getMinor());
        }
        return sCanSave;
    }

    // Static, so that the test can write an old file before any serializer is registered.
    static void writeMaterials(std::string const& fileName, int major, int minor)
    {
        QvPersistence::QvMagicTag tag(major, minor);
        tag.setFileType(QvPersistence::QvFile::eMaterial);
        std::ofstream stream(fileName, std::ios::binary);
        tag.save(stream);
    }

    // The test never holds the serializer instance, so it sets these flags on the class. They
    // outlast an instance and have to be set back to true after a failure case.
    static inline bool sCanLoad = true;
    static inline bool sCanSave = true;
};

TEST(QvObjectUpgradeTest, HasThePluginOfTheMaterialsRewriteTheirFiles)
{
    using namespace QvSim;
    using StoredContent::Tank;
    QvFactoryKey const tableKey{QvUuid(TypeUuids::kMaterialTable), "Dynamics", "Material Table", ""};
    QvFactoryKey const serializerKey{QvUuid(TypeUuids::kMaterialSerializer), "Internal", "MaterialSerializer", ""};
    // The serializer is deliberately not registered yet, as the first upgrade covers the case
    // without one.
    registerType<QvExtension, MaterialTable>(tableKey);
    TemporaryFolder folder;
    std::string const path = folder.directory().file("materials").toNativePath();
    MaterialSerializer::writeMaterials(path, 2018, 1);
    auto const object = StoredContent::make<Tank>("Tank");
    auto const table = QvExtensionFactory::create(tableKey);
    table->getParameter("Material table file").setValue(path);
    object->toObject()->add(table.get());

    // Yields the entry only if it is the sole one and names the materials file. Otherwise a
    // default entry is returned, so an empty result is never indexed.
    auto const upgrade = [&] {
        QvObjectUpgrade::Files const files = QvObjectUpgrade::upgradeObject(object->toObject());
        return files.size() == 1 && files[0].fileName == path ? files[0] : QvObjectUpgrade::ObjectFileInfo();
    };
    // No serializer is registered at this point, which gives the same message as one that fails to
    // load.
    EXPECT_EQ(upgrade().errorMessage, "Could not load file");
    registerType<QvExtension, MaterialSerializer>(serializerKey);
    MaterialSerializer::sCanLoad = false;
    EXPECT_EQ(upgrade().errorMessage, "Could not load file");
    MaterialSerializer::sCanLoad = true;
    MaterialSerializer::sCanSave = false;
    EXPECT_EQ(upgrade().errorMessage, "Unable to save file");
    // The failed save has not changed the version on disk, so the next upgrade still finds the
    // file outdated.
    EXPECT_EQ(QvPersistence::QvFile::GetFileInfo(path).majorVersion, 2018u);

    MaterialSerializer::sCanSave = true;
    QvObjectUpgrade::ObjectFileInfo const upgraded = upgrade();
    EXPECT_EQ(upgraded.errorMessage, "");
    EXPECT_EQ(upgraded.fileType, QvPersistence::QvFile::eMaterial);
    // The entry describes the file after the rewrite: its version went from 2018 to the current
    // one.
    EXPECT_EQ(upgraded.majorVersion, Qv::QvVersion::QuorinVersion.getMajor());
    EXPECT_TRUE(QvObjectUpgrade::upgradeObject(object->toObject()).empty());
    EXPECT_TRUE(QvObjectUpgrade::upgradeObject(path).empty());
}

TEST(QvObjectUpgradeTest, MakesSetupsInTheFormerFormatObjectFiles)
{
    TemporaryFolder folder;
    // The former format is plain JSON that states its version inside, here 2017.2, with no tag in
    // front.
    std::string const text = R"({"Version": [2017, 2], "ApplicationConfig": {"Name": "Harbour"}})";
    std::string const path = folder.write("setup.qvc", text).toNativePath();
    auto const upgraded = QvObjectUpgrade::upgradeObject(path);
    ASSERT_EQ(upgraded.size(), 1u);
    EXPECT_EQ(upgraded[0].errorMessage, "");
    // Type and flag are those of the new file, no longer those of the JSON text that was found.
    EXPECT_EQ(upgraded[0].fileType, QvPersistence::QvFile::eObject);
    EXPECT_FALSE(upgraded[0].isJSONSetup);
    QvSim::ApplicationConfigSerializer serializer;
    ASSERT_TRUE(serializer.load(path));
    EXPECT_EQ(serializer.getApplicationConfig()->getName(), "Harbour");
    EXPECT_TRUE(QvObjectUpgrade::upgradeObject(path).empty());

    // Other JSON files are not recognised.
    for (char const* const name : {"setup.json", "broken.qvc"}) {
        // The comparison yields 0 or 1 as the start of the substring. "setup.json" gets the whole
        // text under another extension, while "broken.qvc" has the right extension but loses the
        // opening brace and is no longer valid JSON.
        auto const files = QvObjectUpgrade::getFiles(folder.write(name, text.substr(name[0] == 'b')).toNativePath());
        EXPECT_EQ(files.at(0).errorMessage, "Could not load file, file type is not recognized") << name;
    }
}

} // namespace
