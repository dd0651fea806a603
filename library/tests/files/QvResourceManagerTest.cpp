/*
 * Exercises groups of named resources and the manager that keeps such groups in step with files
 * and search directories. Groups are first tested alone, for unique names, merging, copying and
 * concurrent assignment. The manager's cases then save, load and remove resources and compare the
 * group in memory with the text on disk, also with two threads at work and with a process killed
 * in the middle of a save. The manager's state is static, so the fixture clears it around each
 * case.
 */
#include "files/QvResourceManager.h"

#include "QvData/Field.h"
#include "RecordedLog.h"
#include "TemporaryFolder.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/resource.h>

#include <csignal>
#include <fstream>
#include <iterator>
#include <thread>

namespace {

using namespace QvSim;
using testing::ElementsAre;
using testing::HasSubstr;

QvResource make(char const* name, double value, char const* type = "Engine")
{
    QvResource resource(type, name);
    resource.getResourceData().addField("power", QvData::Types::kDoubleType)->setValue(value);
    return resource;
}

// Keeps the order of the group, which the expectations compare along with the names.
std::vector<std::string> namesOf(QvResourceGroup const& group)
{
    std::vector<std::string> names;
    for (QvResource const* const resource : group.getAllResources()) {
        names.push_back(resource->getName());
    }
    return names;
}

// A missing resource gives -1, which no test uses as a power, so a failed lookup shows up as a
// wrong value and not as a crash.
double powerOf(QvResource const* resource)
{
    return resource ? resource->getResourceData()["power"].getValue<double>() : -1;
}

class QvResourceManagerTest : public testing::Test
{
protected:
    // The manager is shared by the whole process; without this, groups and directories of an
    // earlier test would still be there.
    QvResourceManagerTest() { QvResourceManager::clear(); }

    // Runs before the member m_folder is destroyed, so the manager is cleared while the files
    // still exist.
    ~QvResourceManagerTest() override { QvResourceManager::clear(); }

    std::string path(std::string const& name) const { return m_folder.directory().file(name).toNativePath(); }

    // Binary mode keeps the bytes as they are, since tests compare whole files. A file that cannot
    // be opened gives an empty text.
    static std::string readFile(std::string const& path)
    {
        std::ifstream stream(path, std::ios::binary);
        return {std::istreambuf_iterator<char>(stream), {}};
    }

    TemporaryFolder m_folder;
};

TEST(QvResourceGroup, HoldsOneResourceOfAName)
{
    QvResourceGroup group("Engines");
    EXPECT_TRUE(group.add(make("small", 1)));
    EXPECT_TRUE(group.add(make("large", 2)));
    // The name alone has to be unique: a Pump called small is refused because an Engine has that
    // name.
    EXPECT_FALSE(group.add(make("small", 3, "Pump")));
    QvResource const* const small = group.getResource("small");
    EXPECT_EQ(powerOf(small), 1);
    // A lookup with a type needs both to match, and small is still an Engine here.
    EXPECT_EQ(group.getResource("Pump", "small"), nullptr);

    // The returned pointer equals the one that was looked up before, although type and value are
    // new.
    EXPECT_EQ(group._replace(make("small", 3, "Pump")), small);
    EXPECT_EQ(powerOf(group.getResource("Pump", "small")), 3);
    // Only large is left, as small has become a Pump.
    EXPECT_EQ(group.getAllResources("Engine").size(), 1u);

    QvResourceGroup other("Others");
    other.add(make("new", 4));
    other.add(make("small", 5));
    // small exists in both groups: it keeps its first place and takes the value 5. new is
    // appended, and the group keeps its own name.
    group._merge(std::move(other));
    EXPECT_THAT(namesOf(group), ElementsAre("small", "large", "new"));
    EXPECT_EQ(powerOf(group.getResource("small")), 5);
    EXPECT_EQ(group.getName(), "Engines");

    // The copy has resources of its own, so removing large from it leaves three in the original.
    // remove is also given null and a pointer that belongs to the other group.
    QvResourceGroup copy(group);
    copy.remove(nullptr);
    copy.remove(group.getResource("large"));
    copy.remove(copy.getResource("large"));
    EXPECT_THAT(namesOf(copy), ElementsAre("small", "new"));
    EXPECT_THAT(namesOf(group), ElementsAre("small", "large", "new"));
}

TEST(QvResourceGroup, MayBeAssignedToEachOther)
{
    QvResourceGroup a("a"), b("b");
    a.add(make("x", 1));
    b.add(make("x", 1));
    // Each thread assigns in the opposite direction. If an assignment locked its target and then
    // its source, the two threads could wait for each other forever; many rounds make such an
    // overlap likely.
    auto const assign = [](QvResourceGroup& to, QvResourceGroup const& from) {
        for (int i = 0; i < 1000; ++i) {
            to = from;
        }
    };
    std::thread thread([&] { assign(a, b); });
    assign(b, a);
    thread.join();
    // Both groups hold just x, so the result does not depend on which thread comes last.
    EXPECT_THAT(namesOf(a), ElementsAre("x"));
}

TEST_F(QvResourceManagerTest, FindsTheFilesOfItsDirectories)
{
    auto const writeFile = [&](char const* name, QvResource const& resource) {
        m_folder.write(name);
        // Saving without a group name keeps the resource out of the manager's groups, so Engines
        // is still empty when the directories are added.
        ASSERT_TRUE(QvResourceManager::saveNoGroupname(resource, path(name)));
        std::string text = readFile(path(name));
        // The file has an empty group name, which is patched in the text. The searched text is 11
        // characters long, and replace throws if it is not found.
        text.replace(text.find("\"Name\" : \"\""), 11, "\"Name\" : \"Engines\"");
        m_folder.write(name, text);
    };
    writeFile("a/1.qvr", make("small", 1));
    writeFile("a/2.qvr", make("large", 2));
    writeFile("b/1.qvr", make("small", 3));
    // These three must add nothing: text that is no document, a document without content, and a
    // file with another extension.
    m_folder.write("b/2.qvr", "no document");
    m_folder.write("b/3.qvr", "{}");
    m_folder.write("b/4.txt", "no resource file");

    // Asking for an unknown group creates an empty one. The pointer stays valid while directories
    // come and go, as the end of this test checks.
    QvResourceGroup* const group = QvResourceManager::getResourceGroup("Engines");
    EXPECT_TRUE(group->empty());
    EXPECT_TRUE(QvResourceManager::addResourceSearchDir(path("a")));
    EXPECT_THAT(namesOf(*group), ElementsAre("small", "large"));
    EXPECT_EQ(group->getResource("small")->getSourceFilename(), path("a/1.qvr"));
    // The directory added last wins: small changes from 1 to 3 but keeps its place before large.
    EXPECT_TRUE(QvResourceManager::addResourceSearchDir(path("b")));
    EXPECT_THAT(namesOf(*group), ElementsAre("small", "large"));
    EXPECT_EQ(powerOf(group->getResource("small")), 3);
    // False says that the directory was known already. It is read again all the same, which sets
    // small back to 1.
    EXPECT_FALSE(QvResourceManager::addResourceSearchDir(path("a")));
    EXPECT_EQ(powerOf(group->getResource("small")), 1);

    // Recording begins after the broken files of b were read, so the single message expected below
    // is about the missing directory.
    RecordedLog const log(Qv::eLogWarn);
    EXPECT_TRUE(QvResourceManager::addResourceSearchDir(path("missing")));
    ASSERT_EQ(log.messages().size(), 1u);
    EXPECT_EQ(
        log.messages()[0].text, "QvResourceFileManager: resources directory does not exist : " + path("missing") + ".");
    EXPECT_TRUE(QvResourceManager::removeResourceSearchDir(path("b")));
    EXPECT_FALSE(QvResourceManager::removeResourceSearchDir(path("b")));
    auto const directories = QvResourceManager::getResourceSearchDirs();
    // What remains is the default directory, a, and the missing one, which was added in spite of
    // the warning.
    ASSERT_EQ(directories.size(), 3u);
    EXPECT_THAT(directories[0], testing::EndsWith("/resources/"));
    EXPECT_EQ(directories[2], path("missing"));

    QvResourceManager::resetResourceSearchDirs();
    EXPECT_EQ(QvResourceManager::getResourceSearchDirs().size(), 1u);
    EXPECT_EQ(QvResourceManager::getResourceGroup("Engines"), group);
    // Resetting the directories does not unload what was read from them.
    EXPECT_FALSE(group->empty());
}

TEST_F(QvResourceManagerTest, ResourcesComeBackAsTheyWere)
{
    QvResource resource = make("small", 1.5);
    QvData::Container& data = resource.getResourceData();
    data.addField("cylinders", QvData::Types::kIntegerType)->setValue(6);
    // The ampersand and the quotes have to survive any escaping in the file.
    data.addField("maker", QvData::Types::kStringType)->setValue(std::string("A & \"B\""));
    auto* const inner = static_cast<QvData::Container*>(data.addField("parts", QvData::Types::kContainerType));
    inner->addField("isNew", QvData::Types::kBooleanType)->setValue(true);
    ASSERT_TRUE(QvResourceManager::save(resource, "Engines", path("a.qvr")));
    // Saving into an existing file adds to it: both resources are found when it is loaded.
    ASSERT_TRUE(QvResourceManager::save(make("large", 2), "Engines", path("a.qvr")));

    QvResourceGroup group("Former name");
    group.add(make("former", 0));
    ASSERT_TRUE(QvResourceManager::load(path("a.qvr"), group));
    // Loading gives the group the name that is in the file, but keeps the resources that it
    // already had.
    EXPECT_EQ(group.getName(), "Engines");
    EXPECT_THAT(namesOf(group), ElementsAre("former", "small", "large"));
    // Even the resource that did not come from the file now has it as its source.
    EXPECT_EQ(group.getResource("former")->getSourceFilename(), path("a.qvr"));
    QvData::Container const& read = group.getResource("Engine", "small")->getResourceData();
    EXPECT_EQ(read["power"].getValue<double>(), 1.5);
    EXPECT_EQ(read["cylinders"].getValue<int>(), 6);
    EXPECT_EQ(read["cylinders"].getType(), QvData::Types::kIntegerType);
    EXPECT_EQ(read["maker"].toString(), "A & \"B\"");
    EXPECT_TRUE(static_cast<QvData::Container const&>(read["parts"])["isNew"].getValue<bool>());
}

TEST_F(QvResourceManagerTest, AFileHoldsOneGroup)
{
    ASSERT_TRUE(QvResourceManager::save(make("small", 1), "Engines", path("a.qvr")));
    QvResourceGroup* const engines = QvResourceManager::getResourceGroup("Engines");
    // A copy, so that the group's own resource changes only through the save.
    QvResource changed = *engines->getResource("small");
    changed.getResourceData()["power"].setValue(2.0);
    // With an empty path the resource goes back to the file it came from, which the copy still
    // knows.
    EXPECT_TRUE(QvResourceManager::save(changed, "Engines", ""));
    std::string const text = readFile(path("a.qvr"));

    // Runs a save that has to fail and returns the last message logged meanwhile, or an empty text
    // if there was none.
    auto const messageOf = [](auto save) {
        RecordedLog const log(Qv::eLogWarn);
        EXPECT_FALSE(save());
        return log.messages().empty() ? std::string() : log.messages().back().text;
    };
    EXPECT_EQ(messageOf([&] { return QvResourceManager::save(changed, "Pumps", path("a.qvr")); }),
        "QvResourceManager::save: Can't save resource small of group Pumps into a file that already contains a "
        "different group Engines. filename is " +
            path("a.qvr") + "\n");
    EXPECT_EQ(messageOf([&] { return QvResourceManager::save(make("x", 1), "Engines", ""); }),
        "QvResourceManager: cannot update resource x of type Engine which is not associated to a filename.\n");
    // changed does know its file, but this method does not fall back on it as save does.
    EXPECT_EQ(messageOf([&] { return QvResourceManager::saveNoGroupname(changed, ""); }),
        "QvResourceManager: cannot save resource small. Specified filename is empty.\n");
    // None of the three refused saves has touched the file.
    EXPECT_EQ(readFile(path("a.qvr")), text);
    EXPECT_TRUE(QvResourceManager::getResourceGroup("Pumps")->empty());

    EXPECT_FALSE(QvResourceManager::remove("unknown", path("a.qvr")));
    // The file gets large while the group in memory does not. Hence removing it through the group
    // fails, and removing it by name from the file works.
    EXPECT_TRUE(QvResourceManager::saveNoGroupname(make("large", 3), path("a.qvr")));
    EXPECT_FALSE(QvResourceManager::remove(make("large", 3), "Engines"));
    EXPECT_TRUE(QvResourceManager::remove("large", path("a.qvr")));
    EXPECT_EQ(readFile(path("a.qvr")), text);
    // This way removes the resource from the group and from its file.
    EXPECT_TRUE(QvResourceManager::remove(changed, "Engines"));
    EXPECT_TRUE(engines->empty());
    EXPECT_THAT(readFile(path("a.qvr")), testing::Not(HasSubstr("small")));
}

TEST_F(QvResourceManagerTest, ThreadsSaveIntoOneFile)
{
    // Each save has to keep what the file already holds. Were two saves to overlap unguarded, one
    // could overwrite the resource that the other had just added.
    auto const saveMany = [&](std::string const& name) {
        for (int i = 0; i < 20; ++i) {
            EXPECT_TRUE(QvResourceManager::save(make((name + std::to_string(i)).c_str(), i), "Engines", path("a.qvr")));
        }
    };
    std::thread thread([&] { saveMany("a"); });
    saveMany("b");
    thread.join();
    QvResourceGroup group;
    ASSERT_TRUE(QvResourceManager::load(path("a.qvr"), group));
    // Twenty names from each thread, a0 to a19 and b0 to b19, make 40 both in the file and in
    // memory.
    EXPECT_EQ(group.getAllResources().size(), 40u);
    EXPECT_EQ(QvResourceManager::getResourceGroup("Engines")->getAllResources().size(), 40u);
}

TEST_F(QvResourceManagerTest, AResourceMayBeLoadedAgainWhileItIsRemoved)
{
    ASSERT_TRUE(QvResourceManager::save(make("small", 1), "Engines", path("a.qvr")));
    std::thread thread([&] {
        for (int i = 0; i < 200; ++i) {
            // Loading must succeed at any moment, also between the removal and the next save, so
            // the file must never be missing or half written.
            EXPECT_TRUE(QvResourceManager::load(path("a.qvr")));
        }
    });
    for (int i = 0; i < 100; ++i) {
        // The result is not checked; what counts is the state after the save that follows.
        QvResourceManager::remove(make("small", 1), "Engines");
        EXPECT_TRUE(QvResourceManager::save(make("small", 1), "Engines", path("a.qvr")));
    }
    thread.join();
    // The last change to the file is a save, so one resource is left however the threads
    // interleave.
    EXPECT_EQ(QvResourceManager::getResourceGroup("Engines")->getAllResources().size(), 1u);
}

TEST_F(QvResourceManagerTest, AProcessThatDiesWhileItSavesLosesNothing)
{
    ASSERT_TRUE(QvResourceManager::save(make("small", 1), "Engines", path("a.qvr")));
    std::string const text = readFile(path("a.qvr"));
    auto const dieWhileSaving = [&] {
        // The limit is ten bytes above the present size. Adding a second resource needs more, so
        // the system ends the process with SIGXFSZ during the write.
        rlimit const limit{text.size() + 10, RLIM_INFINITY};
        ::setrlimit(RLIMIT_FSIZE, &limit);
        QvResourceManager::save(make("large", 2), "Engines", path("a.qvr"));
    };
    // The death test runs the lambda in a child process, so the limit does not apply to the saves
    // of this one.
    EXPECT_EXIT(dieWhileSaving(), testing::KilledBySignal(SIGXFSZ), "");
    // The old content is intact, which rules out writing the new content straight over it.
    EXPECT_EQ(readFile(path("a.qvr")), text);
    // Whatever the killed process left behind must not block the next save.
    EXPECT_TRUE(QvResourceManager::save(make("large", 2), "Engines", path("a.qvr")));
}

} // namespace
