#pragma once

#include "QvData/Container.h"
#include "QvData/Field.h"
#include "QvData/FieldVisitor.h"
#include "QvData/NotificationScope.h"
#include "QvData/TransferValueConverter.h"
#include "QvPlatform/Log.h"

/// The bodies of Field<T>, for the one source file that instantiates the field of a T.
namespace QvData {

namespace implementation {

template <class T>
T makeRange()
{
    T range;
    if constexpr (requires { range.count; }) {
        using Value = decltype(range.minimum);
        range.minimum = ValueTraits<Value>::defaultValue();
        range.maximum = range.minimum;
        range.count = ValueTraits<Value>::kComponents;
    }
    return range;
}

} // namespace implementation

template <class T>
Field<T>::Field()
    : FieldBase(Traits::kDataType)
    , m_value(Traits::make(*this, Traits::defaultValue()))
    , m_range(implementation::makeRange<Range>())
{
}

template <class T>
Field<T>::Field(Qv::QvID const& id, Container* parent)
    : Field(id, Traits::defaultValue(), parent)
{
}

template <class T>
Field<T>::Field(Qv::QvID const& id, T const& value, Container* parent)
    : FieldBase(id, Traits::kDataType, parent)
    , m_value(Traits::make(*this, value))
    , m_range(implementation::makeRange<Range>())
{
}

template <class T>
Field<T>::Field(Field const& other)
    : FieldBase(other)
    , _IField<T>(other)
    , m_value(Traits::make(*this, other.currentValue()))
    , m_range(other.m_range)
{
    // The value alone would lose a reference to content that is missing at the moment.
    if constexpr (requires { this->_takeReferenceOf(other); }) {
        if (!other.m_valueFunction) {
            this->_takeReferenceOf(other);
        }
    }
}

template <class T>
Field<T>::~Field()
{
    // Before the observers go: another thread may be telling them what has become of the content.
    if constexpr (requires { this->_stopFollowing(); }) {
        this->_stopFollowing();
    }
    m_valueFunction = nullptr;
    this->_clearObservers();
}

template <class T>
Field<T>& Field<T>::operator=(int value) requires std::same_as<T, Qv::QvEnum>
{
    if (m_value.getValue() != value) {
        m_value.setValue(value);
        this->_notifyChanged(*this);
    }
    return *this;
}

template <class T>
Field<T>& Field<T>::operator=(Field const& other)
{
    if (this != &other) {
        takeValueOf(other);
    }
    return *this;
}

template <class T>
bool Field<T>::operator==(Field const& other) const
{
    return hasValueOf(other);
}

template <class T>
void Field<T>::setValueFunction(std::function<T()> function)
{
    if (function) {
        m_valueFunction.reset(new ValueFunction{typename Traits::Cached(Traits::defaultValue()), std::move(function)});
    } else {
        m_valueFunction = nullptr;
    }
}

template <class T>
typename ValueTraits<T>::Read Field<T>::callValueFunction() const
{
    Traits::store(m_valueFunction->cached, m_valueFunction->function());
    if constexpr (kHasRange) {
        m_range._boundToLimit(m_valueFunction->cached);
    }
    return Traits::read(m_valueFunction->cached);
}

template <class T>
T Field<T>::currentValue() const
{
    return m_valueFunction ? m_valueFunction->function() : T(Traits::read(m_value));
}

template <class T>
void Field<T>::takeValueOf(Field const& other)
{
    if (other.m_valueFunction) {
        setValue(other.m_valueFunction->function());
    } else {
        setValue(Traits::read(other.m_value));
    }
}

template <class T>
bool Field<T>::hasValueOf(Field const& other) const
{
    if (!m_valueFunction && !other.m_valueFunction) {
        return Traits::isEqual(Traits::read(m_value), Traits::read(other.m_value));
    }
    return Traits::isEqual(currentValue(), other.currentValue());
}

template <class T>
bool Field<T>::setValidRange(T const& minimum, T const& maximum) requires kHasRange
{
    if (!m_range.set(minimum, maximum)) {
        return false;
    }
    NotificationScope const scope(this);
    this->_notifyPropertyChangedToParents(*this);
    if (scope.goesOn() && m_range._boundToLimit(m_value)) {
        this->_notifyChanged(*this);
    }
    return true;
}

template <class T>
void Field<T>::clearValidRange() requires kHasRange
{
    bool const wasEnabled = m_range.enabled;
    m_range = implementation::makeRange<Range>();
    if (wasEnabled) {
        this->_notifyPropertyChangedToParents(*this);
    }
}

template <class T>
bool Field<T>::getValidRange(T& minimum, T& maximum) const requires kHasRange
{
    minimum = m_range.minimum;
    maximum = m_range.maximum;
    return m_range.enabled;
}

template <class T>
void Field<T>::accept(FieldVisitor& visitor)
{
    visitor.visit(*this);
}

/// The other field when it is of the same class, or null.
template <class T>
Field<T> const* Field<T>::asSameField(FieldBase const& other) const
{
    // Pointers to extensions carry several data types, in damaged files even those of other fields.
    if constexpr (std::same_as<T, QvSim::QvExtension*>) {
        return dynamic_cast<Field const*>(&other);
    } else {
        return other.getType() == getType() ? static_cast<Field const*>(&other) : nullptr;
    }
}

template <class T>
bool Field<T>::copyValue(FieldBase const& source)
{
    if (auto const* const field = asSameField(source)) {
        takeValueOf(*field);
        return true;
    }
    if (TransferValueConverter(source, *this)) {
        return true;
    }
    if (Qv::LogGetLevel() >= Qv::eLogDebug) {
        Qv::LogDebug(
            "Field::copyValue: unable to copy value from %s to %s.\n", source.getPath().c_str(), getPath().c_str());
    }
    return false;
}

template <class T>
FieldBase* Field<T>::clone(Container* parent) const
{
    return clone(getID(), parent);
}

template <class T>
FieldBase* Field<T>::clone(Qv::QvID const& id, Container* parent) const
{
    auto copy = std::make_unique<Field>(id, parent);
    if constexpr (std::same_as<T, QvSim::QvExtension*>) {
        copy->_IField<T>::_clone(*this);
        copy->_setType(getType());
    }
    if constexpr (requires { copy->_takeReferenceOf(*this); }) {
        copy->_takeReferenceOf(*this);
    }
    if (m_valueFunction || !requires { copy->_takeReferenceOf(*this); }) {
        Traits::store(copy->m_value, currentValue());
    }
    copy->_cloneFrom(*this);
    copy->m_range = m_range;
    return copy.release();
}

template <class T>
bool Field<T>::isEqual(FieldBase const& other) const
{
    if (other.getType() == getType()) {
        auto const* const field = asSameField(other);
        return field && hasValueOf(*field);
    }
    return other.getType() == Types::kProxyType && other.isEqual(*this);
}

template <class T>
void Field<T>::reset()
{
    setValue(Traits::defaultValue());
}

template <class T>
void Field<T>::refreshObservers() const
{
    this->_notifyChanged(*this);
}

template <class T>
bool Field<T>::getRawValue(void* value) const
{
    if (!value) {
        return false;
    }
    *static_cast<T*>(value) = getValue();
    return true;
}

template <class T>
bool Field<T>::setRawValue(void const* value)
{
    if (!value) {
        return false;
    }
    setValue(*static_cast<T const*>(value));
    return true;
}

} // namespace QvData
