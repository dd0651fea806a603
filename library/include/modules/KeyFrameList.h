#pragma once

#include "Qv/QvArray.h"
#include "Qv/QvRefCount.h"
#include "Qv/QvSmartPtr.h"
#include "application/ApplicationContext.h"
#include "events/EventListenerList.h"
#include "modules/KeyFrame.h"
#include "modules/KeyFrameManager.h"

#include <cstdint>
#include <string>

namespace QvSim {

class EventData;

} // namespace QvSim

namespace QvContent {

/// A handle of one named list of key frames, on any process. Its commands go to the key-frame module of the master as
/// events; it follows all answers about its list, also those to other handles, and tells its listeners. When a process
/// joins, the handle opens its list again: that process may be the master, after a crash or for the first time. Belongs
/// to the simulation thread.
class KeyFrameList : public Qv::QvRefCount
{
public:
    using eErrorCode = KeyFrameManager::eErrorCode;

    /// The numbers cross processes.
    enum eStatus : std::int32_t
    {
        kUnknown = 0,
        kValid = 1,
        /// The folder of the persisted lists has changed.
        kInvalidated = 2,
        kInvalidFolder = 3,
        kRemoved = 4
    };

    class Listener : public Qv::QvRefCount
    {
    public:
        virtual void onKeyFrameSaved(eErrorCode error, KeyFrame const& keyFrame) = 0;
        virtual void onKeyFrameRestored(eErrorCode error, KeyFrame const& keyFrame, std::string const& message) = 0;
        virtual void onKeyFrameRemoved(eErrorCode error, KeyFrame const& keyFrame) = 0;
        virtual void onCleared() = 0;
        virtual void onStatusChanged(eStatus status) = 0;
    };

    /// KeyFrameManager::createKeyFrameList makes these. The list is opened or created.
    KeyFrameList(std::string const& name, bool persisted, QvSim::ApplicationContext const& context);
    /// In the application of the process, which has to exist.
    KeyFrameList(std::string const& name, bool persisted);
    ~KeyFrameList() override;

    std::string const& getName() const { return m_name; }

    bool isPersisted() const { return m_persisted; }

    eStatus getStatus() const { return m_status; }

    Qv::QvArray<KeyFrame> const& getKeyFrames() const { return m_keyFrames; }

    /// The null key frame when the list has none of that id.
    KeyFrame getKeyFrame(QvSim::QvUuid const& uuid) const;

    void registerListener(Listener* listener);
    void unregisterListener(Listener* listener);

    /// Answers the id of the new key frame, which the list holds once the module has confirmed it.
    QvSim::QvUuid saveKeyFrame();
    void restore(KeyFrame const& keyFrame);
    void remove(KeyFrame const& keyFrame);
    void clear();

private:
    void open();
    void onKeyFrameResponse(QvSim::EventData const& data);
    void onListResponse(QvSim::EventData const& data);
    void append(KeyFrame const& keyFrame);
    void takeStatus(eStatus status);
    template <class Call>
    void notify(Call const& call);

    std::string m_name;
    bool m_persisted;
    eStatus m_status = kUnknown;
    Qv::QvArray<KeyFrame> m_keyFrames;
    /// Key frames that the master has listed for the present kListGet. They replace m_keyFrames when its answer comes.
    Qv::QvArray<KeyFrame> m_listedKeyFrames;
    Qv::QvArray<Qv::QvSmartPtr<Listener>> m_listeners;
    std::string m_path;
    QvSim::EventListenerList m_registrations;
    QvSim::ApplicationContext m_context;
};

} // namespace QvContent
