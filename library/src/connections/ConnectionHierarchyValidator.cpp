#include "connections/ConnectionHierarchyValidator.h"

#include "Qv/QvWeakPtr.h"
#include "QvData/FieldArrayBase.h"
#include "connections/ConnectionData.h"
#include "objects/ExtensionTree.h"

#include <unordered_set>

namespace QvContent {

ConnectionHierarchyValidator::ConnectionHierarchyValidator(QvSim::QvObject* object, QvData::FieldArrayBase* records)
    : m_object(object)
    , m_records(records)
{
    recursive = true;
    object->registerListener(this);
}

ConnectionHierarchyValidator::~ConnectionHierarchyValidator()
{
    m_object->unregisterListener(this);
}

void ConnectionHierarchyValidator::onExtensionAdded(QvSim::QvObject* object, QvSim::QvExtension* extension)
{
    _onHierarchyChanged(object, extension, true);
}

void ConnectionHierarchyValidator::onExtensionRemoved(QvSim::QvObject* object, QvSim::QvExtension* extension)
{
    _onHierarchyChanged(object, extension, false);
}

void ConnectionHierarchyValidator::_onHierarchyChanged(QvSim::QvObject*, QvSim::QvExtension* extension, bool added)
{
    std::unordered_set<QvSim::QvExtension const*> affected;
    // A record that connects moves a value, whose observers may end the Connections extension and us with it.
    Qv::QvWeakPtr<ConnectionHierarchyValidator> const self(this);
    for (std::size_t i = 0; self && i < m_records->size(); ++i) {
        auto& record = static_cast<ConnectionData&>(m_records->at(i));
        if (record.valid() == added) {
            continue;
        }
        if (affected.empty()) {
            QvSim::visitExtensions(extension, [&](QvSim::QvExtension* member) { affected.insert(member); });
        }
        if (affected.contains(record.getSourceExtension()) || affected.contains(record.getSinkExtension())) {
            record._onUpdateConnection();
        }
    }
}

} // namespace QvContent
