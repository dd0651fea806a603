/*
 * Creates the ids of the key frame events and writes and reads the data that travels with them.
 * The data holds no field names, so each operator>> has to take the fields in the order and with
 * the types in which its operator<< puts them; a change to one of a pair needs the same change in
 * the other. The list of names has a layout of its own, in which a length precedes each text, and
 * is read through a ByteReader that can tell when the data ended early.
 */
#include "modules/KeyFrameEvents.h"

#include "Qv/ByteReader.h"
#include "distribution/QvSerializationUtils.h"
#include "events/EventManagerInternal.h"

namespace QvContent {

using QvSim::EventId;
using QvSim::EventManagerInternal;

EventId const KeyFrameListCommandEvent = EventManagerInternal::createInternalEventId("Key Frame: KeyFrameList Command");
EventId const KeyFrameListEvent = EventManagerInternal::createInternalEventId("Key Frame: KeyFrameList Response");
EventId const KeyFrameListGetAllEvent =
    EventManagerInternal::createInternalEventId("Key Frame: Get All Lists Response");
EventId const KeyFrameCommandEvent = EventManagerInternal::createInternalEventId("Key Frame: Key Frame command");
EventId const KeyFrameEvent = EventManagerInternal::createInternalEventId("Key Frame: Key Frame response");
EventId const KeyFrameModuleEvent = EventManagerInternal::createInternalEventId("Key Frame: Module response");
EventId const KeyFrameInternalEvent = EventManagerInternal::createInternalEventId("Key Frame: Internal");

// Copies what describes the key frame. Command, error and message are left for the sender to set.
KeyFrameEventData::KeyFrameEventData(KeyFrame const& keyFrame)
    : uuid(keyFrame.getUuid())
    , name(keyFrame.getName())
    , frame(keyFrame.getFrame())
    , time(keyFrame.getTime())
{
}

} // namespace QvContent

namespace QvSim {
namespace {

// The highest count of names that is accepted from the data: 102400 passes, 102401 makes the
// reader throw.
constexpr std::uint64_t kMostNames = 102400;

/// The value stays as it is when the data ends before it.
template <class Enumeration>
void readEnumeration(EventData const& data, Enumeration& value)
{
    std::int32_t number = value;
    data >> number;
    value = static_cast<Enumeration>(number);
}

// The length goes first and no terminator follows: "abc" becomes the 64-bit number 3 and three
// bytes.
EventData& writeText(EventData& data, std::string const& text)
{
    data << static_cast<std::uint64_t>(text.size());
    data._insertData(text.data(), text.size());
    return data;
}

} // namespace

EventData& operator<<(EventData& data, QvContent::KeyFrameEventData const& value)
{
    // The error is cast to 32 bits because readEnumeration() extracts exactly that type.
    return data << value.command << static_cast<std::int32_t>(value.error) << value.uuid << value.name << value.frame
                << value.time << value.message;
}

EventData const& operator>>(EventData const& data, QvContent::KeyFrameEventData& value)
{
    data >> value.command;
    readEnumeration(data, value.error);
    return data >> value.uuid >> value.name >> value.frame >> value.time >> value.message;
}

EventData& operator<<(EventData& data, QvContent::ListEventData const& value)
{
    return data << value.command << static_cast<std::int32_t>(value.status) << value.name << value.persisted
                << value.uuid << value.path;
}

EventData const& operator>>(EventData const& data, QvContent::ListEventData& value)
{
    data >> value.command;
    readEnumeration(data, value.status);
    return data >> value.name >> value.persisted >> value.uuid >> value.path;
}

EventData& operator<<(EventData& data, QvContent::KeyFrameModuleEventData const& value)
{
    return data << value.type << value.path << value.listName << value.persisted << value.uuid;
}

EventData const& operator>>(EventData const& data, QvContent::KeyFrameModuleEventData& value)
{
    return data >> value.type >> value.path >> value.listName >> value.persisted >> value.uuid;
}

EventData& operator<<(EventData& data, QvContent::ListNamesEventData const& value)
{
    writeText(data, value.uuid.toString()) << static_cast<std::uint64_t>(value.names.size());
    for (std::string const& name : value.names) {
        writeText(data, name);
    }
    return data;
}

EventData const& operator>>(EventData const& data, QvContent::ListNamesEventData& value)
{
    ByteReader bytes(data.data().data(), data.data().size());
    std::string text;
    bytes.read(text, bytes.get<std::uint64_t>());
    value.uuid = QvUuid(text);
    auto const count = bytes.get<std::uint64_t>();
    // The count comes from the data, so it is checked before the loop relies on it. By now the id
    // in `value` is replaced already, while the names are still the former ones.
    if (count > kMostNames) {
        throw QvSerializationUtils::SuspiciousData();
    }
    value.names.clear();
    while (value.names.size() < count) {
        bytes.read(text, bytes.get<std::uint64_t>());
        // Data that ends early does not throw: with a count of 5 and three whole names, those
        // three are kept and the incomplete text is dropped.
        if (bytes.hasFailed()) {
            break;
        }
        value.names.push_back(text);
    }
    return data;
}

} // namespace QvSim
