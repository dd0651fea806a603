/*
 * Forms the base of what a plug-in implements and ties it to its proxy, a QvExtension. The
 * constructor hands itself to the proxy; afterwards name, application context and parent are read
 * through the proxy, so nothing of them is kept here. The event handlers do nothing, so a derived
 * class overrides just those it needs.
 */
#include "extensions/IExtension.h"

#include "QvPlatform/Log.h"
#include "extensions/QvExtension.h"
#include "extensions/QvInputOutputContainer.h"
#include "extensions/QvSmartInterface.h"
#include "objects/IObject.h"

namespace QvSim {

IExtension::IExtension(QvExtension* proxy, int version)
    : m_proxy(proxy)
    , m_interfaceVersion(version)
{
    if (m_proxy) {
        // Only the base part exists yet: a virtual call through this pointer reaches IExtension's
        // own versions until the derived constructor runs.
        m_proxy->_setIExtension(this);
    } else {
        Qv::LogError("IExtension can't be created with a NULL proxy.\n");
    }
}

IExtension::~IExtension()
{
    // The proxy has owned the implementation since this constructor ran. When the constructor of a derived class
    // throws, the language destroys it: the proxy must not do so again.
    if (m_proxy && m_proxy->m_implementation == this) {
        m_proxy->m_implementation = nullptr;
    }
}

void IExtension::onActive() {}

void IExtension::onInactive() {}

void IExtension::onAddToOwner(QvObject*) {}

void IExtension::onRemoveFromOwner(QvObject*) {}

void IExtension::onLoaded(std::istream&, int) {}

void IExtension::onSaving(std::ostream&) {}

void IExtension::onLoading(QvData::Container&, int) {}

std::pair<QvData::FieldBase*, QvData::FieldBase*> IExtension::onRestoringConnection(
    QvExtension*, std::string const&, int, QvExtension*, std::string const&, int)
{
    return {nullptr, nullptr};
}

void IExtension::onStateSave(std::ostream&) {}

void IExtension::onStateRestore(std::istream&) {}

void IExtension::onSynchronized(IExtension const&) {}

std::string const& IExtension::getName() const
{
    // Needs a proxy, as do setName(), getApplicationContext() and getParent(); hasImplementation()
    // also answers without one.
    return m_proxy->getFieldsContainer()->getNameField().getValue();
}

void IExtension::setName(std::string const& name)
{
    m_proxy->getFieldsContainer()->getNameField().setValue(name);
}

bool IExtension::hasImplementation() const
{
    return m_proxy && m_proxy->hasImplementation();
}

ApplicationContext IExtension::getApplicationContext() const
{
    return m_proxy->getApplicationContext();
}

QvSmartInterface<IObject> IExtension::getParent() const
{
    return m_proxy->getOwner();
}

} // namespace QvSim
