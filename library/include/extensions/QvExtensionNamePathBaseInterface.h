#pragma once

#include "Qv/QvNamePathBaseInterface.h"

namespace QvSim {

/// Lets object paths pass through extensions: up to the owner; an extension has nothing below it.
class QvExtensionNamePathBaseInterface : public Qv::QvNamePathBaseInterface
{
public:
    Qv::QvBase* getParent(Qv::QvBase* extension) override;
    void getChildren(Qv::QvBase* extension, Qv::QvArray<Qv::QvBase*>& children) override;
};

} // namespace QvSim
