/*
 * Tells the name path registry how to climb from an extension to its owner, and reports no
 * children for it.
 */
#include "extensions/QvExtensionNamePathBaseInterface.h"

#include "Qv/QvNamePathBaseInterfaceRegistry.h"
#include "extensions/QvExtension.h"
#include "objects/QvObject.h"

namespace QvSim {
namespace {

Qv::QvNamePathBaseInterfaceRegistry::Registration<QvExtension, QvExtensionNamePathBaseInterface> const sRegistration;

} // namespace

// Null for an object that is not an extension.
Qv::QvBase* QvExtensionNamePathBaseInterface::getParent(Qv::QvBase* object)
{
    auto const* const extension = dynamic_cast<QvExtension const*>(object);
    return extension ? extension->getOwner() : nullptr;
}

void QvExtensionNamePathBaseInterface::getChildren(Qv::QvBase*, Qv::QvArray<Qv::QvBase*>&) {}

} // namespace QvSim
