#pragma once

#include "application/ApplicationContext.h"

namespace QvSim {

/// The context of the process's application, for code that has no extension at hand. The application binds it when it
/// starts and detaches it when it ends.
struct ApplicationContextStaticHack
{
    static ApplicationContext& context;
};

} // namespace QvSim
