// Setups in their former format: a JSON document with a record for every extension.

#include "Qv/QvID.h"
#include "QvData/WholeWork.h"
#include "QvPlatform/Log.h"
#include "QvPlatform/QvPluginManager.h"
#include "QvPlatform/StringUtils.h"
#include "application/QvSimulatorModule.h"
#include "archives/FileStackHelper.h"
#include "archives/PathUtilities.h"
#include "archives/json_iarchive.h"
#include "extensions/QvExtensionFactory.h"
#include "extensions/QvInputOutputContainer.h"
#include "extensions/TypeUuids.h"
#include "files/ApplicationConfigSerializer.h"
#include "files/QvFile.h"
#include "files/QvResourceManager.h"
#include "modules/KeyFrameModule.h"
#include "monitoring/ProcessMonitorModule.h"
#include "stations/QvSeat.h"

#include <algorithm>
#include <cstring>
#include <istream>
#include <memory>
#include <stdexcept>
#include <utility>
#include <vector>

namespace QvSim {

using boostQv::archive::json_iarchive;
using QvPersistence::QvFile;

namespace {

using Setup = ApplicationConfig::Handle;
using Module = ApplicationConfig::Module;
using Seat = ApplicationConfig::Seat;
using Names = std::vector<std::string>;

constexpr char kKeyFrameLists[] = "Global Key Frame Lists Path";
/// The priority at which whole objects are loaded.
constexpr int kLoadObjects = 1000;

QvUuid const kSlaveModule(TypeUuids::kSlave);
QvUuid const kSequenceModule("550EC70B-2724-48DE-B394-FCB997004F68");

/// False for modules that the application makes itself by now, although setups of this format list them.
bool isNotInternalModuleKey(QvUuid const& uuid)
{
    return uuid != kSlaveModule && uuid != kSequenceModule &&
           uuid != QvContent::KeyFrameModule::kInternalFactoryKey.uuid &&
           uuid != Monitoring::ProcessMonitorModule::kInternalFactoryKey.uuid;
}

Module findModule(Qv::QvArray<Module> const& modules, std::string const& name)
{
    auto const found =
        std::find_if(modules.begin(), modules.end(), [&](Module const& module) { return module->getName() == name; });
    return found == modules.end() ? Module() : *found;
}

/// The module of a node comes after the node's name and a dot. Each of the two names may have dots of its own.
Module findModule(ApplicationConfig const& setup, std::string const& name)
{
    // Each dot is tried as the border between the two names, from left to right, and the first
    // split that leads to a module wins. "Line.A.Cam" is sought as "A.Cam" in node "Line", then as
    // "Cam" in node "Line.A". Only when no split fits is the whole name looked up among the
    // modules of the setup itself.
    for (auto dot = name.find('.'); dot != std::string::npos; dot = name.find('.', dot + 1)) {
        // A dot at either end would leave an empty name for the node or the module.
        if (dot == 0 || dot + 1 == name.size()) {
            continue;
        }
        Setup const node = setup.getNode(name.substr(0, dot));
        if (Module const module = node ? findModule(node->getModules(), name.substr(dot + 1)) : Module()) {
            return module;
        }
    }
    return findModule(setup.getModules(), name);
}

// Runs as a post process of the file, because the names cannot be resolved earlier: while
// readSeat() runs, the seat has not been added to a setup, and the modules still wait in Content.
void addModules(Seat const& seat, Names const& names)
{
    auto const* const setup = implementationAs<ApplicationConfig>(seat.getExtension()->getOwner());
    // When the owner is no setup, the loop runs over an empty list and `setup` is not
    // dereferenced.
    for (std::string const& name : setup ? names : Names()) {
        if (Module const module = findModule(*setup, name)) {
            seat->addModule(module);
        } else {
            Qv::LogWarn("ApplicationConfigSerializer: cannot find module '%s. for seat '%s'.\n", name.c_str(),
                seat->getName().c_str());
        }
    }
}

/// Makes the extensions of one document. The extensions get their stored values when the whole document has been read.
class SetupReader
{
public:
    // Both must outlive the reader. The reader itself may go before the post processes run, since
    // these hold copies of what they need and no reference to it.
    SetupReader(json_iarchive& archive, QvFile& file)
        : m_archive(archive)
        , m_file(file)
    {
    }

    void readMainSetup(Setup const& setup);

private:
    using Fields = std::shared_ptr<Qv::QvInputOutputContainer>;

    /// An extension and what its record says of its fields.
    struct Record
    {
        Qv::QvSmartPtr<QvExtension> extension;
        Fields fields = std::make_shared<Qv::QvInputOutputContainer>(nullptr);
    };

    // Holds what the lists of a setup contain until the setup has its own name and id;
    // addContent() then hands it over. Nodes and seats stay empty for a node, because readNode()
    // does not read these lists.
    struct Content
    {
        std::vector<Record> modules;
        std::vector<Record> extensions;
        std::vector<Setup> nodes;
        std::vector<Seat> seats;
    };

    /// Leaves the value as it is when there is no such member.
    template <class T>
    void read(char const* name, T& value)
    {
        m_archive >> boost::serialization::make_nvp(name, value);
    }

    /// Calls the function for every element.
    template <class Read>
    void readList(char const* name, Read const& readElement);

    // Opens a record. Its name stays in m_names while the records inside it are read, so that
    // their ids include it, and has to be taken off again before the reader of the record returns.
    std::string beginRecord();
    /// Gives the extension its id, which is derived from the names of the open records.
    void endRecord(QvExtension& extension);

    void readFields(Qv::QvInputOutputContainer& fields);
    std::string readSettings(ApplicationConfig& setup);
    void readModulesAndExtensions(Content& content);
    static void addContent(ApplicationConfig& setup, Content const& content);
    Setup readNode();
    Seat readSeat();
    /// Node is what stands in for an extension that cannot be made.
    template <class Node>
    Record readExtension();
    QvFactoryKey readKey();
    void loadLater(Record const& record);

    json_iarchive& m_archive;
    QvFile& m_file;
    /// The names of the open records. Together they identify an extension of the document.
    Names m_names;
};

template <class Read>
void SetupReader::readList(char const* name, Read const& readElement)
{
    if (!m_archive.load_start(name)) {
        return;
    }
    unsigned int const count = m_archive.startArrayValue();
    for (unsigned int i = 0; i < count; ++i) {
        // Start and end must pair up for each element. A node or seat that cannot be made
        // therefore comes back as an empty handle, and the end is still reached.
        m_archive.startArrayValueItem();
        readElement();
        m_archive.endArrayValueItem();
    }
    m_archive.endArrayValue();
    m_archive.load_end(name);
}

std::string SetupReader::beginRecord()
{
    std::string name;
    read("Name", name);
    m_names.push_back(name);
    return name;
}

void SetupReader::endRecord(QvExtension& extension)
{
    // The names are joined from the outermost record inwards: module "Cam" in node "Left" of setup
    // "Main" gives "MainLeftCam". The record's own name is the last part, so it is popped only
    // after the id is made.
    std::string path;
    for (std::string const& name : m_names) {
        path += name;
    }
    QvContentID id = QvContentID::createFromUuid(QvUuid::createFromName(path));
    id.setFile(m_archive.getCurrentPath());
    extension._setContentID(id);
    m_names.pop_back();
}

void SetupReader::readFields(Qv::QvInputOutputContainer& fields)
{
    read("Inputs", fields.getInputs());
    read("Outputs", fields.getOutputs());
    read("Parameters", fields.getParameters());
}

// Setups

void SetupReader::readMainSetup(Setup const& setup)
{
    // This call opens the record of the setup, and endRecord() closes it below. All lists are read
    // in between, so that the ids of their elements include the name of the setup.
    std::string const name = readSettings(*setup);
    Content content;
    readModulesAndExtensions(content);
    readList("Nodes", [&] {
        if (Setup const node = readNode()) {
            content.nodes.push_back(node);
        }
    });
    readList("Seats", [&] { content.seats.push_back(readSeat()); });
    setup->setName(name);
    endRecord(*setup.getExtension());
    addContent(*setup, content);
}

Setup SetupReader::readNode()
{
    Setup const node(QvExtensionFactory::create(ApplicationConfig::kFactoryKey));
    // Checked before readSettings() opens the record, so this return leaves no name behind in
    // m_names.
    if (!node) {
        Qv::LogWarn("ApplicationConfigSerializer: a node of the setup cannot be made.\n");
        return {};
    }
    std::string const name = readSettings(*node);
    Content content;
    readModulesAndExtensions(content);
    node->setName(name);
    endRecord(*node.getExtension());
    addContent(*node, content);
    return node;
}

/// Answers the name of the setup.
std::string SetupReader::readSettings(ApplicationConfig& setup)
{
    std::string const name = beginRecord();
    Qv::QvInputOutputContainer fields(nullptr);
    readFields(fields);
    QvData::FieldBase const& isFreeRunning = fields.getParameters()["IsFreeRunningSimulation"];
    // True gives kSyncOff and false gives kSWAndVSync. A record without this parameter leaves the
    // mode that the setup was made with.
    if (isFreeRunning.isValid()) {
        setup.m_synchronizationMode =
            isFreeRunning.toBoolean() ? eSynchronizationMode::kSyncOff : eSynchronizationMode::kSWAndVSync;
    }
    QvExtension& extension = *setup.getProxy();
    // The folder lists below are read from the setup itself, so the stored fields have to be in it
    // first.
    extension.getInputContainer()->initializeFrom(fields.getInputs());
    extension.getOutputContainer()->initializeFrom(fields.getOutputs());
    extension.getParameterContainer()->initializeFrom(fields.getParameters());
    // The next records need plug-ins from these folders.
    for (auto const* const directory : setup.m_pluginDirectories.items()) {
        QvPluginSystem::QvPluginManager::instance().addPluginSearchDir(directory->getValue().c_str());
    }
    for (auto const* const directory : setup.m_resourcesDirectories.items()) {
        QvResourceManager::addResourceSearchDir(directory->getValue().c_str());
    }
    return name;
}

void SetupReader::readModulesAndExtensions(Content& content)
{
    // The type argument is what stands in for an extension that cannot be made. For modules it has
    // to be QvSimulatorModule, because ExtensionData tells modules by that type.
    readList("Modules", [&] { content.modules.push_back(readExtension<QvSimulatorModule>()); });
    readList("Extensions", [&] { content.extensions.push_back(readExtension<QvExtension>()); });
}

void SetupReader::addContent(ApplicationConfig& setup, Content const& content)
{
    for (Record const& record : content.extensions) {
        setup.addExtension(record.extension.get());
    }
    for (Record const& record : content.modules) {
        // Internal modules are sorted out here by the key that readExtension() gave their
        // placeholders. They are not added to the setup; only the path of a key frame module is
        // taken over.
        QvUuid const& type = record.extension->getCreationKey().uuid;
        if (isNotInternalModuleKey(type)) {
            setup.addModule(record.extension);
        } else if (type == QvContent::KeyFrameModule::kInternalFactoryKey.uuid) {
            QvData::FieldBase const& path = record.fields->getParameters()[kKeyFrameLists];
            if (path.isValid()) {
                setup.m_globalKeyFrameListsPath.copyValue(path);
            }
        }
    }
    for (Seat const& seat : content.seats) {
        setup.addSeat(seat);
    }
    for (Setup const& node : content.nodes) {
        // A node has been through addContent() itself by now, so its path may come from its own
        // key frame module. The last path that is not empty wins: with "a" in the main setup and
        // "b", "" and "c" in its nodes, the main setup ends up with "c".
        Qv::QvString<512> const path = node->m_globalKeyFrameListsPath.getValue();
        setup.addNode(node);
        if (!path.empty()) {
            setup.m_globalKeyFrameListsPath = path;
        }
    }
    // The main setup has this path for all nodes.
    for (Setup const& node : content.nodes) {
        node->m_globalKeyFrameListsPath = Qv::QvString<512>();
    }
}

// Modules and other extensions

QvFactoryKey SetupReader::readKey()
{
    QvFactoryKey key;
    // The id lies one level deeper than the other parts of the key, hence the nested start and
    // end.
    if (m_archive.load_start("UUID")) {
        std::string id;
        read("Id", id);
        key.uuid = QvUuid(id);
        m_archive.load_end("UUID");
    }
    read("Category", key.category);
    read("Type", key.type);
    read("QVP", key.pluginName);
    return key;
}

template <class Node>
SetupReader::Record SetupReader::readExtension()
{
    Record record;
    QvFactoryKey const key = readKey();
    std::string const name = beginRecord();
    int version = 0;
    std::string privateData;
    read("Version", version);
    readFields(*record.fields);
    read("PrivateData", privateData);

    // Internal modules are not created. They get a placeholder with their key, but neither stored
    // values nor a post process.
    bool const isContent = isNotInternalModuleKey(key.uuid);
    if (isContent) {
        record.extension = QvExtensionFactory::tryCreate(key);
    }
    if (!record.extension) {
        record.extension = new Node;
        record.extension->_setCreationKey(key);
    }
    if (isContent) {
        if (!record.extension->hasImplementation()) {
            record.extension->_setImplementationVersion(static_cast<std::uint32_t>(version));
        }
        if (!name.empty()) {
            record.extension->setName(name.c_str());
        }
        record.fields->getNameField() = name;
        record.extension->_setLoadedVersion(version);
        // ExtensionData takes this data back from an extension without an implementation, so that
        // it is not lost when the setup is saved.
        record.extension->_setInternalData(StringUtils::base64Decode(privateData));
        loadLater(record);
    }
    // Stands outside the condition, because beginRecord() has opened a record for internal modules
    // as well.
    endRecord(*record.extension);
    return record;
}

void SetupReader::loadLater(Record const& record)
{
    // The captured copy keeps the extension and its fields alive until readDocument() has the
    // callbacks processed. The caller's record is a local variable that is gone by then.
    m_file.addPostProcess(
        [record] {
            record.extension->_loadImplementation(record.fields.get());
            record.extension->_updateVersionInfo();
        },
        kLoadObjects);
}

// Seats

Seat SetupReader::readSeat()
{
    std::string const name = beginRecord();
    Names modules;
    bool appliesFirstRole = false;
    Names roles;
    read("Modules", modules);
    read("ApplyFirstRole", appliesFirstRole);
    read("PreferredRoles", roles);

    Seat const seat(QvExtensionFactory::create(QvSeat::kFactoryKey));
    if (!seat) {
        Qv::LogWarn("ApplicationConfigSerializer: seat '%s' cannot be made.\n", name.c_str());
        // This return does not reach endRecord(). A name left here would become part of the ids of
        // the seats that follow and of the setup itself.
        m_names.pop_back();
        return {};
    }
    seat->setName(name);
    seat->m_applyFirstRole = appliesFirstRole;
    for (std::string const& role : roles) {
        seat->m_preferredRoles.add() = role;
    }
    m_file.addPostProcess([seat, modules] { addModules(seat, modules); }, kLoadObjects);
    endRecord(*seat.getExtension());
    return seat;
}

/// JsonCpp takes any text that begins with a number or in quotes for JSON.
void refuseOtherJson(std::istream& stream)
{
    // peek() leaves the character in the stream, so the archive still gets the whole document
    // apart from leading blanks. The characters are those that begin an array, a string, a number,
    // true, false or null: "[1, 2]" is refused, while a document that begins with a brace passes.
    if (std::strchr("[\"-0123456789tfn", (stream >> std::ws).peek())) {
        throw std::runtime_error("The document is no object.");
    }
}

/// References inside the document may lead to these objects.
void registerReferencableObjects(ApplicationConfig const& setup, QvFile& file)
{
    for (Setup const& node : setup.getNodes()) {
        file.registerReferencableObject(node.getExtension());
    }
    for (auto const& extension : setup.getExtensions()) {
        file.registerReferencableObject(extension.get());
    }
}

Qv::QvVersion readVersion(json_iarchive& archive)
{
    std::vector<int> numbers;
    archive >> boost::serialization::make_nvp("Version", numbers);
    // Only the first two numbers count: [3, 1, 7] gives 3, 1, 0, 0. With fewer than two the
    // default version is used.
    return numbers.size() < 2 ? Qv::QvVersion() : Qv::QvVersion(numbers[0], numbers[1], 0, 0, "");
}

Setup readDocument(json_iarchive& archive, QvFile& file)
{
    Setup const setup(QvExtensionFactory::create(ApplicationConfig::kFactoryKey));
    if (!setup) {
        throw std::runtime_error("no plug-in provides setups");
    }
    setup->m_applicationMode = eApplicationMode::kSimulating;
    if (archive.load_start("ApplicationConfig")) {
        SetupReader(archive, file).readMainSetup(setup);
        archive.load_end("ApplicationConfig");
    }
    // The order matters. The post processes load the stored fields, whose references may lead to
    // the objects registered here, and they look up modules for the seats, which needs the setup
    // to be filled already.
    registerReferencableObjects(*setup, file);
    file.processCallbacks();
    return setup;
}

} // namespace

bool ApplicationConfigSerializer::_loadJSON(std::istream& stream, std::string const& fileName)
{
    m_lastErrorMessage.clear();
    // Made outside the try block, because its message is still needed after it.
    Qv::QvSmartPtr<QvFile> const file(new QvFile);
    try {
        refuseOtherJson(stream);
        json_iarchive archive(stream, 0);
        // endRecord() puts the current path of the archive into the ids, so it is set before the
        // first record is read.
        archive.setCurrentPath(makeFullPath(fileName));
        QvPersistence::FileStackHelper const inProgress(archive, file.get());
        m_version = readVersion(archive);
        QvData::WholeWork const work;
        m_setup = readDocument(archive, *file);
        m_setup.getObject()->_setDefinitionFileName(fileName);
        Qv::LogWarn(
            "ApplicationConfigSerializer: json format for %s is deprecated. Please use Quorin Toolkit Editor to "
            "upgrade your setup file to the latest version.",
            fileName.c_str());
    } catch (std::exception const& error) {
        m_setup = {};
        m_lastErrorMessage =
            std::string("ApplicationConfigSerializer: exception occured while loading the application config.\n") +
            error.what();
        Qv::LogWarn(
            "ApplicationConfigSerializer: exception occured (%s) while loading %s.", error.what(), fileName.c_str());
    }
    // The text of an exception takes precedence over that of the file. The file may also have a
    // message when nothing was thrown, so callers should go by the result, which comes from
    // isValid(), and not by an empty message.
    if (m_lastErrorMessage.empty()) {
        m_lastErrorMessage = file->getLastErrorMessage();
    }
    return isValid();
}

} // namespace QvSim
