#include "state/QvExtensionState.h"

#include "QvPlatform/Log.h"
#include "extensions/IExtensionState.h"
#include "extensions/ImplementationAs.h"
#include "extensions/QvExtension.h"

namespace QvSim {

QvExtensionState::QvExtensionState()
    : mFieldBuffer(std::make_unique<StringStreamBuffer>())
{
    mReference.enableStrongReference(true);
}

QvExtensionState::QvExtensionState(QvExtension* extension)
    : QvExtensionState()
{
    loadState(extension);
}

QvExtensionState::QvExtensionState(QvExtensionState const& other)
    : mFieldBuffer(std::make_unique<StringStreamBuffer>(*other.mFieldBuffer))
    , mFieldBufferSize(other.mFieldBufferSize)
    , mAdditionalData(other.mAdditionalData)
    , mReference(other.mReference)
    , mRestorePriority(other.mRestorePriority)
{
    mReference.enableStrongReference(true);
}

QvExtensionState::~QvExtensionState() = default;

QvExtensionState* QvExtensionState::clone() const
{
    return new QvExtensionState(*this);
}

void QvExtensionState::loadState(QvExtension* extension)
{
    if (!extension) {
        return;
    }
    extension->_fillState(*this);
    mReference = extension;
    auto const* const prioritized = implementationAs<IExtensionState>(extension);
    mRestorePriority = prioritized ? prioritized->getRestoreStatePriority() : kDefaultRestorePriority;
}

void QvExtensionState::load()
{
    loadState(getExtension());
}

QvExtension* QvExtensionState::getExtension() const
{
    return mReference.getTarget();
}

void QvExtensionState::restore() const
{
    // Held: an observer may take the extension out of the content.
    if (Qv::QvSmartPtr<QvExtension> const extension = mReference.getExtension()) {
        extension->_restoreState(*this);
    } else {
        Qv::LogDebug("QvExtensionState: cannot find object '%s' to restore state to.\n",
            mReference.getContentPath().getPath().c_str());
    }
}

void QvExtensionState::restore(QvExtension* extension) const
{
    if (extension) {
        extension->_restoreState(*this);
    }
}

void QvExtensionState::restorePositionsAndOutputs() const
{
    if (Qv::QvSmartPtr<QvExtension> const extension = mReference.getExtension()) {
        extension->_restorePositionsAndOutputs(*this);
    } else {
        Qv::LogDebug("QvInputOutputInterfaceState: cannot find object '%s' to restore state to.\n",
            mReference.getContentPath().getPath().c_str());
    }
}

} // namespace QvSim
