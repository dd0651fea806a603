/*
 * Presents an element of a vector as a field that has no data of its own to copy, clone or reset.
 * Owner, field type and data type are asked of the vector at each call, so getVector() has to give
 * one by then.
 */
#include "QvData/VectorItemBase.h"

#include "QvData/VectorBase.h"

namespace QvData {

VectorItemBase::VectorItemBase()
    : FieldBase(Qv::QvID(0), Types::kVectorItemType, nullptr)
{
}

VectorItemBase::~VectorItemBase()
{
    // The container does not know the item, and has nothing to remove.
    _setParentLink(nullptr);
}

void VectorItemBase::accept(FieldVisitor&) {}

bool VectorItemBase::copyValue(FieldBase const&)
{
    return false;
}

QvSim::QvExtension* VectorItemBase::getOwnerExtension() const
{
    return getVector()->getOwnerExtension();
}

Types::FieldTypeEnum VectorItemBase::getFieldType() const
{
    return getVector()->getFieldType();
}

FieldBase* VectorItemBase::clone(Container*) const
{
    return nullptr;
}

FieldBase* VectorItemBase::clone(Qv::QvID const&, Container*) const
{
    return nullptr;
}

void VectorItemBase::reset() {}

Types::DataTypeEnum VectorItemBase::getDataType() const
{
    return getVector()->getDataType();
}

} // namespace QvData
