#pragma once

#include "Qv/QvID.h"
#include "QvData/Container.h"
#include "QvData/Field.h"

#include <string>

namespace QvSim {

class QvExtension;

/// What a plug-in implements, beside IExtension, for a piece of hardware with which an operator works. Belongs to the
/// simulation thread.
class IDevice
{
public:
    /// Tells devices apart. Two that are equal field by field denote the same device.
    class ID : public QvData::Container
    {
    public:
        ID(Qv::QvID const& id, QvData::Container* parent);

        QvData::Field<std::string> m_type;
        QvData::Field<std::string> m_name;
        /// Tells apart devices of one type and name.
        QvData::Field<std::string> m_identifier;
        /// The name of the seat that lists the device; empty when none does.
        QvData::Field<std::string> m_seatId;
    };

    static Qv::QvID const kFieldTypeId;

    explicit IDevice(QvExtension* proxy);
    IDevice(IDevice const&) = delete;
    IDevice& operator=(IDevice const&) = delete;
    virtual ~IDevice() = 0;

    ID m_deviceID;
};

} // namespace QvSim
