#pragma once

#include "extensions/QvExtension.h"

namespace QvSim {

class QvObject;

/// The nearest instance, from the extension itself up through its owners; null outside instances.
QvObject* _findInstanceRoot(QvExtension* extension);

/// The id or, when another extension has that, one derived from it: the same in every process.
QvContentID _findFreeID(QvContentID id);

/// Whether the extension is the copy of the original or of an object above that. A hook may bring a copy into its own
/// original, where it would be copied into itself for ever.
bool _isCopyAbove(QvExtension const* extension, QvExtension const* original, QvExtension::CloneMap const& clones);

} // namespace QvSim
