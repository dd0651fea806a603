#pragma once

#include "events/EventId.h"

namespace QvSim {

/// What the control-preset modules of all processes ask of each other.
struct ControlPresetEvents
{
    // Every process carries these out.
    static EventId const kMapObjectsEvent;
    static EventId const kUnmapObjectsEvent;
    static EventId const kPreferredControlPresetLoadedEvent;
    /// The master carries this out, and tells the others which preset is preferred from then on.
    static EventId const kSetPreferredControlPresetEvent;
    // The data-store node carries these out, and sends the content that it makes or changes to the other processes.
    static EventId const kSavePresetToDataStoreEvent;
    static EventId const kCreatePresetEvent;
    static EventId const kCreateDeviceMappingEvent;
    static EventId const kDuplicateControlPresetEvent;
    static EventId const kRemoveEvent;
    // Every process carries these out, too.
    static EventId const kActivateDeviceCalibrationEvent;
    static EventId const kDeactivateDeviceCalibrationEvent;
    // One process has renamed or removed a preset or a mapping, or edited a mapping, and the others follow.
    static EventId const kRenamedEvent;
    static EventId const kRemovedEvent;
    static EventId const kMappingEditedEvent;
    /// A process that joins has read a preset from its file. The others may have edited it since, and answer.
    static EventId const kPresetReadEvent;
    /// Tells which preset is preferred for a control interface, and which one is in use: a process that has joined
    /// hears it from the others, and all processes hear it from the master when a preference has changed.
    static EventId const kPreferenceEvent;
};

} // namespace QvSim
