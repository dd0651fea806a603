#pragma once

#include "objects/QvContentID.h"

namespace QvSim {

/// The id or, when another extension has that, one derived from it: the same in every process.
QvContentID findFreeID(QvContentID id);

} // namespace QvSim
