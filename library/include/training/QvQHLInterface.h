#pragma once

#include "QvData/FieldArray.h"
#include "connections/ConnectionData.h"
#include "connections/IAssemblyAddOn.h"
#include "extensions/IExtension.h"
#include "extensions/QvFactoryKey.h"

namespace QvSim {

/// The interface that an object shows to the outside: fields of its own that stand for chosen fields of the object's
/// content. Each is a copy of an inner field, joined to one or more of them by stored connections. Belongs to the
/// simulation thread.
class QvQHLInterface : public IExtension, public QvDynamics::IAssemblyAddOn
{
public:
    static QvFactoryKey const kFactoryKey;

    explicit QvQHLInterface(QvExtension* proxy);
    ~QvQHLInterface() override;

    QvData::FieldArray<QvContent::ConnectionData>& getConnections() { return m_connections; }

private:
    QvData::FieldArray<QvContent::ConnectionData> m_connections;
};

} // namespace QvSim

extern template class QvData::FieldArray<QvContent::ConnectionData>;
