#pragma once

#include "Qv/QvID.h"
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

/// The interface that an object shows to the outside: fields of its own that stand for chosen fields of the object's
/// content. Each is a copy of an inner field, joined to one or more of them by stored connections. Belongs to the
/// simulation thread.
///
/// An index of QvExtension::kLastIndex appends; as an answer it says that nothing was done.
class QvQHLInterface : public IExtension, public QvDynamics::IAssemblyAddOn
{
public:
    using FieldTypeEnum = QvData::Types::FieldTypeEnum;
    using DataTypeEnum = QvData::Types::DataTypeEnum;
    /// An inner field by its extension and its path, which starts with "Inputs", "Outputs" or "Parameters".
    using FieldPath = std::pair<QvContentReference, std::string>;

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

    static bool canMap(FieldTypeEnum const& inner, FieldTypeEnum const& exposed);

    /// A field that stands for nothing yet.
    QvData::FieldBase* addInput(Qv::QvID const& id, DataTypeEnum const& type, std::size_t index);
    QvData::FieldBase* addOutput(Qv::QvID const& id, DataTypeEnum const& type, std::size_t index);
    QvData::FieldBase* addParameter(Qv::QvID const& id, DataTypeEnum const& type, std::size_t index);
    /// A field that stands for an inner one; null when the roles do not suit.
    QvData::FieldBase* addInput(Qv::QvID const& id, QvData::FieldBase* inner, std::size_t index);
    QvData::FieldBase* addOutput(Qv::QvID const& id, QvData::FieldBase* inner, std::size_t index);
    QvData::FieldBase* addParameter(Qv::QvID const& id, QvData::FieldBase* inner, std::size_t index);

    /// Answer the index that the field had.
    std::size_t removeInput(Qv::QvID const& id);
    std::size_t removeOutput(Qv::QvID const& id);
    std::size_t removeParameter(Qv::QvID const& id);

    QvData::FieldBase* getInput(Qv::QvID const& id) const;
    QvData::FieldBase* getOutput(Qv::QvID const& id) const;
    QvData::FieldBase* getParameter(Qv::QvID const& id) const;

    /// Lets an exposed field stand for one more inner field.
    bool mapAdditionalField(QvData::FieldBase* exposed, QvData::FieldBase* inner, std::size_t index);
    bool mapAdditionalField(Qv::QvID const& id, QvData::FieldBase* inner, std::size_t index);
    bool mapAdditionalField(QvData::FieldBase* exposed, FieldPath const& inner, std::size_t index);
    bool mapAdditionalField(Qv::QvID const& id, FieldPath const& inner, std::size_t index);
    std::size_t unmapAdditionalField(QvData::FieldBase* exposed, QvData::FieldBase* inner);
    std::size_t unmapAdditionalField(Qv::QvID const& id, QvData::FieldBase* inner);
    std::size_t unmapAdditionalField(QvData::FieldBase* exposed, FieldPath const& inner);
    std::size_t unmapAdditionalField(Qv::QvID const& id, FieldPath const& inner);

    QvData::FieldArray<QvContent::ConnectionData>& getConnections() { return m_connections; }

    QvData::FieldBase* _getQHLField(Qv::QvID const& id, FieldTypeEnum const& role) const;
    QvData::FieldBase* _getQHLField(Qv::QvID const& id, QvData::FieldBase* inner) const;
    bool _addConnection(QvData::FieldBase* source, QvData::FieldBase* sink);
    void _removeConnections(QvData::FieldBase* field);
    void _refreshConnections();
    void _validateFields();
    QvData::FieldBase* _remapFieldsFromFieldType(
        QvData::FieldBase* exposed, std::vector<QvData::FieldBase*> const& inners);
    QvData::FieldBase* _remapFieldsFromDataType(
        QvData::FieldBase* exposed, std::vector<QvData::FieldBase*> const& inners);

private:
    QvData::FieldArray<QvContent::ConnectionData> m_connections;
    Qv::QvSmartPtr<QvContent::ConnectionHierarchyValidator> m_validator;
};

} // namespace QvSim

extern template class QvData::FieldArray<QvContent::ConnectionData>;
