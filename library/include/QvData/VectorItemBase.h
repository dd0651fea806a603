#pragma once

#include "QvData/FieldBase.h"

#include <cstddef>

namespace QvData {

class VectorBase;

/// The view of one element of a value vector, which hands it out as the changed field of a notification. It is valid
/// during that notification only and is never a child of a container.
class VectorItemBase : public FieldBase
{
public:
    VectorItemBase();
    VectorItemBase(VectorItemBase const&) = delete;
    ~VectorItemBase() override;

    void accept(FieldVisitor& visitor) override;
    bool copyValue(FieldBase const& source) override;
    QvSim::QvExtension* getOwnerExtension() const override;
    Types::FieldTypeEnum getFieldType() const override;
    FieldBase* clone(Container* parent) const override;
    FieldBase* clone(Qv::QvID const& id, Container* parent) const override;
    void reset() override;

    virtual VectorBase* getVector() const = 0;
    virtual std::size_t getIndex() const = 0;

    Types::DataTypeEnum getDataType() const;

protected:
    /// Borrows the parent of the vector, so that the item has a place in the tree.
    void _setParentLink(Container* parent) { m_parent = parent; }
};

} // namespace QvData
