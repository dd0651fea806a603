/// How files hold snapshots. A snapshot makes its extension before it reads its children, so that these find their
/// owner.

#include "ExtensionDataStorage.h"

#include "QvData/Container.h"
#include "archives/BytesStorage.h"
#include "archives/ContentIDStorage.h"
#include "archives/LoadedPointers.h"
#include "archives/Storable.h"

#include <boost/serialization/map.hpp>
#include <boost/serialization/utility.hpp>

#include <type_traits>
#include <utility>

using boost::serialization::make_nvp;

namespace QvSim {
namespace {

// The last version of each form that lacks the named data.
constexpr unsigned int kLastWithoutInstanceData = 620160310;
// Compared with "greater than" as well, so a snapshot of exactly this version has no type and
// keeps the one that m_type started with.
constexpr unsigned int kLastWithoutType = 620170628;
// Up to and including this version, the loaded version was stored only for extensions whose data
// is in this file.
constexpr unsigned int kLastWithoutVersionOfInstances = 620180807;
// This one is compared with the version of InstanceDataItem, the others with that of
// ExtensionData. The two classes are versioned separately.
constexpr unsigned int kLastItemWithoutKey = 620190617;

/// The snapshot whose children this thread is reading. Files hold a pointer to it, too, but a damaged file may name
/// another snapshot.
thread_local ExtensionData* sParent = nullptr;

// Sets sParent for the lifetime of a scope and puts the former value back at its end, also when
// reading throws. Scopes nest as the snapshots do: after a grandchild, the child is the parent
// again.
class ParentScope
{
public:
    explicit ParentScope(ExtensionData* parent)
        : m_former(std::exchange(sParent, parent))
    {
    }

    // A copy would restore the former parent a second time, at the wrong moment.
    ParentScope(ParentScope const&) = delete;
    ParentScope& operator=(ParentScope const&) = delete;

    ~ParentScope() { sParent = m_former; }

private:
    ExtensionData* m_former;
};

template <class Archive>
void serializeKey(Archive& archive, QvFactoryKey& key)
{
    archive& make_nvp("Category", key.category);
    archive& make_nvp("Type", key.type);
    archive& make_nvp("QVP", key.pluginName);
    archive& make_nvp("UUID", key.uuid);
}

using Versions = std::map<std::string, int>;

template <class Archive>
void serializeVersions(Archive& archive, Versions& versions)
{
    archive& make_nvp("InterfacesVersions", versions);
}

/// Without the class information that JSON archives write for pairs: former readers do not expect any.
void serializeVersions(boost::archive::json_oarchive& archive, Versions& versions)
{
    archive.save_start("InterfacesVersions");
    archive.startArrayValue();
    for (auto const& [name, version] : versions) {
        archive.startArrayValueItem();
        archive << make_nvp("first", name) << make_nvp("second", version);
        archive.endArrayValueItem();
    }
    archive.endArrayValue();
    archive.save_end("InterfacesVersions");
}

void serializeVersions(boost::archive::json_iarchive& archive, Versions& versions)
{
    // Without the member the versions stay as they are, and load_end() must not be called because
    // nothing was entered.
    if (!archive.load_start("InterfacesVersions")) {
        return;
    }
    if (archive.hasMember("count")) {
        // Older files have Boost's form.
        archive >> versions;
    } else {
        // The count comes from the array itself. If a name occurs twice, the later entry wins: "A"
        // with 1 and then "A" with 2 leaves 2.
        for (unsigned int count = archive.startArrayValue(); count > 0; --count) {
            std::string name;
            int version = 0;
            archive.startArrayValueItem();
            archive >> make_nvp("first", name) >> make_nvp("second", version);
            archive.endArrayValueItem();
            versions[name] = version;
        }
        archive.endArrayValue();
    }
    archive.load_end("InterfacesVersions");
}

} // namespace

template <class Archive>
void QvObject::InstanceDataItem::serialize(Archive& archive, unsigned int version)
{
    archive& make_nvp("Extension", reference);
    archive& make_nvp("FieldPath", fieldPath);
    if constexpr (Archive::is_loading::value) {
        // The item holds a plain pointer, so release() hands the value over to it; otherwise the
        // value would be deleted at the end of this statement.
        data = QvPersistence::loadOwned<QvData::FieldBase>(archive, "value").release();
    } else {
        archive& make_nvp("value", data);
    }
    if (version > kLastItemWithoutKey) {
        serializeKey(archive, key);
        archive& make_nvp("ExtensionName", name);
    }
}

/// The form in which Boost stores pairs.
template <class Archive>
void ExtensionData::QHLValues::serialize(Archive& archive, unsigned int)
{
    archive& make_nvp("first", reference);
    // Values are only ever read. They belong to the form that serializeInstanceData() chooses for
    // versions up to 620160310.
    if constexpr (Archive::is_loading::value) {
        values = QvPersistence::loadOwned<QvData::Container>(archive, "second");
    }
}

// The order of the calls is the order in the file, and reading depends on it: isStoredElsewhere()
// decides which members follow, so what it relies on has to be read before. The children come
// last, because loadExtensions() makes the extension from the key, ids and instance data read
// until then.
template <class Archive>
void ExtensionData::serialize(Archive& archive, unsigned int version)
{
    archive& make_nvp("DefinitionFileName", m_definitionFileName);
    archive& make_nvp("DefintionID", m_definitionID);
    archive& make_nvp("Name", m_name);
    serializeKey(archive, m_key);
    if (version > kLastWithoutType) {
        archive& make_nvp("ExtType", m_type);
    }
    archive& make_nvp("ContentID", m_contentID);
    serializeFields(archive);
    serializeInstanceData(archive, version);
    if (!isStoredElsewhere()) {
        archive& make_nvp("DynamicFields", m_dynamicFields);
        QvPersistence::serializeBytes(archive, "InternalDataSize", "InternalData", m_internalData);
    }
    // An instance from version 620180807 has no such entry. If m_loadedVersion is still -1 then,
    // _loadFromDefinition() takes the version from the extension it has made.
    if (!isStoredElsewhere() || version > kLastWithoutVersionOfInstances) {
        archive& make_nvp("LoadedExtensionVersion", m_loadedVersion);
    }
    if (!isStoredElsewhere()) {
        serializeVersions(archive, m_interfaceVersions);
    }
    if constexpr (Archive::is_loading::value) {
        loadExtensions(archive);
    } else {
        saveChildren(archive);
    }
}

template <class Archive>
void ExtensionData::serializeFields(Archive& archive)
{
    if constexpr (Archive::is_loading::value) {
        // Read only to get past the entry. The parent in use is sParent, which is null for the
        // outermost snapshot, and it has to be set before _createExtension() looks at it.
        ExtensionData* storedParent = nullptr;
        QvPersistence::loadHolder(archive, "Parent", storedParent);
        m_parent = sParent;
        m_fields = QvPersistence::loadOwned<QvData::Container>(archive, "Fields");
        if (m_fields) {
            // Stored messages are dropped here, or _onCopyData() would bring them into the new
            // extension along with the other fields.
            m_fields->removeField("Errors");
            m_fields->removeField("Informations");
            takeInterfaceVersions();
        } else {
            // Later steps dereference m_fields without a test, so a file without fields gets an
            // empty container.
            m_fields = std::make_unique<QvData::Container>();
        }
    } else {
        // The archive needs a plain pointer as an lvalue; m_fields remains the owner.
        QvData::Container* fields = m_fields.get();
        archive& make_nvp("Parent", m_parent);
        archive& make_nvp("Fields", fields);
    }
}

template <class Archive>
void ExtensionData::serializeInstanceData(Archive& archive, unsigned int version)
{
    if (version > kLastWithoutInstanceData) {
        archive& make_nvp("InstanceData", m_instanceData);
        return;
    }
    archive& make_nvp("QHLFields", m_qhlValues);
}

template <class Archive>
void ExtensionData::saveChildren(Archive& archive)
{
    // Written as plain pointers, the form that loadExtensions() reads back. m_children keeps the
    // ownership.
    Qv::QvArray<ExtensionData*> children;
    children.reserve(m_children.size());
    for (auto const& child : m_children) {
        children.push_back(child.get());
    }
    archive& make_nvp("Extensions", children);
}

template <class Archive>
void ExtensionData::loadExtensions(Archive& archive)
{
    {
        // A plug-in may load other files to make its extension.
        ParentScope const noParent(nullptr);
        _createExtension(archive.getCurrentPath().c_str());
    }
    QvPersistence::LoadedPointers<ExtensionData> children(archive);
    {
        // Each child takes this snapshot as its parent while it is read. The scope ends before the
        // children are taken over.
        ParentScope const parent(this);
        archive& make_nvp("Extensions", children.pointers);
    }
    for (auto& child : children.take()) {
        // Null entries are left out, because the steps in _loadImplementation() call every child
        // without a test.
        if (child) {
            // The lists travel upwards, so the outermost snapshot ends up with the definitions of
            // the whole tree, each once: A, B here and B, C from a child give A, B, C.
            mergeReferencedDefinitions(referencedDefinitions, child->referencedDefinitions);
            m_children.push_back(std::move(child));
        }
    }
    if (m_extension) {
        ParentScope const noParent(nullptr); // Who has waited for the extension may load other files.
        pushDataTo(m_extension.get());
        // The id is bound only now that the children are read, since addToParent() may still have
        // changed the file in the owner's id. An archive that is not in a file passes an empty
        // path.
        bindContentID(isInFile(archive) ? archive.getCurrentPath() : std::string());
    }
}

QV_INSTANTIATE_SERIALIZE(QvObject::InstanceDataItem)
QV_INSTANTIATE_SERIALIZE(ExtensionData)

} // namespace QvSim
