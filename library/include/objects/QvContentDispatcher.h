#pragma once

#include "Qv/QvArray.h"
#include "Qv/QvRefCount.h"
#include "Qv/QvSmartPtr.h"
#include "Qv/QvWeakPtr.h"
#include "QvPlatform/Mutex.h"
#include "objects/Audience.h"
#include "objects/ExtensionList.h"
#include "objects/KnownExtension.h"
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

/// Keeps the content of one application or one seat, and is the only way by which that reaches the simulator modules.
/// Everybody hears of a change before the call that makes it returns, also when a hook makes it. The time in which they
/// are told one thing about one extension is a *round*; rounds nest. A change to an extension waits only while that, or
/// something known to be below it, is in a round. When the round has ended, what they know is compared with the tree.
///
/// The content is what was given to the dispatcher, with everything below that. Each extension is offered to every
/// module. An ignored one stays in the content but is kept from the modules, with all that is below it.
///
/// One thread changes a dispatcher, normally the simulation thread. The hooks of modules and listeners may do anything
/// themselves: add, remove, move and ignore content, here and elsewhere, and bring in or send away modules and
/// listeners. A new module or listener hears of the content when the outermost change is done. One that is sent away
/// hears at once that everything has gone, be it that it has heard of its coming or not, and nothing after that.
class QvContentDispatcher : public Qv::QvRefCount, public QvObject::Listener
{
public:
    /// Hears of every extension that is listed, delisted, ignored or offered again. What a hook throws goes to whoever
    /// made the change, after everybody has heard.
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

    /// The listener hears at once of all that is listed, as if it were just added or removed.
    void registerListener(Listener* listener) const;
    void unregisterListener(Listener* listener) const;

    bool _contains(QvExtension* extension) const;
    /// Whether the modules are offered what comes into the object.
    bool _contains(QvObject* object) const;

    void onExtensionAdded(QvObject* object, QvExtension* extension) override;
    void onExtensionRemoved(QvObject* object, QvExtension* extension) override;

private:
    /// An extension that comes has a round of its own, and then its children come, one by one. When one leaves, is
    /// ignored or is offered again, all that is below it is in the same round, and nothing new comes in there.
    struct Round
    {
        QvExtension const* extension;
        bool spansSubtree;
        Round* outer;
        /// What has changed meanwhile.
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

    /// What everybody has heard of an extension, from the round of its coming to the end of that of its leaving.
    struct Known
    {
        KnownExtension extension;
        /// The object in which it came, or m_top.
        Known* above;
        /// In the lists; 0 when it is in none, or not in that of the content.
        std::uint64_t number = 0;
        std::uint64_t contentNumber = 0;
        /// Itself, not only with an extension above it.
        bool isIgnored = false;
        /// The modules have it.
        bool isOffered = false;
        bool childrenAreContent = false;
        /// The newcomer has still to hear of it.
        bool isNews = false;
        /// How many are known to be in it.
        std::uint32_t childCount = 0;
    };

    /// Children come with the configurations and roles behind the others, or as their object has them.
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

    // Those who may only look at the content may still ignore extensions and listen.
    mutable Audience<QvSimulatorModule> m_modules;
    mutable ExtensionList<Qv::QvSmartPtr<QvExtension>> m_topLevelExtensions;
    mutable std::unordered_map<QvExtension const*, Known> m_known;
    /// Has the top-level extensions for children.
    mutable Known m_top{.extension = KnownExtension(nullptr), .above = nullptr, .isOffered = true};
    mutable NumberedList<QvExtension*> m_allExtensions;
    mutable QvPlatform::Mutex m_lock;
    mutable NumberedList<QvExtension*> m_contentExtensions;
    mutable std::map<QvExtension const*, Ignore> m_ignores;
    mutable Audience<Listener> m_listeners;

    /// The innermost one.
    mutable Round* m_round = nullptr;
    /// Of the innermost change, null when there is none: somebody who throws keeps nobody else from hearing.
    mutable Qv::AllSteps* m_steps = nullptr;
    /// The module or listener that is hearing of the content for the first time.
    mutable void const* m_newcomer = nullptr;
};

} // namespace QvSim
