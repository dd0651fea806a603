/// How extensions are loaded: each is made while the file is read, and gets its data when the whole file has been read.

#include "files/ExtensionData.h"

#include "FilesInProgress.h"

#include "Qv/PortableStream.h"
#include "Qv/QvEnumTable.h"
#include "QvData/Container.h"
#include "QvPlatform/Log.h"
#include "application/QvSimulatorModule.h"
#include "extensions/CallPlugin.h"
#include "extensions/ImplementationAs.h"
#include "extensions/QvExtensionFactory.h"
#include "extensions/QvInputOutputContainer.h"
#include "extensions/QvSmartInterface.h"
#include "files/ApplicationConfigSerializer.h"
#include "files/IObsolete.h"
#include "files/QvObjectSerializer.h"
#include "objects/ClearInstanceData.h"
#include "objects/DerivedIDs.h"
#include "objects/ExtensionTree.h"
#include "objects/QvContentPath.h"
#include "objects/QvContentRegistry.h"
#include "objects/QvVersioningRegistry.h"

#include <algorithm>
#include <iterator>
#include <sstream>
#include <typeinfo>
#include <utility>

namespace QvSim {

using QvData::Container;
using QvData::FieldBase;

namespace {

constexpr char kCouldNotLoad[] = "Could not load extension ";

/// The container that a stored path designates below the fields of an extension, or null. The path begins with the name
/// that the extension had.
Container* findContainerByPath(Container& fields, std::string const& name, std::string const& path)
{
    if (path.size() <= name.size()) {
        return nullptr;
    }
    std::string const below = path.substr(name.size() + 1);
    if (below.empty()) {
        return &fields;
    }
    // Without an extension around it the top container has a part in the paths, too.
    FieldBase* const field =
        fields.findFieldFromPath(fields.getOwnerExtension() ? below : fields.getPath() + "." + below);
    return field && field->getType() == QvData::Types::kContainerType ? static_cast<Container*>(field) : nullptr;
}

/// Replaces fields of types that no longer exist.
void convertDeprecatedFields(Container& container)
{
    for (std::size_t index = 0; index < container.size(); ++index) {
        FieldBase& field = container.at(index);
        if (field.getType() == QvData::Types::kContainerType) {
            convertDeprecatedFields(static_cast<Container&>(field));
        } else if (field.getType() == QvData::Types::kDeprecatedLongType ||
                   field.getType() == QvData::Types::kDeprecatedUnsignedLongType) {
            auto const position = container.begin() + static_cast<std::ptrdiff_t>(index);
            container._addField(field.clone(nullptr), position);
            container.erase(container.begin() + static_cast<std::ptrdiff_t>(index + 1));
        }
    }
}

void convertDeprecatedFields(QvObject::InstanceData const& items)
{
    for (QvObject::InstanceDataItem const& item : items) {
        if (auto* const values = dynamic_cast<Container*>(item.data)) {
            convertDeprecatedFields(*values);
        }
    }
}

/// False for the empty key of extensions without a plug-in, such as folders.
bool isKey(QvFactoryKey const& key)
{
    return !key.uuid.isNull() || !key.category.empty() || !key.type.empty();
}

std::string snapshotTypeName(QvExtension const& extension)
{
    QvFactoryKey const& key = extension.getCreationKey();
    if (!key.category.empty() && !key.type.empty()) {
        return key.category + "." + key.type;
    }
    if (!isKey(key)) {
        std::string const name = extension.getClassName();
        return name == "QvExtension" ? Qv::getTypeName(typeid(extension)) : name;
    }
    IExtension const& implementation = *implementationOf(&extension);
    return Qv::getTypeName(typeid(implementation));
}

/// Copies those of the dynamic fields that the target lacks. Answers whether there were any.
bool addMissingFields(Container const& source, Container& target, std::pair<std::string, Qv::QvID> const* first,
    std::pair<std::string, Qv::QvID> const* last)
{
    bool isChanged = false;
    for (; first != last; ++first) {
        Qv::QvID const& id = first->second;
        FieldBase const& stored = source[id];
        if (stored.isValid() && !target[id].isValid()) {
            isChanged = stored.clone(&target) || isChanged;
        }
    }
    return isChanged;
}

/// Marks the stored fields of an instance as its own data, and all others as the definition's. Without the plug-in
/// nothing else marks them, and the next save would lose their values. The definition may have been saved with a later
/// version, which has other names for the same fields.
void markInstanceData(FieldBase const& stored, Container& fields)
{
    for (FieldBase* const field : fields.getChildren()) {
        FieldBase const& counterpart = stored[field->getID()];
        bool const isOwn = counterpart.isValid();
        if (typeid(*field) == typeid(Container) && (!isOwn || typeid(counterpart) == typeid(Container))) {
            markInstanceData(counterpart, static_cast<Container&>(*field));
        } else if (isOwn) {
            QvObject::setInstanceData(*field);
        } else {
            clearInstanceData(*field);
        }
    }
}

/// Removes the errors of an earlier attempt to load the extension, but not one of this attempt.
void removeObsoleteErrors(QvExtension& extension)
{
    for (unsigned long index = 0; index < extension.getErrorCount(); ++index) {
        if (extension.getError(index).starts_with(kCouldNotLoad)) {
            return;
        }
    }
    if (extension.hasError(false)) {
        extension.removeError(kCouldNotLoad, false);
    }
}

/// Makes an id for an extension that has none in its document. All processes make the same one.
QvContentID makeMissingID(QvContentID const& owner, std::string const& name, std::string const& file)
{
    std::ostringstream text;
    text << owner.getIdentifier() << '/' << name;
    QvContentID id = QvContentID::createFromUuid(QvUuid::createFromName(text.str()));
    id.setFile(file);
    return findFreeID(id);
}

/// Null when the file holds no object. `definitions` gets those from other files that the object needs.
Qv::QvSmartPtr<QvObject> loadObject(std::string const& fileName, ExtensionData::Definitions& definitions)
{
    QvObjectSerializer serializer;
    if (!serializer.load(fileName, 0)) {
        return {};
    }
    definitions = serializer.getReferencedDefinitions();
    return serializer.getObject();
}

/// True for a setup in the former format, which is no object file and needs no others.
bool isFormerSetup(QvFactoryKey const& key, std::string const& fileName)
{
    return key.uuid == ApplicationConfig::kFactoryKey.uuid &&
           QvPersistence::QvFile::GetFileType(fileName) == QvPersistence::QvFile::eUnknown;
}

Qv::QvSmartPtr<QvObject> loadFormerSetup(std::string const& fileName)
{
    ApplicationConfigSerializer serializer;
    serializer.load(fileName);
    return serializer.getApplicationConfig().getObject();
}

void moveChildren(QvExtension& from, QvExtension& to)
{
    QvObject* const source = from.toObject();
    QvObject* const target = to.toObject();
    if (!source || !target) {
        return;
    }
    for (auto const& child : holdChildren(*source)) {
        source->remove(child.get());
        target->add(child.get());
    }
}

} // namespace

void ExtensionData::mergeReferencedDefinitions(Definitions& definitions, Definitions const& added)
{
    if (added.empty()) {
        return;
    }
    definitions.insert(definitions.end(), added.begin(), added.end());
    std::sort(definitions.begin(), definitions.end());
    definitions.erase(std::unique(definitions.begin(), definitions.end()), definitions.end());
}

// Extensions that are made while the file is read

void ExtensionData::_createExtension(char const* path)
{
    if (m_contentID.isNull()) {
        m_contentID = makeMissingID(m_parent ? m_parent->m_contentID : QvContentID(), m_name, path);
    }
    claimID(path);
    if (isStoredElsewhere()) {
        _loadFromDefinition(path);
    } else {
        _loadFromKey(path);
    }
    if (!m_extension) {
        makePlaceholder();
    }
    if (QvObject* const object = m_extension->toObject()) {
        object->_setDefinitionFileName(m_definitionFileName);
        QvExtension* const definition = findContent(m_definitionID);
        object->_setDefinition(definition ? QvContentReference(definition) : QvContentReference(m_definitionID));
    }
    if (!m_definitionID.isNull()) {
        // Set here, because the ids inside an instance are derived from that of the instance.
        m_extension->_setContentID(m_contentID);
    }
    addToParent();
}

/// What is read gets its id, and whatever else has it gives it up: the same part, which was moved away before undo
/// brings it back or which a selection or a clipboard holds, or a part that has taken its place in an object from
/// another file. Only when the whole document is in memory already does that one keep its ids.
void ExtensionData::claimID(std::string const& path)
{
    QvContentID idInFile = m_contentID;
    if (idInFile.getFile().empty()) {
        idInFile.setFile(path); // The document may have got its file since.
    }
    if (!m_parent) {
        m_isInMemory = QvContentRegistry::isRegistered(m_contentID) || QvContentRegistry::isRegistered(idInFile);
        return;
    }
    m_isInMemory = m_parent->m_isInMemory;
    bool const isWholeObject = isStoredElsewhere() && m_definitionID.isNull(); // See takeObject().
    if (!m_isInMemory && !isWholeObject) {
        releaseIDInDocument(idInFile, *m_parent->m_extension);
        releaseID(idInFile, nullptr);
        releaseID(m_contentID, nullptr); // A part of a document without a file may have got this one just now.
    }
}

void ExtensionData::addToParent()
{
    if (!m_parent) {
        return;
    }
    QvObject* const owner = m_parent->m_extension->toObject();
    if (!owner) {
        Qv::LogWarn("QvObjectSerializer: '%s' should be a QvObject but is a QvExtension (trying to add '%s')\n",
            m_parent->m_name.c_str(), m_name.c_str());
        return;
    }
    // An instance has its final id already. The owner gets its own when it has been read completely, but its file is
    // known now.
    QvContentID ownerID = owner->getContentID();
    if (std::string const& file = m_extension->getContentID().getFile(); !file.empty() && file != ownerID.getFile()) {
        ownerID.setFile(file);
        owner->_setContentID(ownerID);
    }
    if (!owner->add(m_extension.get())) {
        Qv::LogDebug(
            "QvObjectSerializer: '%s' refused to accept '%s' as a child.\n", m_parent->m_name.c_str(), m_name.c_str());
    }
}

void ExtensionData::_loadFromKey(char const* path)
{
    // An extension with this id exists. With a definition this one is an instance; without, the file would be loaded
    // twice.
    if (QvExtension* const present = QvContentRegistry::getExtension(m_contentID)) {
        if (m_definitionID.isNull()) {
            Qv::LogError("QvObjectSerializer: '%s' is already in memory (content path is %s), cannot load twice from "
                         "file '%s'.\n",
                m_name.c_str(), QvContentPath(present, nullptr).getPath().c_str(), path);
        } else {
            _loadFromDefinition(path);
        }
        return;
    }
    createFromKey();
}

void ExtensionData::createFromKey()
{
    if (!m_key.uuid.isNull()) {
        m_extension = QvExtensionFactory::tryCreate(m_key);
    }
    if (!m_extension) {
        makePlaceholder();
    }
    if (QvObject* const object = m_extension->toObject()) {
        object->_createLostExtensionsFromInternalInstanceData(m_instanceData);
    }
}

/// Makes the node of an extension that no plug-in provides, or that needs no plug-in.
void ExtensionData::makePlaceholder()
{
    switch (m_type) {
    case kExtension:
        m_extension = new QvExtension;
        break;
    case kSimulatorModule:
        m_extension = new QvSimulatorModule;
        break;
    default:
        m_extension = new QvObject;
        break;
    }
    m_extension->_setCreationKey(m_key);
}

void ExtensionData::_loadFromDefinition(char const* path)
{
    Qv::QvSmartPtr<QvObject> const definition = findDefinition(path);
    if (!definition) {
        createFromKey();
        m_extension->addError(_getErrorString(), true);
        // Copies the stored fields: some of them may have been declared by the definition.
        m_fields->copyFieldsTo(m_extension->getFieldsContainer());
    } else if (m_definitionID.isNull()) {
        takeObject(*definition);
    } else {
        m_definitionID = definition->getContentID();
        m_extension = definition->instantiate(m_contentID);
    }
    if (m_extension && m_loadedVersion == -1) {
        m_loadedVersion = m_extension->getLoadedVersion();
    }
}

/// Takes the whole object of another file, of which this file may hold several copies.
void ExtensionData::takeObject(QvObject& object)
{
    if (!object.getOwner()) {
        m_extension = &object;
    } else if ((m_extension = object.clone())) {
        // The object is already a child of another object and stays there: this file gets a copy.
        copyPrivateData(object, *m_extension);
    } else {
        return;
    }
    if (m_parent && !m_isInMemory) {
        takeIDs(*m_extension, m_contentID, *m_parent->m_extension);
    } else {
        setFreeID(*m_extension, m_contentID);
    }
    m_contentID = m_extension->getContentID();
}

/// The definition of an instance, if it is in memory; otherwise null.
Qv::QvSmartPtr<QvObject> ExtensionData::findPresentDefinition() const
{
    QvExtension* const present = QvContentRegistry::getExtension(m_definitionID);
    if (QvObject* const definition = present ? present->toObject() : nullptr) {
        return definition;
    }
    // The definition may have been added to another object: then its id names the file of that object.
    for (QvExtension* const extension : QvContentRegistry::getExtensionsFromRawID(m_definitionID.getRawIDAsWords())) {
        QvObject* const object = extension->toObject();
        if (object && !object->getDefinition().isSet() && object->getDefinitionFileName() == m_definitionFileName) {
            return object;
        }
    }
    return {};
}

/// A whole object may still be in memory although the object that contained it is gone. It is used again: references
/// lead to it, and a second copy would not get its id.
Qv::QvSmartPtr<QvObject> ExtensionData::findKeptObject() const
{
    QvExtension* const present = QvContentRegistry::getExtension(m_contentID);
    QvObject* const object = present ? present->toObject() : nullptr;
    bool const isKept = object && !object->getOwner() && object->getDefinitionFileName() == m_definitionFileName;
    return isKept ? object : nullptr;
}

/// The object behind the reference, from memory or from its file.
Qv::QvSmartPtr<QvObject> ExtensionData::findDefinition(char const* path)
{
    Qv::QvSmartPtr<QvObject> definition = m_definitionID.isNull() ? findKeptObject() : findPresentDefinition();
    if (definition) {
        mergeReferencedDefinitions(referencedDefinitions, {definition});
        return definition;
    }
    std::string const fileName = m_definitionFileName.c_str();
    FilesInProgress::Entry const current(path);
    if (!FilesInProgress::canBegin(fileName)) {
        return {};
    }
    Definitions needed;
    definition = isFormerSetup(m_key, fileName) ? loadFormerSetup(fileName) : loadObject(fileName, needed);
    if (!definition) {
        return {};
    }
    if (!m_definitionID.isNull() && !(definition->getContentID() == m_definitionID)) {
        Qv::LogDebug("QvObjectSerializer: file '%s' does not contain the same objects as when it was referenced by "
                     "'%s', this definition will replace the previous one.\n",
            fileName.c_str(), path);
    }
    bool const isPartOfAnother = m_definitionID.isNull() && definition->getOwner();
    if (!isPartOfAnother) {
        needed.push_back(definition);
    }
    mergeReferencedDefinitions(referencedDefinitions, needed);
    return definition;
}

std::string ExtensionData::_getErrorString() const
{
    if (m_key.type == "Folder" || m_key.type == "HierarchyView") {
        return {};
    }
    std::string const error = kCouldNotLoad + m_name + ".\n";
    if (isStoredElsewhere()) {
        return error + "Loading Definition File " + m_definitionFileName.c_str() + " failed.";
    }
    QvExtension* const present = QvContentRegistry::getExtension(m_contentID);
    if (present && present != m_extension.get()) {
        return error + "It is in memory already: " + QvContentPath(present, nullptr).getPath();
    }
    std::string const plugin = m_key.pluginName.empty() ? "your plug-in" : "plug-in " + m_key.pluginName + ".qvp";
    return error + "Unable to create " + m_key.category + "." + m_key.type + " extension.\nVerify that " + plugin +
           " is properly installed or inspect the log file for errors.";
}

// What follows when the whole file is read

void ExtensionData::_loadImplementation()
{
    if (!m_extension) {
        // A document may lack the object.
        return;
    }
    _onLoadingImplementation();
    _onCopyData();
    _onLoadedImplementation();
    _updateVersionInfoImplementation();
    _onObsoleteImplementation();
}

void ExtensionData::_onLoadingImplementation()
{
    for (auto const& child : m_children) {
        child->_onLoadingImplementation();
    }
    if (QvObject* const object = m_extension->toObject()) {
        convertDeprecatedFields(m_instanceData);
        object->_restoreInternalInstanceData(m_instanceData);
        m_instanceData.clear();
        restoreQHLValues();
    }
    restoreDynamicFields();
    if (!m_extension->hasImplementation()) {
        return;
    }
    static constexpr PluginFault kFault{Qv::LogDebug, "QvExtension: fatal error in '%s' onLoading() [%s]\n",
        "QvExtension: unhandled exception in '%s' onLoading()\n"};
    if (!isStoredElsewhere() || !m_interfaceVersions.empty()) {
        auto const upgrade = [this] {
            QvVersioningRegistry::onLoadingExtension(m_extension.get(), *m_fields, m_interfaceVersions);
        };
        callPlugin(kFault, upgrade, *this);
    }
    callPlugin(
        kFault, [this] { m_extension->getIExtension()->onLoading(*m_fields, m_loadedVersion); }, *this);
}

void ExtensionData::restoreQHLValues()
{
    for (QHLValues const& stored : std::exchange(m_qhlValues, {})) {
        Qv::QvSmartPtr<QvExtension> const target = stored.reference.getExtension();
        if (!target || !stored.values) {
            continue;
        }
        convertDeprecatedFields(*stored.values);
        for (Container* const container :
            {target->getInputContainer(), target->getOutputContainer(), target->getParameterContainer()}) {
            FieldBase const& values = (*stored.values)[container->getID()];
            if (values.isValid()) {
                container->copyValue(values);
            }
        }
    }
}

void ExtensionData::restoreDynamicFields()
{
    QvExtension::DynamicFields const& dynamicFields = m_dynamicFields;
    std::vector<QvData::Reference<FieldBase>> changed;
    for (auto const* first = dynamicFields.begin(); first != dynamicFields.end();) {
        // The fields of one container stand side by side.
        std::string const& path = first->first;
        auto const* const last = std::find_if(
            first, dynamicFields.end(), [&](auto const& dynamicField) { return dynamicField.first != path; });
        Container const* const source = findContainerByPath(*m_fields, m_name, path);
        Container* const target = findContainerByPath(*m_extension->getFieldsContainer(), m_name, path);
        if (source && target && addMissingFields(*source, *target, first, last)) {
            changed.emplace_back(target);
        }
        first = last;
    }
    for (auto const& container : changed) {
        if (container) {
            container->refreshObservers();
        }
    }
}

void ExtensionData::_onCopyData()
{
    for (auto const& child : m_children) {
        child->_onCopyData();
    }
    convertDeprecatedFields(*m_fields);
    if (m_extension->hasImplementation()) {
        m_extension->getFieldsContainer()->initializeFrom(*m_fields);
        // Links to the fields of a table's rows may have been read before the rows.
        m_extension->getFieldsContainer()->_findMissingFields();
        removeObsoleteErrors(*m_extension);
        return;
    }
    m_fields->copyFieldsTo(m_extension->getFieldsContainer());
    // Links to these fields may have been read before the fields existed.
    m_extension->getFieldsContainer()->refreshObservers();
    if (isStoredElsewhere()) {
        markInstanceData(*m_fields, *m_extension->getFieldsContainer());
    }
    if (isKey(m_key)) {
        m_extension->addError(_getErrorString(), true);
    }
    m_extension->_setImplementationVersion(static_cast<std::uint32_t>(m_extension->getLoadedVersion()));
}

void ExtensionData::_onLoadedImplementation()
{
    if (isStoredElsewhere()) {
        return;
    }
    for (auto const& child : m_children) {
        child->_onLoadedImplementation();
    }
    loadPrivateData();
}

void ExtensionData::loadPrivateData()
{
    if (m_extension->hasImplementation()) {
        Qv::PortableStream<std::istringstream> stream(m_internalData, std::ios::in | std::ios::binary);
        static constexpr PluginFault kFault{Qv::LogWarn, "QvObjectSerializer: fatal error in '%s' onLoaded() [%s]\n",
            "QvObjectSerializer: unhandled exception in '%s' onLoaded()\n"};
        callPlugin(
            kFault, [&] { m_extension->getIExtension()->onLoaded(stream, m_loadedVersion); }, *this);
    }
}

void ExtensionData::_updateVersionInfoImplementation()
{
    for (auto const& child : m_children) {
        child->_updateVersionInfoImplementation();
    }
    if (m_extension->hasImplementation()) {
        m_extension->_updateVersionInfo();
    }
}

void ExtensionData::_onObsoleteImplementation()
{
    if (isStoredElsewhere()) {
        return;
    }
    for (auto const& child : m_children) {
        child->_onObsoleteImplementation();
    }
    QvSmartInterface<IObsolete> const obsolete(m_extension);
    if (!obsolete) {
        return;
    }
    // Noted first, because the plug-in may remove the extension itself.
    Place const place{m_extension->getOwner(), m_extension->getContentID(), m_extension->getName()};
    // The extension stays when its implementation throws: content is removed on request only.
    Qv::QvSmartPtr<QvExtension> replacement = m_extension;
    static constexpr PluginFault kFault{Qv::LogDebug,
        "QvExtension: fatal error in '%s' replaceObsoleteExtension() [%s]\n",
        "QvExtension: unhandled exception in '%s' replaceObsoleteExtension()\n"};
    callPlugin(
        kFault, [&] { replacement = obsolete->replaceObsoleteExtension(m_extension.get()); }, *this);
    if (replacement != m_extension) {
        replaceExtension(replacement, place);
    }
}

void ExtensionData::replaceExtension(Qv::QvSmartPtr<QvExtension> const& replacement, Place const& place)
{
    auto const& [owner, id, name] = place;
    Qv::QvSmartPtr<QvExtension> const obsolete = std::exchange(m_extension, replacement);
    std::string const type = snapshotTypeName(*obsolete);
    if (Qv::QvSmartPtr<QvObject> const presentOwner = obsolete->getOwner()) {
        presentOwner->remove(obsolete.get());
    }
    QvContentRegistry::unregisterExtension(obsolete.get());
    if (!replacement) {
        Qv::LogInfo("'%s' of type '%s' is obsolete and is being removed.\n", name.c_str(), type.c_str());
        return;
    }
    replacement->_setContentID(id);
    replacement->setName(name.c_str());
    if (owner && replacement->getOwner() != owner && !owner->add(replacement.get())) {
        Qv::LogWarn(
            "QvObjectSerializer: '%s' refused to accept '%s' as a child.\n", owner->getName().c_str(), name.c_str());
        replacement->_setContentID(QvContentID::createUnique());
        QvContentRegistry::registerExtension(obsolete.get());
        owner->add(obsolete.get());
        m_extension = obsolete;
        return;
    }
    moveChildren(*obsolete, *replacement);
    QvContentRegistry::registerExtension(replacement.get());
    Qv::LogInfo("'%s' has been successfully converted from obsolete '%s' to a '%s'.\n", name.c_str(), type.c_str(),
        snapshotTypeName(*replacement).c_str());
}

} // namespace QvSim
