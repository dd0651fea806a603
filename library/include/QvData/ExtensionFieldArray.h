#pragma once

#include "QvData/ExtensionField.h"
#include "QvData/FieldArray.h"

namespace QvData {

/// The interface to which the elements' extensions are limited; the invalid id for none.
template <>
class _IFieldArray<Field<QvSim::QvExtension*>>
{
public:
    Qv::QvID const& getInterfaceId() const { return m_interfaceId; }

    void setInterfaceId(Qv::QvID const& interfaceId) { m_interfaceId = interfaceId; }

protected:
    void prepareElement(Field<QvSim::QvExtension*>& element) const { element.setInterfaceId(m_interfaceId); }

private:
    Qv::QvID m_interfaceId = Qv::QvID::INVALID;
};

extern template class FieldArray<Field<QvSim::QvExtension*>>;

} // namespace QvData
