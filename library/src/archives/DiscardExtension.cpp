#include "archives/DiscardExtension.h"

#include "Qv/QvSmartPtr.h"
#include "extensions/QvExtension.h"
#include "objects/QvObject.h"

namespace boost::serialization {

template <>
void access::destroy(QvSim::QvExtension const* extension)
{
    // The first reference to an object that nobody has is the last one, too.
    Qv::QvSmartPtr<QvSim::QvExtension const> const discarded(extension);
}

template <>
void access::destroy(QvSim::QvObject const* object)
{
    destroy(static_cast<QvSim::QvExtension const*>(object));
}

} // namespace boost::serialization
