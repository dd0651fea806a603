#pragma once

#include "QvData/Container.h"

#include <atomic>
#include <utility>

namespace QvData {

/// The metadata of one field: a hidden container of sub-fields. Fields make it on first need and own it. Several
/// threads may read while none writes.
class FieldInternal
{
public:
    FieldInternal();
    FieldInternal(FieldInternal const& other);
    FieldInternal& operator=(FieldInternal const& other);
    virtual ~FieldInternal();

    /// The container, made on the first call.
    Container* get() const { return _createInternals(); }

    Container* _createInternals() const;

    bool hasFields() const
    {
        Container const* const internals = m_internals;
        return internals ? !internals->empty() : m_isInstanceData;
    }

    FieldBase* addField(Qv::QvID const& id, Types::DataTypeEnum const& type);
    /// The sub-field, or the invalid field when there is none.
    FieldBase& getField(Qv::QvID const& id) const;
    bool removeField(Qv::QvID const& id);

    /// The sub-field "InstanceData" says whether the value of the field belongs to the instance, see
    /// QvObject::setInstanceData().
    void setInstanceData();
    bool isInstanceData() const;

    /// Merges the metadata of one field into that of another, with that of like-named children when recursive.
    static void copyFieldInternals(FieldBase const* from, FieldBase* to, bool recursive);

    /// Has the next save store the field without what describes it. Costs less than the sub-field "MinimalPersistence",
    /// which asks for the same: snapshots request it for every field that a type declares.
    void requestMinimalPersistence() { m_isMinimal = true; }

    /// False when there was no such request.
    bool takeMinimalRequest() { return std::exchange(m_isMinimal, false); }

    /// The field says something of this process and this moment alone, such as what a connection needs while it lives:
    /// files leave it out, and what comes from files, key frames and other processes does not change it.
    void markTemporary() { m_isTemporary = true; }

    static bool isTemporary(FieldBase const& field)
    {
        return field.hasInternal() && field.getInternal()->m_isTemporary;
    }

    template <class Archive>
    void serialize(Archive& archive, unsigned int version);

private:
    void mergeInto(FieldInternal& target) const;

    /// Owned. The first thread that asks for the container makes it.
    mutable std::atomic<Container*> m_internals = nullptr;
    /// Until there is a container, this stands for the sub-field "InstanceData": every extension has a name, with no
    /// other metadata.
    bool m_isInstanceData = false;
    bool m_isMinimal = false;
    bool m_isTemporary = false;
};

} // namespace QvData
