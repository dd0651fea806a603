#pragma once

#include "application/eApplicationMode.h"

#include <string>

namespace QvSim {

class QvApplication;

/// Is told of mode changes, pauses, logged errors and failures of the application itself, on the simulation thread.
/// Errors of extensions (QvExtension::addError) are not told: ask QvObject::getAllErrors(). Nor are exceptions of
/// modules: the log has them as warnings.
///
/// An extension that implements it is found when it joins the application. It is called only while it is active: unless
/// a module manages the extension anyway, the class derives from IAutoManaged too. Other listeners go to
/// QvApplication::registerListener.
class IApplicationListener
{
public:
    IApplicationListener() = default;
    virtual ~IApplicationListener() = 0;

    virtual void onApplicationModeChange(eApplicationMode previous, eApplicationMode next);
    virtual void onSimulationPauseChanged(bool paused);
    virtual void onError(std::string const& text);

    /// Null while no application notifies the listener.
    QvApplication* getApplication() const { return m_application; }

    void _setApplication(QvApplication* application) { m_application = application; }

private:
    QvApplication* m_application = nullptr;
};

} // namespace QvSim
