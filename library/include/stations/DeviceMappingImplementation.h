#pragma once

#include "QvData/DelegateConnection.h"
#include "stations/DeviceConnection.h"
#include "stations/DeviceMapping.h"

#include <memory>
#include <utility>
#include <vector>

namespace QvSim {

/// The device mapping that its factory key makes. A change only marks the mapping as dirty. In the next frame the
/// control-preset module has all dirty mappings connect again, and then has their new lines start.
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

    /// One connection for each field at which a line begins, in the order of the lines; empty while the mapping is not
    /// connected.
    std::vector<DeviceConnection> const& getDeviceConnections() const { return m_deviceConnections; }

    void setDirty() { m_dirty = true; }

    bool isDirty() const { return m_dirty; }

    /// Ends the connections of a dirty mapping, which stays dirty.
    void cleanup()
    {
        if (m_dirty) {
            _cleanup();
        }
    }

    /// Connects a dirty mapping again, as map() has asked.
    void update();
    /// Connects these two, also when the mapping is not dirty.
    void update(QvSmartInterface<QvContent::ControlInterface> controlInterface, QvSmartInterface<IDevice> device);
    // The two halves of an update. The new lines start when all mappings are connected: only then is it known which
    // levers are held.
    void connect(QvSmartInterface<QvContent::ControlInterface> controlInterface, QvSmartInterface<IDevice> device);
    void start();

    /// The source and the destination of a line; null for a field that the device or the control interface lacks, which
    /// the mapping then shows as an error.
    std::pair<QvData::FieldBase*, QvData::FieldBase*> getFields(Data const& line);

    /// See DeviceConnection::isHeld().
    bool isHeld(QvData::FieldBase const& output) const;

    /// Ends the connections, also when the mapping is not dirty.
    void _cleanup();

private:
    /// False for a line that has connected the present device and control interface in the same form before.
    bool isNew(Data const& line) const;
    /// The first line decides for which control interface and which device the mapping is made. Warns when a later line
    /// belongs to others.
    void expect(QvExtension const& controlInterface, QvExtension const& device);
    void connectLines();
    void reportMissing();
    void reportMissingFields(Data const& line, QvData::FieldBase const* source, QvData::FieldBase const* destination);

    std::vector<DeviceConnection> m_deviceConnections;
    /// A copy of the lines that were connected last. Null when they have never connected the present device and control
    /// interface.
    std::unique_ptr<QvData::FieldBase> m_connectedLines;
    bool m_dirty = false;
    bool m_isConnecting = false;
    std::vector<QvData::DelegateConnection> m_observers;
    QvSmartInterface<QvContent::ControlInterface> m_mappedControlInterface;
    QvSmartInterface<IDevice> m_mappedDevice;
};

} // namespace QvSim
