/*
 * Defines the thread's own s_innermost pointer, null until a scope sets it.
 */
#include "QvData/NotificationScope.h"

namespace QvData {

constinit thread_local NotificationScope* NotificationScope::s_innermost = nullptr;

} // namespace QvData
