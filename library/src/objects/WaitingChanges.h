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

/// The application in which earlier changes wait that a new change of this child must not overtake; none when there are
/// no such ones. These are
/// - the changes of the child, in whatever objects;
/// - outside an application, those of the tree that the object belongs to, and those of the child's own tree: an object
///   that is being filled gets its children in the order in which they were added, and goes elsewhere when it has them;
/// - for other threads than the simulation thread, all that it has still to do with either of the two trees.
std::optional<ApplicationContext> findEarlier(QvObject const& object, QvExtension const& child);

} // namespace WaitingChanges
} // namespace QvSim
