/*
 * Forwards the children that an object gains or loses to the setup, which keeps its lists from
 * these calls. The setup is held by plain pointer and must outlive the listener's registration.
 */
#include "application/ApplicationConfigObjectListener.h"

#include "application/ApplicationConfigImplementation.h"

namespace QvSim {

ApplicationConfigObjectListener::ApplicationConfigObjectListener(ApplicationConfigImplementation* setup)
    : m_setup(setup)
{
}

ApplicationConfigObjectListener::~ApplicationConfigObjectListener() = default;

void ApplicationConfigObjectListener::onExtensionAdded(QvObject*, QvExtension* extension)
{
    m_setup->_onExtensionAdded(extension);
}

void ApplicationConfigObjectListener::onExtensionRemoved(QvObject*, QvExtension* extension)
{
    m_setup->_onExtensionRemoved(extension);
}

} // namespace QvSim
