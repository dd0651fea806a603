#pragma once

#include "QvPlatform/QvUuid.h"
#include "events/EventData.h"
#include "events/EventId.h"
#include "modules/KeyFrame.h"
#include "modules/KeyFrameList.h"
#include "modules/KeyFrameManager.h"

#include <cstdint>
#include <string>
#include <vector>

/// The events between handles of key-frame lists and the key-frame modules of all processes. The numbers and the order
/// of the values cross processes.
namespace QvContent {

// Handles and managers send KeyFrameListCommandEvent and KeyFrameCommandEvent. The master's module answers with
// KeyFrameListEvent, KeyFrameListGetAllEvent and KeyFrameEvent.
extern QvSim::EventId const KeyFrameListCommandEvent;
extern QvSim::EventId const KeyFrameListEvent;
extern QvSim::EventId const KeyFrameListGetAllEvent;
extern QvSim::EventId const KeyFrameCommandEvent;
extern QvSim::EventId const KeyFrameEvent;
extern QvSim::EventId const KeyFrameModuleEvent;
/// For hosts and tools: one key frame in memory, outside all lists.
extern QvSim::EventId const KeyFrameInternalEvent;

enum eKeyFrameCommand : std::int32_t
{
    /// Answers only: a key frame that the list holds.
    kKeyFrameListed = 0,
    kKeyFrameSave = 1,
    kKeyFrameRestore = 2,
    kKeyFrameRemove = 3
};

enum eKeyFrameListCommand : std::int32_t
{
    kListGetAll = 1,
    /// Opens the list; makes it where there is none.
    kListGet = 2,
    kListRemove = 3,
    kListClear = 4,
    /// Answers only: the folder of the persisted lists has changed.
    kListInvalidated = 5
};

enum eKeyFrameModuleEvent : std::int32_t
{
    kModuleSetPath = 0,
    /// The question for the master's path and its answer.
    kModuleGetPath = 1,
    kModuleListCreated = 2
};

enum eKeyFrameInternalCommand : std::int32_t
{
    kInternalCapture = 1,
    /// The number 1 may follow: it asks for all values, not only for positions and outputs.
    kInternalRestore = 2
};

struct KeyFrameEventData
{
    KeyFrameEventData() = default;
    explicit KeyFrameEventData(KeyFrame const& keyFrame);

    KeyFrame getKeyFrame() const { return KeyFrame(uuid, name, frame, time); }

    std::int32_t command = kKeyFrameListed;
    KeyFrameManager::eErrorCode error = KeyFrameManager::kNotSet;
    QvSim::QvUuid uuid = QvSim::QvUuid::NullUuid();
    /// The name of the list.
    std::string name;
    std::uint32_t frame = 0xFFFFFFFF;
    double time = 0;
    /// Why a state could not be restored.
    std::string message;
};

struct ListEventData
{
    std::int32_t command = 0;
    KeyFrameList::eStatus status = KeyFrameList::kUnknown;
    std::string name;
    bool persisted = false;
    /// The id of the request. Its answer has the same one.
    QvSim::QvUuid uuid;
    /// The folder of a persisted list.
    std::string path;
};

struct KeyFrameModuleEventData
{
    std::int32_t type = kModuleSetPath;
    std::string path;
    std::string listName;
    bool persisted = false;
    QvSim::QvUuid uuid = QvSim::QvUuid::NullUuid();
};

/// The names of all lists. Its own form: the id as text, then the names, all with lengths of 64 bits.
struct ListNamesEventData
{
    QvSim::QvUuid uuid = QvSim::QvUuid::NullUuid();
    std::vector<std::string> names;
};

} // namespace QvContent

namespace QvSim {

EventData& operator<<(EventData& data, QvContent::KeyFrameEventData const& value);
EventData const& operator>>(EventData const& data, QvContent::KeyFrameEventData& value);
EventData& operator<<(EventData& data, QvContent::ListEventData const& value);
EventData const& operator>>(EventData const& data, QvContent::ListEventData& value);
EventData& operator<<(EventData& data, QvContent::KeyFrameModuleEventData const& value);
EventData const& operator>>(EventData const& data, QvContent::KeyFrameModuleEventData& value);
EventData& operator<<(EventData& data, QvContent::ListNamesEventData const& value);
/// Throws QvSerializationUtils::SuspiciousData, the names unchanged, when there are more than 102,400.
EventData const& operator>>(EventData const& data, QvContent::ListNamesEventData& value);

} // namespace QvSim

namespace QvContent {

template <class Value>
QvSim::EventData toEventData(Value const& value)
{
    QvSim::EventData data;
    data << value;
    return data;
}

} // namespace QvContent
