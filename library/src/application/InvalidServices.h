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

/// What stands in for a service that the application does not have: it logs that and does nothing. Each is made on
/// first use and never destroyed, so that contexts may be asked at any time. Any thread may call.
EventManager& sInvalidEventManager();
QvContent::KeyFrameManager& sInvalidKeyFrameManager();
KinematicRecorder& sInvalidKinematicRecorder();
SimulatorMonitor& sInvalidSimulatorMonitor();
RoleSeatManager& sInvalidRoleSeat();
RemoteAccessManager& sInvalidRemoteAccessManager();
UnitSystem& sInvalidUnitSystem();
RenderingService& sInvalidRenderingService();

} // namespace QvSim
