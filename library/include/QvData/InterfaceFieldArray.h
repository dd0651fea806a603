#pragma once

#include "QvData/ExtensionFieldArray.h"
#include "QvData/InterfaceField.h"

#include <cstddef>

namespace QvData {

/// An array of pointers to extensions that have the interface I.
template <class I>
requires(!std::is_same_v<I, QvSim::QvExtension> && !std::is_same_v<I, Qv::QvMaterial>) class FieldArray<Field<I*>>
{
public:
    FieldArray(Qv::QvID const& id, Container* parent)
        : m_array(id, parent)
    {
        m_array.setInterfaceId(I::kFieldTypeId);
    }

    virtual bool isEqual(FieldBase const& other) const { return m_array.isEqual(other); }

    virtual bool isEqual(FieldArray const& other) const { return m_array.isEqual(other.m_array); }

    std::size_t size() const { return m_array.size(); }

    /// Null when the element points at no extension.
    I* get(std::size_t index) const { return QvSim::QvSmartInterface<I>(m_array[index].getValue()).get(); }

    FieldArray<Field<QvSim::QvExtension*>>& getArray() { return m_array; }

    FieldArray<Field<QvSim::QvExtension*>> const& getArray() const { return m_array; }

private:
    FieldArray<Field<QvSim::QvExtension*>> m_array;
};

} // namespace QvData
