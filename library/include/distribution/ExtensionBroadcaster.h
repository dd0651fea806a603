#pragma once

#include "application/ApplicationContext.h"

namespace QvSim {

class QvApplication;
class QvExtension;

/// Brings content that is made while a simulation runs to its other processes. A light handle of the application's
/// broadcaster, for services that keep one. Belongs to the simulation thread.
class ExtensionBroadcaster
{
public:
    explicit ExtensionBroadcaster(QvApplication* application);

    /// Sends the extension with all that is below it. Another call brings the copies up to date. False for an extension
    /// that is part of an instance, has no owner or is in no application.
    bool pushExtension(QvExtension* extension);
    /// Has the other processes remove their copies. False for an extension that another process has sent, unless that
    /// process has ended since.
    bool popExtension(QvExtension* extension);
    /// The other processes have the extension, too: this one has pushed it or got it from them.
    bool isShared(QvExtension const* extension) const;

private:
    ApplicationContext m_context;
};

} // namespace QvSim
