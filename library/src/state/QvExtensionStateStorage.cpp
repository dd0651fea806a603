#include "QvExtensionStateStorage.h"

#include "archives/BytesStorage.h"
#include "archives/Storable.h"

#include <algorithm>

namespace QvSim {

/// The restore priority is not stored: states keep their order in the file.
template <class Archive>
void QvExtensionState::serialize(Archive& archive, unsigned int)
{
    std::string fields(mFieldBuffer->c_str(), std::min<std::size_t>(mFieldBufferSize, mFieldBuffer->capacity()));
    QvPersistence::serializeBytes(archive, "FieldBufferSize", "FieldBuffer", fields);
    QvPersistence::serializeBytes(archive, "PluginDataSize", "AdditionalData", mAdditionalData);
    if constexpr (Archive::is_loading::value) {
        mReference = std::make_shared<QvContentReference>(); // The former one is shared.
        mReference->enableStrongReference(true);
    }
    archive& boost::serialization::make_nvp("Reference", *mReference);
    if constexpr (Archive::is_loading::value) {
        mFieldBuffer->assign(fields.data(), fields.size());
        mFieldBufferSize = fields.size();
    }
}

QV_INSTANTIATE_SERIALIZE(QvExtensionState)

} // namespace QvSim
