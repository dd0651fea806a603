#pragma once

#include "events/EventId.h"

namespace QvSim {

class QvProfilingSectionInfo;

/// What the source files of the simulation file manager share.
namespace FileManager {

// The events by which the file managers of all processes work together.
extern EventId const kLoadObject;
extern EventId const kCancelLoadingObject;
extern EventId const kUnloadObject;
extern EventId const kPreLoadObjects;
extern EventId const kUnloadPreLoadedObjects;
extern EventId const kClearPreLoadedObjects;
extern EventId const kActivatePreLoadedObject;
extern EventId const kActivateLoadedObject;
extern EventId const kDeactivateObjectByName;
extern EventId const kFileStatus;
extern EventId const kRequestStatus;

extern QvProfilingSectionInfo const* const kLoadSection;
extern QvProfilingSectionInfo const* const kUnloadSection;
extern QvProfilingSectionInfo const* const kPreloadSection;
extern QvProfilingSectionInfo const* const kUnloadPreloadedSection;
extern QvProfilingSectionInfo const* const kActivateSection;
extern QvProfilingSectionInfo const* const kDeactivateSection;
extern QvProfilingSectionInfo const* const kSerializeSection;
extern QvProfilingSectionInfo const* const kSerializePoolsSection;
extern QvProfilingSectionInfo const* const kSerializeObjectsSection;
extern QvProfilingSectionInfo const* const kSetDataSection;

} // namespace FileManager

} // namespace QvSim
