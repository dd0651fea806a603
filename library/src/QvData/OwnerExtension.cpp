/*
 * Does the work that fields ask of the extension owning them: it moves the counts of connected and
 * observed outputs, traces counts below zero, and ends or updates connections through the sorter.
 * The counts live in the extension's fields container, so the functions keep no state of their
 * own.
 */
#include "OwnerExtension.h"

#include "QvData/FieldBase.h"
#include "QvPlatform/Log.h"
#include "extensions/QvExtension.h"
#include "extensions/QvExtensionSorter.h"
#include "extensions/QvInputOutputContainer.h"

namespace QvData::OwnerExtension {

char const* nameOf(QvSim::QvExtension const& extension)
{
    return extension.getName().c_str();
}

void countConnectedOutputs(QvSim::QvExtension& extension, int change)
{
    extension.getFieldsContainer()->mOutputIsConnected += change;
}

void countObservedOutputs(QvSim::QvExtension& extension, int change)
{
    // One call for each step, since the container is told of outputs one at a time: a change of -2
    // skips this loop and runs the next one twice.
    for (; change > 0; --change) {
        extension.getFieldsContainer()->incrementOutputObserversCount();
    }
    for (; change < 0; ++change) {
        extension.getFieldsContainer()->decrementOutputObserversCount();
    }
}

void traceNegativeCounts(QvSim::QvExtension& extension, FieldBase const& removedField)
{
    auto const& fields = *extension.getFieldsContainer();
    if (fields.mOutputIsConnected < 0) {
        Qv::LogTrace("Container::_removeField: Removing field %s decremented %s.mOutputIsConnected to %d\n",
            removedField.getID().str(), nameOf(extension), fields.mOutputIsConnected);
    }
    if (fields.mOutputIsObserved < 0) {
        Qv::LogTrace("Container::_removeField: Removing field %s decremented %s.mOutputIsObserved to %d\n",
            removedField.getID().str(), nameOf(extension), fields.mOutputIsObserved);
    }
}

void destroyConnections(FieldBase& field)
{
    // Most fields have no connections and need not wait for the lock of the sorter.
    bool const isConnected = !field._getIncomingConnections().empty() || !field._getOutgoingConnections().empty();
    // Without a sorter there is nothing to end the connections, and hasInstance() keeps this call
    // from asking for one.
    if (isConnected && QvSim::QvExtensionSorter::hasInstance()) {
        QvSim::QvExtensionSorter::instance().destroyConnections(&field);
    }
}

void updateConnections(FieldBase const& field)
{
    for (auto const* const connections : {&field._getIncomingConnections(), &field._getOutgoingConnections()}) {
        for (Qv::QvConnectionBase* const connection : *connections) {
            // The lists may hold null entries, which are passed over.
            if (connection) {
                QvSim::QvExtensionSorter::instance()._updateConnection(connection);
            }
        }
    }
    // Connections may also hang on nested fields, so the walk goes down to every level below the
    // field.
    for (FieldBase const* const child : field.getChildren()) {
        updateConnections(*child);
    }
}

} // namespace QvData::OwnerExtension
