#pragma once

#include "application/ApplicationContext.h"

#include <functional>
#include <optional>

namespace QvSim {

class QvExtension;
class QvObject;

/// The additions and removals of children that wait for the simulation thread, those of all objects. Any thread may
/// call.
namespace WaitingChanges {

/// Hands the change over to the simulation thread, which makes it in its turn among all that waits in the application's
/// queue.
void queue(
    ApplicationContext const& context, QvObject const& object, QvExtension const& child, std::function<void()> change);

/// The application in which earlier changes wait that a new change of this child must not overtake. None when the new
/// one can be made at once, on the calling thread.
///
/// These are the changes of the child, in whatever objects. Outside an application they are also those of the object's
/// other children: an object that is being filled gets its children in the order in which they were added.
std::optional<ApplicationContext> findEarlier(QvObject const& object, QvExtension const& child);

} // namespace WaitingChanges
} // namespace QvSim
