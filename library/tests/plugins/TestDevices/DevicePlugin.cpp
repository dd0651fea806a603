/*
 * Provides a device whose readings are outputs of its proxy and whose force is an input.
 * Initializing the plug-in registers it under the shared key, so that others can name the type
 * without knowing the class.
 */
#include "../JoystickKey.h"
#include "QvPlatform/QvPlugin.h"
#include "extensions/IExtension.h"
#include "extensions/RegisterType.h"
#include "stations/IDevice.h"

namespace {

/// An axis with a shift button, and a motor that pushes back.
class Joystick : public QvSim::IExtension, public QvSim::IDevice
{
public:
    explicit Joystick(QvSim::QvExtension* proxy)
        : IExtension(proxy, 1)
        , IDevice(proxy)
        , m_axis("Axis", 0.0, proxy->getOutputContainer())
        , m_shift("Shift", false, proxy->getOutputContainer())
        , m_light("Light", proxy->getOutputContainer())
        , m_force("Force", 0.0, proxy->getInputContainer())
    {
        // The ID is a member of a base class, so it is filled in the body and not in the
        // initializer list.
        m_deviceID.m_type = "Joystick";
        m_deviceID.m_name = "Stick";
    }

    ~Joystick() override = default;

private:
    QvData::Field<double> m_axis;
    QvData::Field<bool> m_shift;
    QvData::Field<Qv::QvColor> m_light;
    QvData::Field<double> m_force;
};

} // namespace

QV_PLUGIN_INITIALIZE()
{
    QvSim::registerType<QvSim::QvExtension, Joystick>(TestPlugins::kJoystickKey);
}
