#pragma once

#include "Qv/QvArray.h"
#include "Qv/QvRefCount.h"
#include "Qv/QvSmartPtr.h"
#include "Qv/QvWeakPtr.h"
#include "QvPlatform/Mutex.h"
#include "objects/Audience.h"
#include "objects/ExtensionList.h"
#include "objects/HeldInApplication.h"
#include "objects/NumberedList.h"
#include "objects/QvObject.h"

#include <cstdint>
#include <map>
#include <unordered_map>
#include <vector>

namespace Qv {

class AllSteps;

} // namespace Qv

namespace QvSim {

class ISimulatorModule;
class QvSimulatorModule;

/// Keeps the content of one application or one seat, and is the only way by which content reaches the simulator
/// modules. Modules and listeners are told of a change before the call that makes it returns, also when a hook makes
/// it. A *round* is the time in which they are told of one change of one extension; rounds nest. Only a change that
/// concerns an extension of a round that is still going on waits: after the round, what modules and listeners were told
/// is compared with the tree, and they are told the difference.
///
/// The content is what was given to the dispatcher, with everything below that. Each extension is offered to every
/// module. An ignored one stays in the content but is kept from the modules, with all that is below it.
///
/// One thread changes a dispatcher, normally the simulation thread. The hooks of modules and listeners may do anything
/// themselves: add, remove, move and ignore content, here and elsewhere, and bring in or send away modules and
/// listeners. A new module or listener is told of the content when the outermost change is done. A removed one is told
/// at once that every extension has gone, even one of whose coming it was not told, and nothing after that.
class QvContentDispatcher : public Qv::QvRefCount, public QvObject::Listener
{
public:
    /// Is told of every extension that is listed, delisted, ignored or offered again. An exception from a hook reaches
    /// the caller that made the change, after all others were told.
    class Listener : public Qv::QvRefCount
    {
    public:
        ~Listener() override = 0;

        virtual void onExtensionAdded(QvExtension* extension);
        virtual void onExtensionRemoved(QvExtension* extension);
        virtual void onExtensionIgnored(QvExtension* extension);
        virtual void onExtensionUnignored(QvExtension* extension);
    };

    using Modules = Audience<QvSimulatorModule>::Members;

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

    Modules const& getRegisteredModules() const { return m_modules.getMembers(); }

    /// All that is listed, ignored extensions included. The live list: good until the content changes.
    Qv::QvArray<QvExtension*> const& getAllExtensions() const;
    /// The same for what belongs to the state of the simulation.
    Qv::QvArray<QvExtension*> const& getAllContentExtensions() const;

    void fillSimulationState(Qv::QvSmartPtr<QvSimulationState> state);

    // Ignores are counted; both answer the new count. An ignore inside an ignored extension shows when the outer one
    // ends.
    unsigned ignoreExtension(QvExtension* extension, bool accumulate) const;
    unsigned unignoreExtension(QvExtension* extension) const;
    unsigned getIgnoreCount(QvExtension const* extension) const;

    /// The listener is told of all listed extensions, as if they were just added or removed.
    void registerListener(Listener* listener) const;
    void unregisterListener(Listener* listener) const;

    bool _contains(QvExtension* extension) const;
    /// Whether the modules are offered what comes into the object.
    bool _contains(QvObject* object) const;

    void onExtensionAdded(QvObject* object, QvExtension* extension) override;
    void onExtensionRemoved(QvObject* object, QvExtension* extension) override;

private:
    /// `spansSubtree` is false for an addition: each child gets a round of its own later. It is true when an extension
    /// is removed, ignored or offered again: the round also covers all that is below the extension.
    struct Round
    {
        QvExtension const* extension;
        bool spansSubtree;
        Round* outer;
        /// What hooks have changed during the round. tell() deals with these extensions after it.
        std::vector<Qv::QvSmartPtr<QvExtension>> waiting;
    };

    struct Ignore
    {
        unsigned count = 0;
        /// Fields that change meanwhile call their observers when the ignore ends.
        bool accumulate = false;
        /// An ignored extension may die: its address may then belong to another, which nobody ignored.
        Qv::QvWeakPtr<QvExtension> extension;
    };

    /// What modules and listeners were told of an extension. The entry exists from the start of the round in which the
    /// extension is added to the end of the one in which it is removed.
    struct Known
    {
        HeldInApplication extension;
        /// The entry of the object in which the extension was added, or m_top.
        Known* above;
        /// The numbers in m_allExtensions and in m_contentExtensions; 0 when the extension is not in that list.
        std::uint64_t number = 0;
        std::uint64_t contentNumber = 0;
        /// The extension itself is ignored, not only one above it.
        bool isIgnored = false;
        /// The extension was offered to the modules.
        bool isOffered = false;
        bool childrenAreContent = false;
        /// m_newcomer was not told of the extension yet.
        bool isNews = false;
        /// How many entries have this one in `above`.
        std::uint32_t childCount = 0;
    };

    /// The order of children: configurations and roles behind the others, or as their object stores them.
    enum class Order
    {
        kGrouped,
        kStored
    };

    using Extensions = std::vector<QvExtension*>;

    template <class Call>
    void change(Call const& call) const;
    template <class Call>
    void tellInRound(QvExtension const* extension, bool spansSubtree, Call const& call) const;
    void tell(QvExtension* changed) const;
    bool hasToWait(QvExtension const* changed, Round const& round) const;
    bool isKnownWithin(QvExtension const* extension, QvExtension const* top) const;
    Known* knownOf(QvExtension const* extension) const;
    Known* placeOf(QvExtension const* extension) const;
    Extensions everyKnown() const;
    std::vector<Known*> childrenOf(Known const& known, Order order) const;

    void _notifyAdd(QvExtension* extension, Known& above) const;
    void _notifyRemove(Known& known) const;
    void changeIgnore(Known& known) const;
    void _notifyIgnore(Known& known) const;
    void _notifyUnignore(Known& known) const;
    Known& enterLists(QvExtension* extension, Known& above) const;
    void leaveLists(Known& known) const;
    void tellListeners(void (Listener::*hook)(QvExtension*), QvExtension* extension) const;
    void _addExtensionToModules(QvExtension* extension, Audience<QvSimulatorModule>& modules) const;
    void _removeExtensionFromModules(QvExtension* extension, Audience<QvSimulatorModule>& modules) const;

    void welcomeNewcomers() const;
    template <class Tell>
    void welcome(void const* newcomer, Extensions const& content, Tell const& tell) const;
    void const* strangerTo(QvExtension const* extension) const;
    Extensions collectOffered(bool childrenFirst) const;

    bool gathersChanges(QvExtension const* extension, Known const& above) const;
    void gatherChanges(QvExtension* top, bool gather) const;

    // Mutable: callers with a const dispatcher may still ignore extensions and register listeners.
    mutable Audience<QvSimulatorModule> m_modules;
    mutable ExtensionList<Qv::QvSmartPtr<QvExtension>> m_topLevelExtensions;
    mutable std::unordered_map<QvExtension const*, Known> m_known;
    /// Has the top-level extensions for children.
    mutable Known m_top{.extension = HeldInApplication(nullptr), .above = nullptr, .isOffered = true};
    mutable NumberedList<QvExtension*> m_allExtensions;
    mutable QvPlatform::Mutex m_lock;
    mutable NumberedList<QvExtension*> m_contentExtensions;
    mutable std::map<QvExtension const*, Ignore> m_ignores;
    mutable Audience<Listener> m_listeners;

    /// The innermost round, null when there is none.
    mutable Round* m_round = nullptr;
    /// The steps of the innermost change, null when there is none. When one hook throws, they still call the others.
    mutable Qv::AllSteps* m_steps = nullptr;
    /// The module or listener that is being told of the content for the first time.
    mutable void const* m_newcomer = nullptr;
};

} // namespace QvSim
