#pragma once

namespace QvSim {

class QvApplication;

/// An implementation that is told when it joins and leaves an application, and of the start and the end of each frame's
/// walk over the modules. The class that derives from it is an IExtension too. Called on the simulation thread.
class IApplicationExtension
{
public:
    IApplicationExtension() = default;
    virtual ~IApplicationExtension() = 0;

    virtual void onAddToApplication(QvApplication* application);
    virtual void onRemoveFromApplication(QvApplication* application);
    virtual void onPreUpdate();
    virtual void onPostUpdate();

    /// Null while detached.
    QvApplication* getApplication() const { return m_application; }

    /// Leaves the current application and joins the given one, if any. What a hook throws is logged.
    void _setApplication(QvApplication* application);

private:
    QvApplication* m_application = nullptr;
};

} // namespace QvSim
