#pragma once

#include "extensions/IApplicationListener.h"

namespace QvSim {

class QvExtension;

/// An application listener that may refuse a change of the application's mode, prepare for it and ask for one.
class IApplicationSequence : public IApplicationListener
{
public:
    explicit IApplicationSequence(QvExtension* extension);
    ~IApplicationSequence() override;

    void onApplicationModeChange(eApplicationMode previous, eApplicationMode next) override;
    virtual void doPreApplicationModeChangeAction(eApplicationMode current, eApplicationMode requested);
    virtual bool canApplicationModeChange(eApplicationMode current, eApplicationMode requested);

    /// True once the request is on its way; false without an application.
    bool requestApplicationModeChange(eApplicationMode mode);
};

} // namespace QvSim
