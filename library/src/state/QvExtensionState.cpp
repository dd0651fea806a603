/*
 * Captures the fields of an extension in a buffer and gives them back to it later. Capturing lets
 * the extension fill the state; restoring first looks the extension up again through a content
 * reference, since it may have been replaced or renamed in between. Copies of a state own their
 * buffer but share that reference.
 */
#include "state/QvExtensionState.h"

#include "QvPlatform/Log.h"
#include "extensions/CapturedFields.h"
#include "extensions/IExtensionState.h"
#include "extensions/ImplementationAs.h"
#include "extensions/QvExtension.h"
#include "objects/DerivedIDs.h"
#include "objects/QvContentRegistry.h"
#include "objects/SharedReference.h"

#include <algorithm>
#include <ostream>
#include <string_view>
#include <utility>

namespace QvSim {

QvExtensionState::QvExtensionState()
    : mFieldBuffer(std::make_unique<StringStreamBuffer>())
    , mReference(std::make_shared<QvContentReference>())
{
}

QvExtensionState::QvExtensionState(QvExtension* extension)
    : QvExtensionState()
{
    loadState(extension);
}

// Captures at once if the reference leads to an extension; otherwise the buffer stays empty.
QvExtensionState::QvExtensionState(std::shared_ptr<QvContentReference> reference)
    : mFieldBuffer(std::make_unique<StringStreamBuffer>())
    , mReference(std::move(reference))
{
    load();
}

QvExtensionState::QvExtensionState(QvExtensionState const& other)
    : mFieldBuffer(std::make_unique<StringStreamBuffer>(*other.mFieldBuffer))
    , mFieldBufferSize(other.mFieldBufferSize)
    , mAdditionalData(other.mAdditionalData)
    , mReference(other.mReference)
    , mRestorePriority(other.mRestorePriority)
{
}

QvExtensionState::~QvExtensionState() = default;

QvExtensionState* QvExtensionState::clone() const
{
    return new QvExtensionState(*this);
}

void QvExtensionState::loadState(QvExtension* extension)
{
    // Null leaves the state as it was, including its reference.
    if (extension) {
        capture(*extension);
        mReference = getSharedReference(*extension);
    }
}

void QvExtensionState::load()
{
    if (QvExtension* const extension = getExtension()) {
        capture(*extension);
    }
}

void QvExtensionState::capture(QvExtension& extension)
{
    extension._fillState(*this);
    mFieldBuffer->trim();
    // The priority is taken at capture time, from the implementation if it offers one.
    auto const* const prioritized = implementationAs<IExtensionState>(&extension);
    mRestorePriority = prioritized ? prioritized->getRestoreStatePriority() : kDefaultRestorePriority;
}

// Tries three ways in turn: the reference's own target, the content registered under its id, and
// finally the raw part of the id alone.
QvExtension* QvExtensionState::getExtension() const
{
    if (QvExtension* const target = mReference->getTarget()) {
        return target;
    }
    // Read from a file, the reference may name the content by a former id.
    QvContentID const& id = mReference->getContentID();
    QvExtension* const former = findContent(id);
    if (former || id.isNull()) {
        return former;
    }
    // The content may have been saved to another file since.
    auto const candidates = QvContentRegistry::getExtensionsFromRawID(id.getRawIDAsWords());
    // Several contents can share a raw id. With two candidates the choice would be arbitrary, so
    // none is taken.
    return candidates.size() == 1 ? candidates.front() : nullptr;
}

bool QvExtensionState::hasSameFields() const
{
    // Unlike restore(), this asks for the direct target only, without the searches by id. No
    // target counts as different.
    QvExtension const* const extension = mReference->getTarget();
    if (!extension) {
        return false;
    }
    StringStreamBuffer present;
    std::ostream stream(&present);
    writeCapturedFields(*extension, stream);
    // The recorded size is limited to the buffer's capacity: with a size of 120 and a capacity of
    // 100, 100 bytes are compared.
    return std::string_view(present.c_str(), present.psize()) ==
           std::string_view(mFieldBuffer->c_str(), std::min<std::size_t>(mFieldBufferSize, mFieldBuffer->capacity()));
}

void QvExtensionState::restoreAdditionalData() const
{
    // Here a missing extension is passed over without a log entry.
    if (Qv::QvSmartPtr<QvExtension> const extension = getExtension()) {
        extension->_restoreAdditionalData(*this);
    }
}

void QvExtensionState::restore() const
{
    // Held: an observer may take the extension out of the content.
    if (Qv::QvSmartPtr<QvExtension> const extension = getExtension()) {
        extension->_restoreState(*this);
    } else {
        Qv::LogDebug("QvExtensionState: cannot find object '%s' to restore state to.\n",
            mReference->getContentPath().getPath().c_str());
    }
}

// Bypasses the reference and writes to the given extension, whichever one was captured. It is not
// held here, so the caller has to keep it alive.
void QvExtensionState::restore(QvExtension* extension) const
{
    if (extension) {
        extension->_restoreState(*this);
    }
}

void QvExtensionState::restorePositionsAndOutputs() const
{
    if (Qv::QvSmartPtr<QvExtension> const extension = getExtension()) {
        extension->_restorePositionsAndOutputs(*this);
    } else {
        Qv::LogDebug("QvInputOutputInterfaceState: cannot find object '%s' to restore state to.\n",
            mReference->getContentPath().getPath().c_str());
    }
}

} // namespace QvSim
