/*
 * Takes application setups through files and streams, in the current container format and in the
 * former JSON format. Most tests save or compose a document, load it with a fresh serializer and
 * compare the resulting setup, its references and the error message. The former format is
 * converted while it is read, so those tests check where each old entry ends up. Content whose
 * implementation cannot be created has to survive loading and saving, and damaged input has to
 * fail with a message.
 */
#include "files/ApplicationConfigSerializer.h"

#include "../application/SetupContent.h"
#include "../application/TestApplication.h"
#include "RecordedLog.h"
#include "files/QvFile.h"
#include "files/QvObjectSerializer.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <cstdio>
#include <fstream>
#include <sstream>
#include <stdexcept>

using namespace QvSim;
using namespace SetupContent;
using testing::HasSubstr;

namespace {

// The tests of this program share one folder, so each needs its own file names.
std::string pathOf(char const* name)
{
    return testing::TempDir() + name;
}

void write(std::string const& path, std::string const& text)
{
    // The temporary stream closes at the end of the statement, so the file is complete before
    // anyone loads it. Binary mode keeps the bytes as given.
    std::ofstream(path, std::ios::binary) << text;
}

std::string read(std::string const& path)
{
    std::ostringstream text;
    // An empty file sets the fail bit of the text stream, but the result is still an empty string.
    text << std::ifstream(path, std::ios::binary).rdbuf();
    return text.str();
}

bool loadText(ApplicationConfigSerializer& serializer, std::string const& text)
{
    std::istringstream stream(text);
    // The name is not opened; it only identifies the source, as in the warning about the
    // deprecated format.
    return serializer.load(stream, "old.qvc");
}

std::string record(std::string const& id, char const* name, char const* more = "")
{
    // The caller passes further members in more, and that text has to begin with its own comma,
    // because it is put directly behind the name and before the closing brace.
    return R"({"UUID": {"Id": ")" + id + R"("}, "Category": "Test", "Type": "Test", "QVP": "", "Name": ")" + name +
           "\"" + more + "}";
}

std::string record(QvFactoryKey const& key, char const* name, char const* more = "")
{
    return record(key.uuid.toString(), name, more);
}

bool hasWarning(RecordedLog const& log, char const* text)
{
    return std::any_of(log.messages().begin(), log.messages().end(), [&](RecordedLog::Message const& message) {
        return message.level == Qv::eLogWarn && message.text.find(text) != std::string::npos;
    });
}

} // namespace

TEST(ApplicationConfigSerializer, ReadsWhatItWrites)
{
    auto setup = makeSetup("Crane simulator");
    setup->m_simulationFrameRate = 50.0;
    setup->m_pluginDirectories.add() = Qv::QvString<512>("/opt/plugins/");
    setup->addModule(make<Engine>("engine"));
    setup->addExtension(make<Pointer>("pointer").get());
    setup->addSeat(makeSeat("left"));
    // The seat refers to a module that the setup already owns. After loading it must be the same
    // module again and not a second copy.
    setup->getSeats()[0]->addModule(setup->getModules()[0]);
    // A reference from one extension to another, which has to be resolved again when the file is
    // read.
    implementationAs<Pointer>(setup->getExtensions()[0].get())->target = setup->getModules()[0].getExtension();
    auto node = setup->createNode("visual");
    node->m_communicationModel = eCommunicationModel::kSlave;
    node->addModule(make<Graphics>("graphics"));

    std::string const path = pathOf("written.qvc");
    {
        ApplicationConfigSerializer serializer(setup);
        ASSERT_TRUE(serializer.save(path)) << serializer.getLastErrorMessage();
    }
    // What lives is not read again.
    setup = {};
    // This handle could keep the node alive by itself, so releasing the setup alone is not enough.
    node = {};
    ApplicationConfigSerializer serializer;
    ASSERT_TRUE(serializer.load(path)) << serializer.getLastErrorMessage();
    EXPECT_EQ(serializer.getLastErrorMessage(), "");
    auto const& read = serializer.getApplicationConfig();
    EXPECT_EQ(read->getName(), "Crane simulator");
    EXPECT_EQ(read->m_simulationFrameRate.getValue(), 50.0);
    EXPECT_EQ(read->m_pluginDirectories.size(), 1u);
    ASSERT_EQ(namesOf(read->getModules()), (Names{"engine"}));
    ASSERT_EQ(namesOf(read->getExtensions()), (Names{"pointer"}));
    ASSERT_EQ(namesOf(read->getSeats()), (Names{"left"}));
    ASSERT_EQ(namesOf(read->getNodes()), (Names{"visual"}));
    EXPECT_EQ(read->getSeats()[0]->m_modules.get(0), read->getModules()[0].get());
    EXPECT_EQ(implementationAs<Pointer>(read->getExtensions()[0].get())->target.getValue(),
        read->getModules()[0].getExtension());
    EXPECT_EQ(namesOf(read->getNodes()[0]->getModules()), (Names{"graphics"}));
    EXPECT_EQ(read->getNodes()[0]->m_communicationModel.getValue(), eCommunicationModel::kSlave);
    // The node was never given a rate of its own; it shows the 50 of its setup. The change to 40
    // below proves that the two are linked and that the value was not just copied on loading.
    EXPECT_EQ(read->getNodes()[0]->m_simulationFrameRate.getValue(), 50.0);
    read->m_simulationFrameRate = 40.0;
    EXPECT_EQ(read->getNodes()[0]->m_simulationFrameRate.getValue(), 40.0);
}

/// A module whose constructor fails where a licence is missing.
struct Licensed : ISimulatorModule
{
    static inline QvFactoryKey const kKey{QvUuid("3c5f0b7e-61d2-4b8a-9f07-2a9d54c1e901"), "Test", "Licensed", ""};

    explicit Licensed(QvSimulatorModule* proxy)
        : ISimulatorModule(proxy, 0)
        , gain("gain", 1.0, proxy->getParameterContainer())
    {
        // The parameter is already constructed when this throws, so the failure comes halfway
        // through building the module.
        if (!sIsPaid) {
            throw std::runtime_error("no licence");
        }
    }

    QvData::Field<double> gain;
    // Shared by all instances and switched by the test: true while writing, false for the first
    // reading, true again for the second.
    static inline bool sIsPaid = true;
};

/// As one whose plug-in is missing.
TEST(ApplicationConfigSerializer, KeepsContentWhoseConstructorFails)
{
    TestApplication application;
    std::string const path = pathOf("licensed.qvc");
    {
        auto const setup = makeSetup();
        setup->m_logConsole = false;
        setup->addModule(make<Licensed>("licensed"));
        implementationAs<Licensed>(setup->getModules()[0].getExtension())->gain = 5.0;
        // Follows the failing module, so that its presence after loading shows that one failure
        // does not end the reading of the list.
        setup->addModule(make<Sound>("sound"));
        ASSERT_TRUE(ApplicationConfigSerializer(setup).save(path));
    }
    // From here on the constructor throws, although the file holds a complete module with a gain
    // of 5.
    Licensed::sIsPaid = false;
    {
        RecordedLog const log;
        ApplicationConfigSerializer serializer;
        ASSERT_TRUE(serializer.load(path)) << serializer.getLastErrorMessage();
        // Loading succeeds as a whole. The reason for the missing implementation appears only in
        // the log, with the text of the exception in brackets.
        EXPECT_TRUE(std::ranges::any_of(log.messages(), [](auto const& message) {
            return message.level == Qv::eLogError && message.text.find("[no licence]") != std::string::npos;
        }));
        serializer.getApplicationConfig()->apply(application.get());
        // The setup can be applied although one module has no implementation, and the module
        // behind it still arrives as the last one.
        EXPECT_EQ(application->getModule(application->getModuleCount() - 1)->getName(), "sound");
        // Saves over the same file while the implementation is missing. The gain must pass through
        // as plain data, or the value checked at the end would be lost here.
        ASSERT_TRUE(serializer.save(path));
    }
    Licensed::sIsPaid = true;
    // The application was given this content and may still hold it. It has to let go before the
    // file is read again.
    application->_reset();
    ApplicationConfigSerializer serializer;
    ASSERT_TRUE(serializer.load(path));
    auto const* const module =
        implementationAs<Licensed>(serializer.getApplicationConfig()->getModules()[0].getExtension());
    ASSERT_TRUE(module);
    EXPECT_EQ(module->gain.getValue(), 5.0);
}

TEST(ApplicationConfigSerializer, ReadsFromWhereTheStreamStands)
{
    std::stringstream stream;
    stream << "before";
    ASSERT_TRUE(ApplicationConfigSerializer(makeSetup("inside")).save(stream, ""));
    // Skips the six characters of "before". Positions inside the document have to count from here
    // and not from the start of the stream.
    stream.seekg(6);
    ApplicationConfigSerializer serializer;
    EXPECT_TRUE(serializer.load(stream, "stream")) << serializer.getLastErrorMessage();
    EXPECT_EQ(serializer.getApplicationConfig()->getName(), "inside");

    // The same offset with the former format: telling the formats apart must not move the stream
    // to its beginning.
    stream.str(R"(before{"ApplicationConfig": {"Name": "old"}})");
    stream.seekg(6);
    EXPECT_TRUE(serializer.load(stream, "stream")) << serializer.getLastErrorMessage();
    EXPECT_EQ(serializer.getApplicationConfig()->getName(), "old");
    // A document that is shorter than any tag.
    EXPECT_TRUE(loadText(serializer, "{}"));
}

TEST(ApplicationConfigSerializer, SaysWhatIsWrong)
{
    make<Pointer>("registered");
    std::string const setup = pathOf("whole.qvc");
    ASSERT_TRUE(ApplicationConfigSerializer(makeSetup()).save(setup));
    std::string const other = pathOf("other.qvobject");
    // A valid file of the same family, but its content is an object and not a setup.
    ASSERT_TRUE(QvObjectSerializer(Qv::QvSmartPtr<QvObject>(new QvObject).get()).save(other, 0));
    std::string const nothingInside = pathOf("nothing inside.qvc");
    Qv::QvSmartPtr<QvPersistence::QvFile> const container(new QvPersistence::QvFile);
    // A container that is well formed and has nothing in it, so opening works and the search for a
    // setup fails.
    container->setFileType(QvPersistence::QvFile::eObject);
    ASSERT_TRUE(container->save(nothingInside, 0, ""));
    std::string const whole = read(setup);
    // Half of a valid file still starts correctly, so the damage shows up during loading and not
    // when the format is recognised.
    write(pathOf("cut.qvc"), whole.substr(0, whole.size() / 2));
    write(pathOf("empty.qvc"), "");
    write(pathOf("broken.qvc"), R"({"ApplicationConfig": {"Name": )");
    // Correct JSON with values of the wrong type. Loading rejects it, while the syntax check
    // further down accepts it; broken.qvc fails both.
    write(pathOf("wrong.qvc"), R"({"ApplicationConfig": {"Modules": 3, "Name": []}})");

    struct
    {
        std::string file;
        char const* message;
    } const cases[] = {{"", "ApplicationConfigSerializer: no filename was given for loading.\n"},
        {pathOf("missing.qvc"), "ApplicationConfigSerializer: cannot open '"},
        {pathOf("cut.qvc"), "An error occurred while loading"},
        {pathOf("empty.qvc"), "exception occured while loading the application config.\n"},
        {pathOf("broken.qvc"), "exception occured while loading the application config.\n"},
        {pathOf("wrong.qvc"), "exception occured while loading the application config.\n"}, {other, "holds no setup"},
        {nothingInside, "holds no setup"}};
    // A fresh serializer for each file, as one that already has a setup would stay valid after a
    // failed load.
    for (auto const& test : cases) {
        ApplicationConfigSerializer serializer;
        EXPECT_FALSE(serializer.load(test.file)) << test.file;
        EXPECT_FALSE(serializer.isValid()) << test.file;
        EXPECT_THAT(serializer.getLastErrorMessage(), HasSubstr(test.message)) << test.file;
    }

    // A serializer keeps its setup when the next file is damaged, but reports the error.
    ApplicationConfigSerializer serializer;
    ASSERT_TRUE(serializer.load(setup));
    EXPECT_FALSE(serializer.load(pathOf("cut.qvc")));
    EXPECT_TRUE(serializer.isValid());
    std::string const message = serializer.getLastErrorMessage();
    std::istringstream failed;
    // A stream that has failed before the call makes load return false without a new message, so
    // the one from cut.qvc stays.
    failed.setstate(std::ios::failbit);
    EXPECT_FALSE(serializer.load(failed, "failed"));
    EXPECT_EQ(serializer.getLastErrorMessage(), message);

    ApplicationConfigSerializer nothing;
    // A missing setup is reported even though the file name is fine; the next check has a setup
    // and lacks the name.
    EXPECT_FALSE(nothing.save(pathOf("nothing.qvc")));
    EXPECT_EQ(nothing.getLastErrorMessage(), "ApplicationConfigSerializer: no config to save!\n");
    EXPECT_FALSE(serializer.save(""));
    EXPECT_EQ(serializer.getLastErrorMessage(), "ApplicationConfigSerializer: no filename was given for saving.\n");

    std::string error;
    EXPECT_TRUE(ApplicationConfigSerializer::validateSyntax(pathOf("wrong.qvc"), &error));
    EXPECT_FALSE(ApplicationConfigSerializer::validateSyntax(pathOf("broken.qvc"), &error));
    EXPECT_THAT(error, testing::StartsWith("ApplicationConfigSerializer: "));
    // The earlier error text is replaced and not extended. This message has no line break at its
    // end, unlike the one that load reports for the same mistake.
    EXPECT_FALSE(ApplicationConfigSerializer::validateSyntax("", &error));
    EXPECT_EQ(error, "ApplicationConfigSerializer: no filename was given for loading.");
}

TEST(ApplicationConfigSerializer, ReadsSetupsInTheFormerFormat)
{
    make<Sound>("registered");
    make<Pointer>("registered");
    // One document with the special cases of the former format: a module that turns into a
    // setting, one that vanishes, one of unknown type, a reference by path, a node whose name
    // contains a dot, and a seat that lists its modules by name.
    std::string const text =
        R"({"Version": [2017, 1, 5], "ApplicationConfig": {"Name": "Harbour",
        "Parameters": {"SimulationFrameRate": 25, "IsFreeRunningSimulation": true, "LogFile": "/tmp/harbour",
            "ProfilerEnabledCategories": ["Modules", "Network"], "Remote Access": {"Enable": true}},
        "Modules": [)" +
        record(Sound::kKey, "sound", R"(, "Version": 0, "Parameters": {"Gain": 2.5})") + "," +
        record("17347254-D522-48B0-965B-CB39693BDB73", "key frames",
            R"(, "Parameters": {"Global Key Frame Lists Path": {"QvFilename": "/tmp/lists"}})") +
        "," + record("55425c73-43d9-5a99-a68b-3005a35cd11c", "slave") + "," +
        record("77777777-0000-0000-0000-000000000000", "lost", R"(, "Parameters": {"Size": 3})") +
        R"(], "Extensions": [)" +
        record(Pointer::kKey, "pointer",
            R"(, "Inputs": {"Target": {"QvExtension": {"Path": "base:///QvObject/bridge.left"}}})") +
        R"(], "Nodes": [{"Name": "bridge.left", "Seats": [{"Name": "never read"}],
            "Modules": [)" +
        record(Sound::kKey, "sound") +
        R"(]}],
        "Seats": [{"Name": "pilot", "Modules": ["sound", "bridge.left.sound", "horn"], "ApplyFirstRole": true,
            "PreferredRoles": ["Harbour.Pilot"]}]}})";
    // Has to exist before loading, as both warnings are written during the conversion.
    RecordedLog const log;
    ApplicationConfigSerializer serializer;
    ASSERT_TRUE(loadText(serializer, text)) << serializer.getLastErrorMessage();
    EXPECT_TRUE(hasWarning(log, "json format for old.qvc is deprecated."));
    EXPECT_TRUE(hasWarning(log, "cannot find module 'horn. for seat 'pilot'."));
    EXPECT_EQ(serializer.getVersion().getMajor(), 2017);
    EXPECT_EQ(serializer.getVersion().getMinor(), 1);

    ApplicationConfig& setup = *serializer.getApplicationConfig();
    EXPECT_EQ(setup.getName(), "Harbour");
    EXPECT_EQ(setup.m_simulationFrameRate.getValue(), 25.0);
    // The former format had a flag for free running. True becomes a synchronization mode of off;
    // without the flag the mode is kSWAndVSync, as a later test shows.
    EXPECT_EQ(setup.m_synchronizationMode.getValue(), eSynchronizationMode::kSyncOff);
    EXPECT_EQ(setup.m_applicationMode.getValue(), eApplicationMode::kSimulating);
    EXPECT_EQ(setup.m_logFile.getValue(), "/tmp/harbour");
    EXPECT_EQ(setup.m_profilerEnabledCategories.size(), 2u);
    EXPECT_TRUE(setup.m_remoteAccess.m_enable.getValue());
    // Comes from the parameter of the "key frames" module, which the conversion turns into a
    // setting of the setup.
    EXPECT_STREQ(setup.m_globalKeyFrameListsPath.getValue().c_str(), "/tmp/lists");

    // Four modules were listed. "key frames" and "slave" are no longer modules after the
    // conversion, which leaves "sound" and the unknown "lost".
    ASSERT_EQ(namesOf(setup.getModules()), (Names{"sound", "lost"}));
    EXPECT_EQ(implementationAs<Sound>(setup.getModules()[0].getExtension())->gain.getValue(), 2.5);
    // A module whose plug-in is missing keeps what the file says of it.
    QvExtension const& lost = *setup.getModules()[1].getExtension();
    EXPECT_FALSE(lost.hasImplementation());
    EXPECT_EQ(lost.getParameter("Size").toInteger(), 3);
    EXPECT_EQ(namesOf(setup.getExtensions()), (Names{"pointer"}));
    ASSERT_EQ(namesOf(setup.getNodes()), (Names{"bridge.left"}));
    // The path in the document ends in "bridge.left", and the reference must lead to the node of
    // that name.
    EXPECT_EQ(implementationAs<Pointer>(setup.getExtensions()[0].get())->target.getValue(),
        setup.getNodes()[0].getExtension());
    // The node had no "key frames" module of its own, and the path of the setup is not passed on
    // to it.
    EXPECT_TRUE(setup.getNodes()[0]->m_globalKeyFrameListsPath.getValue().empty());
    // Seats are taken from the setup only; the one listed inside the node is skipped.
    EXPECT_TRUE(setup.getNodes()[0]->getSeats().empty());

    ASSERT_EQ(namesOf(setup.getSeats()), (Names{"pilot"}));
    QvSeat const& pilot = *setup.getSeats()[0];
    EXPECT_TRUE(pilot.m_applyFirstRole.getValue());
    EXPECT_EQ(pilot.m_preferredRoles[0].getValue(), "Harbour.Pilot");
    // Three names were given, but "horn" matches no module. It is left out with a warning and
    // takes no empty place in the list.
    ASSERT_EQ(pilot.m_modules.size(), 2u);
    EXPECT_EQ(pilot.m_modules.get(0), setup.getModules()[0].get());
    // The name "bridge.left.sound" has two dots. It means the module "sound" of the node
    // "bridge.left", so splitting at the first dot would look for a node called "bridge".
    EXPECT_EQ(pilot.m_modules.get(1), setup.getNodes()[0]->getModules()[0].get());

    // The same document names the same content.
    ApplicationConfigSerializer again;
    ASSERT_TRUE(loadText(again, text));
    ApplicationConfig const& copy = *again.getApplicationConfig();
    // Identifiers are derived from the document and not drawn at random. References from other
    // files therefore still fit after the setup has been converted once more.
    EXPECT_EQ(copy.getProxy()->getContentID(), setup.getProxy()->getContentID());
    EXPECT_EQ(copy.getNodes()[0]->getModules()[0].getExtension()->getContentID(),
        setup.getNodes()[0]->getModules()[0].getExtension()->getContentID());
}

/// A module that complains about each gain.
struct Touchy : Module<3>
{
    static inline QvFactoryKey const kKey{QvUuid("3c5f0b7e-61d2-4b8a-9f07-2a9d54c1e8f9"), "Test", "Touchy", ""};

    explicit Touchy(QvSimulatorModule* proxy)
        : Module(proxy)
    {
        // Fails as soon as the gain changes, which happens while the parameters of the document
        // are read.
        gain.addObserver([](double) { throw std::runtime_error("too loud"); });
    }

    ~Touchy() override = default;

    // Receives the private data of the record as a stream; volume stays 0 if this is not called.
    void onLoaded(std::istream& stream, int) override { stream >> volume; }

    int volume = 0;
};

TEST(ApplicationConfigSerializer, ReadsTheFormerFormatAlthoughAnObserverFails)
{
    // The document creates the module by its key, so the type has to be known before loading. An
    // unregistered type would load without an implementation.
    registerType<QvSimulatorModule, Touchy>(Touchy::kKey);
    ApplicationConfigSerializer serializer;
    ASSERT_TRUE(loadText(serializer,
        R"({"Version": [2017], "ApplicationConfig": {"Modules": [)" +
            record(Touchy::kKey, "touchy", R"(, "Parameters": {"Gain": 2}, "PrivateData": "Nw==")") + "]}}"))
        << serializer.getLastErrorMessage();
    auto const modules = serializer.getApplicationConfig()->getModules();
    ASSERT_EQ(modules.size(), 1u);
    // The private data arrived although the observer of the gain threw, so the exception did not
    // cut the reading of the module short.
    EXPECT_EQ(implementationAs<Touchy>(modules[0].getExtension())->volume, 7);
}

TEST(ApplicationConfigSerializer, NeedsNothingOfTheFormerFormat)
{
    ApplicationConfigSerializer serializer;
    // There is no "ApplicationConfig" member at all, and loading still gives a usable setup with
    // defaults.
    ASSERT_TRUE(loadText(serializer, R"({"Version": [2017]})")) << serializer.getLastErrorMessage();
    // Without that member the version in the document is not taken over, so 2017 does not appear
    // here.
    EXPECT_EQ(serializer.getVersion().getMajor(), 0);
    ApplicationConfig const& setup = *serializer.getApplicationConfig();
    EXPECT_EQ(setup.m_applicationMode.getValue(), eApplicationMode::kSimulating);
    EXPECT_EQ(setup.m_synchronizationMode.getValue(), eSynchronizationMode::kSWAndVSync);
    EXPECT_TRUE(setup.getModules().empty());
}

TEST(ApplicationConfigSerializer, InstancesFindTheirSetupInTheFormerFormat)
{
    std::string const setup = pathOf("former.qvc");
    std::string const project = pathOf("project");
    write(setup, R"({"ApplicationConfig": {"Name": "Harbour", "Nodes": [{"Name": "visual"}],
        "Parameters": {"SimulationFrameRate": 25, "IsFreeRunningSimulation": true}}})");
    {
        ApplicationConfigSerializer serializer;
        ASSERT_TRUE(serializer.load(setup));
        Qv::QvSmartPtr<QvObject> const object(new QvObject);
        // The project holds an instance of the setup, and its definition stays in former.qvc. The
        // serializer and the object end with this block, so the next one has to find the setup
        // through its file.
        object->add(serializer.getApplicationConfig().getObject()->instantiate().get());
        ASSERT_TRUE(QvObjectSerializer(object.get()).save(project, 0));
    }
    {
        QvObjectSerializer serializer;
        ASSERT_TRUE(serializer.load(project, 0));
        ApplicationConfig::Handle const instance(serializer.getObject()->getExtension(0));
        // Loading can succeed with errors noted at the extension, so the return value alone would
        // not show that the definition was found.
        EXPECT_EQ(instance.getObject()->getAllErrors(true), "");
        EXPECT_TRUE(instance.getObject()->getDefinition().getExtension());
        // The project was written from a converted setup, and the instance has to receive the
        // converted values again: the rate of 25 and, from the free running flag, synchronization
        // off.
        EXPECT_EQ(instance->m_simulationFrameRate.getValue(), 25.0);
        EXPECT_EQ(instance->m_synchronizationMode.getValue(), eSynchronizationMode::kSyncOff);
        instance->m_simulationFrameRate = 50.0;
        // A change at the instance reaches the instance's own node, so the link between the two
        // survives both the conversion and the instantiation.
        EXPECT_EQ(instance->getNode("visual")->m_simulationFrameRate.getValue(), 50.0);
    }
    std::remove(setup.c_str());
    QvObjectSerializer serializer;
    // The project still loads when its setup file is gone. The failure is attached to the instance
    // as its first error, which names the file.
    ASSERT_TRUE(serializer.load(project, 0));
    EXPECT_THAT(serializer.getObject()->getExtension(0)->getError(0), HasSubstr("former.qvc failed."));
}
