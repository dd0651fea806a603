#include "connections/ConnectionHierarchyValidator.h"

#include "Qv/QvWeakPtr.h"
#include "QvData/FieldArrayBase.h"
#include "connections/ConnectionData.h"
#include "objects/ExtensionTree.h"

#include <map>

namespace QvContent {

ConnectionHierarchyValidator::ConnectionHierarchyValidator(QvSim::QvObject* object, QvData::FieldArrayBase* records)
    : m_object(object)
    , m_records(records)
    , m_index(std::make_shared<RecordIndex>())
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

/// New records stand behind the others, as a rule.
void ConnectionHierarchyValidator::updateIndex()
{
    for (std::size_t i = m_records->size(); i > 0 && m_index->recordCount < m_records->size(); --i) {
        auto const& record = static_cast<ConnectionData const&>(m_records->at(i - 1));
        if (!record._isIn(*m_index)) {
            record._enterIndex(m_index);
        }
    }
}

void ConnectionHierarchyValidator::_onHierarchyChanged(QvSim::QvObject*, QvSim::QvExtension* extension, bool added)
{
    // A dying object loses all its children, one after the other. Its connections end when the extension that holds the
    // records leaves: until then, each record would be refreshed for each of its ends.
    if (m_records->empty() || m_object->_isDying()) {
        return;
    }
    updateIndex();
    // Sorted by index, so that the records are refreshed in the order of the array.
    std::map<std::size_t, QvData::Reference<ConnectionData>> affected;
    QvSim::visitExtensions(extension, [&](QvSim::QvExtension const* member) {
        auto entry = m_index->ends.lower_bound({member, nullptr});
        for (; entry != m_index->ends.end() && entry->first == member; ++entry) {
            auto* const record = const_cast<ConnectionData*>(entry->second);
            affected.try_emplace(m_records->indexOf(*record), record);
        }
    });
    // A record that connects moves a value, whose observers may destroy the extension that holds the records, with this
    // validator.
    Qv::QvWeakPtr<ConnectionHierarchyValidator> const self(this);
    for (auto const& [index, record] : affected) {
        if (self && record && record->valid() != added) {
            record->_onUpdateConnection();
        }
    }
}

} // namespace QvContent
