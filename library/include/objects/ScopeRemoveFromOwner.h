#pragma once

#include "Qv/QvSmartPtr.h"
#include "objects/QvObject.h"

namespace QvSim {

/// Takes an extension out of its owner for as long as it lives, for work that needs the extension on its own: an
/// exception must not cost content. An owner whose children cannot change now keeps it.
class ScopeRemoveFromOwner
{
public:
    /// Null, and an extension that is being destroyed, are left alone.
    explicit ScopeRemoveFromOwner(QvExtension* extension);
    ScopeRemoveFromOwner(ScopeRemoveFromOwner const&) = delete;
    ScopeRemoveFromOwner& operator=(ScopeRemoveFromOwner const&) = delete;
    ~ScopeRemoveFromOwner();

    /// Ends it early, so that what a listener of the owner throws reaches the caller.
    void putBack();

private:
    ScopeRemoveFromOwner(Qv::QvSmartPtr<QvExtension> extension, QvObject* owner);

    Qv::QvSmartPtr<QvExtension> m_extension;
    Qv::QvSmartPtr<QvObject> m_owner;
};

} // namespace QvSim
