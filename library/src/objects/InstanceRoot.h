#pragma once

namespace QvSim {

class QvExtension;
class QvObject;

/// The nearest instance, from the extension itself up through its owners; null outside instances.
QvObject* _findInstanceRoot(QvExtension* extension);

} // namespace QvSim
