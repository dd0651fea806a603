/*
 * Gives objects their default behaviour: the hooks accept additions and otherwise do nothing,
 * while adding, removing and finding children is passed on to the QvObject that the constructor
 * got as proxy.
 */
#include "objects/IObject.h"

#include "extensions/QvSmartInterface.h"
#include "objects/IAcceptSimulatorModule.h"
#include "objects/QvObject.h"

namespace QvSim {

IAcceptSimulatorModule::~IAcceptSimulatorModule() = default;

IObject::IObject(QvObject* proxy, int version)
    : IExtension(proxy, version)
    , m_objectProxy(proxy)
{
}

IObject::~IObject() = default;

// Refuses an extension whose implementation is itself an IObject, so by this default objects do
// not nest.
bool IObject::isCompatible(QvExtension* extension) const
{
    return !implementationAs<IObject>(extension);
}

bool IObject::onExtensionAdded(QvExtension*)
{
    return true;
}

void IObject::onExtensionRemoved(QvExtension*) {}

void IObject::buildHierarchy() {}

bool IObject::add(QvSmartInterface<IExtension> const& extension)
{
    return m_objectProxy->add(extension);
}

void IObject::remove(QvSmartInterface<IExtension> const& extension)
{
    m_objectProxy->remove(extension);
}

QvSmartInterface<IExtension> IObject::findExtensionByName(std::string const& name, bool recursive) const
{
    return m_objectProxy->findExtensionByName(name, recursive);
}

Qv::QvArray<QvExtension*> IObject::findExtensionsByKey(QvFactoryKey const& key, bool recursive) const
{
    return m_objectProxy->findExtensionsByKey(key, recursive);
}

} // namespace QvSim
