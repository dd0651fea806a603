#include "objects/QvContentDispatcher.h"

#include "Qv/AllSteps.h"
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
#include <deque>
#include <iterator>
#include <mutex>
#include <utility>

namespace QvSim {

namespace {

QvUuid const kConfigurationType(TypeUuids::kConfiguration);
QvUuid const kRoleType(TypeUuids::kRole);

/// Configurations and roles refer to the other children, so the modules are offered them last.
int groupOf(QvExtension const& extension)
{
    QvUuid const& type = extension.getCreationKey().uuid;
    return type == kRoleType ? 2 : type == kConfigurationType ? 1 : 0;
}

template <class Pointer>
void putInOrder(std::vector<Pointer>& children)
{
    auto const isBefore = [](auto const& left, auto const& right) { return groupOf(*left) < groupOf(*right); };
    if (!std::is_sorted(children.begin(), children.end(), isBefore)) {
        std::stable_sort(children.begin(), children.end(), isBefore);
    }
}

bool isContent(QvExtension const* extension)
{
    return implementationAs<IContent>(extension) != nullptr;
}

/// Holds each extension until `call` got it: a removed module or listener is told of the end of all of them, also of
/// those that leave the content meanwhile.
template <class Call>
void forEachHeld(std::vector<QvExtension*> const& extensions, Call const& call)
{
    for (std::deque<HeldInApplication> held(extensions.begin(), extensions.end()); !held.empty(); held.pop_front()) {
        call(held.front().get());
    }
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
    if (_contains(extension) && placeOf(extension)) {
        Qv::LogError("QvContentDispatcher::addExtension: Invalid content. Extension '%s' is already in the content.\n",
            extension->getName().c_str());
    }
    // Held, because a hook may remove the extension again. One that is being destroyed is not added.
    if (Qv::QvSmartPtr<QvExtension> const held(extension); held) {
        m_topLevelExtensions.add(extension);
        change([&] { tell(extension); });
    }
}

void QvContentDispatcher::removeExtension(QvExtension* extension)
{
    if (auto const removed = m_topLevelExtensions.take(extension)) {
        change([&] { tell(extension); });
    }
}

void QvContentDispatcher::removeAllExtensions()
{
    while (!m_topLevelExtensions.empty()) {
        removeExtension(m_topLevelExtensions.last().get());
    }
}

void QvContentDispatcher::onExtensionAdded(QvObject* object, QvExtension* extension)
{
    if (Known* const above = knownOf(object); above && !above->isOffered) {
        // An extension that comes into an ignored object is content when an extension above it is.
        QvExtension const* content = object;
        while (content && !isContent(content)) {
            content = content->getOwner();
        }
        above->childrenAreContent = content != nullptr;
    }
    change([&] { tell(extension); });
}

void QvContentDispatcher::onExtensionRemoved(QvObject*, QvExtension* extension)
{
    change([&] { tell(extension); });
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
    Known const* const known = knownOf(extension);
    return known && known->number > 0;
}

bool QvContentDispatcher::_contains(QvObject* object) const
{
    Known const* const known = knownOf(object);
    return known && known->isOffered;
}

void QvContentDispatcher::fillSimulationState(Qv::QvSmartPtr<QvSimulationState> state)
{
    state->add(getAllContentExtensions());
}

// Changes

/// Modules and listeners are all told, even when one throws. The exception then reaches the caller that made the
/// change.
template <class Call>
void QvContentDispatcher::change(Call const& call) const
{
    // A hook may remove the seat that owns the dispatcher.
    auto const self = Qv::holdIfOwned(this);
    Qv::AllSteps steps;
    Qv::AllSteps* const outer = std::exchange(m_steps, &steps);
    steps.run(call);
    if (!outer) {
        steps.run([this] { welcomeNewcomers(); });
    }
    m_steps = outer;
    steps.finish();
}

template <class Call>
void QvContentDispatcher::tellInRound(QvExtension const* extension, bool spansSubtree, Call const& call) const
{
    Round round{extension, spansSubtree, m_round, {}};
    m_round = &round;
    m_steps->run(call);
    m_round = round.outer;
    for (auto& waiting : round.waiting) {
        Qv::QvSmartPtr<QvExtension> const changed = std::move(waiting);
        tell(changed.get());
    }
}

/// Compares what modules and listeners were told of the extension with its present state, and tells them the
/// difference: at once, unless that has to wait for the end of a round.
void QvContentDispatcher::tell(QvExtension* changed) const
{
    for (Round* round = m_round; round; round = round->outer) {
        if (hasToWait(changed, *round)) {
            round->waiting.emplace_back(changed);
            return;
        }
    }
    Known* const place = placeOf(changed);
    Known* const known = knownOf(changed);
    if (!known) {
        if (place) {
            _notifyAdd(changed, *place);
        }
    } else if (place != known->above) {
        tellInRound(changed, true, [&] { _notifyRemove(*known); });
        tell(changed);
    } else if ((getIgnoreCount(changed) > 0) != known->isIgnored) {
        tellInRound(changed, true, [&] { changeIgnore(*known); });
    }
}

bool QvContentDispatcher::hasToWait(QvExtension const* changed, Round const& round) const
{
    // A new extension has to wait when the object into which it comes does.
    QvExtension const* const inside = knownOf(changed) ? changed : changed->getOwner();
    return isKnownWithin(round.extension, changed) ||
           (round.spansSubtree ? isKnownWithin(inside, round.extension) : inside == round.extension);
}

/// The extension is `top`, or known to be below it.
bool QvContentDispatcher::isKnownWithin(QvExtension const* extension, QvExtension const* top) const
{
    Known const* known = knownOf(extension);
    while (known && known->extension.get() != top) {
        known = known->above;
    }
    return known != nullptr;
}

/// Null when modules and listeners were not told of the extension.
QvContentDispatcher::Known* QvContentDispatcher::knownOf(QvExtension const* extension) const
{
    auto const known = m_known.find(extension);
    return known != m_known.end() ? &known->second : nullptr;
}

/// The entry of the object in which the extension lies now, or m_top; null when it is not in the content.
QvContentDispatcher::Known* QvContentDispatcher::placeOf(QvExtension const* extension) const
{
    return m_topLevelExtensions.contains(extension) ? &m_top : knownOf(extension->getOwner());
}

/// All listed extensions, and then those that are just being added or removed.
QvContentDispatcher::Extensions QvContentDispatcher::everyKnown() const
{
    auto const& listed = getAllExtensions();
    Extensions extensions(listed.begin(), listed.end());
    if (extensions.size() < m_known.size()) {
        for (auto const& [address, known] : m_known) {
            if (known.number == 0) {
                extensions.push_back(known.extension.get());
            }
        }
    }
    return extensions;
}

std::vector<QvContentDispatcher::Known*> QvContentDispatcher::childrenOf(Known const& known, Order order) const
{
    std::vector<Known*> children;
    if (known.childCount == 0) {
        return children;
    }
    Extensions present;
    if (&known == &m_top) {
        std::ranges::transform(
            m_topLevelExtensions.get(), std::back_inserter(present), &Qv::QvSmartPtr<QvExtension>::get);
    } else if (QvObject const* const object = known.extension.get()->toObject()) {
        for (std::size_t i = 0; i < object->getExtensionCount(); ++i) {
            present.push_back(object->getExtension(i));
        }
    }
    if (order == Order::kGrouped) {
        putInOrder(present);
    }
    children.reserve(present.size());
    for (QvExtension const* const extension : present) {
        if (Known* const child = knownOf(extension); child && child->above == &known) {
            children.push_back(child);
        }
    }
    if (children.size() < known.childCount) {
        // Adds the children that have left the object already, but whose removal is still to be told.
        for (auto& [extension, child] : m_known) {
            if (child.above == &known && placeOf(extension) != &known) {
                children.push_back(&child);
            }
        }
    }
    return children;
}

// Coming and leaving, being ignored and offered again

void QvContentDispatcher::_notifyAdd(QvExtension* extension, Known& above) const
{
    QvObject* const object = extension->toObject();
    tellInRound(extension, false, [&] {
        Known& known = enterLists(extension, above);
        if (known.isIgnored) {
            m_steps->run([&] { QvContentRegistry::ignoreExtension(extension); });
            tellListeners(&Listener::onExtensionIgnored, extension);
        } else if (above.isOffered) {
            known.isOffered = true;
            _addExtensionToModules(extension, m_modules);
        }
        if (object) {
            object->registerListener(const_cast<QvContentDispatcher*>(this));
        }
    });
    if (object) {
        // Held, because hooks may remove children that the loop has still to visit.
        auto children = holdChildren(*object);
        putInOrder(children);
        for (auto& child : children) {
            tell(child.get());
            child = nullptr;
        }
    }
}

void QvContentDispatcher::_notifyRemove(Known& known) const
{
    QvExtension* const extension = known.extension.get();
    if (known.isIgnored) {
        m_steps->run([&] { QvContentRegistry::unignoreExtension(extension); });
        tellListeners(&Listener::onExtensionUnignored, extension);
    }
    for (auto children = childrenOf(known, Order::kGrouped); !children.empty(); children.pop_back()) {
        _notifyRemove(*children.back());
    }
    leaveLists(known);
    tellListeners(&Listener::onExtensionRemoved, extension);
    if (QvObject* const object = extension->toObject()) {
        object->unregisterListener(const_cast<QvContentDispatcher*>(this));
    }
    if (known.isOffered) {
        _removeExtensionFromModules(extension, m_modules);
    }
    --known.above->childCount;
    // The extension may be destroyed with its entry: that happens at the end, when the lock is open.
    std::unique_lock lock(m_lock);
    auto const forgotten = m_known.extract(extension);
    lock.unlock();
}

void QvContentDispatcher::changeIgnore(Known& known) const
{
    QvExtension* const extension = known.extension.get();
    if (known.isIgnored) {
        known.isIgnored = false;
        m_steps->run([&] { QvContentRegistry::unignoreExtension(extension); });
        if (known.above->isOffered) {
            _notifyUnignore(known);
        }
        gatherChanges(extension, gathersChanges(extension, *known.above));
    } else {
        gatherChanges(extension, m_ignores.at(extension).accumulate);
        if (known.isOffered) {
            _notifyIgnore(known);
        }
        known.isIgnored = true;
        m_steps->run([&] { QvContentRegistry::ignoreExtension(extension); });
    }
}

void QvContentDispatcher::_notifyIgnore(Known& known) const
{
    QvExtension* const extension = known.extension.get();
    if (known.isIgnored) {
        tellListeners(&Listener::onExtensionUnignored, extension);
    }
    for (auto children = childrenOf(known, Order::kGrouped); !children.empty(); children.pop_back()) {
        _notifyIgnore(*children.back());
    }
    tellListeners(&Listener::onExtensionIgnored, extension);
    if (known.isOffered) {
        _removeExtensionFromModules(extension, m_modules);
        known.isOffered = false;
    }
}

void QvContentDispatcher::_notifyUnignore(Known& known) const
{
    QvExtension* const extension = known.extension.get();
    if (known.isIgnored) {
        tellListeners(&Listener::onExtensionIgnored, extension);
        return;
    }
    known.isOffered = true;
    known.childrenAreContent = true;
    _addExtensionToModules(extension, m_modules);
    tellListeners(&Listener::onExtensionUnignored, extension);
    for (Known* const child : childrenOf(known, Order::kGrouped)) {
        _notifyUnignore(*child);
    }
}

QvContentDispatcher::Known& QvContentDispatcher::enterLists(QvExtension* extension, Known& above) const
{
    std::unique_lock lock(m_lock);
    Known& known = m_known.emplace(extension, Known{HeldInApplication(extension), &above}).first->second;
    lock.unlock();
    ++above.childCount;
    known.childrenAreContent = &above == &m_top ? isContent(extension) : above.childrenAreContent;
    tellListeners(&Listener::onExtensionAdded, extension);

    known.isIgnored = getIgnoreCount(extension) > 0;
    lock.lock();
    known.number = m_allExtensions.add(extension);
    if (known.childrenAreContent) {
        known.contentNumber = m_contentExtensions.add(extension);
    }
    lock.unlock();
    if (gathersChanges(extension, above)) {
        extension->getFieldsContainer()->_setExtensionIsAccumulatingNotifications(true);
    }
    return known;
}

void QvContentDispatcher::leaveLists(Known& known) const
{
    std::unique_lock lock(m_lock);
    m_allExtensions.take(std::exchange(known.number, 0));
    if (known.contentNumber) {
        m_contentExtensions.take(known.contentNumber);
    }
    lock.unlock();

    Qv::QvInputOutputContainer& fields = *known.extension.get()->getFieldsContainer();
    if (fields._isExtensionAccumulatingNotifications()) {
        fields._setExtensionIsAccumulatingNotifications(false);
    }
}

void QvContentDispatcher::tellListeners(void (Listener::*hook)(QvExtension*), QvExtension* extension) const
{
    m_listeners.callAll(
        strangerTo(extension), [&](Listener& listener) { m_steps->run([&] { (listener.*hook)(extension); }); });
}

// Modules

void QvContentDispatcher::_addExtensionToModules(QvExtension* extension, Audience<QvSimulatorModule>& modules) const
{
    extension->getFieldsContainer()->_tellModules(0, [&] {
        modules.callAll(strangerTo(extension), [&](QvSimulatorModule& module) { module.addExtension(extension); });
    });
}

void QvContentDispatcher::_removeExtensionFromModules(
    QvExtension* extension, Audience<QvSimulatorModule>& modules) const
{
    auto const& members = modules.getMembers();
    auto const managing = std::count_if(
        members.begin(), members.end(), [&](auto const& module) { return module->hasManagedExtension(extension); });
    extension->getFieldsContainer()->_tellModules(static_cast<std::int32_t>(managing), [&] {
        modules.callAll(strangerTo(extension), [&](QvSimulatorModule& module) { module.removeExtension(extension); });
    });
}

void QvContentDispatcher::registerModule(QvSmartInterface<ISimulatorModule> const& module)
{
    QvSimulatorModule* const proxy = module ? module->getModuleProxy() : nullptr;
    if (proxy && !m_modules.contains(proxy)) {
        m_modules.add(proxy);
        change([] {});
    }
}

void QvContentDispatcher::unRegisterModule(QvSmartInterface<ISimulatorModule> const& module)
{
    QvSimulatorModule* const proxy = module ? module->getModuleProxy() : nullptr;
    if (!proxy || !m_modules.contains(proxy)) {
        return;
    }
    Audience<QvSimulatorModule> leaving(proxy);
    if (m_modules.remove(proxy)) {
        change([&] {
            forEachHeld(
                collectOffered(true), [&](QvExtension* extension) { _removeExtensionFromModules(extension, leaving); });
        });
    }
}

/// The extensions that the modules have, in the stored order: the children behind their object, or before it.
QvContentDispatcher::Extensions QvContentDispatcher::collectOffered(bool childrenFirst) const
{
    Extensions offered;
    auto const collect = [&](auto const& self, Known const& above) -> void {
        for (Known const* const known : childrenOf(above, Order::kStored)) {
            if (!known->isOffered) {
                continue;
            }
            if (!childrenFirst) {
                offered.push_back(known->extension.get());
            }
            self(self, *known);
            if (childrenFirst) {
                offered.push_back(known->extension.get());
            }
        }
    };
    collect(collect, m_top);
    return offered;
}

// Newcomers

void QvContentDispatcher::welcomeNewcomers() const
{
    for (;;) {
        if (auto const module = m_modules.getNextNew()) {
            Audience<QvSimulatorModule> newcomer(module.get());
            welcome(module.get(), collectOffered(false), [&](Known const& known) {
                if (m_modules.takesPart(module.get()) && known.isOffered) {
                    _addExtensionToModules(known.extension.get(), newcomer);
                }
            });
        } else if (auto const listener = m_listeners.getNextNew()) {
            welcome(listener.get(), everyKnown(), [&](Known const& known) {
                if (m_listeners.takesPart(listener.get())) {
                    listener->onExtensionAdded(known.extension.get());
                }
            });
        } else {
            return;
        }
    }
}

/// Tells a new module or listener of the content, which may change meanwhile. The newcomer is told of such a change
/// with the others, unless it was not told of the changed extension at all yet.
template <class Tell>
void QvContentDispatcher::welcome(void const* newcomer, Extensions const& content, Tell const& tell) const
{
    for (QvExtension const* const extension : content) {
        knownOf(extension)->isNews = true;
    }
    m_newcomer = newcomer;
    for (QvExtension* const extension : content) {
        if (Known* const known = knownOf(extension); known && std::exchange(known->isNews, false)) {
            tellInRound(extension, false, [&] { tell(*known); });
        }
    }
    m_newcomer = nullptr;
}

/// The newcomer when it was not told of the extension yet, else null.
void const* QvContentDispatcher::strangerTo(QvExtension const* extension) const
{
    Known const* const known = m_newcomer ? knownOf(extension) : nullptr;
    return known && known->isNews ? m_newcomer : nullptr;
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
    if (count == 1 && knownOf(extension)) {
        change([&] { tell(extension); });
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
        if (knownOf(extension)) {
            change([&] { tell(extension); });
        }
    }
    return 0;
}

/// Whether the fields of the extension are to gather their changes: as its own ignore says or, without one, as the
/// object does into which it comes.
bool QvContentDispatcher::gathersChanges(QvExtension const* extension, Known const& above) const
{
    if (getIgnoreCount(extension) > 0) {
        return m_ignores.at(extension).accumulate;
    }
    return !above.isOffered && above.extension.get()->getFieldsContainer()->_isExtensionAccumulatingNotifications();
}

/// Has the fields of an extension and of all below it gather their changes, or stop that. An extension below it that is
/// ignored itself does what its own ignore says. One that is not listed yet follows when it is added.
void QvContentDispatcher::gatherChanges(QvExtension* top, bool gather) const
{
    if (top->getFieldsContainer()->_isExtensionAccumulatingNotifications() == gather) {
        return;
    }
    visitChildren(
        top,
        [&](QvExtension* extension) {
            bool const isCovered = extension == top || (_contains(extension) && getIgnoreCount(extension) == 0);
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
        change([] {});
    }
}

void QvContentDispatcher::unregisterListener(Listener* listener) const
{
    if (!listener || !m_listeners.contains(listener)) {
        return;
    }
    Qv::QvSmartPtr<Listener> const leaving(listener);
    if (m_listeners.remove(listener)) {
        change([&] {
            forEachHeld(everyKnown(),
                [&](QvExtension* extension) { m_steps->run([&] { listener->onExtensionRemoved(extension); }); });
        });
    }
}

} // namespace QvSim
