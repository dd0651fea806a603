#pragma once

#include "QvData/Field.h"
#include "QvData/ValuePointer.h"

namespace QvData {

/// Extension pointers follow their extension by its content id: two that carry the same id are the same value.
template <>
struct ValueTraits<QvSim::QvExtension*>
{
    static constexpr Types::DataTypeEnum kDataType = Types::kExtensionType;
    static constexpr char const* kFieldName = "QvData::Field_pQvSimQvExtension_";
    static constexpr char const* kFieldArrayName = "QvData_FieldArray_QvSim::QvExtension*";
    static constexpr char const* kVectorName = nullptr;
    using Range = NoRange;
    using Stored = ValuePointer<QvSim::QvExtension>;
    using Cached = QvSim::QvExtension*;
    using Read = QvSim::QvExtension*;

    static QvSim::QvExtension* defaultValue() { return nullptr; }

    static bool isEqual(QvSim::QvExtension* left, QvSim::QvExtension* right);
    static Stored make(FieldBase& owner, QvSim::QvExtension* value);
    static QvSim::QvExtension* read(Stored const& stored);

    static QvSim::QvExtension* read(QvSim::QvExtension* cached) { return cached; }

    static bool holds(Stored const& stored, QvSim::QvExtension* value);

    static void store(Stored& stored, QvSim::QvExtension* value) { stored = value; }

    static void store(QvSim::QvExtension*& cached, QvSim::QvExtension* value) { cached = value; }
};

template <>
class _IField<QvSim::QvExtension*>
{
public:
    virtual ~_IField() = default;

    /// Takes the other's interface and strong or weak mode.
    void _clone(_IField const& other);
    /// Points at what the other points at, also when that is missing at the moment; the mode stays. Tells nobody.
    void _takeReferenceOf(_IField const& other);
    void _takeReference(QvSim::QvContentReference const& other);
    /// For the end of the field: no other thread tells it any more of what it points at.
    void _stopFollowing() { reference()._disconnectFromRegistry(); }

    QvSim::QvContentID const& getContentId() const;
    /// A strong reference keeps pointing at an extension that the content registry ignores.
    void enableStrongReference(bool strong);
    bool isStrongReference() const;
    /// The extension has the interface to which the field is limited.
    bool isInterfaceType() const;

    Qv::QvID const& getInterfaceId() const { return m_interfaceId; }

    void setInterfaceId(Qv::QvID const& interfaceId) { m_interfaceId = interfaceId; }

private:
    ValuePointer<QvSim::QvExtension>& reference();
    ValuePointer<QvSim::QvExtension> const& reference() const;

    Qv::QvID m_interfaceId = Qv::QvID::INVALID;
};

template <>
void Field<QvSim::QvExtension*>::takeValueOf(Field const& other);
template <>
bool Field<QvSim::QvExtension*>::hasValueOf(Field const& other) const;

extern template class Field<QvSim::QvExtension*>;

} // namespace QvData
