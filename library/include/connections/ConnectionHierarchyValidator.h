#pragma once

#include "Qv/QvRefCount.h"
#include "objects/QvObject.h"

#include <memory>

namespace QvData {

class FieldArrayBase;

} // namespace QvData

namespace QvContent {

struct RecordIndex;

/// Refreshes connection records when extensions that they point to are added to an object's hierarchy or removed from
/// it. Owned by the extension that holds the records: a Connections extension or a high-level interface. The object and
/// the records must outlive it.
class ConnectionHierarchyValidator : private QvSim::QvObject::Listener, public Qv::QvRefCount
{
public:
    ConnectionHierarchyValidator(QvSim::QvObject* object, QvData::FieldArrayBase* records);
    ~ConnectionHierarchyValidator() override;

private:
    void onExtensionAdded(QvSim::QvObject* object, QvSim::QvExtension* extension) override;
    void onExtensionRemoved(QvSim::QvObject* object, QvSim::QvExtension* extension) override;
    void _onHierarchyChanged(QvSim::QvObject* object, QvSim::QvExtension* extension, bool added);
    void updateIndex();

    QvSim::QvObject* m_object;
    QvData::FieldArrayBase* m_records;
    /// New records are added when an extension is added or removed.
    std::shared_ptr<RecordIndex> m_index;
};

} // namespace QvContent
