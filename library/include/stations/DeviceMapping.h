#pragma once

#include "QvData/ExtensionField.h"
#include "QvData/Field.h"
#include "QvData/FieldArray.h"
#include "connections/TransferFunctionData.h"
#include "extensions/IExtension.h"
#include "extensions/QvFactoryKey.h"
#include "extensions/QvSmartInterface.h"
#include "stations/IDevice.h"

#include <string>

namespace QvContent {

class ControlInterface;

} // namespace QvContent

namespace QvSim {

/// Says how one device drives one control interface, and the other way around, in a list of lines: each leads from a
/// field of the one to a field of the other. The mapping names both by their ids; the control-preset module finds them
/// and has the mapping connect them.
///
/// A child of a control preset. Belongs to the simulation thread.
class DeviceMapping : public IExtension
{
public:
    /// One line.
    class Data : public QvData::Container
    {
    public:
        static Qv::QvID const kSourceID;
        static Qv::QvID const kDestinationID;
        static Qv::QvID const kModifierID;
        static Qv::QvID const kDeviceIsSourceID;
        static Qv::QvID const kTransferFunctionDataID;

        Data(Qv::QvID const& id, QvData::Container* parent);
        ~Data() override;

        // Paths of fields within their extensions.
        QvData::Field<std::string> m_source;
        QvData::Field<std::string> m_destination;
        /// A field of the device: the value passes only while this field is true. Empty when the value always passes.
        QvData::Field<std::string> m_modifier;
        /// When false, the control interface is the source.
        QvData::Field<bool> m_deviceIsSource;
        TransferFunctionData m_transferFunctionData;
    };

    static QvFactoryKey const kFactoryKey;

    DeviceMapping(QvExtension* proxy, int version);
    ~DeviceMapping() override = 0;

    /// Appends a line and answers its index; -1, with a warning, when these fields cannot be mapped. The modifier may
    /// be null. Input and output may be given in either order.
    virtual int add(QvData::FieldBase* source, QvData::FieldBase* destination, QvData::FieldBase* modifier) = 0;
    virtual bool remove(unsigned long index) = 0;
    /// Removes the first line with these fields.
    virtual bool remove(QvData::FieldBase* source, QvData::FieldBase* destination, QvData::FieldBase* modifier) = 0;
    // These take effect in the next frame. When one handle is empty, the mapping shows as an error what is missing.
    virtual void map(
        QvSmartInterface<QvContent::ControlInterface> controlInterface, QvSmartInterface<IDevice> device) = 0;
    virtual void unmap() = 0;
    // The control interface and the device that are connected now, in contrast to those that map() asked for.
    virtual QvSmartInterface<QvContent::ControlInterface> const& getMappedControlInterface() const = 0;
    virtual QvSmartInterface<IDevice> const& getMappedDevice() const = 0;

    /// Whether the mapping belongs to the default preset of a control interface.
    bool isDefault() const;

    /// The input "Enabled": whether the mapping is to be mapped.
    QvData::Field<bool> m_enabled;
    /// The output "Enabled": whether its connections are there.
    QvData::Field<bool> m_connected;
    QvData::Field<std::string> m_controlID;
    IDevice::ID m_deviceID;
    QvData::FieldArray<Data> m_data;
    // What map() asked for last; connected from the next frame on. These belong to no container, so they are neither
    // shown nor stored.
    QvData::Field<QvExtension*> m_controlInterfaceExtension;
    QvData::Field<QvExtension*> m_mappedDeviceExtension;
};

} // namespace QvSim

extern template class QvData::FieldArray<QvSim::DeviceMapping::Data>;
