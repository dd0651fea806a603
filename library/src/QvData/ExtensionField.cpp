#include "QvData/ExtensionField.h"

#include "QvData/ExtensionFieldArray.h"
#include "QvData/Field.inl"
#include "QvData/FieldArray.inl"
#include "QvData/FieldProducers.h"
#include "extensions/QvExtension.h"

namespace QvData {

using ExtensionTraits = ValueTraits<QvSim::QvExtension*>;

bool ExtensionTraits::isEqual(QvSim::QvExtension* left, QvSim::QvExtension* right)
{
    return left == right || (left && right && left->getContentID() == right->getContentID());
}

ExtensionTraits::Stored ExtensionTraits::make(FieldBase& owner, QvSim::QvExtension* value)
{
    return Stored(&owner, value);
}

QvSim::QvExtension* ExtensionTraits::read(Stored const& stored)
{
    return stored.getTarget();
}

bool ExtensionTraits::holds(Stored const& stored, QvSim::QvExtension* value)
{
    // A pointer at missing content is not null.
    return value ? stored.getTarget() == value || value->getContentID() == stored.getContentID() : !stored.isSet();
}

void _IField<QvSim::QvExtension*>::_clone(_IField const& other)
{
    m_interfaceId = other.m_interfaceId;
    enableStrongReference(other.isStrongReference());
}

void _IField<QvSim::QvExtension*>::_takeReferenceOf(_IField const& other)
{
    _takeReference(other.reference());
}

void _IField<QvSim::QvExtension*>::_takeReference(QvSim::QvContentReference const& other)
{
    bool const isStrong = isStrongReference();
    reference() = other;
    if (isStrongReference() != isStrong) {
        enableStrongReference(isStrong);
    }
}

ExtensionTraits::Stored& _IField<QvSim::QvExtension*>::reference()
{
    return static_cast<Field<QvSim::QvExtension*>*>(this)->m_value;
}

ExtensionTraits::Stored const& _IField<QvSim::QvExtension*>::reference() const
{
    return static_cast<Field<QvSim::QvExtension*> const*>(this)->m_value;
}

QvSim::QvContentID const& _IField<QvSim::QvExtension*>::getContentId() const
{
    return reference().getContentID();
}

void _IField<QvSim::QvExtension*>::enableStrongReference(bool strong)
{
    reference().enableStrongReference(strong);
}

bool _IField<QvSim::QvExtension*>::isStrongReference() const
{
    return reference().isStrongReference();
}

bool _IField<QvSim::QvExtension*>::isInterfaceType() const
{
    QvSim::QvExtension* const extension = reference().getTarget();
    return extension && Types::extensionIsInterfaceFieldType(extension, m_interfaceId);
}

/// By content id: the extension may be missing at the moment.
template <>
void Field<QvSim::QvExtension*>::takeValueOf(Field const& other)
{
    if (other.m_valueFunction) {
        setValue(other.m_valueFunction->function());
    } else if (!(getContentId() == other.getContentId())) {
        _takeReferenceOf(other);
        _notifyChanged(*this);
    }
}

/// By content id, so that pointers at the same missing extension are equal.
template <>
bool Field<QvSim::QvExtension*>::hasValueOf(Field const& other) const
{
    if (m_valueFunction || other.m_valueFunction) {
        return ExtensionTraits::isEqual(currentValue(), other.currentValue());
    }
    return getContentId() == other.getContentId();
}

template class Field<QvSim::QvExtension*>;
template class FieldArray<Field<QvSim::QvExtension*>>;

} // namespace QvData
