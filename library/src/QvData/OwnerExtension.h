#pragma once

namespace QvSim {
class QvExtension;
}

/// What the fields of an extension tell it, apart from their values.
namespace QvData {

class FieldBase;

namespace OwnerExtension {

/// An output of the extension got its first outgoing connection (1) or lost the last one (-1).
void countConnectedOutput(QvSim::QvExtension& extension, int change);

void incrementObservedOutputs(QvSim::QvExtension& extension);
void decrementObservedOutputs(QvSim::QvExtension& extension);

/// Traces counts that fell below zero when the field left its container.
void traceNegativeCounts(QvSim::QvExtension& extension, FieldBase const& removedField);

char const* nameOf(QvSim::QvExtension const& extension);

/// Ends every connection that starts or ends at the field.
void destroyConnections(FieldBase& field);

} // namespace OwnerExtension
} // namespace QvData
