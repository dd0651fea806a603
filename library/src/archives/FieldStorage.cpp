// What all fields have in common in files, and containers.
#include "FieldStorage.inl"

#include "QvData/Container.h"
#include "QvData/FieldInternal.h"

#include <cstddef>
#include <utility>

using boost::serialization::make_nvp;

namespace QvData {
namespace {

/// Answers whether the next writing shall omit the field's description, and removes that request.
bool takeMinimalRequest(std::unique_ptr<FieldInternal>& internal)
{
    static auto const& kMinimalPersistence = *new Qv::QvID("MinimalPersistence");
    if (!internal || (!internal->takeMinimalRequest() && !internal->removeField(kMinimalPersistence))) {
        return false;
    }
    if (!internal->hasFields()) {
        internal = nullptr;
    }
    return true;
}

} // namespace

/// Only pointers to extensions have several data types. Other fields keep that of their class, whatever a file says:
/// code that casts fields relies on it.
template <class Archive>
void FieldBase::serializeType(Archive& archive)
{
    int type = m_dataType;
    archive& make_nvp("datatype", type);
    auto const stored = static_cast<Types::DataTypeEnum>(type);
    if (Types::isExtensionPointer(m_dataType) && Types::isExtensionPointer(stored)) {
        m_dataType = stored;
    }
}

template <class Archive>
void FieldBase::serializeDescription(Archive& archive)
{
    int dimension = m_physicalDimension;
    archive& make_nvp("dimension", dimension);
    bool visible = !getMetadataAsBool(kMetadataHidden);
    archive& make_nvp("visible", visible);
    std::string description = getDescription();
    archive& make_nvp("description", description);
    if constexpr (Archive::is_loading::value) {
        m_physicalDimension = static_cast<Qv::QvPhysicalDimension::ePhysicalDimension>(dimension);
        if (!visible) {
            setMetadata(kMetadataHidden, true);
        }
        setDescription(description);
    }
}

template <class Archive>
void FieldBase::serialize(Archive& archive, unsigned int version)
{
    constexpr unsigned int firstVersionOfThisForm = 620150922;
    Qv::QvID const formerName = getID();
    archive& make_nvp("name", m_id);
    if (m_parent && !(m_id == formerName)) {
        m_parent->onChildRenamed(*this, formerName);
    }
    if (version < firstVersionOfThisForm) {
        loadOldForm(archive, version);
        return;
    }
    bool minimal = Archive::is_saving::value && (!isDeletable() || takeMinimalRequest(m_internal));
    if (Archive::is_loading::value && !m_parent) {
        // A field without a parent was made by the archive: the container that takes it over has to delete it. Fields
        // that a class declares as members have a parent already and must not get this flag.
        _setDeletable(true);
    }
    serializeType(archive);
    archive& make_nvp("minimal", minimal);
    if (!minimal) {
        serializeDescription(archive);
    }
    if constexpr (Archive::is_loading::value) {
        m_internal = QvPersistence::loadOwned<FieldInternal>(archive, "fieldinternal");
    } else {
        FieldInternal* internal = m_internal && m_internal->hasFields() ? m_internal.get() : nullptr;
        archive& make_nvp("fieldinternal", internal);
    }
}

/// The stored parent is only read over: the container that reads its children becomes their parent afterwards.
template <class Archive>
void FieldBase::loadOldForm(Archive& archive, unsigned int version)
{
    if constexpr (Archive::is_loading::value) {
        Container* parent = nullptr;
        QvPersistence::loadHolder(archive, "container", parent);
        if (version > 0) {
            bool deletable = isDeletable();
            archive& make_nvp("deletable", deletable);
            _setDeletable(m_parent ? isDeletable() : deletable);
            int dimension = m_physicalDimension;
            archive& make_nvp("dimension", dimension);
            m_physicalDimension = static_cast<Qv::QvPhysicalDimension::ePhysicalDimension>(dimension);
        }
        if (version > 520110622) {
            bool visible = true;
            archive& make_nvp("visible", visible);
            if (!visible) {
                setMetadata(kMetadataHidden, true);
            }
        }
        if (version > 620130910) {
            std::string description;
            archive& make_nvp("description", description);
            setDescription(description);
        }
        if (version > 620140609) {
            m_internal = QvPersistence::loadOwned<FieldInternal>(archive, "fieldinternal");
        }
        if (version > 620141010) {
            serializeType(archive);
        }
    }
}

template <class Archive>
void FieldInternal::serialize(Archive& archive, unsigned int)
{
    if constexpr (Archive::is_loading::value) {
        delete m_internals.exchange(QvPersistence::loadOwned<Container>(archive, "Internals").release());
    } else {
        Container* internals = hasFields() ? get() : m_internals.load();
        archive& make_nvp("Internals", internals);
    }
}

/// Stores only the deletable children. Those that the class declares exist before anything is read.
template <class Archive>
void Container::serialize(Archive& archive, unsigned int)
{
    archive& make_nvp("FieldBase", boost::serialization::base_object<FieldBase>(*this));
    if constexpr (Archive::is_saving::value) {
        Qv::QvArray<FieldBase*> children;
        for (FieldBase* const child : m_children) {
            if (child->isDeletable()) {
                children.push_back(child);
            }
        }
        QvPersistence::serializeCopy(archive, "Children", children);
    } else {
        QvPersistence::LoadedPointers<FieldBase> loaded(archive);
        archive& make_nvp("Children", loaded.pointers);
        m_children.reserve(m_children.size() + loaded.pointers.size());
        for (auto& child : loaded.take()) {
            if (child) {
                // Files in the old form may say otherwise, but only this container owns the child.
                child->_setDeletable(true);
                _addField(child.release());
            }
        }
    }
}

QV_INSTANTIATE_SERIALIZE(FieldBase)
QV_INSTANTIATE_SERIALIZE(FieldInternal)
QV_INSTANTIATE_SERIALIZE(Container)
QV_INSTANTIATE_SERIALIZE(FieldArray<Container>)

} // namespace QvData

BOOST_CLASS_EXPORT_IMPLEMENT(QvData::Container)
BOOST_CLASS_EXPORT_IMPLEMENT(QvData::FieldArray<QvData::Container>)
