/// How live extensions are captured, and what they keep to be written again.

#include "files/ExtensionData.h"

#include "Qv/PortableStream.h"
#include "QvData/Field.h"
#include "QvData/FieldArrayBase.h"
#include "QvData/FieldInternal.h"
#include "QvData/FieldUtilities.h"
#include "QvPlatform/File.h"
#include "QvPlatform/Log.h"
#include "application/QvSimulatorModule.h"
#include "extensions/CallPlugin.h"
#include "extensions/IExtension.h"
#include "extensions/QvInputOutputContainer.h"
#include "files/QvObjectSerializer.h"
#include "objects/DerivedIDs.h"
#include "objects/ExtensionTree.h"
#include "objects/QvContentPath.h"
#include "objects/QvContentRegistry.h"
#include "objects/QvVersioningRegistry.h"
#include "objects/RecordedVersions.h"

#include <exception>
#include <sstream>
#include <utility>

namespace QvSim {

using QvData::Container;
using QvData::FieldBase;

namespace {

/// A field that addInterfaceVersions() adds to extensions from other files.
constexpr char kInterfaceVersions[] = "Interface Versions";

/// Null for field arrays, whose elements belong together.
Container* asPlainContainer(FieldBase& field)
{
    bool const isPlain =
        field.getType() == QvData::Types::kContainerType && !dynamic_cast<QvData::FieldArrayBase*>(&field);
    return isPlain ? static_cast<Container*>(&field) : nullptr;
}

/// Fields that the type declares are made by the type again, so that files need to hold only their values.
void markMinimalPersistence(Container const& fields, Container& copy)
{
    auto const& children = fields.getChildren();
    for (std::size_t index = 0; index < children.size(); ++index) {
        FieldBase const& field = *children[index];
        FieldBase* const counterpart = copy.findLike(field.getID(), index);
        if (!counterpart) {
            continue;
        }
        if (!field.isDeletable() && counterpart->isDeletable()) {
            counterpart->getInternal()->requestMinimalPersistence();
        }
        if (field.getType() == QvData::Types::kContainerType &&
            counterpart->getType() == QvData::Types::kContainerType) {
            markMinimalPersistence(static_cast<Container const&>(field), static_cast<Container&>(*counterpart));
        }
    }
}

/// A copy without the fields whose values the instance has from its definition.
std::unique_ptr<Container> keepInstanceDataOnly(Container const& fields)
{
    auto copy = std::make_unique<Container>(fields.getID(), nullptr);
    copy->_cloneFrom(fields);
    for (FieldBase* const field : fields.getChildren()) {
        if (QvObject::isInstanceData(*field)) {
            field->clone(copy.get());
        } else if (Container const* const container = asPlainContainer(*field)) {
            auto inner = keepInstanceDataOnly(*container);
            if (!inner->empty()) {
                copy->_addField(inner.release());
            }
        }
    }
    return copy;
}

/// A copy without fields that are not stored: those of live connections, errors and information texts.
std::unique_ptr<Container> clonePersistentFields(Qv::QvInputOutputContainer const& fields)
{
    auto copy = std::make_unique<Container>(fields.getID(), nullptr);
    copy->_cloneFrom(fields);
    for (FieldBase const* const field : fields.getChildren()) {
        if (field == &fields.getErrors() || field == &fields.getInformations()) {
            continue;
        }
        FieldBase* const counterpart = field->clone(copy.get());
        for (FieldBase const* const child : field->getChildren()) {
            if (QvData::FieldInternal::isTemporary(*child)) {
                static_cast<Container*>(counterpart)->removeField(child->getID());
            }
        }
    }
    return copy;
}

/// The owner is the extension's name with a dot behind it.
void collectDynamicFields(Container const& container, std::string const& owner, QvExtension::DynamicFields& fields)
{
    std::string path;
    for (FieldBase* const field : container.getChildren()) {
        if (QvData::FieldInternal::isTemporary(*field)) {
            continue;
        }
        if (field->isDeletable()) {
            if (path.empty()) {
                path = owner + container.getPath();
            }
            fields.push_back({path, field->getID()});
        } else if (Container const* const inner = asPlainContainer(*field)) {
            collectDynamicFields(*inner, owner, fields);
        }
    }
}

std::string getPrivateData(QvExtension const& extension)
{
    Qv::PortableStream<std::ostringstream> stream(std::ios::out | std::ios::binary);
    try {
        extension.getIExtension()->onSaving(stream);
    } catch (std::exception const& error) {
        Qv::LogDebug("IExtension: '%s' fatal error onSaving() [%s]\n", extension.getName().c_str(), error.what());
        throw;
    }
    return std::move(stream).str();
}

/// Stored paths begin with the name of the extension, which may get another one before it is written again.
QvExtension::DynamicFields replaceOwner(QvExtension::DynamicFields fields, std::size_t length, std::string const& name)
{
    for (auto& [path, id] : fields) {
        path.replace(0, length, name);
    }
    return fields;
}

ExtensionData::eType getTypeOf(QvExtension& extension)
{
    if (extension.toObject()) {
        return ExtensionData::kObject;
    }
    return dynamic_cast<QvSimulatorModule*>(&extension) ? ExtensionData::kSimulatorModule : ExtensionData::kExtension;
}

/// The file of the object's definition. Asks the definition first, because it may have been saved to another file since
/// the instance was synchronised.
Qv::QvString<512> getFileOf(QvObject const& object)
{
    QvContentReference const& reference = object.getDefinition();
    Qv::QvSmartPtr<QvExtension> const definition = reference.getExtension();
    if (definition && definition->toObject()) {
        return definition->toObject()->getDefinitionFileName();
    }
    QvContentID const& id = reference.getContentID();
    return QvObjectSerializer::isObjectOfFile(id) ? Qv::QvString<512>(id.getFile()) : object.getDefinitionFileName();
}

bool isSameFile(char const* left, std::string const& right)
{
    return QvPlatform::File(left).toNativePath() == QvPlatform::File(right).toNativePath();
}

} // namespace

ExtensionData::ExtensionData(QvExtension* extension)
{
    reset(extension);
}

ExtensionData::~ExtensionData()
{
    clear();
}

void ExtensionData::clear()
{
    m_extension = nullptr;
    m_type = kUnknown;
    m_name.clear();
    m_fields = nullptr;
    m_dynamicFields.clear();
    m_parent = nullptr;
    m_key = {};
    m_contentID = {};
    m_isInMemory = false;
    m_internalData.clear();
    m_loadedVersion = -1;
    m_interfaceVersions.clear();
    referencedDefinitions.clear();
    m_children.clear();
    m_qhlValues.clear();
    for (QvObject::InstanceDataItem& item : std::exchange(m_instanceData, {})) {
        delete item.data;
    }
}

void ExtensionData::reset(QvExtension* extension)
{
    clear();
    if (extension) {
        adoptParts(*extension); // A file in which two parts have one id would lose pointers.
        _pullDataFrom(extension, nullptr);
    }
}

void ExtensionData::_pullDataFrom(QvExtension* extension, ExtensionData* parent)
{
    m_extension = extension;
    m_parent = parent;
    m_name = extension->getName();
    m_key = extension->getCreationKey();
    m_type = getTypeOf(*extension);
    QvObject* const object = extension->toObject();
    m_definitionID = object ? object->getDefinition().getContentID() : QvContentID();
    m_definitionFileName = object && parent ? getFileOf(*object) : Qv::QvString<512>();
    if (isSameFile(m_definitionFileName.c_str(), filePath)) {
        // A file holds its own object itself. An object below it that names this file must be held, too: the file is
        // about to be overwritten.
        m_definitionFileName = Qv::QvString<512>();
    }
    pullContentID();
    pullFields();
    pullVersions();
    if (isStoredElsewhere()) {
        if (object) {
            m_instanceData = object->_getInternalInstanceData();
        }
        addInterfaceVersions();
        return;
    }
    pullImplementationData();
    if (object) {
        pullChildren(*object);
    }
}

/// True when this snapshot lies below that of an instance, which is written completely if its definition has no file.
bool ExtensionData::isInInstance() const
{
    return m_parent && (!m_parent->m_definitionID.isNull() || m_parent->isInInstance());
}

/// Makes the content id name the file that is written.
void ExtensionData::pullContentID()
{
    m_contentID = m_extension->getContentID();
    if (!m_contentID.getAncestors().empty() && !isInInstance()) {
        Qv::LogWarn("QvObjectSerializer: There is a problem when saving '%s' (content path is %s) to file '%s'. The "
                    "ContentID will be regenerated.\n",
            m_name.c_str(), QvContentPath(m_extension.get(), nullptr).getPath().c_str(), filePath.c_str());
        m_contentID = QvContentID::createUnique();
    }
    // This holds also for a whole object from another file, which gets this id when the file is read.
    m_contentID.setFile(filePath);
    if (QvContentRegistry::getExtension(m_contentID) != m_extension.get()) {
        setFreeID(*m_extension, m_contentID);
        m_contentID = m_extension->getContentID();
    }
}

void ExtensionData::bindContentID(std::string const& path)
{
    if (m_contentID.getFile().empty()) {
        m_contentID.setFile(path);
    }
    if (!m_isInMemory) {
        releaseIDInDocument(m_contentID, *m_extension); // What was read below it may have got it meanwhile.
    }
    m_extension->_setContentID(m_contentID);
}

void ExtensionData::pullFields()
{
    Qv::QvInputOutputContainer const& fields = *m_extension->getFieldsContainer();
    if (isStoredElsewhere()) {
        m_fields = keepInstanceDataOnly(fields);
    } else {
        m_fields = clonePersistentFields(fields);
    }
    QvData::FieldUtilities::_checkAndChangeFieldArrayifNecessary(m_fields.get());
    markMinimalPersistence(fields, *m_fields);
}

void ExtensionData::pullVersions()
{
    RecordedVersions const versions = RecordedVersions::of(*m_extension);
    m_loadedVersion = versions.implementation;
    m_interfaceVersions = versions.interfaces;
}

/// Stores the versions of an instance in a field of their own, because the file of its definition may be saved with
/// later ones. Former readers ignore the field.
void ExtensionData::addInterfaceVersions()
{
    if (!m_interfaceVersions.empty()) {
        RecordedVersions const versions{m_loadedVersion, m_interfaceVersions};
        m_fields->addField(kInterfaceVersions, QvData::Types::kStringType)->setValue(versions.toText());
    }
}

void ExtensionData::takeInterfaceVersions()
{
    FieldBase const& versions = (*m_fields)[kInterfaceVersions];
    if (versions.isValid()) {
        m_interfaceVersions = RecordedVersions::fromText(versions.toString()).interfaces;
        m_fields->removeField(kInterfaceVersions);
    }
}

void ExtensionData::pullImplementationData()
{
    if (m_extension->hasImplementation()) {
        collectDynamicFields(*m_extension->getFieldsContainer(), m_name + ".", m_dynamicFields);
        m_internalData = getPrivateData(*m_extension);
    } else {
        m_dynamicFields = replaceOwner(m_extension->getDynamicFields(), 0, m_name);
        m_internalData = m_extension->getInternalData();
    }
}

void ExtensionData::pullChildren(QvObject const& object)
{
    // Held, because implementations may change the children while they are saved.
    for (auto const& extension : holdChildren(object)) {
        auto& child = m_children.emplace_back(std::make_unique<ExtensionData>());
        child->filePath = filePath;
        child->_pullDataFrom(extension.get(), this);
    }
}

void ExtensionData::pushDataTo(QvExtension* extension) const
{
    extension->setName(m_name.c_str());
    extension->_setLoadedVersion(m_loadedVersion);
    if (isStoredElsewhere()) {
        // Older files do not hold the versions: then those of the definition are used.
        if (!m_interfaceVersions.empty()) {
            extension->_setInterfaceVersions(m_interfaceVersions);
        }
        return;
    }
    if (!extension->hasImplementation()) {
        extension->_setInternalData(m_internalData);
    }
    extension->_setInterfaceVersions(m_interfaceVersions);
    extension->_getDynamicFields() = replaceOwner(m_dynamicFields, m_name.size(), "");
}

void ExtensionData::copyPrivateData(QvExtension& original, QvExtension& copy)
{
    QvObject const* const object = original.toObject();
    QvObject const* const copiedObject = copy.toObject();
    if (object && copiedObject) {
        if (object->getDefinition().isSet()) {
            // The children of an instance come from its definition.
            return;
        }
        for (auto const& child : holdChildren(*object)) {
            if (QvExtension* const copiedChild = copiedObject->findExtensionByName(child->getName(), false)) {
                copyPrivateData(*child, *copiedChild);
            }
        }
    }
    ExtensionData data;
    data.m_extension = &original;
    data.m_name = original.getName();
    data.pullVersions();
    // An implementation that throws must not prevent the loading of the file that needs the copy.
    static constexpr PluginFault kFault{Qv::LogWarn, "QvObjectSerializer: fatal error in '%s' onSaving() [%s]\n",
        "QvObjectSerializer: unhandled exception in '%s' onSaving()\n"};
    bool const isKnown = callPlugin(
        kFault, [&] { data.pullImplementationData(); }, data);
    data.m_extension = &copy;
    data.pushDataTo(&copy);
    if (isKnown) {
        data.loadPrivateData();
    }
}

} // namespace QvSim
