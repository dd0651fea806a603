#pragma once

#include "Qv/QvSmartPtr.h"

namespace QvSim {

class QvExtension;

/// What the implementation of a type offers that another one has replaced: when a file is loaded, its extensions are
/// exchanged.
class IObsolete
{
public:
    virtual ~IObsolete() = default;

    /// Called on the loading thread, when the extension and everything in its file is loaded. The answer takes over the
    /// place, the id, the name and the children of the obsolete extension. Null removes that from the content, and the
    /// extension itself keeps it.
    virtual Qv::QvSmartPtr<QvExtension> replaceObsoleteExtension(QvExtension* obsolete) = 0;
};

} // namespace QvSim
