#pragma once

#include "Qv/QvArray.h"

#include <memory>
#include <vector>

namespace QvSim {

class QvContentReference;
class QvExtension;

/// A strong reference to the extension, the same for all who ask while one of them holds it: a thousand captured states
/// of an extension cost the content registry no more than one. Callers must not change the reference. Any thread may
/// call.
std::shared_ptr<QvContentReference> getSharedReference(QvExtension& extension);

/// The same for many extensions, in their order. Takes the threads of the pool to help.
std::vector<std::shared_ptr<QvContentReference>> getSharedReferences(Qv::QvArray<QvExtension*> const& extensions);

} // namespace QvSim
