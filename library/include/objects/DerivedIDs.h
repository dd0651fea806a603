#pragma once

#include "objects/QvContentID.h"

/// Content ids that follow from others: all processes give the same ones to the same content.
namespace QvSim {

class QvExtension;

/// The id or, when another extension has that, one derived from it.
QvContentID findFreeID(QvContentID id);

/// The id of a part in a copy of the object around it. It follows from the ids alone: the part may have another name in
/// each copy, and a copy of a copy gives the same ids as one of the original.
QvContentID makePartID(QvContentID const& copy, QvContentID const& original, QvContentID const& part);

/// The same id for the same place in the content tree.
QvContentID idFromPath(QvExtension const& extension);

/// Gives such ids to the object and everything below it.
void setPathIDs(QvObject& object);

/// Gives the extension that id or, when another one has it, a free one. What is below gets the ids of the parts of a
/// copy.
void setFreeID(QvExtension& extension, QvContentID const& wanted);

/// Ids inside an instance also tell in which file the definition was, and that may have come into another one since the
/// id was stored. Answers the same content of the same instance; null when there is none.
QvExtension* findInInstance(QvContentID const& id);

/// Somebody has kept a part of an instance that is gone.
bool isKeptPart(QvExtension const& extension);

/// Gives new ids to what somebody has kept of former content, and to everything around it that is left. References to
/// the former ids wait for the content that gets these next.
void leaveIDs(QvExtension& kept);

/// The object of another file comes into the scene that is being read. What somebody has kept of it since the scene was
/// read before leaves the ids to it: files refer to the scene's own.
void takeIDsFromFormer(QvExtension& extension, QvContentID const& wanted);

} // namespace QvSim
