#pragma once

#include "Qv/QvArray.h"
#include "Qv/QvRefCount.h"
#include "Qv/QvSmartPtr.h"
#include "Qv/QvWeakPtr.h"
#include "QvPlatform/Mutex.h"
#include "objects/ExtensionList.h"
#include "objects/NotificationRounds.h"
#include "objects/QvObject.h"

#include <cstdint>
#include <map>
#include <unordered_map>
#include <utility>
#include <vector>

namespace QvSim {

class ISimulatorModule;
class QvSimulatorModule;

/// Keeps the content of one application or one seat, and is the only way by which that reaches the simulator modules.
/// It holds the extensions given to it with everything below them, follows their children, and offers each to every
/// module. An ignored extension stays in the content but is kept from the modules, with all that is below it.
///
/// An ignore inside an ignored extension shows once the outer one ends.
///
/// One thread changes a dispatcher, normally the simulation thread. Modules and listeners are called at once. They may
/// change the children of the objects that they hear of; they should not change the dispatcher's modules, listeners or
/// top-level extensions meanwhile.
class QvContentDispatcher : public Qv::QvRefCount, public QvObject::Listener
{
public:
    /// Hears of every extension that is listed, delisted, ignored or offered again.
    class Listener : public Qv::QvRefCount
    {
    public:
        ~Listener() override = 0;

        virtual void onExtensionAdded(QvExtension* extension);
        virtual void onExtensionRemoved(QvExtension* extension);
        virtual void onExtensionIgnored(QvExtension* extension);
        virtual void onExtensionUnignored(QvExtension* extension);
    };

    using Modules = Qv::QvArray<Qv::QvSmartPtr<QvSimulatorModule>>;

    QvContentDispatcher();
    QvContentDispatcher(QvContentDispatcher const&) = delete;
    QvContentDispatcher& operator=(QvContentDispatcher const&) = delete;
    ~QvContentDispatcher() override;

    /// Simulator modules are no content: they come in with registerModule.
    void addExtension(QvExtension* extension);
    void removeExtension(QvExtension* extension);
    void removeAllExtensions();

    /// The module is offered the current content, or loses it again.
    void registerModule(QvSmartInterface<ISimulatorModule> const& module);
    void unRegisterModule(QvSmartInterface<ISimulatorModule> const& module);

    Modules const& getRegisteredModules() const { return m_modules; }

    /// All that is listed, ignored extensions included. The live list: good until the content changes.
    Qv::QvArray<QvExtension*> const& getAllExtensions() const;
    /// The same for what belongs to the state of the simulation.
    Qv::QvArray<QvExtension*> const& getAllContentExtensions() const;

    void fillSimulationState(Qv::QvSmartPtr<QvSimulationState> state);

    // Ignores are counted; both answer the new count.
    unsigned ignoreExtension(QvExtension* extension, bool accumulate) const;
    unsigned unignoreExtension(QvExtension* extension) const;
    unsigned getIgnoreCount(QvExtension const* extension) const;

    /// The listener hears at once of all that is listed, as if it were just added or removed.
    void registerListener(Listener* listener) const;
    void unregisterListener(Listener* listener) const;

    bool _contains(QvExtension* extension) const;
    bool _contains(QvObject* object) const;
    void _notifyAdd(QvExtension* extension, bool offerAgain, bool modules, bool content) const;
    /// `insideIgnored` tells that an extension above is ignored, and covers this one.
    void _notifyRemove(QvExtension* extension, bool ignore, bool insideIgnored) const;
    void _addExtensionToModules(QvExtension* extension, Modules const& modules) const;
    void _removeExtensionFromModules(QvExtension* extension, Modules const& modules) const;
    void _onHierarchyChanged(QvObject* object, QvExtension* child, bool added);

    void onExtensionAdded(QvObject* object, QvExtension* extension) override;
    void onExtensionRemoved(QvObject* object, QvExtension* extension) override;

private:
    struct Ignore
    {
        unsigned count = 0;
        /// Fields that change meanwhile call their observers when the ignore ends.
        bool accumulate = false;
        /// An ignored extension may die: its address may then belong to another, which nobody ignored.
        Qv::QvWeakPtr<QvExtension> extension;
    };

    /// An extension in the content, from the first hook that hears of its coming. No number comes twice: they tell one
    /// that stayed from one that left and came back.
    struct Stay
    {
        std::uint64_t arrival = 0;
        /// 0 while it is kept from the modules.
        std::uint64_t offer = 0;
        /// Everybody knows that it is ignored itself.
        bool isIgnored = false;
    };

    using Offers = std::vector<std::pair<Qv::QvSmartPtr<QvExtension>, std::uint64_t>>;

    bool settle(QvExtension const* extension) const;
    bool enter(QvExtension* extension, bool content) const;
    bool isHereSince(std::uint64_t arrival, QvExtension const* extension) const;
    std::uint64_t offerOf(QvExtension const* extension) const;
    Offers collectOffers(bool childrenFirst) const;
    /// True when the extension or one above it is ignored.
    bool isCovered(QvExtension const* extension) const;
    bool isMarked(QvExtension const* extension) const;
    bool joinsAccumulation(QvExtension const* extension) const;
    void tellListeners(void (Listener::*hook)(QvExtension*), QvExtension* extension) const;

    // Those who may only look at the content may still ignore extensions and listen.
    Modules m_modules;
    ExtensionList<Qv::QvSmartPtr<QvExtension>> m_topLevelExtensions;
    mutable std::unordered_map<QvExtension const*, Stay> m_stays;
    mutable std::uint64_t m_lastNumber = 0;
    /// Whether the children of an object are content.
    mutable std::map<QvObject*, bool> m_objects;
    mutable ExtensionList<QvExtension*> m_allExtensions;
    mutable QvPlatform::Mutex m_lock;
    mutable ExtensionList<QvExtension*> m_contentExtensions;
    mutable std::map<QvExtension const*, Ignore> m_ignores;
    mutable Qv::QvArray<Qv::QvSmartPtr<Listener>> m_listeners;
    mutable NotificationRounds m_listenerRounds;
    mutable NotificationRounds m_moduleRounds;
    /// The children that go before each extension that leaves.
    mutable NotificationRounds m_departures;
};

} // namespace QvSim
