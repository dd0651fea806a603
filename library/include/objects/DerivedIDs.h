#pragma once

#include "objects/QvContentID.h"

#include <string>

/// Content ids that follow from others: all processes give the same ones to the same content.
namespace QvSim {

class QvExtension;
class QvObject;

/// The id or, when another extension has that, one derived from it.
QvContentID findFreeID(QvContentID id);

/// The id of what has the name in a copy of an object.
QvContentID makePartID(QvContentID const& copy, std::string const& name);

/// Gives such ids to everything below the object. What lies in instances follows these.
void setPartIDs(QvObject& copy);

/// Gives the extension that id. When another one has it this is a copy, of which a file may hold several: it and its
/// parts get derived ids.
void setFreeID(QvExtension& extension, QvContentID const& wanted);

} // namespace QvSim
