#pragma once

#include "Qv/QvSmartPtr.h"
#include "QvData/FieldArray.h"
#include "connections/ConnectionContainerData.h"
#include "connections/IAssemblyAddOn.h"
#include "extensions/IExtension.h"
#include "extensions/QvFactoryKey.h"

#include <cstddef>
#include <cstdint>
#include <memory>

namespace QvContent {

class ConnectionHierarchyValidator;

/// The content that holds the connections of an object, as one of its children. In an application its connections move
/// values while the connection module manages it. Belongs to the simulation thread.
class ConnectionContainerExtension : public QvSim::IExtension, public QvDynamics::IAssemblyAddOn
{
public:
    static QvSim::QvFactoryKey const kFactoryKey;
    /// What create() answers when the fields cannot be connected.
    static constexpr std::uint32_t kInvalidIndex = 0xFFFFFFFF;

    explicit ConnectionContainerExtension(QvSim::QvExtension* proxy);
    ~ConnectionContainerExtension() override;

    void onActive() override;
    void onInactive() override;
    void onAddToOwner(QvSim::QvObject* owner) override;
    void onRemoveFromOwner(QvSim::QvObject* owner) override;
    void onLoaded(std::istream& stream, int version) override;
    void onLoading(QvData::Container& data, int version) override;
    void onSynchronized(QvSim::IExtension const& source) override;

    /// Connects two fields and answers the index of the record. An existing record stays as it is. Throws
    /// std::out_of_range when there is no room for another one.
    std::uint32_t create(QvData::FieldBase* source, QvData::FieldBase* sink, bool feedback);
    bool destroy(std::size_t index);

    static bool canBeSource(QvData::Types::FieldTypeEnum const& type);
    static bool canBeSink(QvData::Types::FieldTypeEnum const& type);
    static bool canConnect(QvData::Types::FieldTypeEnum const& source, QvData::Types::FieldTypeEnum const& sink);
    /// True for the object that holds this extension, and for all extensions below that object.
    bool canConnectExtension(QvSim::QvExtension const* extension) const;

    /// Compares each live connection with its record, and makes a new one where they differ.
    void _refreshConnections();

    QvData::FieldArray<ConnectionContainerData>& getConnections() { return m_connections; }

private:
    void updateIndex();
    ConnectionContainerData const* findRecord(QvData::FieldBase const& source, QvData::FieldBase const& sink);

    QvData::FieldArray<ConnectionContainerData> m_connections;
    Qv::QvSmartPtr<ConnectionHierarchyValidator> m_validator;
    /// New records are added by updateIndex() before each search.
    std::shared_ptr<SinkIndex> const m_recordsBySink = std::make_shared<SinkIndex>();
};

} // namespace QvContent
