/*
 * Stores one Qv::QvString<512> in the field itself and puts typed access to it on top of the
 * FieldBase operations. Both assignment operators go through setValue(), so assigning has the same
 * effects as calling it. Observers are registered with FieldBase, where an adapter unpacks the
 * value for those that do not take a field.
 */
#pragma once

#include "Qv/QvArray.h"
#include "Qv/QvString.h"
#include "QvData/Field.h"

#include <string>

namespace QvData {

/// A field that holds the name of a file or directory. Its name filters and its directory flag are metadata.
template <>
class Field<Qv::QvString<512>> : public FieldBase
{
public:
    using ValueType = Qv::QvString<512>;

    Field();
    Field(Qv::QvID const& id, Container* parent);
    Field(Qv::QvID const& id, ValueType const& value, Container* parent);
    Field(Field const&) = delete;
    ~Field() override;

    // The reference is to the member itself: copy it to keep the old name across a setValue().
    ValueType const& getValue() const { return m_value; }

    void setValue(ValueType const& value);

    Field& operator=(ValueType const& value)
    {
        setValue(value);
        return *this;
    }

    // Takes over the name alone; this field keeps its own filters and directory flag.
    Field& operator=(Field const& other)
    {
        setValue(other.m_value);
        return *this;
    }

    bool operator==(Field const& other) const { return m_value == other.m_value; }

    template <class Observer>
    DelegateConnection addObserver(Observer observer) const
    {
        // An observer that accepts both forms, such as a lambda with an auto const& parameter,
        // gets the field and not the value.
        if constexpr (std::is_invocable_v<Observer&, FieldBase const&>) {
            return FieldBase::addObserver(std::move(observer));
        } else {
            // The lambda is mutable so that observers with a non-const call operator work too.
            return FieldBase::addObserver([observer = std::move(observer)](FieldBase const& field) mutable {
                observer(static_cast<Field const&>(field).getValue());
            });
        }
    }

    void setNameFilters(Qv::QvArray<std::string> const& filters);
    Qv::QvArray<std::string> const& getNameFilters() const;
    /// The field names a directory instead of a file.
    void enableDirectory(bool enable);
    bool isDirectory() const;

    void accept(FieldVisitor& visitor) override;
    bool copyValue(FieldBase const& source) override;
    FieldBase* clone(Container* parent) const override;
    FieldBase* clone(Qv::QvID const& id, Container* parent) const override;
    bool isEqual(FieldBase const& other) const override;
    /// Clears the name and tells nobody.
    void reset() override;
    void refreshObservers() const override;
    bool getRawValue(void* value) const override;
    bool setRawValue(void const* value) override;

    template <class Archive>
    void serialize(Archive& archive, unsigned int version);

private:
    ValueType m_value;
};

} // namespace QvData
