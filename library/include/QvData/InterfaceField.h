#pragma once

#include "QvData/Container.h"
#include "QvData/ExtensionField.h"
#include "QvData/Reference.h"
#include "QvPlatform/Log.h"
#include "extensions/QvSmartInterface.h"
#include "extensions/QvWeakInterface.h"

namespace QvData {

/// A typed view of a Field<QvSim::QvExtension*> whose extensions have the interface I. A view that made its field
/// deletes it, unless the field belongs to its container; any other view must not outlive the field.
template <class I>
requires(!std::is_same_v<I, QvSim::QvExtension> && !std::is_same_v<I, Qv::QvMaterial>) class Field<I*>
{
public:
    Field(Qv::QvID const& id, Container* parent)
        : m_field(new Field<QvSim::QvExtension*>(id, parent))
        , m_owned(true)
        , m_reference(m_field)
    {
        m_field->setInterfaceId(I::kFieldTypeId);
    }

    explicit Field(Field<QvSim::QvExtension*>* field)
        : m_field(field)
    {
        if (!field) {
            Qv::LogError("QvData::Field: stub parameter can't be nullptr.");
            return;
        }
        m_cache = field->getValue();
    }

    Field(Field const&) = delete;

    ~Field()
    {
        // The container may have deleted the field already, or will.
        if (m_owned && m_reference.get() && !m_field->isDeletable()) {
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

    /// Null when there is no extension or it lacks the interface.
    I* getValue() const
    {
        // The field may have been changed by a copy or a connection since the last look.
        if (m_field) {
            m_cache = m_field->getValue();
        }
        return m_cache.get();
    }

    operator I*() const { return getValue(); }

    I* operator->() const { return getValue(); }

    void setValue(QvSim::QvExtension* extension)
    {
        if (m_field) {
            m_cache = extension;
            m_field->setValue(extension);
        }
    }

    Field& operator=(QvSim::QvExtension* extension)
    {
        setValue(extension);
        return *this;
    }

    Field& operator=(QvSim::QvSmartInterface<I> const& interface)
    {
        setValue(interface.getExtension());
        return *this;
    }

    Field<QvSim::QvExtension*>* getField() const { return m_field; }

private:
    mutable QvSim::QvWeakInterface<I> m_cache;
    Field<QvSim::QvExtension*>* m_field;
    bool m_owned = false;
    Reference<FieldBase> m_reference;
};

} // namespace QvData
