#include "objects/ScopeRemoveFromOwner.h"

#include "QvPlatform/Log.h"

#include <utility>

namespace QvSim {
namespace {

/// Null when there is none that the extension can leave at once.
QvObject* ownerToLeave(QvExtension const* extension)
{
    QvObject* const owner = extension ? extension->getOwner() : nullptr;
    return owner && !owner->_isBusy() ? owner : nullptr;
}

} // namespace

ScopeRemoveFromOwner::ScopeRemoveFromOwner(Qv::QvSmartPtr<QvExtension> extension, QvObject* owner)
    : m_extension(std::move(extension))
    , m_owner(owner)
{
}

ScopeRemoveFromOwner::ScopeRemoveFromOwner(QvExtension* extension)
    // From here on the destructor runs, whatever happens.
    : ScopeRemoveFromOwner(Qv::QvSmartPtr<QvExtension>(extension), ownerToLeave(extension))
{
    if (m_extension && m_owner) {
        // Changes that still wait find the extension in its place again.
        m_owner->_removeExtension(m_extension.get());
    }
}

ScopeRemoveFromOwner::~ScopeRemoveFromOwner()
{
    try {
        putBack();
    } catch (...) {
        Qv::LogErrorNoThrow(
            "QvObject: '%s' is back, but a listener of its owner has failed.\n", m_extension->getName().c_str());
    }
}

void ScopeRemoveFromOwner::putBack()
{
    Qv::QvSmartPtr<QvObject> const owner = std::exchange(m_owner, nullptr);
    if (owner && m_extension && !m_extension->getOwner()) {
        owner->_addExtension(m_extension.get());
    }
}

} // namespace QvSim
