#pragma once

#include "Qv/QvSmartPtr.h"

namespace QvSim {

class QvExtension;

/// For implementations of an obsolete type: when a file is loaded, each extension of the type is replaced by one of
/// another type.
class IObsolete
{
public:
    virtual ~IObsolete() = default;

    /// Called on the loading thread, when the extension and everything in its file is loaded. The answer takes over the
    /// place, the id, the name and the children of the obsolete extension. Null removes the obsolete extension from the
    /// content; `obsolete` itself as the answer keeps it.
    virtual Qv::QvSmartPtr<QvExtension> replaceObsoleteExtension(QvExtension* obsolete) = 0;
};

} // namespace QvSim
