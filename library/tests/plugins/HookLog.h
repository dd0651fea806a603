#pragma once

#include "QvPlatform/Log.h"
#include "objects/IObject.h"
#include "objects/QvObject.h"

/// The log is what the test plug-ins and the test program share: in it they put down who was called, in this order.
namespace TestPlugins {

/// "<extension>: <call> <other extension>"
inline void logCall(QvSim::QvExtension const* extension, char const* call, QvSim::QvExtension const* other)
{
    Qv::LogInfo("%s: %s %s", extension->getName().c_str(), call, other->getName().c_str());
}

/// Logs the hooks of an implementation.
template <class Base>
class HookLog : public Base
{
public:
    using Base::Base;

    void onAddToOwner(QvSim::QvObject* owner) override { logCall(this->getProxy(), "onAddToOwner", owner); }

    void onRemoveFromOwner(QvSim::QvObject* owner) override { logCall(this->getProxy(), "onRemoveFromOwner", owner); }

    void onSynchronized(QvSim::IExtension const& other) override
    {
        logCall(this->getProxy(), "onSynchronized", other.getProxy());
    }
};

} // namespace TestPlugins
