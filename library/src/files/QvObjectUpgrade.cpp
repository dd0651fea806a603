#include "files/QvObjectUpgrade.h"

#include "QvData/FieldBase.h"
#include "QvPlatform/File.h"
#include "QvPlatform/QvVersion.h"
#include "extensions/QvExtensionFactory.h"
#include "extensions/QvSmartInterface.h"
#include "extensions/TypeUuids.h"
#include "files/ApplicationConfigSerializer.h"
#include "files/ILoadSave.h"
#include "files/QvObjectSerializer.h"
#include "objects/ExtensionTree.h"

#include <exception>
#include <set>

namespace QvSim {

using ObjectFileInfo = QvObjectUpgrade::ObjectFileInfo;
using QvPersistence::QvFile;

namespace {

QvFactoryKey const kMaterialTableKey{
    QvUuid(TypeUuids::kMaterialTable), "Dynamics", "Material Table", "QvDynamicsPlugin"};
QvFactoryKey const kMaterialSerializerKey{
    QvUuid(TypeUuids::kMaterialSerializer), "Internal", "MaterialSerializer", "QvDynamicsPlugin"};

Qv::QvID const kMaterialTableFileID("Material table file");

constexpr char kSetupEnding[] = ".qvc";
constexpr char kUnableToLoad[] = "Could not load file";
constexpr char kUnableToSave[] = "Unable to save file";

ObjectFileInfo makeRecord(std::string const& fileName, QvFile::Info const& info)
{
    ObjectFileInfo record;
    record.fileName = fileName;
    record.fileType = info.type;
    record.majorVersion = static_cast<int>(info.majorVersion);
    record.minorVersion = static_cast<int>(info.minorVersion);
    record.marketingName = info.marketingName;
    return record;
}

std::string checkVersion(std::string const& fileName, QvFile::Info const& info)
{
    return QvObjectUpgrade::validateVersion(info.majorVersion, info.minorVersion, fileName);
}

/// Only setups in their former format have no tag.
ObjectFileInfo _getQVCFileInfo(std::string const& fileName, QvFile::Info const& info)
{
    ObjectFileInfo record = makeRecord(fileName, info);
    ApplicationConfigSerializer serializer;
    bool const isCandidate = info.type == QvFile::eUnknown && QvPlatform::File(fileName).getExtension() == kSetupEnding;
    if (isCandidate && serializer.load(fileName)) {
        record.isJSONSetup = true;
        record.majorVersion = serializer.getVersion().getMajor();
        record.minorVersion = serializer.getVersion().getMinor();
    } else {
        record.errorMessage = "Could not load file, file type is not recognized";
    }
    return record;
}

ObjectFileInfo _getFileInfo(std::string const& fileName)
{
    QvFile::Info const info = QvFile::GetFileInfo(fileName);
    if (info.type == QvFile::eUnknown) {
        return _getQVCFileInfo(fileName, info);
    }
    ObjectFileInfo record = makeRecord(fileName, info);
    record.errorMessage = checkVersion(fileName, info);
    return record;
}

void _collectFiles(QvExtension* extension, std::set<std::string>& fileNames)
{
    QvObject const* const object = extension->toObject();
    if (object && !object->getDefinitionFileName().empty()) {
        fileNames.insert(object->getDefinitionFileName().c_str());
    }
    if (extension->getCreationKey() == kMaterialTableKey) {
        QvData::FieldBase const& field = extension->getParameter(kMaterialTableFileID);
        std::string const fileName = field.isValid() ? field.getValue<Qv::QvString<512>>().c_str() : "";
        if (!fileName.empty()) {
            fileNames.insert(fileName);
        }
    }
}

void setCurrentVersion(ObjectFileInfo& record)
{
    record.majorVersion = Qv::QvVersion::QuorinVersion.getMajor();
    record.minorVersion = Qv::QvVersion::QuorinVersion.getMinor();
}

bool isCurrentVersion(ObjectFileInfo const& record)
{
    return record.majorVersion == Qv::QvVersion::QuorinVersion.getMajor() &&
           record.minorVersion == Qv::QvVersion::QuorinVersion.getMinor();
}

void _upgradeObject(ObjectFileInfo& record)
{
    QvObjectSerializer serializer;
    if (!serializer.load(record.fileName, 0)) {
        record.errorMessage = kUnableToLoad;
    } else if (!serializer.save(record.fileName, 0)) {
        record.errorMessage = kUnableToSave;
    } else {
        setCurrentVersion(record);
    }
}

void _upgradeMaterials(ObjectFileInfo& record)
{
    QvSmartInterface<QvPersistence::ILoadSave> const materials(QvExtensionFactory::create(kMaterialSerializerKey));
    if (!materials || !materials->load(record.fileName)) {
        record.errorMessage = kUnableToLoad;
    } else if (!materials->save(record.fileName)) {
        record.errorMessage = kUnableToSave;
    } else {
        record.fileType = QvFile::GetFileType(record.fileName);
        setCurrentVersion(record);
    }
}

void _upgradeJSONSetup(ObjectFileInfo& record)
{
    ApplicationConfigSerializer setup;
    if (!setup.load(record.fileName)) {
        record.errorMessage = kUnableToLoad;
    } else if (!setup.save(record.fileName)) {
        record.errorMessage = kUnableToSave;
    } else {
        record.fileType = QvFile::eObject;
        record.isJSONSetup = false;
        setCurrentVersion(record);
    }
}

void upgrade(ObjectFileInfo& record)
{
    if (record.isJSONSetup) {
        _upgradeJSONSetup(record);
        return;
    }
    switch (record.fileType) {
    case QvFile::eObject:
        _upgradeObject(record);
        break;
    case QvFile::eMaterial:
        _upgradeMaterials(record);
        break;
    default:
        record.errorMessage = "Unknown file type";
        break;
    }
}

} // namespace

QvObjectUpgrade::Files QvObjectUpgrade::getFiles(QvObject* object)
{
    std::set<std::string> fileNames;
    if (object) {
        visitExtensions(object, [&](QvExtension* extension) { _collectFiles(extension, fileNames); });
    }
    Files files;
    for (std::string const& fileName : fileNames) {
        files.push_back(_getFileInfo(fileName));
    }
    return files;
}

QvObjectUpgrade::Files QvObjectUpgrade::getFiles(std::string const& fileName)
{
    QvFile::Info const info = QvFile::GetFileInfo(fileName);
    if (info.type == QvFile::eObject) {
        QvObjectSerializer serializer;
        if (serializer.load(fileName, 0)) {
            return getFiles(serializer.getObject());
        }
        ObjectFileInfo record = makeRecord(fileName, {});
        record.errorMessage = "Could not load file, " + checkVersion(fileName, info);
        return {record};
    }
    if (info.type == QvFile::eMaterial) {
        return {_getFileInfo(fileName)};
    }
    return {_getQVCFileInfo(fileName, info)};
}

QvObjectUpgrade::Files QvObjectUpgrade::upgradeFiles(Files const& files)
{
    Files upgraded;
    for (ObjectFileInfo record : files) {
        if (record.errorMessage.empty()) {
            if (isCurrentVersion(record) && !record.isJSONSetup) {
                continue;
            }
            try {
                upgrade(record);
            } catch (std::exception const& error) {
                record.errorMessage = error.what();
            }
        }
        upgraded.push_back(record);
    }
    return upgraded;
}

QvObjectUpgrade::Files QvObjectUpgrade::upgradeFiles(std::vector<std::string> const& fileNames)
{
    Files files;
    for (std::string const& fileName : fileNames) {
        files.push_back(_getFileInfo(fileName));
    }
    return upgradeFiles(files);
}

QvObjectUpgrade::Files QvObjectUpgrade::upgradeObject(QvObject* object)
{
    return upgradeFiles(getFiles(object));
}

QvObjectUpgrade::Files QvObjectUpgrade::upgradeObject(std::string const& fileName)
{
    return upgradeFiles(getFiles(fileName));
}

} // namespace QvSim
