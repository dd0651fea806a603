#pragma once

#include "Qv/QvRefCount.h"
#include "Qv/QvSmartPtr.h"

namespace QvSim {

/// Keeps the lines that a device mapping had at one moment. The mapping can be restored once from it.
class DeviceMappingRestorePoint
{
public:
    DeviceMappingRestorePoint() = default;

    explicit DeviceMappingRestorePoint(Qv::QvSmartPtr<Qv::QvRefCount> const& data)
        : m_data(data)
    {
    }

    /// For the control-preset module, which alone knows what is inside.
    Qv::QvSmartPtr<Qv::QvRefCount> const& _getData() const { return m_data; }

private:
    Qv::QvSmartPtr<Qv::QvRefCount> m_data;
};

} // namespace QvSim
