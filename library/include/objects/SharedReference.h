#pragma once

#include <memory>

namespace QvSim {

class QvContentReference;
class QvExtension;

/// A strong reference to the extension, the same for all who ask while one of them holds it: a thousand captured states
/// of an extension cost the content registry no more than one. Callers must not change the reference. Any thread may
/// call.
std::shared_ptr<QvContentReference> getSharedReference(QvExtension& extension);

} // namespace QvSim
