/*
 * Holds the state behind an ApplicationContext, and starts with the creating thread as simulation
 * thread.
 */
#include "application/ApplicationContextData.h"

#include "QvPlatform/QvThread.h"
#include "application/ConsoleService.h"

namespace QvSim {

ApplicationContextData::ApplicationContextData()
    : m_simulationThread(Qv::QvThreadGetID())
{
}

ApplicationContextData::~ApplicationContextData() = default;

} // namespace QvSim
