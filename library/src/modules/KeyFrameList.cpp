/*
 * Keeps a local copy of one named key frame list and asks for changes to it by events. The
 * commands only send a request; the copy changes when the answer arrives in onKeyFrameResponse()
 * or onListResponse(), which then tell the listeners. Both drop answers that carry another list
 * name. When the list is opened, its key frames arrive one by one and are collected in
 * m_listedKeyFrames, until the answer to kListGet makes them the whole content.
 */
#include "modules/KeyFrameList.h"

#include "Qv/AllSteps.h"
#include "Qv/HoldIfOwned.h"
#include "QvPlatform/Log.h"
#include "application/ApplicationContextStaticHack.h"
#include "application/QvApplication.h"
#include "events/EventManager.h"
#include "modules/KeyFrameEvents.h"

#include <algorithm>
#include <utility>

namespace QvContent {

using QvSim::EventData;

namespace {

QvSim::ApplicationContext const& getStaticContext()
{
    QvSim::ApplicationContext const& context = QvSim::ApplicationContextStaticHack::context;
    if (!context.isInApplication()) {
        Qv::LogError("KeyFrames: QvApplication needs to be created before creating a KeyframeList. Please use "
                     "KeyFrameManager::createKeyFrameList(), accessed from the ApplicationContext.\n");
    }
    return context;
}

void sendKeyFrameCommand(QvSim::ApplicationContext const& context, eKeyFrameCommand command, QvSim::QvUuid const& uuid,
    std::string const& list)
{
    KeyFrameEventData request;
    request.command = command;
    request.uuid = uuid;
    request.name = list;
    context.getEventManager()->sendEvent(KeyFrameCommandEvent, toEventData(request));
}

void sendListCommand(
    QvSim::ApplicationContext const& context, eKeyFrameListCommand command, std::string const& list, bool persisted)
{
    ListEventData request;
    request.command = command;
    request.name = list;
    request.persisted = persisted;
    context.getEventManager()->sendEvent(KeyFrameListCommandEvent, toEventData(request));
}

} // namespace

// The callbacks are registered before open() asks for the list, so that even an answer that comes
// at once is heard. Each new network application makes the list ask again, because the one that
// answers may have changed.
KeyFrameList::KeyFrameList(std::string const& name, bool persisted, QvSim::ApplicationContext const& context)
    : m_name(name)
    , m_persisted(persisted)
    , m_context(context)
{
    QvSim::EventManager* const events = m_context.getEventManager();
    m_registrations << events->registerListener(KeyFrameListEvent, this, &KeyFrameList::onListResponse)
                    << events->registerListener(KeyFrameEvent, this, &KeyFrameList::onKeyFrameResponse)
                    << events->registerListener(QvSim::QvApplication::kNewNetworkApplicationAddedEvent,
                           QvSim::EventManager::Callback([this](EventData const&) { open(); }));
    open();
}

KeyFrameList::KeyFrameList(std::string const& name, bool persisted)
    : KeyFrameList(name, persisted, getStaticContext())
{
}

KeyFrameList::~KeyFrameList() = default;

KeyFrame KeyFrameList::getKeyFrame(QvSim::QvUuid const& uuid) const
{
    // The search value has nothing but the id, so this relies on key frames being equal when their
    // ids are. An unknown id gives a default KeyFrame.
    auto const found = std::find(m_keyFrames.begin(), m_keyFrames.end(), KeyFrame(uuid));
    return found != m_keyFrames.end() ? *found : KeyFrame();
}

void KeyFrameList::registerListener(Listener* listener)
{
    // Null and repeated registrations are ignored, so a listener is called once for each event.
    if (listener && std::find(m_listeners.begin(), m_listeners.end(), listener) == m_listeners.end()) {
        m_listeners.push_back(listener);
    }
}

void KeyFrameList::unregisterListener(Listener* listener)
{
    // A notification that is already under way still calls the listener, because it works on a
    // copy.
    m_listeners.eraseOnce(listener);
}

// Commands

void KeyFrameList::open()
{
    // Opening a removed list would create it again.
    if (m_status != kRemoved && m_status != kInvalidated) {
        sendListCommand(m_context, kListGet, m_name, m_persisted);
    }
}

QvSim::QvUuid KeyFrameList::saveKeyFrame()
{
    // The id is chosen here and sent along, so that the caller can recognise the answer by it.
    // getKeyFrame() finds the key frame once that answer has been taken in.
    QvSim::QvUuid const uuid;
    sendKeyFrameCommand(m_context, kKeyFrameSave, uuid, m_name);
    return uuid;
}

void KeyFrameList::restore(KeyFrame const& keyFrame)
{
    sendKeyFrameCommand(m_context, kKeyFrameRestore, keyFrame.getUuid(), m_name);
}

void KeyFrameList::remove(KeyFrame const& keyFrame)
{
    sendKeyFrameCommand(m_context, kKeyFrameRemove, keyFrame.getUuid(), m_name);
}

void KeyFrameList::clear()
{
    sendListCommand(m_context, kListClear, m_name, false);
}

// Answers

template <class Call>
void KeyFrameList::notify(Call const& call)
{
    // A copy: all listeners that are registered now are called, even when one of them changes the list.
    auto const listeners = m_listeners;
    // A listener that throws does not keep the others from being called; the exception leaves
    // through finish().
    Qv::AllSteps steps;
    for (auto const& listener : listeners) {
        steps.run([&] { call(*listener); });
    }
    steps.finish();
}

void KeyFrameList::onKeyFrameResponse(EventData const& data)
{
    KeyFrameEventData answer;
    data >> answer;
    if (answer.name != m_name) {
        return;
    }
    // A listener may release the last reference to this list. This one keeps it alive until the
    // function returns.
    auto const self = Qv::holdIfOwned(this);
    KeyFrame const keyFrame = answer.getKeyFrame();
    // With kInvalidListFolder the change was made in memory and only storing it failed, so the
    // copy has to follow it as well.
    bool const isDone =
        answer.error == KeyFrameManager::kNoError || answer.error == KeyFrameManager::kInvalidListFolder;
    switch (answer.command) {
    case kKeyFrameListed:
        // The key frame can be used at once and is also collected for the kListGet answer. If the
        // copy has A and B and the master lists B and C, the copy is A, B, C in between and B, C
        // after that answer.
        if (answer.error == KeyFrameManager::kNoError) {
            append(keyFrame);
            m_listedKeyFrames.push_back(keyFrame);
        }
        break;
    case kKeyFrameSave:
        if (isDone) {
            append(keyFrame);
        }
        // Failures are reported, too; the listener has to look at the error before it uses the key
        // frame.
        notify([&](Listener& listener) { listener.onKeyFrameSaved(answer.error, keyFrame); });
        break;
    case kKeyFrameRestore:
        notify([&](Listener& listener) { listener.onKeyFrameRestored(answer.error, keyFrame, answer.message); });
        break;
    case kKeyFrameRemove:
        if (isDone) {
            m_keyFrames.eraseAll(keyFrame);
        }
        notify([&](Listener& listener) { listener.onKeyFrameRemoved(answer.error, keyFrame); });
        break;
    default:
        Qv::LogError("QvContent::KeyFrameList: unsupported key frame command");
    }
}

void KeyFrameList::append(KeyFrame const& keyFrame)
{
    // A key frame with the same id is replaced and moves to the end: A, B and then A again gives
    // B, A.
    m_keyFrames.eraseAll(keyFrame);
    m_keyFrames.push_back(keyFrame);
}

void KeyFrameList::onListResponse(EventData const& data)
{
    ListEventData answer;
    data >> answer;
    if (answer.name != m_name) {
        return;
    }
    auto const self = Qv::holdIfOwned(this);
    // Compared before takeStatus() overwrites m_status; the cases below need to know whether the
    // status is about to change.
    bool const isNewStatus = answer.status != m_status;
    switch (answer.command) {
    case kListGetAll:
    case kListRemove:
        break;
    case kListGet:
        // Replaces all key frames, because a former master may have had others.
        m_keyFrames = std::exchange(m_listedKeyFrames, {});
        if (isNewStatus) {
            m_persisted = answer.persisted;
            m_path = m_persisted ? answer.path : std::string();
        }
        break;
    case kListClear: {
        Qv::AllSteps steps;
        // Listeners hear of the new status while the key frames are still there, and of the
        // clearing when they are gone. Running it as a step makes sure that the key frames are
        // cleared even if a listener throws.
        steps.run([&] { takeStatus(answer.status); });
        m_keyFrames.clear();
        steps.run([&] { notify([](Listener& listener) { listener.onCleared(); }); });
        steps.finish();
        return;
    }
    case kListInvalidated:
        if (isNewStatus) {
            m_keyFrames.clear();
            m_path.clear();
        }
        break;
    default:
        Qv::LogError("QvContent::KeyFrameList: unsupported key frame list command");
        return;
    }
    takeStatus(answer.status);
}

void KeyFrameList::takeStatus(eStatus status)
{
    if (status != m_status) {
        // Set before the listeners are called, so that they see the new status and an answer that
        // repeats it meanwhile does not notify again.
        m_status = status;
        notify([&](Listener& listener) { listener.onStatusChanged(status); });
    }
}

} // namespace QvContent
