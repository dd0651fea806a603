#pragma once

#include "events/EventData.h"
#include "extensions/QvExtension.h"
#include "extensions/QvSmartInterface.h"
#include "objects/QvContentID.h"
#include "objects/QvContentReference.h"
#include "objects/QvContentRegistry.h"
#include "stations/ControlInterfaceID.h"
#include "stations/ControlPreset.h"

namespace QvSim {

// How the control-preset events name content.

template <class T>
EventData& writeExtension(EventData& data, QvSmartInterface<T> const& extension)
{
    return data << extension.getExtension()->getContentID();
}

/// Writes a flag first, which tells whether an extension follows.
template <class T>
EventData& writeOptionalExtension(EventData& data, QvSmartInterface<T> const& extension)
{
    data << extension.isValid();
    return extension ? writeExtension(data, extension) : data;
}

template <class Mapping, class Interface, class Device>
EventData writeMapRequest(Mapping const& mapping, Interface const& controlInterface, Device const& device)
{
    EventData data;
    writeExtension(data, mapping);
    writeOptionalExtension(data, controlInterface);
    writeOptionalExtension(data, device);
    return data;
}

/// Without a preset the request ends the preference.
inline EventData writePreference(
    ControlInterfaceID const& controlInterface, QvSmartInterface<ControlPreset> const& preset)
{
    EventData data;
    data << controlInterface.controlID << controlInterface.parentName;
    writeOptionalExtension(data, preset);
    return data;
}

/// Null also when several extensions have the raw id.
inline QvExtension* findExtension(QvContentID const& id)
{
    return QvContentRegistry::getOnlyExtension(id.getRawIDAsWords());
}

inline QvExtension* readExtension(EventData const& data)
{
    QvContentID id;
    data >> id;
    return findExtension(id);
}

inline QvExtension* readOptionalExtension(EventData const& data)
{
    bool isGiven = false;
    data >> isGiven;
    return isGiven ? readExtension(data) : nullptr;
}

/// Also finds an extension that comes later: another process sends it under its raw id.
inline QvContentReference readReference(EventData const& data)
{
    QvContentID id;
    data >> id;
    if (QvExtension* const extension = findExtension(id)) {
        return extension;
    }
    auto const [first, second] = id.getRawIDAsWords();
    return QvContentReference(QvContentID::createFromWords(first, second));
}

} // namespace QvSim
