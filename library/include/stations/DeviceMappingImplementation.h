#pragma once

#include "QvData/DelegateConnection.h"
#include "stations/DeviceConnection.h"
#include "stations/DeviceMapping.h"

#include <memory>
#include <utility>
#include <vector>

namespace Qv {

class AllSteps;

} // namespace Qv

namespace QvSim {

/// The device mapping that its factory key makes. Changes only mark it as dirty: the control-preset module has it take
/// its connections down at the start of the next frame, and build them anew when all mappings know to whom they belong.
class DeviceMappingImplementation : public DeviceMapping
{
public:
    explicit DeviceMappingImplementation(QvExtension* proxy);
    ~DeviceMappingImplementation() override;

    void onActive() override;
    void onInactive() override;
    void onSynchronized(IExtension const& definition) override;

    int add(QvData::FieldBase* source, QvData::FieldBase* destination, QvData::FieldBase* modifier) override;
    bool remove(unsigned long index) override;
    bool remove(QvData::FieldBase* source, QvData::FieldBase* destination, QvData::FieldBase* modifier) override;
    void map(QvSmartInterface<QvContent::ControlInterface> controlInterface, QvSmartInterface<IDevice> device) override;
    void unmap() override;
    QvSmartInterface<QvContent::ControlInterface> const& getMappedControlInterface() const override;
    QvSmartInterface<IDevice> const& getMappedDevice() const override;

    /// One for each field at which a line begins, in the order of the lines; empty while the mapping is not connected.
    std::vector<DeviceConnection> const& getDeviceConnections() const { return m_deviceConnections; }

    void setDirty() { m_dirty = true; }

    bool isDirty() const { return m_dirty; }

    // Nothing unless the mapping is dirty.

    void cleanup()
    {
        if (m_dirty) {
            _cleanup();
        }
    }

    void update()
    {
        if (m_dirty) {
            rebuild();
        }
    }

    /// Builds the connections for these two, dirty or not.
    void update(QvSmartInterface<QvContent::ControlInterface> controlInterface, QvSmartInterface<IDevice> device);

    /// The source and the destination of a line, null for what the mapped extensions lack.
    std::pair<QvData::FieldBase*, QvData::FieldBase*> getFields(Data const& line);

    /// Whether the output belongs to a live line whose lever is not at rest.
    bool isHeld(QvData::FieldBase const& output) const;

    void _cleanup();

private:
    bool isNew(Data const& line) const;
    void expect(QvExtension const& controlInterface, QvExtension const& device);
    void rebuild();
    void connectLines(Qv::AllSteps& steps);
    void reportMissing();
    void reportMissingFields(Data const& line, QvData::FieldBase const* source, QvData::FieldBase const* destination);

    std::vector<DeviceConnection> m_deviceConnections;
    /// A copy of those that were connected last, with the present control interface and device; null when none were.
    std::unique_ptr<QvData::FieldBase> m_connectedLines;
    bool m_dirty = false;
    bool m_isConnecting = false;
    std::vector<QvData::DelegateConnection> m_observers;
    QvSmartInterface<QvContent::ControlInterface> m_mappedControlInterface;
    QvSmartInterface<IDevice> m_mappedDevice;
};

} // namespace QvSim
