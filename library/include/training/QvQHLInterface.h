#pragma once

#include "Qv/QvSmartPtr.h"
#include "QvData/FieldArray.h"
#include "connections/ConnectionData.h"
#include "connections/IAssemblyAddOn.h"
#include "extensions/IExtension.h"
#include "extensions/QvFactoryKey.h"
#include "objects/QvContentReference.h"

#include <cstddef>
#include <string>
#include <utility>
#include <vector>

namespace QvContent {

class ConnectionHierarchyValidator;

} // namespace QvContent

namespace QvSim {

/// The high-level interface (QHL) that an object shows to the outside: fields of its own that stand for chosen fields
/// of the object's content. Each is a copy of an inner field, joined to one or more of them by stored connections: an
/// exposed input or parameter drives its inner fields, an exposed output follows the one that it has.
///
/// Belongs to the simulation thread. Nothing is logged: refusals are answered with null, false or
/// QvExtension::kLastIndex, which also stands for the place behind the last one.
class QvQHLInterface : public IExtension, public QvDynamics::IAssemblyAddOn
{
public:
    using FieldType = QvData::Types::FieldTypeEnum;
    using DataType = QvData::Types::DataTypeEnum;
    /// An inner field that may not be there yet: its extension, and its path that begins with "Inputs", "Outputs" or
    /// "Parameters".
    using FieldReference = std::pair<QvContentReference, std::string>;

    static QvFactoryKey const kFactoryKey;

    explicit QvQHLInterface(QvExtension* proxy);
    ~QvQHLInterface() override;

    void onActive() override;
    void onInactive() override;
    void onAddToOwner(QvObject* owner) override;
    void onRemoveFromOwner(QvObject* owner) override;
    void onLoaded(std::istream& stream, int version) override;
    void onLoading(QvData::Container& data, int version) override;
    void onSynchronized(IExtension const& definition) override;

    /// Whether a field of the one kind can be exposed as one of the other.
    static bool canMap(FieldType const& inner, FieldType const& exposed);

    // Fields that expose nothing yet.
    QvData::FieldBase* addInput(Qv::QvID const& id, DataType const& type, std::size_t index);
    QvData::FieldBase* addOutput(Qv::QvID const& id, DataType const& type, std::size_t index);
    QvData::FieldBase* addParameter(Qv::QvID const& id, DataType const& type, std::size_t index);

    // Exposes the inner field; the id gets a number when it is taken.
    QvData::FieldBase* addInput(Qv::QvID const& id, QvData::FieldBase* inner, std::size_t index);
    QvData::FieldBase* addOutput(Qv::QvID const& id, QvData::FieldBase* inner, std::size_t index);
    QvData::FieldBase* addParameter(Qv::QvID const& id, QvData::FieldBase* inner, std::size_t index);

    // Null when there is none.
    QvData::FieldBase* getInput(Qv::QvID const& id) const;
    QvData::FieldBase* getOutput(Qv::QvID const& id) const;
    QvData::FieldBase* getParameter(Qv::QvID const& id) const;

    // Answers the field's former position.
    std::size_t removeInput(Qv::QvID const& id);
    std::size_t removeOutput(Qv::QvID const& id);
    std::size_t removeParameter(Qv::QvID const& id);

    // One more inner field for an exposed input or parameter, at that place among those that it has. An exposed output
    // takes only its first one. The name stands for the exposed field of the inner field's kind.
    bool mapAdditionalField(QvData::FieldBase* exposed, QvData::FieldBase* inner, std::size_t index);
    bool mapAdditionalField(Qv::QvID const& id, QvData::FieldBase* inner, std::size_t index);
    bool mapAdditionalField(QvData::FieldBase* exposed, FieldReference const& inner, std::size_t index);
    bool mapAdditionalField(Qv::QvID const& id, FieldReference const& inner, std::size_t index);

    // Answers the place that the inner field had.
    std::size_t unmapAdditionalField(QvData::FieldBase* exposed, QvData::FieldBase* inner);
    std::size_t unmapAdditionalField(Qv::QvID const& id, QvData::FieldBase* inner);
    std::size_t unmapAdditionalField(QvData::FieldBase* exposed, FieldReference const& inner);
    std::size_t unmapAdditionalField(Qv::QvID const& id, FieldReference const& inner);

    // The exposed field of that name and kind, or null.
    QvData::FieldBase* _getQHLField(Qv::QvID const& id, FieldType const& type) const;
    QvData::FieldBase* _getQHLField(Qv::QvID const& id, QvData::FieldBase const* inner) const;

    bool _addConnection(QvData::FieldBase* source, QvData::FieldBase* sink);
    void _removeConnections(QvData::FieldBase* field);
    /// Compares each live connection with its record, and makes a new one where they differ.
    void _refreshConnections();
    /// Makes exposed fields anew whose kind or type no longer suits their inner fields.
    void _validateFields();
    // Make the exposed field anew as a copy of the first inner field, under the same name, and join it to all of them.
    // The first function also takes over whether that one is an input, an output or a parameter. Null on failure; a
    // field that cannot be removed is returned as it is.
    QvData::FieldBase* _remapFieldsFromFieldType(
        QvData::FieldBase* exposed, std::vector<QvData::FieldBase*> const& inners);
    QvData::FieldBase* _remapFieldsFromDataType(
        QvData::FieldBase* exposed, std::vector<QvData::FieldBase*> const& inners);

    QvData::FieldArray<QvContent::ConnectionData>& getConnections() { return m_connections; }

private:
    struct Mapping;

    QvData::Container* getContainer(FieldType const& type) const;
    QvData::FieldBase* expose(FieldType const& type, Qv::QvID const& id, QvData::FieldBase* inner, std::size_t index);
    std::size_t removeExposed(FieldType const& type, Qv::QvID const& id);
    QvData::FieldBase* remap(QvData::FieldBase* exposed, std::vector<QvData::FieldBase*> const& inners, bool keepsType);
    std::vector<std::size_t> findRecords(QvData::FieldBase const& exposed) const;
    std::size_t findMapping(std::vector<std::size_t> const& places, FieldReference const& inner);
    std::vector<Mapping> collectMappings() const;
    void validate(Mapping const& mapping);

    QvData::FieldArray<QvContent::ConnectionData> m_connections;
    Qv::QvSmartPtr<QvContent::ConnectionHierarchyValidator> m_validator;
};

} // namespace QvSim

extern template class QvData::FieldArray<QvContent::ConnectionData>;
