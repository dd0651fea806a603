#pragma once

namespace QvSim {
class QvExtension;
}

/// What the fields of an extension tell it, apart from their values.
namespace QvData {

class FieldBase;

namespace OwnerExtension {

/// Call it when so many outputs of the extension got their first outgoing connection or, below zero, lost the last one.
void countConnectedOutputs(QvSim::QvExtension& extension, int change);

/// The same for observers; the extension's listeners hear of each output.
void countObservedOutputs(QvSim::QvExtension& extension, int change);

/// Traces counts that fell below zero when the field left its container.
void traceNegativeCounts(QvSim::QvExtension& extension, FieldBase const& removedField);

char const* nameOf(QvSim::QvExtension const& extension);

/// Ends every connection that starts or ends at the field.
void destroyConnections(FieldBase& field);

/// Call it when the field has come to an extension or left one, with all that is below it.
void updateConnections(FieldBase const& field);

} // namespace OwnerExtension
} // namespace QvData
