#pragma once

#include "QvData/FieldBase.h"
#include "QvData/FieldFwd.h"
#include "QvData/ValueTraits.h"
#include "QvData/_IField.h"

#include <concepts>
#include <functional>
#include <memory>
#include <type_traits>
#include <utility>

namespace QvData {

/// A field that holds one value.
///
/// A value is stored only when it differs from the stored one; then it is moved into the valid range, and everybody who
/// watches the field is told, also when the range brought the old value back. Setting and notifying take no lock and
/// allocate nothing. The field is used like every field (see FieldBase), by one thread at a time.
///
/// EnumField.h, InterfaceField.h, FilenameField.h, ExtensionField.h and MaterialField.h hold the other kinds of Field.
template <class T>
class Field : public FieldBase, public _IField<T>
{
    using Traits = ValueTraits<T>;
    using Range = typename Traits::Range;

    static_assert(Traits::kDataType < Types::kFloatType, "Only value vectors hold this type, fields hold it in double");

    static constexpr bool kHasRange = !std::is_same_v<Range, NoRange>;
    static constexpr bool kHasScalarRange = std::is_same_v<Range, ValidRange<T>>;

public:
    using ValueType = T;

    Field();
    Field(Qv::QvID const& id, Container* parent);
    Field(Qv::QvID const& id, T const& value, Container* parent);
    /// Copies the current value and the range, and what every copied field takes over.
    Field(Field const& other);
    ~Field() override;

    typename Traits::Read getValue() const { return m_valueFunction ? callValueFunction() : Traits::read(m_value); }

    void setValue(T const& value)
    {
        if (!Traits::holds(m_value, value)) {
            Traits::store(m_value, value);
            boundStoredValue();
            this->_notifyChanged(*this);
        }
    }

    Field& operator=(T const& value)
    {
        setValue(value);
        return *this;
    }

    template <class U>
    requires(std::convertible_to<U const&, T> && !std::same_as<U, T> && !std::derived_from<U, FieldBase>) Field&
    operator=(U const& value)
    {
        setValue(static_cast<T>(value));
        return *this;
    }

    /// Makes a string only when the text differs.
    Field& operator=(char const* text) requires std::same_as<T, std::string>
    {
        if (m_value != text) {
            m_value = text;
            this->_notifyChanged(*this);
        }
        return *this;
    }

    /// Keeps the enumeration of the stored value.
    Field& operator=(int value) requires std::same_as<T, Qv::QvEnum>;

    /// Takes the other field's value.
    Field& operator=(Field const& other);

    bool operator==(Field const& other) const;

    /// From now on the field answers what the function does; setting it still stores and notifies. An empty function
    /// removes the former one.
    void setValueFunction(std::function<T()> function);

    bool hasValueFunction() const { return m_valueFunction != nullptr; }

    /// Tells the parents of the property change and moves the value into the range. A range of numbers whose minimum is
    /// above its maximum is refused; components are put in order.
    bool setValidRange(T const& minimum, T const& maximum) requires kHasRange;
    void clearValidRange() requires kHasRange;
    /// Answers whether the range is on.
    bool getValidRange(T& minimum, T& maximum) const requires kHasRange;

    bool isInRange(T const& value) const requires kHasScalarRange { return m_range.isInRange(value); }

    /// The observer is called with the field, when it takes one, or else with the field's current value.
    template <class Observer>
    DelegateConnection addObserver(Observer observer) const
    {
        if constexpr (std::is_invocable_v<Observer&, FieldBase const&>) {
            return FieldBase::addObserver(std::move(observer));
        } else {
            return FieldBase::addObserver([observer = std::move(observer)](FieldBase const& field) mutable {
                observer(static_cast<Field const&>(field).getValue());
            });
        }
    }

    void accept(FieldVisitor& visitor) override;
    bool copyValue(FieldBase const& source) override;
    FieldBase* clone(Container* parent) const override;
    FieldBase* clone(Qv::QvID const& id, Container* parent) const override;
    bool isEqual(FieldBase const& other) const override;
    void reset() override;
    void refreshObservers() const override;
    bool getRawValue(void* value) const override;
    bool setRawValue(void const* value) override;

    template <class Archive>
    void serialize(Archive& archive, unsigned int version);

private:
    friend class _IField<T>;

    struct ValueFunction
    {
        typename Traits::Cached cached;
        std::function<T()> function;
    };

    typename Traits::Read callValueFunction() const;
    /// What the value function answers, outside the range as well, or the stored value.
    T currentValue() const;
    Field const* asSameField(FieldBase const& other) const;
    void takeValueOf(Field const& other);
    bool hasValueOf(Field const& other) const;

    void boundStoredValue()
    {
        if constexpr (kHasRange) {
            m_range._boundToLimit(m_value);
        }
    }

    typename Traits::Stored m_value;
    [[no_unique_address]] Range m_range;
    std::unique_ptr<ValueFunction> m_valueFunction;
};

extern template class Field<int>;
extern template class Field<unsigned int>;
extern template class Field<short>;
extern template class Field<unsigned short>;
extern template class Field<bool>;
extern template class Field<double>;
extern template class Field<std::string>;
extern template class Field<Qv::QvEnum>;
extern template class Field<Qv::QvColor>;
extern template class Field<Qv::QvTransform>;
extern template class Field<QvMath::Vector2T<double>>;
extern template class Field<QvMath::Vector3T<double>>;
extern template class Field<QvMath::Vector4T<double>>;
extern template class Field<QvMath::QuaternionT<double>>;
extern template class Field<QvMath::Matrix44T<double>>;

} // namespace QvData
