#pragma once

#include "Qv/QvArray.h"
#include "Qv/QvRefCount.h"
#include "Qv/QvSmartPtr.h"
#include "Qv/QvWeakPtr.h"
#include "QvPlatform/Mutex.h"
#include "objects/Audience.h"
#include "objects/ExtensionList.h"
#include "objects/NumberedList.h"
#include "objects/QvObject.h"

#include <cstdint>
#include <exception>
#include <map>
#include <optional>
#include <unordered_map>
#include <vector>

namespace QvSim {

class ISimulatorModule;
class QvSimulatorModule;

/// Keeps the content of one application or one seat, and is the only way by which that reaches the simulator modules.
/// It holds the extensions given to it with everything below them, follows their children, and offers each to every
/// module. An ignored extension stays in the content but is kept from the modules, with all that is below it.
///
/// One thread changes a dispatcher, normally the simulation thread. Modules and listeners hear of a change before the
/// call that makes it returns.
///
/// Their hooks may do everything themselves: add, remove, move and ignore content, here and elsewhere, and bring in or
/// send away modules and listeners. The tree of objects and the ignore counts change at once. The others hear of it one
/// change after the other, in the order of asking, when everybody has heard of the one that is going on. They hear
/// where the extension is by then, not how it got there:
/// - What left and came back has never been away, and what came and left again was never there.
/// - What has moved to another object leaves with all that is below it, and comes again.
/// - Until they have heard that an extension is gone, it stays in the lists of this class, and lives.
/// - A new module or listener hears of the content when all of this is done. One that is sent away hears at once that
///   everything has gone, be it that it has heard of its coming or not, and nothing after that.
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
    struct Ignore
    {
        unsigned count = 0;
        /// Fields that change meanwhile call their observers when the ignore ends.
        bool accumulate = false;
        /// An ignored extension may die: its address may then belong to another, which nobody ignored.
        Qv::QvWeakPtr<QvExtension> extension;
    };

    /// What everybody has heard of a listed extension.
    struct Known
    {
        /// In which it came; null for a top-level extension.
        QvObject const* object;
        /// In the lists; 0 when it is not in that of the content.
        std::uint64_t number = 0;
        std::uint64_t contentNumber = 0;
        /// Itself, not only with an extension above it.
        bool isIgnored = false;
        /// The modules have it.
        bool isOffered = false;
        bool childrenAreContent = false;
        /// How many are known to be in it.
        std::uint32_t childCount = 0;
    };

    using Extensions = std::vector<QvExtension*>;

    class Telling;

    template <class Call>
    void tellAfter(Call const& call) const;
    template <class Call>
    void attempt(Call const& call) const;
    void tell(QvExtension* changed) const;
    void update(QvExtension* extension) const;
    void updateIgnore(QvExtension* extension, Known& known) const;
    std::optional<QvObject const*> placeOf(QvExtension const* extension) const;
    bool isBelowTopLevel(QvExtension const* extension) const;
    bool isOffered(QvExtension const* extension) const;
    bool isOpen(QvObject const* object) const;
    Extensions knownChildren(QvExtension const* extension) const;
    bool isContentIn(QvObject const* object, QvExtension const* extension) const;

    void _notifyAdd(QvExtension* extension, QvObject const* place, bool content) const;
    void _notifyRemove(QvExtension* extension) const;
    void _notifyIgnore(QvExtension* extension) const;
    void _notifyUnignore(QvExtension* extension) const;
    Known& enterLists(QvExtension* extension, QvObject const* place, bool content) const;
    void leaveLists(QvExtension* extension) const;
    void tellListeners(void (Listener::*hook)(QvExtension*), QvExtension* extension) const;
    void _addExtensionToModules(QvExtension* extension, QvSimulatorModule* newModule) const;
    void _removeExtensionFromModules(QvExtension* extension, QvSimulatorModule* leavingModule) const;

    void offerContent(QvSimulatorModule& module) const;
    Extensions collectOffered(bool childrenFirst) const;
    Extensions collectForLeaving() const;
    void listContent(Listener& listener) const;

    bool gathersChanges(QvExtension const* extension, QvObject const* object) const;
    void gatherChanges(QvExtension* top, bool gather) const;

    // Those who may only look at the content may still ignore extensions and listen.
    mutable Audience<QvSimulatorModule> m_modules;
    mutable ExtensionList<Qv::QvSmartPtr<QvExtension>> m_topLevelExtensions;
    mutable std::unordered_map<QvExtension const*, Known> m_known;
    mutable NumberedList<QvExtension*> m_allExtensions;
    mutable QvPlatform::Mutex m_lock;
    mutable NumberedList<QvExtension*> m_contentExtensions;
    mutable std::map<QvExtension const*, Ignore> m_ignores;
    mutable Audience<Listener> m_listeners;

    /// Extensions of which not everybody knows where they are, or whether they are ignored.
    mutable std::vector<Qv::QvSmartPtr<QvExtension>> m_changed;
    mutable bool m_isTelling = false;
    /// Of which some have heard, and others have not yet.
    mutable QvExtension* m_told = nullptr;
    /// Is being offered or withdrawn. Some modules may manage it, but its implementation is not active: it hears that
    /// it is once all modules know the extension, and that it is no longer before the first one loses it.
    mutable QvExtension const* m_inactive = nullptr;
    mutable std::exception_ptr m_failure;
};

} // namespace QvSim
