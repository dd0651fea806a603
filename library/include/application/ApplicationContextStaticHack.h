#pragma once

#include "application/ApplicationContext.h"

namespace QvSim {

/// The context of the process's application, for code that has no extension at hand. The application binds it when it
/// starts and detaches it when it ends.
struct ApplicationContextStaticHack
{
    static ApplicationContext& context;

    static void set(ApplicationContext const& present);
    /// The simulation thread may change `context` at any time.
    static ApplicationContext getOnAnyThread();
};

} // namespace QvSim
