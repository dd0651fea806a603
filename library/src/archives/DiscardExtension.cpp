#include "archives/DiscardExtension.h"

#include "Qv/QvSmartPtr.h"
#include "extensions/QvExtension.h"
#include "objects/QvObject.h"

namespace boost::serialization {

template <>
void access::destroy(QvSim::QvExtension const* extension)
{
    // If no other code refers to the extension, the end of this reference destroys it.
    Qv::QvSmartPtr<QvSim::QvExtension const> const discarded(extension);
}

template <>
void access::destroy(QvSim::QvObject const* object)
{
    destroy(static_cast<QvSim::QvExtension const*>(object));
}

} // namespace boost::serialization
