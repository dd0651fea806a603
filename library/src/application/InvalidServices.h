#pragma once

namespace QvContent {

class KeyFrameManager;

} // namespace QvContent

namespace QvSim {

class EventManager;
class KinematicRecorder;
class RemoteAccessManager;
class RenderingService;
class RoleSeatManager;
class SimulatorMonitor;
class UnitSystem;

/// Null objects for services that the application does not have: they log each call and do nothing. Each is made on
/// first use and never destroyed, so that contexts can answer it at any time. Any thread may call.
EventManager& sInvalidEventManager();
QvContent::KeyFrameManager& sInvalidKeyFrameManager();
KinematicRecorder& sInvalidKinematicRecorder();
SimulatorMonitor& sInvalidSimulatorMonitor();
RoleSeatManager& sInvalidRoleSeat();
RemoteAccessManager& sInvalidRemoteAccessManager();
UnitSystem& sInvalidUnitSystem();
RenderingService& sInvalidRenderingService();

} // namespace QvSim
