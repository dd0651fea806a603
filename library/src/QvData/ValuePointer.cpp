/*
 * Keeps a field's reference to an extension up to date and tells the field when its target becomes
 * another. Each registry event is passed on to QvContentReference inside tellOwnerOfChange(),
 * which compares the target's address before and after it. The owner is held as a plain pointer
 * and is used without a check, so it has to be there whenever an event changes the target.
 */
#include "QvData/ValuePointer.h"

#include "QvData/FieldBase.h"
#include "extensions/QvExtension.h"

namespace QvData {

ValuePointer<QvSim::QvExtension>::ValuePointer(FieldBase* owner, QvSim::QvExtension* extension)
    : m_owner(owner)
{
    // Without an extension the reference stays as its base class constructed it.
    if (extension) {
        *this = extension;
    }
}

ValuePointer<QvSim::QvExtension>::~ValuePointer() = default;

/// The registry's event may make the reference point to another extension or to none. Only then the observers of the
/// field are called.
template <class Event>
void ValuePointer<QvSim::QvExtension>::tellOwnerOfChange(Event event)
{
    QvSim::QvExtension const* const before = _getTargetAddress();
    event();
    // An event about some other extension leaves the address as it was, and the observers hear
    // nothing.
    if (_getTargetAddress() != before) {
        m_owner->refreshObservers();
    }
}

void ValuePointer<QvSim::QvExtension>::onExtensionRegistered(QvSim::QvExtension* extension)
{
    tellOwnerOfChange([&] { QvContentReference::onExtensionRegistered(extension); });
}

void ValuePointer<QvSim::QvExtension>::onExtensionIDChanged(
    QvSim::QvExtension* extension, QvSim::QvContentID const& oldID)
{
    tellOwnerOfChange([&] { QvContentReference::onExtensionIDChanged(extension, oldID); });
}

void ValuePointer<QvSim::QvExtension>::onExtensionUnregistered(QvSim::QvExtension* extension)
{
    tellOwnerOfChange([&] { QvContentReference::onExtensionUnregistered(extension); });
}

void ValuePointer<QvSim::QvExtension>::onIgnoreChanged(QvSim::QvExtension* extension, bool ignored)
{
    tellOwnerOfChange([&] { QvContentReference::onIgnoreChanged(extension, ignored); });
}

void ValuePointer<QvSim::QvExtension>::onExtensionReplaced(
    QvSim::QvExtension* oldExtension, QvSim::QvExtension* newExtension)
{
    tellOwnerOfChange([&] { QvContentReference::onExtensionReplaced(oldExtension, newExtension); });
}

} // namespace QvData
