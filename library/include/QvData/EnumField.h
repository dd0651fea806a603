#pragma once

#include "Qv/QvEnum.h"
#include "QvData/Container.h"
#include "QvData/Field.h"
#include "QvData/Reference.h"
#include "QvPlatform/Log.h"

namespace QvData {

/// A typed view of a Field<Qv::QvEnum> that holds a value of the enumeration E. A view that made its field deletes it;
/// any other view must not outlive the field.
///
/// A Qv::QvEnum::Register has to describe E: without it the value has no text, and no other type converts to it.
template <class E>
requires std::is_enum_v<E>
class Field<E>
{
public:
    Field(Qv::QvID const& id, E value, Container* parent)
        : m_field(new Field<Qv::QvEnum>(id, toEnum(value), parent))
        , m_owned(true)
        , m_reference(m_field)
    {
    }

    explicit Field(Field<Qv::QvEnum>* field)
        : m_field(field)
    {
        if (!field) {
            Qv::LogError("QvData::Field: stub parameter can't be nullptr.");
        }
    }

    Field(Field const&) = delete;

    ~Field()
    {
        // The container may have deleted the field already.
        if (m_owned && m_reference.get()) {
            delete m_field;
        }
    }

    virtual bool copyValue(FieldBase const& source) { return m_field && m_field->copyValue(source); }

    virtual bool copyValue(Field const& source) { return source.m_field && copyValue(*source.m_field); }

    virtual bool initializeFrom(FieldBase const& source) { return m_field && m_field->initializeFrom(source); }

    virtual bool initializeFrom(Field const& source) { return source.m_field && initializeFrom(*source.m_field); }

    virtual Types::FieldTypeEnum getFieldType() { return m_field ? m_field->getFieldType() : Types::kField; }

    virtual void refreshObservers()
    {
        if (m_field) {
            m_field->refreshObservers();
        }
    }

    E getValue() const { return m_field ? static_cast<E>(m_field->getValue().getValue()) : E(); }

    void setValue(E value)
    {
        if (m_field) {
            m_field->setValue(toEnum(value));
        }
    }

    Field& operator=(E value)
    {
        setValue(value);
        return *this;
    }

    Field& operator=(Field const& other)
    {
        setValue(other.getValue());
        return *this;
    }

    /// The observer takes a Field<E> const&, a view that lives during the call.
    template <class Observer>
    DelegateConnection addObserver(Observer observer) const
    {
        if (!m_field) {
            return {};
        }
        return m_field->addObserver([observer = std::move(observer)](FieldBase const& field) mutable {
            observer(Field(const_cast<Field<Qv::QvEnum>*>(static_cast<Field<Qv::QvEnum> const*>(&field))));
        });
    }

    Field<Qv::QvEnum>* getField() const { return m_field; }

private:
    static Qv::QvEnum toEnum(E value) { return Qv::QvEnum(&typeid(E), static_cast<int>(value)); }

    Field<Qv::QvEnum>* m_field;
    bool m_owned = false;
    Reference<FieldBase> m_reference;
};

} // namespace QvData
