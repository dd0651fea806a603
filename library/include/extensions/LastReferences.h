#pragma once

namespace Qv {
class QvRefCount;
}

/// An extension that was in an application ends on the simulation thread, which may be using its connections. Another
/// thread that drops the last reference to such an extension leaves that reference to the simulation thread.
namespace QvSim {

/// Answers false when the extension may end on the calling thread. Otherwise takes its last reference over, and has the
/// simulation thread drop it.
bool leaveLastReference(Qv::QvRefCount& extension);

/// Drops at once what other threads have left to this one: for work that must not find extensions that nobody has.
void dropLeftReferences();

} // namespace QvSim
