#include "QvData/DeprecatedField.h"

#include "Qv/QvEnumTable.h"
#include "QvData/Field.h"
#include "QvPlatform/Log.h"

#include <memory>
#include <typeinfo>

namespace QvData {

namespace {

void refuseUse(std::type_info const& storedType)
{
    Qv::LogError("Field<%s> should not be used", Qv::getTypeName(storedType));
}

} // namespace

template <class T, class U, int D>
DeprecatedField<T, U, D>::DeprecatedField()
    : FieldBase(static_cast<Types::DataTypeEnum>(D))
{
}

template <class T, class U, int D>
DeprecatedField<T, U, D>::DeprecatedField(Qv::QvID const& id, Container* parent)
    : DeprecatedField(0, id, parent)
{
}

template <class T, class U, int D>
DeprecatedField<T, U, D>::DeprecatedField(U value, Qv::QvID const& id, Container* parent)
    : FieldBase(id, static_cast<Types::DataTypeEnum>(D), parent)
    , m_value(value)
{
}

template <class T, class U, int D>
void DeprecatedField<T, U, D>::setValue(U value)
{
    m_value = value;
    m_range._boundToLimit(m_value);
}

template <class T, class U, int D>
bool DeprecatedField<T, U, D>::setValidRange(U minimum, U maximum)
{
    if (!m_range.set(minimum, maximum)) {
        return false;
    }
    _notifyPropertyChangedToParents(*this);
    if (m_range._boundToLimit(m_value)) {
        _notifyChanged(*this);
    }
    return true;
}

template <class T, class U, int D>
bool DeprecatedField<T, U, D>::getValidRange(U& minimum, U& maximum) const
{
    minimum = m_range.minimum;
    maximum = m_range.maximum;
    return m_range.enabled;
}

template <class T, class U, int D>
void DeprecatedField<T, U, D>::accept(FieldVisitor&)
{
    refuseUse(typeid(T));
}

template <class T, class U, int D>
bool DeprecatedField<T, U, D>::copyValue(FieldBase const&)
{
    refuseUse(typeid(T));
    return false;
}

template <class T, class U, int D>
bool DeprecatedField<T, U, D>::initializeFrom(FieldBase const& source)
{
    return FieldBase::initializeFrom(source);
}

template <class T, class U, int D>
FieldBase* DeprecatedField<T, U, D>::clone(Container* parent) const
{
    return clone(getID(), parent);
}

template <class T, class U, int D>
FieldBase* DeprecatedField<T, U, D>::clone(Qv::QvID const& id, Container* parent) const
{
    auto field = std::make_unique<Field<U>>(id, m_value, parent);
    field->_setDeletable(true);
    field->setPhysicalDimension(getPhysicalDimension());
    field->setDescription(getDescription());
    if (m_range.enabled) {
        field->setValidRange(m_range.minimum, m_range.maximum);
    }
    return field.release();
}

template <class T, class U, int D>
void DeprecatedField<T, U, D>::reset()
{
    setValue(0);
}

template <class T, class U, int D>
bool DeprecatedField<T, U, D>::getRawValue(void* value) const
{
    if (!value) {
        return false;
    }
    *static_cast<U*>(value) = m_value;
    return true;
}

template class DeprecatedField<long, int, Types::kDeprecatedLongType>;
template class DeprecatedField<unsigned long, unsigned int, Types::kDeprecatedUnsignedLongType>;

} // namespace QvData
