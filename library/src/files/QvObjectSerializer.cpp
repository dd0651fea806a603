#include "files/QvObjectSerializer.h"

#include "Qv/QvEnumTable.h"
#include "QvPlatform/Log.h"
#include "QvPlatform/Mutex.h"
#include "archives/PathUtilities.h"
#include "extensions/ImplementationAs.h"
#include "extensions/LastReferences.h"
#include "files/FirstSection.h"
#include "files/QvObjectSection.h"
#include "objects/DerivedIDs.h"
#include "objects/ExtensionTree.h"
#include "objects/IObject.h"
#include "objects/QvContentRegistry.h"

#include <map>
#include <mutex>
#include <utility>

namespace QvSim {

using QvPersistence::QvFile;

namespace {

/// Which object was last read from a file or written to it. Keeps only the ids, so that an object that has been
/// destroyed is read again. Several threads may load and save at once.
class LoadedFiles
{
public:
    /// Null when the file has not been used, or held no object when it was last read.
    QvContentID find(std::string const& path) const
    {
        std::lock_guard const lock(m_mutex);
        auto const entry = m_objects.find(path);
        return entry != m_objects.end() ? entry->second : QvContentID();
    }

    void set(std::string const& path, QvContentID const& object)
    {
        std::lock_guard const lock(m_mutex);
        m_objects[path] = object;
    }

    void forget(std::string const& path)
    {
        std::lock_guard const lock(m_mutex);
        m_objects.erase(path);
    }

private:
    std::map<std::string, QvContentID> m_objects;
    mutable QvPlatform::Mutex m_mutex;
};

LoadedFiles& gLoadedFiles()
{
    static auto& files = *new LoadedFiles;
    return files;
}

/// The object in memory that belongs to the file; null when there is none, or when nobody has it any more.
QvObject* findLoadedObject(std::string const& path)
{
    dropLeftReferences();
    QvContentID const id = gLoadedFiles().find(path);
    QvExtension* const extension = id.isNull() ? nullptr : QvContentRegistry::getExtension(id);
    return extension ? extension->toObject() : nullptr;
}

/// True for an object that was read although somebody still has the former one with its id. Until that has gone, no
/// pointer tells them apart.
bool isTwinInMemory(QvContentID const& id, QvObject const& object)
{
    QvExtension const* const holder = QvContentRegistry::getExtension(id);
    return holder && holder != &object;
}

/// The ids inside an instance are derived from that of the instance. To be stored alone, a part of it needs other ids,
/// which only a copy may have. Null for other objects.
Qv::QvSmartPtr<QvExtension> copyFromInstance(QvObject const& object)
{
    bool const isInInstance = getFileOwner(object) && !object.getContentID().getAncestors().empty();
    return isInInstance ? object.clone() : Qv::QvSmartPtr<QvExtension>();
}

/// Makes an extension of a copy independent of its definition, so that the copy is stored without other files.
void makeDefinition(QvExtension* extension)
{
    if (!extension->getContentID().getAncestors().empty()) {
        extension->_setContentID(QvContentID::createUnique());
    }
    if (QvObject* const object = extension->toObject()) {
        object->_setDefinitionFileName("");
        object->_setDefinition({});
    }
}

} // namespace

QvObjectSerializer::QvObjectSerializer(QvFile* file)
    : m_file(file)
{
    if (!m_file) {
        m_file = new QvFile;
    }
    if (m_file->isValid()) {
        m_file->setFileType(QvFile::eObject);
    }
}

QvObjectSerializer::QvObjectSerializer(QvObject* object)
    : QvObjectSerializer()
{
    m_object = object;
}

QvObjectSerializer::QvObjectSerializer(IObject* object)
    : QvObjectSerializer(object ? object->getObjectProxy() : nullptr)
{
}

QvObjectSerializer::~QvObjectSerializer() = default;

void QvObjectSerializer::holdObjectOf(QvExtension& extension, std::type_info const& type)
{
    if (IObject const* const object = implementationAs<IObject>(&extension)) {
        m_object = object->getObjectProxy();
    } else {
        Qv::LogError("QvObjectSerializer: The provided object pointer is not a valid IObject, it is a %s.\n",
            Qv::getTypeName(type));
    }
}

QvObjectSection* QvObjectSerializer::getSection() const
{
    return QvPersistence::getFirstSection<QvObjectSection>(*m_file);
}

bool QvObjectSerializer::isValid() const
{
    return getSection() != nullptr;
}

QvObject* QvObjectSerializer::getObject() const
{
    QvObjectSection const* const section = getSection();
    return section ? section->getObject() : m_object.get();
}

void QvObjectSerializer::setObject(QvObject* object)
{
    m_object = object;
    _createSections();
}

std::string const& QvObjectSerializer::getLastErrorMessage() const
{
    return m_file->getLastErrorMessage();
}

ExtensionData::Definitions QvObjectSerializer::getReferencedDefinitions() const
{
    QvObjectSection const* const section = getSection();
    return section ? section->getReferencedDefinitions() : ExtensionData::Definitions();
}

bool QvObjectSerializer::isObjectOfFile(QvContentID const& id)
{
    return !id.isNull() && gLoadedFiles().find(id.getFile()) == id;
}

void QvObjectSerializer::_createSections()
{
    QvPersistence::setFirstSection(*m_file, std::make_unique<QvObjectSection>(m_object.get()));
    m_file->setFileType(QvFile::eObject);
}

// Loading

bool QvObjectSerializer::load(std::string const& fileName, int flags)
{
    m_object = nullptr;
    if (fileName.empty()) {
        return false;
    }
    std::string const path = makeFullPath(fileName);
    m_object = findLoadedObject(path);
    if (m_object) {
        m_file->clear();
        _createSections();
        m_file->_replaceCurrentFilename(path);
        return true;
    }
    if (!m_file->load(path, flags, "")) {
        return false;
    }
    m_object = getObject();
    if (!m_object) {
        gLoadedFiles().forget(path);
        return false;
    }
    m_object->_setDefinitionFileName(path);
    gLoadedFiles().set(path, m_object->getContentID());
    return true;
}

/// For undo the stream holds the object of a file, which it becomes again. An object from a clipboard belongs to no
/// file.
bool QvObjectSerializer::load(std::istream& stream, std::string const& fileName, int flags)
{
    m_object = nullptr;
    dropLeftReferences(); // A former state that nobody has any more would keep its ids.
    m_file->_replaceCurrentFilename("");
    if (!m_file->load(stream, fileName, flags) || !getObject()) {
        return false;
    }
    m_object = getObject();
    QvContentID id = m_object->getContentID();
    if (id.getFile().empty()) {
        // The document may have been saved to its file only after the stream was written.
        id.setFile(makeFullPath(fileName));
    }
    if (isObjectOfFile(id) && !isTwinInMemory(id, *m_object)) {
        m_object->_setDefinitionFileName(id.getFile());
        setFreeID(*m_object, id);
    }
    return true;
}

// Saving

bool QvObjectSerializer::canSave(std::string const& fileName) const
{
    if (!m_object) {
        Qv::LogWarn("QvObjectSerializer: Cannot save a NULL object in '%s'.\n", fileName.c_str());
        return false;
    }
    if (m_object->getDefinition().isSet()) {
        Qv::LogWarn("QvObjectSerializer: Only definitions can be serialized. '%s' is an instance.\n",
            m_object->getName().c_str());
        return false;
    }
    if (isTwinInMemory(m_object->getContentID(), *m_object)) {
        Qv::LogWarn("QvObjectSerializer: '%s' was in memory when it was read again, and still is. Cannot save.\n",
            m_object->getName().c_str());
        return false;
    }
    if (m_object->_isBusy()) {
        Qv::LogWarn("QvObjectSerializer::save() was called in the wrong thread or when QvApplication is updating the "
                    "modules.\n");
        return false;
    }
    return true;
}

bool QvObjectSerializer::save(std::ostream& stream, std::string const& fileName, int flags)
{
    if (!canSave(fileName)) {
        return false;
    }
    if (auto const copy = copyFromInstance(*m_object)) {
        return QvObjectSerializer(copy->toObject()).save(stream, fileName, flags);
    }
    _createSections();
    std::string const currentFilename = m_file->getCurrentFilename();
    m_file->_replaceCurrentFilename("");
    bool const isSaved = m_file->save(stream, fileName, flags);
    m_file->_replaceCurrentFilename(currentFilename);
    return isSaved;
}

bool QvObjectSerializer::save(std::string const& fileName, int flags)
{
    if (!canSave(fileName)) {
        return false;
    }
    std::string const path = makeFullPath(fileName.empty() ? m_file->getCurrentFilename() : fileName);
    if (auto const copy = copyFromInstance(*m_object)) {
        return QvObjectSerializer(copy->toObject()).save(path, flags);
    }
    QvObject const* const present = findLoadedObject(path);
    if (present && present != m_object.get()) {
        Qv::LogWarn("QvObjectSerializer: file '%s' is in memory. It contains '%s'. Cannot overwrite.\n", path.c_str(),
            m_object->getName().c_str());
        return false;
    }
    Qv::QvString<512> const formerFileName = m_object->getDefinitionFileName();
    bool const isPart = getFileOwner(*m_object);
    _createSections();
    QvContentID storedID;
    bool const isSaved = saveWithIDsOfFile(path, flags, storedID);
    // A part of another object still belongs to that object's file. It keeps a file of its own only if it had one
    // before.
    if (isSaved && (!isPart || !formerFileName.empty())) {
        gLoadedFiles().set(path, storedID);
    } else {
        m_object->_setDefinitionFileName(formerFileName);
    }
    if (isSaved && !isPart) {
        setFreeID(*m_object, storedID);
    }
    return isSaved;
}

/// The object has the ids of the file while it is written: private data of plug-ins may hold them. Then it gets its own
/// ids back, unless it belongs to the file from now on and nobody has been waiting for that.
bool QvObjectSerializer::saveWithIDsOfFile(std::string const& path, int flags, QvContentID& storedID)
{
    LentIDs const lentIDs;
    QvContentID const formerID = m_object->getContentID();
    bool const isSaved = m_file->save(path, flags, "");
    storedID = m_object->getContentID();
    storedID.setFile(path);
    if (!isSaved || lentIDs.areAwaited() || getFileOwner(*m_object)) {
        setFreeID(*m_object, formerID);
    }
    return isSaved;
}

bool QvObjectSerializer::dump(std::string const& fileName, int flags)
{
    if (!m_object) {
        Qv::LogWarn("QvObjectSerializer: Cannot dump a NULL object in '%s'.\n", fileName.c_str());
        return false;
    }
    Qv::QvSmartPtr<QvExtension> const copy = m_object->clone();
    if (!copy || !copy->toObject()) {
        return false;
    }
    visitExtensions(copy.get(), makeDefinition);
    Qv::QvSmartPtr<QvFile> const file(new QvFile);
    file->addSection(new QvObjectSection(copy->toObject()));
    file->setFileType(QvFile::eObject);
    return file->save(makeFullPath(fileName), flags, "");
}

} // namespace QvSim
