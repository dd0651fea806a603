#pragma once

#include "Qv/QvRefCount.h"
#include "Qv/QvSmartPtr.h"

namespace QvSim {

/// What a device mapping looked like at one moment. It restores the mapping once.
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
