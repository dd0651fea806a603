#pragma once

#include "Qv/QvArray.h"
#include "extensions/IExtension.h"
#include "extensions/QvFactoryKey.h"

#include <string>

namespace QvSim {

/// What a plug-in implements to give an object its behaviour: it decides which children the object accepts and is told
/// of children that come and go. Its proxy is the object. Everything runs on the thread that changes the object.
class IObject : public IExtension
{
public:
    IObject(QvObject* proxy, int version);
    ~IObject() override;

    /// By default an object accepts everything but objects. Not called for an extension whose plug-in is missing: that
    /// is accepted.
    virtual bool isCompatible(QvExtension* extension) const;
    /// The returned value has no effect.
    virtual bool onExtensionAdded(QvExtension* extension);
    /// Called before the child leaves.
    virtual void onExtensionRemoved(QvExtension* extension);
    /// For hosts and plug-ins: the framework does not call it.
    virtual void buildHierarchy();

    // These call the functions of the same name of the object.
    bool add(QvSmartInterface<IExtension> const& extension);
    void remove(QvSmartInterface<IExtension> const& extension);
    QvSmartInterface<IExtension> findExtensionByName(std::string const& name, bool recursive) const;
    Qv::QvArray<QvExtension*> findExtensionsByKey(QvFactoryKey const& key, bool recursive) const;

    QvObject* getObjectProxy() const { return m_objectProxy; }

private:
    QvObject* m_objectProxy;
};

} // namespace QvSim
