/*
 * Keeps optional metadata for fields and allocates it in two lazy steps, so a field without
 * metadata costs one pointer. FieldBase makes its FieldInternal when getInternal() is first
 * called, and FieldInternal makes its Container in _createInternals(). Until that container
 * exists, the instance data mark is a plain flag; from then on a boolean field in the container
 * counts and the flag is ignored. The hidden and read-only bits share one integer metadata field,
 * while the dimension hint has a field of its own. Lookups that find nothing answer with one
 * shared invalid field, so callers test isValid() or the type instead of a null pointer.
 */
#include "QvData/FieldInternal.h"

#include "Qv/QvEnum.h"
#include "QvData/Field.h"

#include <memory>
#include <typeinfo>

namespace QvData {

namespace {

Qv::QvID const& metaDataId()
{
    // Allocated once and not deleted, so the ID stays usable while other static objects are being
    // destroyed.
    static auto const& id = *new Qv::QvID("MetaData");
    return id;
}

Qv::QvID const& dimensionHintId()
{
    static auto const& id = *new Qv::QvID("PhysicalDimensionDisplayHint");
    return id;
}

Qv::QvID const& instanceDataId()
{
    static auto const& id = *new Qv::QvID("InstanceData");
    return id;
}

/// Replication asks every field for its metadata: the usual type is read without a conversion.
int integerValue(FieldBase const& field)
{
    // The type test comes first because the static cast is only valid for an integer field. Other
    // types go through the converting getValue<int>().
    return field.getType() == Types::kIntegerType ? static_cast<Field<int> const&>(field).getValue()
                                                  : field.getValue<int>();
}

} // namespace

FieldInternal::FieldInternal() = default;

FieldInternal::FieldInternal(FieldInternal const& other)
{
    *this = other;
}

FieldInternal::~FieldInternal()
{
    // The container belongs to this object through an atomic pointer, so it has to be deleted by
    // hand.
    delete m_internals.load();
}

FieldInternal& FieldInternal::operator=(FieldInternal const& other)
{
    // Without this test a self-assignment would clear the container that it is about to copy from.
    if (this == &other) {
        return *this;
    }
    // mergeInto() can set the mark but not take it away, so an old one has to go first.
    m_isInstanceData = false;
    m_isTemporary = other.m_isTemporary;
    if (!other.m_internals) {
        // With the container gone, the plain flag decides again whether this is instance data.
        delete m_internals.exchange(nullptr);
    } else {
        get()->clear();
    }
    other.mergeInto(*this);
    return *this;
}

void FieldInternal::mergeInto(FieldInternal& target) const
{
    // operator= empties the target before it calls this; copyFieldInternals() does not, and so
    // merges into what is there.
    if (Container const* const internals = m_internals) {
        internals->copyFieldsTo(target.get());
    } else if (m_isInstanceData) {
        target.setInstanceData();
    }
}

// Works without a lock: each thread builds its own container and the compare-exchange publishes
// one of them. On failure the exchange writes the winner into present, which is returned, and the
// unique_ptr deletes the loser's container.
Container* FieldInternal::_createInternals() const
{
    Container* present = m_internals;
    if (present) {
        return present;
    }
    static auto const& id = *new Qv::QvID("InternalData");
    auto made = std::make_unique<Container>(id, nullptr, Types::kField);
    // The mark has to be inside before the container is published, because readers stop looking at
    // the flag as soon as they see a container.
    if (m_isInstanceData) {
        made->addField(instanceDataId(), Types::kBooleanType)->setValue(true);
    }
    // Another thread that reads the metadata may have been faster.
    return m_internals.compare_exchange_strong(present, made.get()) ? made.release() : present;
}

FieldBase* FieldInternal::addField(Qv::QvID const& id, Types::DataTypeEnum const& type)
{
    // An existing field is returned whatever its type, so a caller that needs the requested type
    // has to check it, as setPhysicalDimensionHint() does.
    FieldBase& existing = getField(id);
    return existing.isValid() ? &existing : get()->addField(id, type);
}

FieldBase& FieldInternal::getField(Qv::QvID const& id) const
{
    // Asking for the mark while it is just a flag makes the container, so that there is a field to
    // return. Other IDs are answered without an allocation.
    bool const isMark = m_isInstanceData && id == instanceDataId();
    return m_internals || isMark ? (*get())[id] : FieldBase::getInvalidField();
}

bool FieldInternal::removeField(Qv::QvID const& id)
{
    // The lookup comes first so that removing an absent field does not create a container.
    return getField(id).isValid() && get()->removeField(id);
}

void FieldInternal::setInstanceData()
{
    if (m_internals) {
        addField(instanceDataId(), Types::kBooleanType)->setValue(true);
    } else {
        m_isInstanceData = true;
    }
}

bool FieldInternal::isInstanceData() const
{
    if (!m_internals) {
        return m_isInstanceData;
    }
    // The type test covers two cases: a missing mark, which arrives as the invalid field, and a
    // field of the same name that is no boolean.
    FieldBase const& mark = getField(instanceDataId());
    return mark.getType() == Types::kBooleanType && static_cast<Field<bool> const&>(mark).getValue();
}

void FieldInternal::copyFieldInternals(FieldBase const* from, FieldBase* to, bool recursive)
{
    // A source without metadata leaves the target alone; calling getInternal() on the target would
    // allocate for nothing.
    if (from->hasInternal() && from->getInternal()->hasFields()) {
        from->getInternal()->mergeInto(*to->getInternal());
    }
    if (recursive && to->getType() == Types::kContainerType) {
        auto const& children = from->getChildren();
        for (std::size_t i = 0; i < children.size(); ++i) {
            // Children are paired by ID and position. One without a counterpart in the target is
            // skipped with its whole subtree.
            if (FieldBase* const counterpart = static_cast<Container*>(to)->findLike(children[i]->getID(), i)) {
                copyFieldInternals(children[i], counterpart, true);
            }
        }
    }
}

// The metadata operations of every field

FieldInternal* FieldBase::getInternal()
{
    return const_cast<FieldBase const*>(this)->getInternal();
}

// Creates the object even through a const field. Code that just wants to look tests m_internal or
// hasInternal() first.
FieldInternal* FieldBase::getInternal() const
{
    if (!m_internal) {
        _createFieldInternal();
    }
    return m_internal.get();
}

void FieldBase::_createFieldInternal() const
{
    m_internal = std::make_unique<FieldInternal>();
}

bool FieldBase::getMetadataAsBool(eMetadata bits) const
{
    // Zero bits need their own answer, because the comparison below would be true for them with
    // any value.
    if (!m_internal || bits == 0) {
        return false;
    }
    FieldBase const& metaData = m_internal->getField(metaDataId());
    // All requested bits must be set: a value of 5 answers true for 4, but false for 3, because 5
    // & 3 is 1.
    return metaData.isValid() && (integerValue(metaData) & bits) == bits;
}

void FieldBase::setMetadata(eMetadata bits, bool on)
{
    // The invalid field is shared by all failed lookups, so a bit written to it would show up in
    // unrelated places.
    if (bits == 0 || !isValid()) {
        return;
    }
    FieldBase& metaData = *getInternal()->addField(metaDataId(), Types::kIntegerType);
    int const value = integerValue(metaData);
    // Other bits survive: from 5, switching on 2 gives 7 and switching off 4 gives 1.
    metaData.setValue<int>(on ? value | bits : value & ~bits);
}

void FieldBase::setVisible(bool visible)
{
    // The stored bit means hidden, the opposite of the argument, so equal values mean that
    // something has to change. Parents are told in that case alone.
    if (getMetadataAsBool(kMetadataHidden) == visible) {
        setMetadata(kMetadataHidden, !visible);
        _notifyPropertyChangedToParents(*this);
    }
}

void FieldBase::setReadOnlyHint(bool readOnly)
{
    if (getMetadataAsBool(kMetadataReadOnlyHint) != readOnly) {
        setMetadata(kMetadataReadOnlyHint, readOnly);
        _notifyPropertyChangedToParents(*this);
    }
}

bool FieldBase::isReadOnlyHint() const
{
    // The hint is inherited: one output, connected or marked field on the way up to the root makes
    // everything below it read-only.
    for (FieldBase const* field = this; field; field = field->m_parent) {
        if (field->getFieldType() == Types::kOutput || !field->_getIncomingConnections().empty() ||
            field->getMetadataAsBool(kMetadataReadOnlyHint)) {
            return true;
        }
    }
    return false;
}

Qv::QvPhysicalDimension::eDimensionHint FieldBase::getPhysicalDimensionHint() const
{
    if (!m_internal) {
        return Qv::QvPhysicalDimension::kStandard;
    }
    FieldBase const& hint = m_internal->getField(dimensionHintId());
    // The invalid field fails the type test too, so a missing hint and one of a foreign type both
    // count as 0.
    int const value = hint.getType() == Types::kEnumerationType
                          ? static_cast<Field<Qv::QvEnum> const&>(hint).getValue().getValue()
                          : 0;
    return static_cast<Qv::QvPhysicalDimension::eDimensionHint>(value);
}

void FieldBase::setPhysicalDimensionHint(Qv::QvPhysicalDimension::eDimensionHint hint)
{
    if (getPhysicalDimensionHint() == hint || !isValid()) {
        return;
    }
    if (hint == Qv::QvPhysicalDimension::kStandard) {
        // m_internal cannot be null here: without it the current hint is kStandard, and the
        // comparison above has already returned.
        m_internal->removeField(dimensionHintId());
        return;
    }
    FieldBase& field = *getInternal()->addField(dimensionHintId(), Types::kEnumerationType);
    // addField() may have returned an older field of another type, for which the cast would be
    // invalid.
    if (field.getType() == Types::kEnumerationType) {
        static_cast<Field<Qv::QvEnum>&>(field).setValue(
            Qv::QvEnum(&typeid(Qv::QvPhysicalDimension::eDimensionHint), hint));
        _notifyPropertyChangedToParents(*this);
    }
}

// The field that lookups answer when they find nothing

namespace {

// Each operation does nothing or reports failure, so the one shared instance keeps its state
// whoever gets hold of it. Cloning gives null, which keeps further invalid fields from being made.
class InvalidDataField final : public FieldBase
{
public:
    InvalidDataField()
        : FieldBase("__Invalid__", Types::kInvalidType, nullptr)
    {
    }

    void accept(FieldVisitor&) override {}

    bool copyValue(FieldBase const&) override { return false; }

    FieldBase* clone(Container*) const override { return nullptr; }

    FieldBase* clone(Qv::QvID const&, Container*) const override { return nullptr; }

    void reset() override {}
};

} // namespace

FieldBase& FieldBase::getInvalidField()
{
    static auto& field = *new InvalidDataField;
    return field;
}

} // namespace QvData
