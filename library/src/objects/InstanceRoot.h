#pragma once

#include "extensions/QvExtension.h"

namespace QvSim {

class QvObject;

/// The nearest instance, from the extension itself up through its owners; null outside instances.
QvObject* _findInstanceRoot(QvExtension* extension);

/// Whether the extension is the copy of the original or of an object above that. A hook may bring a copy into its own
/// original, where it would be copied into itself for ever.
bool _isCopyAbove(QvExtension const* extension, QvExtension const* original, QvExtension::CloneMap const& clones);

} // namespace QvSim
