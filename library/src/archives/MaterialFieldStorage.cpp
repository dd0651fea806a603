#include "FieldStorage.inl"

#include "QvData/MaterialField.h"

namespace QvData {

/// Stores the name of the material, by which the dynamics plug-in finds it.
template <>
template <class Archive>
void Field<Qv::QvMaterial*>::serialize(Archive& archive, unsigned int version)
{
    archive& make_nvp("FieldBase", boost::serialization::base_object<FieldBase>(*this));
    std::string name = getStoredMaterialName();
    archive& make_nvp("value", name);
    if constexpr (Archive::is_loading::value) {
        setMaterialByName(name);
    }
    serializeNoRange(archive, version);
}

} // namespace QvData

QV_STORE_FIELD_CLASSES(Qv::QvMaterial*)
