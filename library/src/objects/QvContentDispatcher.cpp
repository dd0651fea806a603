#include "objects/QvContentDispatcher.h"

#include "Qv/HoldIfOwned.h"
#include "QvPlatform/Log.h"
#include "application/QvSimulatorModule.h"
#include "extensions/ISimulatorModule.h"
#include "extensions/QvInputOutputContainer.h"
#include "extensions/QvSmartInterface.h"
#include "extensions/TypeUuids.h"
#include "objects/ExtensionTree.h"
#include "objects/IContent.h"
#include "objects/IObject.h"
#include "objects/QvContentRegistry.h"
#include "state/QvSimulationState.h"

#include <algorithm>
#include <exception>
#include <iterator>
#include <mutex>
#include <unordered_set>
#include <utility>

namespace QvSim {

namespace {

QvUuid const kConfigurationType(TypeUuids::kConfiguration);
QvUuid const kRoleType(TypeUuids::kRole);

/// Configurations and roles speak of the other children, so the modules receive them after those.
int groupOf(QvExtension const& extension)
{
    QvUuid const& type = extension.getCreationKey().uuid;
    return type == kRoleType ? 2 : type == kConfigurationType ? 1 : 0;
}

/// Good for a walk with hooks: the dispatcher keeps what leaves an object that it follows until everybody has heard.
std::vector<QvExtension*> childrenInOrder(QvObject const& object)
{
    std::vector<QvExtension*> children(object.getExtensionCount());
    for (std::size_t i = 0; i < children.size(); ++i) {
        children[i] = object.getExtension(i);
    }
    auto const isBefore = [](QvExtension* left, QvExtension* right) { return groupOf(*left) < groupOf(*right); };
    if (!std::is_sorted(children.begin(), children.end(), isBefore)) {
        std::stable_sort(children.begin(), children.end(), isBefore);
    }
    return children;
}

bool isContent(QvExtension const* extension)
{
    return implementationAs<IContent>(extension) != nullptr;
}

} // namespace

QvContentDispatcher::Listener::~Listener() = default;

void QvContentDispatcher::Listener::onExtensionAdded(QvExtension*) {}

void QvContentDispatcher::Listener::onExtensionRemoved(QvExtension*) {}

void QvContentDispatcher::Listener::onExtensionIgnored(QvExtension*) {}

void QvContentDispatcher::Listener::onExtensionUnignored(QvExtension*) {}

QvContentDispatcher::QvContentDispatcher() = default;

QvContentDispatcher::~QvContentDispatcher()
{
    while (!m_topLevelExtensions.empty()) {
        try {
            removeAllExtensions();
        } catch (...) {
            Qv::LogErrorNoThrow("QvContentDispatcher: a listener failed when the content ended.\n");
        }
    }
}

// Content

void QvContentDispatcher::addExtension(QvExtension* extension)
{
    if (!extension || m_topLevelExtensions.contains(extension) || implementationAs<ISimulatorModule>(extension)) {
        return;
    }
    if (isBelowTopLevel(extension) && m_known.contains(extension)) {
        Qv::LogError("QvContentDispatcher::addExtension: Invalid content. Extension '%s' is already in the content.\n",
            extension->getName().c_str());
    }
    m_topLevelExtensions.add(extension);
    tell(extension);
}

void QvContentDispatcher::removeExtension(QvExtension* extension)
{
    if (auto const removed = m_topLevelExtensions.take(extension)) {
        tell(extension);
    }
}

void QvContentDispatcher::removeAllExtensions()
{
    while (!m_topLevelExtensions.empty()) {
        removeExtension(m_topLevelExtensions.last().get());
    }
}

void QvContentDispatcher::onExtensionAdded(QvObject*, QvExtension* extension)
{
    tell(extension);
}

void QvContentDispatcher::onExtensionRemoved(QvObject*, QvExtension* extension)
{
    tell(extension);
}

Qv::QvArray<QvExtension*> const& QvContentDispatcher::getAllExtensions() const
{
    std::lock_guard const lock(m_lock);
    return m_allExtensions.get();
}

Qv::QvArray<QvExtension*> const& QvContentDispatcher::getAllContentExtensions() const
{
    std::lock_guard const lock(m_lock);
    return m_contentExtensions.get();
}

bool QvContentDispatcher::_contains(QvExtension* extension) const
{
    std::lock_guard const lock(m_lock);
    return m_known.contains(extension);
}

bool QvContentDispatcher::_contains(QvObject* object) const
{
    return isOffered(object);
}

void QvContentDispatcher::fillSimulationState(Qv::QvSmartPtr<QvSimulationState> state)
{
    state->add(getAllContentExtensions());
}

bool QvContentDispatcher::isBelowTopLevel(QvExtension const* extension) const
{
    do {
        extension = extension->getOwner();
    } while (extension && !m_topLevelExtensions.contains(extension));
    return extension != nullptr;
}

// Changes

/// While somebody hears of one change, the next ones wait.
class QvContentDispatcher::Telling
{
public:
    explicit Telling(QvContentDispatcher const& dispatcher)
        : m_dispatcher(dispatcher)
        , m_held(Qv::holdIfOwned(&dispatcher))
        , m_isOutermost(!std::exchange(dispatcher.m_isTelling, true))
    {
    }

    Telling(Telling const&) = delete;
    Telling& operator=(Telling const&) = delete;

    ~Telling()
    {
        if (m_isOutermost) {
            m_dispatcher.m_isTelling = false;
            m_dispatcher.m_told = nullptr;
        }
    }

    bool isOutermost() const { return m_isOutermost; }

private:
    QvContentDispatcher const& m_dispatcher;
    /// A hook may remove the seat that owns the dispatcher.
    Qv::QvSmartPtr<QvContentDispatcher const> m_held;
    bool m_isOutermost;
};

/// Makes the call, and then has everybody hear of all that has changed. Does only the first from inside a hook: whoever
/// called that does the rest.
template <class Call>
void QvContentDispatcher::tellAfter(Call const& call) const
{
    // What everybody knows to be gone may die at the end, which calls hooks again.
    std::vector<Qv::QvSmartPtr<QvExtension>> told;
    Telling const telling(*this);
    call();
    if (!telling.isOutermost()) {
        return;
    }
    for (std::size_t next = 0;;) {
        if (next < m_changed.size()) {
            update(m_changed[next++].get());
        } else if (auto const module = m_modules.getNextNew()) {
            offerContent(*module);
        } else if (auto const listener = m_listeners.getNextNew()) {
            listContent(*listener);
        } else {
            break;
        }
    }
    told.swap(m_changed);
    if (m_failure) {
        std::rethrow_exception(std::exchange(m_failure, nullptr));
    }
}

/// Somebody who throws keeps nobody else from hearing: whoever made the change gets the first exception in the end.
template <class Call>
void QvContentDispatcher::attempt(Call const& call) const
{
    try {
        call();
    } catch (...) {
        if (!m_failure) {
            m_failure = std::current_exception();
        }
    }
}

void QvContentDispatcher::tell(QvExtension* changed) const
{
    if (m_isTelling) {
        m_changed.emplace_back(changed);
    } else {
        tellAfter([&] { update(changed); });
    }
}

/// Compares what everybody knows of the extension with what it has come to.
void QvContentDispatcher::update(QvExtension* extension) const
{
    auto const known = m_known.find(extension);
    auto place = placeOf(extension);
    if (known != m_known.end()) {
        if (place == known->second.object) {
            updateIgnore(extension, known->second);
            return;
        }
        _notifyRemove(extension);
        place = placeOf(extension);
    }
    if (place) {
        _notifyAdd(extension, *place, isContentIn(*place, extension));
    }
}

void QvContentDispatcher::updateIgnore(QvExtension* extension, Known& known) const
{
    bool const isIgnored = getIgnoreCount(extension) > 0;
    if (isIgnored == known.isIgnored) {
        return;
    }
    if (isIgnored) {
        gatherChanges(extension, m_ignores.at(extension).accumulate);
        if (known.isOffered) {
            _notifyIgnore(extension);
        }
        known.isIgnored = true;
        attempt([&] { QvContentRegistry::ignoreExtension(extension); });
    } else {
        known.isIgnored = false;
        attempt([&] { QvContentRegistry::unignoreExtension(extension); });
        if (isOpen(known.object)) {
            _notifyUnignore(extension);
        }
        gatherChanges(extension, gathersChanges(extension, known.object));
    }
}

/// The object through which the extension is in the content, null for a top-level extension; nothing when it is not.
std::optional<QvObject const*> QvContentDispatcher::placeOf(QvExtension const* extension) const
{
    if (m_topLevelExtensions.contains(extension)) {
        return nullptr;
    }
    QvObject const* const owner = extension->getOwner();
    return owner && m_known.contains(owner) ? std::optional(owner) : std::nullopt;
}

bool QvContentDispatcher::isOffered(QvExtension const* extension) const
{
    auto const known = m_known.find(extension);
    return known != m_known.end() && known->second.isOffered;
}

/// The modules are offered what comes into the object, or to the top level for null.
bool QvContentDispatcher::isOpen(QvObject const* object) const
{
    return !object || isOffered(object);
}

/// The children that everybody knows to be in the extension.
QvContentDispatcher::Extensions QvContentDispatcher::knownChildren(QvExtension const* extension) const
{
    QvObject const* const object = extension->toObject();
    if (!object) {
        return {};
    }
    auto const isKnownHere = [&](QvExtension const* child) {
        auto const known = m_known.find(child);
        return known != m_known.end() && known->second.object == object;
    };
    Extensions children = childrenInOrder(*object);
    std::erase_if(children, [&](QvExtension const* child) { return !isKnownHere(child); });
    if (children.size() < m_known.at(extension).childCount) {
        // Some have left it, of which this dispatcher has not heard yet. They go with the others.
        std::unordered_set<QvExtension const*> const present(children.begin(), children.end());
        for (QvExtension* const listed : getAllExtensions()) {
            if (isKnownHere(listed) && !present.contains(listed)) {
                children.push_back(listed);
            }
        }
    }
    return children;
}

bool QvContentDispatcher::isContentIn(QvObject const* object, QvExtension const* extension) const
{
    if (!object) {
        return isContent(extension);
    }
    if (isOpen(object)) {
        return m_known.at(object).childrenAreContent;
    }
    while (object && !isContent(object)) {
        object = object->getOwner();
    }
    return object != nullptr;
}

// Passes through an extension and all that is below it. Hooks may move children meanwhile: their own turn comes later.

void QvContentDispatcher::_notifyAdd(QvExtension* extension, QvObject const* place, bool content) const
{
    Known& known = enterLists(extension, place, content);
    if (known.isIgnored) {
        tellListeners(&Listener::onExtensionIgnored, extension);
    } else if (isOpen(place)) {
        known.isOffered = true;
        _addExtensionToModules(extension, nullptr);
    }
    if (QvObject* const object = extension->toObject()) {
        object->registerListener(const_cast<QvContentDispatcher*>(this));
        known.childrenAreContent = content;
        for (QvExtension* const child : childrenInOrder(*object)) {
            if (placeOf(child) == object && !m_known.contains(child)) {
                _notifyAdd(child, object, content);
            }
        }
    }
}

void QvContentDispatcher::_notifyRemove(QvExtension* extension) const
{
    Known const& known = m_known.at(extension);
    if (known.isIgnored) {
        attempt([&] { QvContentRegistry::unignoreExtension(extension); });
        tellListeners(&Listener::onExtensionUnignored, extension);
    }
    for (Extensions children = knownChildren(extension); !children.empty(); children.pop_back()) {
        _notifyRemove(children.back());
    }
    bool const wasOffered = known.isOffered;
    leaveLists(extension);
    tellListeners(&Listener::onExtensionRemoved, extension);
    if (QvObject* const object = extension->toObject()) {
        object->unregisterListener(const_cast<QvContentDispatcher*>(this));
    }
    if (wasOffered) {
        _removeExtensionFromModules(extension, nullptr);
    }
}

void QvContentDispatcher::_notifyIgnore(QvExtension* extension) const
{
    Known& known = m_known.at(extension);
    if (known.isIgnored) {
        tellListeners(&Listener::onExtensionUnignored, extension);
    }
    for (Extensions children = knownChildren(extension); !children.empty(); children.pop_back()) {
        _notifyIgnore(children.back());
    }
    tellListeners(&Listener::onExtensionIgnored, extension);
    if (std::exchange(known.isOffered, false)) {
        _removeExtensionFromModules(extension, nullptr);
    }
}

void QvContentDispatcher::_notifyUnignore(QvExtension* extension) const
{
    Known& known = m_known.at(extension);
    if (known.isIgnored) {
        tellListeners(&Listener::onExtensionIgnored, extension);
        return;
    }
    known.isOffered = true;
    known.childrenAreContent = true;
    _addExtensionToModules(extension, nullptr);
    tellListeners(&Listener::onExtensionUnignored, extension);
    for (QvExtension* const child : knownChildren(extension)) {
        _notifyUnignore(child);
    }
}

QvContentDispatcher::Known& QvContentDispatcher::enterLists(
    QvExtension* extension, QvObject const* place, bool content) const
{
    tellListeners(&Listener::onExtensionAdded, extension);
    Known known{place};
    known.isIgnored = getIgnoreCount(extension) > 0;
    std::unique_lock lock(m_lock);
    known.number = m_allExtensions.add(extension);
    if (content) {
        known.contentNumber = m_contentExtensions.add(extension);
    }
    Known& entered = m_known.emplace(extension, known).first->second;
    lock.unlock();
    if (place) {
        ++m_known.at(place).childCount;
    }

    if (gathersChanges(extension, place)) {
        extension->getFieldsContainer()->_setExtensionIsAccumulatingNotifications(true);
    }
    if (known.isIgnored) {
        attempt([&] { QvContentRegistry::ignoreExtension(extension); });
    }
    return entered;
}

void QvContentDispatcher::leaveLists(QvExtension* extension) const
{
    std::unique_lock lock(m_lock);
    auto const known = m_known.find(extension);
    m_allExtensions.take(known->second.number);
    if (known->second.contentNumber) {
        m_contentExtensions.take(known->second.contentNumber);
    }
    if (known->second.object) {
        --m_known.at(known->second.object).childCount;
    }
    m_known.erase(known);
    lock.unlock();

    Qv::QvInputOutputContainer& fields = *extension->getFieldsContainer();
    if (fields._isExtensionAccumulatingNotifications()) {
        fields._setExtensionIsAccumulatingNotifications(false);
    }
}

void QvContentDispatcher::tellListeners(void (Listener::*hook)(QvExtension*), QvExtension* extension) const
{
    m_told = extension;
    m_listeners.callAll([&](Listener& listener) { attempt([&] { (listener.*hook)(extension); }); });
}

// Modules

/// To all modules, or to a new one alone.
void QvContentDispatcher::_addExtensionToModules(QvExtension* extension, QvSimulatorModule* newModule) const
{
    Qv::QvInputOutputContainer& fields = *extension->getFieldsContainer();
    m_inactive = fields.getManageCount() == 0 ? extension : nullptr;
    if (newModule) {
        newModule->addExtension(extension);
    } else {
        m_told = extension;
        m_modules.callAll([&](QvSimulatorModule& module) { module.addExtension(extension); });
    }
    if (std::exchange(m_inactive, nullptr) && fields.getManageCount() > 0) {
        fields._activate();
    }
}

/// From all modules, or from one alone that leaves.
void QvContentDispatcher::_removeExtensionFromModules(QvExtension* extension, QvSimulatorModule* leavingModule) const
{
    Qv::QvInputOutputContainer& fields = *extension->getFieldsContainer();
    if (std::int32_t const count = fields.getManageCount(); count > 0 && extension != m_inactive) {
        auto const& modules = m_modules.getMembers();
        auto const manages = [&](auto const& module) { return module->hasManagedExtension(extension); };
        auto const leaving = leavingModule ? static_cast<std::ptrdiff_t>(leavingModule->hasManagedExtension(extension))
                                           : std::count_if(modules.begin(), modules.end(), manages);
        if (count == leaving) {
            if (!leavingModule) {
                m_inactive = extension;
            }
            fields._deactivate();
        }
    }
    if (leavingModule) {
        leavingModule->removeExtension(extension);
    } else {
        m_told = extension;
        m_modules.callAll([&](QvSimulatorModule& module) { module.removeExtension(extension); });
        m_inactive = nullptr;
    }
}

void QvContentDispatcher::registerModule(QvSmartInterface<ISimulatorModule> const& module)
{
    QvSimulatorModule* const proxy = module ? module->getModuleProxy() : nullptr;
    if (proxy && !m_modules.contains(proxy)) {
        m_modules.add(proxy);
        tellAfter([] {});
    }
}

void QvContentDispatcher::offerContent(QvSimulatorModule& module) const
{
    for (QvExtension* const extension : collectOffered(false)) {
        if (!m_modules.takesPart(&module)) {
            return;
        }
        _addExtensionToModules(extension, &module);
    }
}

void QvContentDispatcher::unRegisterModule(QvSmartInterface<ISimulatorModule> const& module)
{
    QvSimulatorModule* const proxy = module ? module->getModuleProxy() : nullptr;
    if (!proxy || !m_modules.contains(proxy)) {
        return;
    }
    Qv::QvSmartPtr<QvSimulatorModule> const leaving(proxy);
    if (!m_modules.remove(proxy)) {
        return;
    }
    Extensions const offered = m_isTelling ? collectForLeaving() : collectOffered(true);
    tellAfter([&] {
        for (QvExtension* const extension : offered) {
            _removeExtensionFromModules(extension, proxy);
        }
    });
}

/// What the modules have, in the stored order: the children behind their object, or before it.
QvContentDispatcher::Extensions QvContentDispatcher::collectOffered(bool childrenFirst) const
{
    Extensions offered;
    auto const collect = [&](auto const& self, QvExtension* extension) -> void {
        if (!isOffered(extension)) {
            return;
        }
        if (!childrenFirst) {
            offered.push_back(extension);
        }
        QvObject const* const object = extension->toObject();
        for (std::size_t i = 0; object && i < object->getExtensionCount(); ++i) {
            self(self, object->getExtension(i));
        }
        if (childrenFirst) {
            offered.push_back(extension);
        }
    };
    for (auto const& extension : m_topLevelExtensions.get()) {
        collect(collect, extension.get());
    }

    Extensions listed;
    std::ranges::copy_if(
        getAllExtensions(), std::back_inserter(listed), [this](auto const* extension) { return isOffered(extension); });
    if (offered.size() == listed.size()) {
        return offered;
    }
    // Something has left the tree, of which this dispatcher hears after others: the modules still have it.
    if (childrenFirst) {
        std::ranges::reverse(listed);
    }
    return listed;
}

/// What a module loses that a hook sends away. The tree may be ahead of what it knows, and nobody can say whether it
/// has heard already of the extension that is being told.
QvContentDispatcher::Extensions QvContentDispatcher::collectForLeaving() const
{
    Extensions offered;
    if (m_told) {
        offered.push_back(m_told);
    }
    auto const& all = getAllExtensions();
    for (std::size_t i = all.size(); i-- > 0;) {
        if (all[i] != m_told && isOffered(all[i])) {
            offered.push_back(all[i]);
        }
    }
    return offered;
}

// Ignores

unsigned QvContentDispatcher::getIgnoreCount(QvExtension const* extension) const
{
    if (m_ignores.empty()) {
        return 0;
    }
    auto const entry = m_ignores.find(extension);
    return entry != m_ignores.end() && entry->second.extension.valid() ? entry->second.count : 0;
}

unsigned QvContentDispatcher::ignoreExtension(QvExtension* extension, bool accumulate) const
{
    if (!extension) {
        return 0;
    }
    Ignore& ignore = m_ignores[extension];
    if (!ignore.extension.valid()) {
        ignore = {0, accumulate, extension};
    }
    unsigned const count = ++ignore.count;
    if (count == 1 && m_known.contains(extension)) {
        tell(extension);
    }
    return count;
}

unsigned QvContentDispatcher::unignoreExtension(QvExtension* extension) const
{
    unsigned const count = getIgnoreCount(extension);
    if (count > 1) {
        return m_ignores[extension].count = count - 1;
    }
    if (count == 1) {
        m_ignores.erase(extension);
        if (m_known.contains(extension)) {
            tell(extension);
        }
    }
    return 0;
}

/// An extension that comes into an object takes part in the ignore that covers it.
bool QvContentDispatcher::gathersChanges(QvExtension const* extension, QvObject const* object) const
{
    if (getIgnoreCount(extension) > 0) {
        return m_ignores.at(extension).accumulate;
    }
    return !isOpen(object) && object->getFieldsContainer()->_isExtensionAccumulatingNotifications();
}

/// Has the fields of an extension and of all below it gather their changes, or stop that. What is ignored itself below
/// it does as its own ignore says.
void QvContentDispatcher::gatherChanges(QvExtension* top, bool gather) const
{
    if (top->getFieldsContainer()->_isExtensionAccumulatingNotifications() == gather) {
        return;
    }
    visitChildren(
        top,
        [&](QvExtension* extension) {
            bool const isCovered = extension == top || getIgnoreCount(extension) == 0;
            if (isCovered) {
                extension->getFieldsContainer()->_setExtensionIsAccumulatingNotifications(gather);
            }
            return isCovered;
        },
        true);
}

// Listeners

void QvContentDispatcher::registerListener(Listener* listener) const
{
    if (listener && !m_listeners.contains(listener)) {
        m_listeners.add(listener);
        tellAfter([] {});
    }
}

void QvContentDispatcher::listContent(Listener& listener) const
{
    for (QvExtension* const extension : getAllExtensions()) {
        if (!m_listeners.takesPart(&listener)) {
            return;
        }
        attempt([&] { listener.onExtensionAdded(extension); });
    }
}

void QvContentDispatcher::unregisterListener(Listener* listener) const
{
    if (!listener || !m_listeners.contains(listener)) {
        return;
    }
    Qv::QvSmartPtr<Listener> const leaving(listener);
    if (!m_listeners.remove(listener)) {
        return;
    }
    tellAfter([&] {
        // It may have heard already of the one that is being told.
        if (m_told && !m_known.contains(m_told)) {
            attempt([&] { listener->onExtensionRemoved(m_told); });
        }
        for (QvExtension* const extension : getAllExtensions()) {
            attempt([&] { listener->onExtensionRemoved(extension); });
        }
    });
}

} // namespace QvSim
