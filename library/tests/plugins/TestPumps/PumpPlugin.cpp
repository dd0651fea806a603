/*
 * Registers a pump whose wear lies outside its fields and is therefore carried by the state and
 * synchronization hooks. Other modules reach the wear through the IPump interface.
 */
#include "../HookLog.h"
#include "../IPump.h"
#include "QvData/ExtensionField.h"
#include "QvPlatform/QvPlugin.h"
#include "extensions/RegisterType.h"

#include <istream>
#include <ostream>

namespace {

class Pump : public TestPlugins::HookLog<QvSim::IExtension>, public TestPlugins::IPump
{
public:
    explicit Pump(QvSim::QvExtension* proxy)
        : HookLog(proxy, 1)
        , m_speed("speed", 0.0, proxy->getInputContainer())
        , m_next("next", proxy->getInputContainer())
        , m_flow("flow", 0.0, proxy->getOutputContainer())
    {
    }

    ~Pump() override = default;

    int getWear() const override { return m_wear; }

    void setWear(int wear) override { m_wear = wear; }

    void onSynchronized(IExtension const& other) override
    {
        // This override replaces the logging one, so the base must be called explicitly or the log
        // would lack the line.
        HookLog::onSynchronized(other);
        // The interface is enough to read the wear; an implementation without it makes the cast
        // throw std::bad_cast.
        m_wear = dynamic_cast<IPump const&>(other).getWear();
    }

    void onStateSave(std::ostream& stream) override { stream << m_wear; }

    void onStateRestore(std::istream& stream) override { stream >> m_wear; }

private:
    QvData::Field<double> m_speed;
    QvData::Field<QvSim::QvExtension*> m_next;
    QvData::Field<double> m_flow;
    int m_wear = 0;
};

} // namespace

QV_PLUGIN_INITIALIZE()
{
    QvSim::registerType<QvSim::QvExtension, Pump>(TestPlugins::kPumpKey);
}
