#include "extensions/ImplementationAs.h"

#include "extensions/QvExtension.h"

namespace QvSim {

IExtension* implementationOf(QvExtension const* extension)
{
    if (!extension) {
        return nullptr;
    }
    if (!extension->getIExtension()) {
        // Only the place holder for a missing implementation is made late: the extension stays what it was.
        const_cast<QvExtension*>(extension)->_createUnknownImplementation();
    }
    return extension->getIExtension();
}

} // namespace QvSim
