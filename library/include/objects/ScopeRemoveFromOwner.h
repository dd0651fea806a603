#pragma once

#include "Qv/QvSmartPtr.h"
#include "objects/QvObject.h"

namespace QvSim {

/// Takes an extension out of its owner while this object exists, for work that needs the extension on its own. The
/// extension is put back even when that work throws. An extension stays where it is while its owner is busy.
class ScopeRemoveFromOwner
{
public:
    /// Null, and an extension that is being destroyed, are left alone.
    explicit ScopeRemoveFromOwner(QvExtension* extension);
    ScopeRemoveFromOwner(ScopeRemoveFromOwner const&) = delete;
    ScopeRemoveFromOwner& operator=(ScopeRemoveFromOwner const&) = delete;
    ~ScopeRemoveFromOwner();

    /// Puts the extension back before the destructor would, so that an exception from a listener of the owner reaches
    /// the caller.
    void putBack();

private:
    ScopeRemoveFromOwner(Qv::QvSmartPtr<QvExtension> extension, QvObject* owner);

    Qv::QvSmartPtr<QvExtension> m_extension;
    Qv::QvSmartPtr<QvObject> m_owner;
};

} // namespace QvSim
