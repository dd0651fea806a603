// Scenes, and the definitions that they share, saved with different versions of a plug-in.
#include "StoredContent.h"
#include "TemporaryFolder.h"
#include "archives/QvArchive.h"
#include "connections/ConnectionContainerExtension.h"
#include "extensions/ImplementationAs.h"
#include "objects/QvVersioningRegistry.h"

#include <gtest/gtest.h>

namespace {

using namespace QvSim;
using QvContent::ConnectionContainerExtension;
using QvData::Container;
using QvData::Field;
using StoredContent::load;
using StoredContent::save;

// Gives a stored field its new name. A field that is not in the data is left alone, so this can be
// called for data that has the new name already.
void rename(Container& data, char const* part, char const* from, char const* to)
{
    QvData::FieldBase& field = data[part][from];
    if (field.isValid()) {
        field.setID(to);
    }
}

/// An interface whose input was called "rate" once.
template <int kVersion>
class Drive
{
public:
    explicit Drive(QvExtension* proxy)
        : pace(kVersion == 1 ? "rate" : "pace", 0.0, proxy->getInputContainer())
    {
        QvObject::setInstanceData(pace);
    }

    virtual ~Drive() = default;

    Field<double> pace;
};

class DriveVersions : public QvVersioningBase
{
public:
    void onLoadingPreviousVersion(QvExtension*, Container& data, int) override
    {
        rename(data, "Inputs", "rate", "pace");
    }
};

/// Version 1 has an output "speed". Version 2 calls it "rpm", and has another "speed".
template <int kVersion>
class Motor : public IObject, public Drive<kVersion>
{
public:
    explicit Motor(QvObject* proxy)
        : IObject(proxy, kVersion)
        , Drive<kVersion>(proxy)
        , rpm(kVersion == 1 ? "speed" : "rpm", 0.0, proxy->getOutputContainer())
    {
        // In version 1 the pointer stays null, and the one output called "speed" is rpm.
        if (kVersion > 1) {
            speed = std::make_unique<Field<double>>("speed", 0.0, proxy->getOutputContainer());
        }
    }

    ~Motor() override = default;

    bool isCompatible(QvExtension*) const override { return true; }

    void onLoading(Container& data, int version) override
    {
        // The check matters because version 2 has a "speed" of its own. Data of version 1 in
        // Motor<2> gives 1 < 2, and "speed" becomes "rpm"; with data of version 2 the check fails
        // and both outputs keep their names.
        if (version < kVersion) {
            rename(data, "Outputs", "speed", "rpm");
        }
    }

    // Tells where a stored connection leads now, as source and sink; null names no replacement for
    // that end. In Motor<2>, "Outputs.speed" from version 1 leads to rpm, while the same path from
    // version 2 means the new output and gives null. Without the version the two could not be told
    // apart.
    std::pair<QvData::FieldBase*, QvData::FieldBase*> onRestoringConnection(
        QvExtension* source, std::string const& path, int version, QvExtension*, std::string const&, int) override
    {
        bool const isRenamed = source == getProxy() && path == "Outputs.speed" && version < kVersion;
        return {isRenamed ? &rpm : nullptr, nullptr};
    }

    Field<double> rpm;
    std::unique_ptr<Field<double>> speed;
};

QvFactoryKey const kMotor{QvUuid("0a4c62a1-0d4b-4e54-8f3c-5b3a1e1f7b11"), "Test", "Motor", ""};

template <int kVersion>
void installVersion()
{
    QvVersioningRegistry::registerInterface<Drive<kVersion>, DriveVersions>("Drive", kVersion);
    registerType<QvObject, Motor<kVersion>>(kMotor);
}

/// Without a plug-in: version 0.
void install(int version)
{
    // What was registered goes first, since both versions use the same interface name and the same
    // key. Any number but 1 and 2 leaves neither registered.
    QvVersioningRegistry::unregisterInterface("Drive");
    if (QvExtensionFactory::isValid(kMotor)) {
        QvExtensionFactory::unregisterType(kMotor);
    }
    if (version == 1) {
        installVersion<1>();
    } else if (version == 2) {
        installVersion<2>();
    }
}

// Makes a motor of the version that install() has registered last, so one has to be installed
// before.
Qv::QvSmartPtr<QvExtension> makeMotor(char const* name)
{
    auto motor = QvExtensionFactory::create(kMotor);
    motor->setName(name);
    return motor;
}

/// The scene has one instance with a part, and inputs that show what its outputs are.
struct Scene
{
    // Relies on the order in which saveWithFirstVersion() adds the extensions: the instance at 0,
    // with the part as its first child, and the connections at 1. The plain pointers are of use
    // only while the object lives.
    explicit Scene(Qv::QvSmartPtr<QvObject> const& object)
        : object(object)
        , instance(object->getExtension(0))
        , part(instance->toObject()->getExtension(0))
    {
    }

    void connect(QvExtension* extension, char const* output, char const* input) const
    {
        connections().create(&extension->getOutput(output), &object->getInput(input), false);
    }

    ConnectionContainerExtension& connections() const
    {
        return *implementationAs<ConnectionContainerExtension>(object->getExtension(1));
    }

    /// What the input shows when the output has another value.
    double pass(QvExtension* extension, char const* output, char const* input) const
    {
        // One more than the input shows, so that a dead connection cannot pass for a live one.
        // From 0, a live connection gives 1 - 1 = 0 and a dead one 0 - 1 = -1.
        double const value = object->getInput(input).getValue<double>() + 1;
        extension->getOutput(output).setValue(value);
        return object->getInput(input).getValue<double>() - value;
    }

    Qv::QvSmartPtr<QvObject> object;
    QvExtension* instance;
    QvExtension* part;
};

void saveWithFirstVersion(std::string const& definitionPath, std::string const& path, int flags)
{
    install(1);
    auto const definition = makeMotor("Definition");
    definition->toObject()->add(makeMotor("Part").get());
    ASSERT_TRUE(save(definition, definitionPath, flags));
    Qv::QvSmartPtr<QvObject> const object(new QvObject);
    auto const instance = definition->toObject()->instantiate();
    // Under version 1 the input is still called "rate"; the test looks for this value under
    // "pace".
    instance->getInput("rate").setValue(17.0);
    object->add(instance.get());
    object->add(QvExtensionFactory::create(ConnectionContainerExtension::kFactoryKey).get());
    // Input "c" stays unconnected until version 2 brings the new "speed".
    for (char const* const input : {"a", "b", "c"}) {
        object->addInput(input, QvData::Types::kDoubleType, QvExtension::kLastIndex);
    }
    Scene const scene(object);
    scene.connect(scene.instance, "speed", "a");
    scene.connect(scene.part, "speed", "b");
    ASSERT_TRUE(save(object, path, flags));
}

void openAndSave(std::string const& path, int version, int flags)
{
    install(version);
    auto const object = load(path);
    ASSERT_TRUE(object);
    ASSERT_TRUE(save(object, path, flags));
}

class PluginVersionsTest : public testing::Test
{
protected:
    // Registered types outlast a test, so a later test of this fixture finds the connections
    // registered already.
    PluginVersionsTest()
    {
        if (!QvExtensionFactory::isValid(ConnectionContainerExtension::kFactoryKey)) {
            registerType<QvExtension, ConnectionContainerExtension>(ConnectionContainerExtension::kFactoryKey);
        }
    }

    ~PluginVersionsTest() override { install(0); }

    TemporaryFolder const m_folder;
    std::string const m_definitionPath = m_folder.directory().file("definition").toNativePath();
    std::string const m_path = m_folder.directory().file("scene").toNativePath();
};

} // namespace

// Scene and definition are saved separately and may differ in version. In the twelve rounds the
// definition may be at version 2 while the scene is still at 1, and a process without the plug-in
// may have rewritten the scene. "speed" in the scene must still mean what it did in version 1.
TEST_F(PluginVersionsTest, ASceneMeansTheVersionThatItWasSavedWith)
{
    for (int const flags : {0, int(QvPersistence::QvArchive::eXml), int(QvPersistence::QvArchive::eJson)}) {
        for (bool const isDefinitionUpgraded : {false, true}) {
            for (bool const isPassedOnWithoutPlugin : {false, true}) {
                SCOPED_TRACE(testing::Message() << flags << isDefinitionUpgraded << isPassedOnWithoutPlugin);
                saveWithFirstVersion(m_definitionPath, m_path, flags);
                if (isDefinitionUpgraded) {
                    openAndSave(m_definitionPath, 2, flags);
                }
                if (isPassedOnWithoutPlugin) {
                    openAndSave(m_path, 0, flags);
                }
                install(2);
                {
                    Scene const scene(load(m_path));
                    EXPECT_EQ(scene.instance->getInput("pace").getValue<double>(), 17.0);
                    EXPECT_EQ(scene.pass(scene.instance, "rpm", "a"), 0.0);
                    EXPECT_EQ(scene.pass(scene.part, "rpm", "b"), 0.0);
                    // This "speed" is the new output. Version 2 saves the file, so on the next
                    // load the path must not be turned into "rpm".
                    scene.connect(scene.part, "speed", "c");
                    ASSERT_TRUE(save(scene.object, m_path, flags));
                }
                Scene const scene(load(m_path));
                EXPECT_EQ(scene.pass(scene.instance, "rpm", "a"), 0.0);
                EXPECT_EQ(scene.pass(scene.part, "rpm", "b"), 0.0);
                EXPECT_EQ(scene.pass(scene.part, "speed", "c"), 0.0);
            }
        }
    }
}

TEST_F(PluginVersionsTest, AnEditedConnectionMeansTheVersionThatItWasEditedWith)
{
    for (int const version : {1, 0}) {
        SCOPED_TRACE(version);
        saveWithFirstVersion(m_definitionPath, m_path, 0);
        install(version);
        {
            Scene const scene(load(m_path));
            // The first record is the connection from the instance to "a". Its source changes to
            // the part, while the path stays the one that version 1 stored.
            auto& record = scene.connections().getConnections()[0];
            static_cast<Field<QvExtension*>&>(record["Source Extension"]) = scene.part;
            ASSERT_TRUE(save(scene.object, m_path));
        }
        // Upgrades the definition after the edit, and leaves version 2 installed for the load
        // below.
        openAndSave(m_definitionPath, 2, 0);
        Scene const scene(load(m_path));
        EXPECT_EQ(scene.pass(scene.part, "rpm", "a"), 0.0);
    }
}
