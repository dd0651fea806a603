/*
 * Forwards pushes, pops and queries to the broadcaster implementation of an application. The
 * implementation is looked up through the application context at each call instead of being kept,
 * so a call made when there is none returns false.
 */
#include "distribution/ExtensionBroadcaster.h"

#include "application/QvApplication.h"
#include "distribution/ExtensionBroadcasterImplementation.h"

namespace QvSim {
namespace {

// Null when the context has no data or the data has no broadcaster, so each caller tests the
// result.
ExtensionBroadcasterImplementation* implementationOf(ApplicationContext const& context)
{
    auto const data = context.getData();
    return data ? data->m_extensionBroadcaster : nullptr;
}

} // namespace

ExtensionBroadcaster::ExtensionBroadcaster(QvApplication* application)
    : m_context(application->getApplicationContext())
{
}

bool ExtensionBroadcaster::pushExtension(QvExtension* extension)
{
    auto* const implementation = implementationOf(m_context);
    return implementation && implementation->pushExtension(extension);
}

bool ExtensionBroadcaster::popExtension(QvExtension* extension)
{
    auto* const implementation = implementationOf(m_context);
    return implementation && implementation->popExtension(extension);
}

bool ExtensionBroadcaster::isShared(QvExtension const* extension) const
{
    auto const* const implementation = implementationOf(m_context);
    return implementation && implementation->isShared(extension);
}

} // namespace QvSim
