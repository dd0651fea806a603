#include "objects/QvContentDispatcher.h"

#include "QvPlatform/Log.h"
#include "application/QvSimulatorModule.h"
#include "extensions/ISimulatorModule.h"
#include "extensions/QvInputOutputContainer.h"
#include "extensions/QvSmartInterface.h"
#include "objects/ExtensionTree.h"
#include "objects/IContent.h"
#include "objects/IObject.h"
#include "objects/QvContentRegistry.h"
#include "state/QvSimulationState.h"

#include <algorithm>
#include <mutex>

namespace QvSim {

namespace {

QvUuid const kConfigurationType("48e129a4-935b-4ead-8d55-6cb58c6bad92");
QvUuid const kRoleType("2e28c388-82a6-4942-a147-fc25e50485cc");

using Children = std::vector<Qv::QvSmartPtr<QvExtension>>;

/// Configurations and roles speak of the other children, so the modules receive them after those.
int groupOf(QvExtension const& extension)
{
    QvUuid const& type = extension.getCreationKey().uuid;
    return type == kRoleType ? 2 : type == kConfigurationType ? 1 : 0;
}

Children childrenInOrder(QvObject const& object)
{
    Children children = holdChildren(object);
    std::stable_sort(children.begin(), children.end(),
        [](auto const& left, auto const& right) { return groupOf(*left) < groupOf(*right); });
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
    removeAllExtensions();
}

// Content

void QvContentDispatcher::addExtension(QvExtension* extension)
{
    if (!extension || m_topLevelExtensions.contains(extension) || implementationAs<ISimulatorModule>(extension)) {
        return;
    }
    if (_contains(extension)) {
        Qv::LogError("QvContentDispatcher::addExtension: Invalid content. Extension '%s' is already in the content.\n",
            extension->getName().c_str());
    }
    m_topLevelExtensions.add(extension);
    _notifyAdd(extension, false, true, isContent(extension));
}

void QvContentDispatcher::removeExtension(QvExtension* extension)
{
    if (!extension || !m_topLevelExtensions.contains(extension)) {
        return;
    }
    Qv::QvSmartPtr<QvExtension> const removed(extension);
    m_topLevelExtensions.remove(extension);
    _notifyRemove(extension, false, false);
}

void QvContentDispatcher::removeAllExtensions()
{
    while (!m_topLevelExtensions.empty()) {
        removeExtension(m_topLevelExtensions.last().get());
    }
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
    return m_allExtensions.contains(extension);
}

bool QvContentDispatcher::_contains(QvObject* object) const
{
    return m_objects.contains(object);
}

void QvContentDispatcher::fillSimulationState(Qv::QvSmartPtr<QvSimulationState> state)
{
    state->add(getAllContentExtensions());
}

void QvContentDispatcher::tellListeners(void (Listener::*hook)(QvExtension*), QvExtension* extension) const
{
    // Whoever unregisters himself in his own hook may have no other owner.
    auto const listeners = m_listeners;
    m_listenerRounds.run(extension, [&](std::size_t i) {
        if (i >= listeners.size()) {
            return false;
        }
        if (std::find(m_listeners.begin(), m_listeners.end(), listeners[i]) != m_listeners.end()) {
            (*listeners[i].*hook)(extension);
        }
        return true;
    });
}

/// Everybody first hears the rest of what came before. False when that has taken the extension elsewhere.
bool QvContentDispatcher::settle(QvExtension const* extension) const
{
    QvObject const* const owner = extension->getOwner();
    for (NotificationRounds* const rounds : {&m_departures, &m_listenerRounds, &m_moduleRounds}) {
        rounds->finish(extension);
    }
    return extension->getOwner() == owner;
}

/// Enters the extension in the lists. False when it is there already, or a listener has sent it away.
bool QvContentDispatcher::enter(QvExtension* extension, bool content) const
{
    auto const [stay, isNew] = m_stays.try_emplace(extension);
    if (!isNew) {
        return false;
    }
    std::uint64_t const arrival = stay->second.arrival = ++m_lastNumber;
    tellListeners(&Listener::onExtensionAdded, extension);
    if (!isHereSince(arrival, extension)) {
        return false;
    }
    {
        std::lock_guard const lock(m_lock);
        m_allExtensions.add(extension);
        if (content) {
            m_contentExtensions.add(extension);
        }
    }
    if (joinsAccumulation(extension)) {
        extension->getFieldsContainer()->_setExtensionIsAccumulatingNotifications(true);
    }
    return true;
}

bool QvContentDispatcher::isHereSince(std::uint64_t arrival, QvExtension const* extension) const
{
    auto const stay = m_stays.find(extension);
    return stay != m_stays.end() && stay->second.arrival == arrival;
}

void QvContentDispatcher::_notifyAdd(QvExtension* extension, bool offerAgain, bool modules, bool content) const
{
    if (!settle(extension) || (offerAgain ? !_contains(extension) : !enter(extension, content))) {
        return;
    }
    // Hooks may take the extension out again, and ignore it or those above. What they do holds.
    Stay& stay = m_stays.at(extension);
    std::uint64_t const arrival = stay.arrival;
    bool const insideIgnored = isCovered(extension->getOwner());
    QvObject* const object = extension->toObject();
    if (getIgnoreCount(extension) > 0) {
        stay.isIgnored = true;
        if (object) {
            // What enters it from here on has to be marked as well.
            object->registerListener(const_cast<QvContentDispatcher*>(this));
        }
        if (!insideIgnored) {
            QvContentRegistry::ignoreExtension(extension);
        }
        tellListeners(&Listener::onExtensionIgnored, extension);
    } else if (modules && !insideIgnored && !stay.offer) {
        std::uint64_t const offer = stay.offer = ++m_lastNumber;
        _addExtensionToModules(extension, m_modules);
        if (offerAgain && offerOf(extension) == offer) {
            tellListeners(&Listener::onExtensionUnignored, extension);
        }
    }

    if (!object || !isHereSince(arrival, extension)) {
        return;
    }
    if (!offerAgain) {
        object->registerListener(const_cast<QvContentDispatcher*>(this));
    }
    m_objects[object] = content;
    for (auto const& child : childrenInOrder(*object)) {
        if (child->getOwner() == object && isHereSince(arrival, extension)) {
            _notifyAdd(child.get(), offerAgain, modules, content);
        }
    }
}

void QvContentDispatcher::_notifyRemove(QvExtension* extension, bool ignore, bool insideIgnored) const
{
    auto const present = m_stays.find(extension);
    std::uint64_t const arrival = present != m_stays.end() ? present->second.arrival : 0;
    m_departures.finish(extension);
    if (!isHereSince(arrival, extension)) {
        return;
    }
    Stay former;
    Children children;
    auto const start = [&] {
        auto const stay = m_stays.find(extension);
        former = stay->second;
        stay->second.offer = 0;
        stay->second.isIgnored = false;
        if (!ignore) {
            m_stays.erase(stay);
        }
        if (QvObject* const object = extension->toObject()) {
            m_objects.erase(object);
            children = childrenInOrder(*object);
            std::reverse(children.begin(), children.end());
            if (!ignore) {
                // Before the hooks: a child that they add now is no content any more.
                object->unregisterListener(const_cast<QvContentDispatcher*>(this));
            }
        }
    };
    auto const endIgnore = [&] {
        if (!insideIgnored) {
            QvContentRegistry::unignoreExtension(extension);
        }
        tellListeners(&Listener::onExtensionUnignored, extension);
    };
    auto const leaveLists = [&] {
        {
            // An ignore may have made content of what was none: it leaves whatever it came as.
            std::lock_guard const lock(m_lock);
            m_contentExtensions.remove(extension);
            m_allExtensions.remove(extension);
        }
        if (insideIgnored || former.isIgnored) {
            extension->getFieldsContainer()->_setExtensionIsAccumulatingNotifications(false);
        }
        tellListeners(&Listener::onExtensionRemoved, extension);
    };

    // A hook may bring the extension back at any step. It first leaves altogether then.
    enum Step : std::size_t
    {
        kSettle,
        kStart,
        kEndIgnore,
        kFirstChild
    };
    m_departures.run(extension, [&](std::size_t step) {
        if (step == kSettle) {
            m_listenerRounds.finish(extension);
            m_moduleRounds.finish(extension);
        } else if (step == kStart) {
            start();
        } else if (step == kEndIgnore) {
            if (former.isIgnored) {
                endIgnore();
            }
        } else if (std::size_t const child = step - kFirstChild; child < children.size()) {
            _notifyRemove(children[child].get(), ignore, insideIgnored || former.isIgnored);
        } else if (child == children.size()) {
            if (ignore) {
                tellListeners(&Listener::onExtensionIgnored, extension);
            } else {
                leaveLists();
            }
        } else if (child == children.size() + 1) {
            if (former.offer) {
                _removeExtensionFromModules(extension, m_modules);
            }
        } else {
            return false;
        }
        return true;
    });
}

void QvContentDispatcher::onExtensionAdded(QvObject* object, QvExtension* extension)
{
    _onHierarchyChanged(object, extension, true);
}

void QvContentDispatcher::onExtensionRemoved(QvObject* object, QvExtension* extension)
{
    _onHierarchyChanged(object, extension, false);
}

void QvContentDispatcher::_onHierarchyChanged(QvObject* object, QvExtension* child, bool added)
{
    bool const insideIgnored = isMarked(object);
    // Another content may ignore the object, too.
    bool const isIgnored = insideIgnored || QvContentRegistry::isIgnored(object);
    if (!added) {
        // Its object's implementation may have sent it away before anybody heard of it.
        if (insideIgnored && m_stays.contains(child)) {
            QvContentRegistry::unignoreExtension(child);
        }
        _notifyRemove(child, false, insideIgnored);
        return;
    }

    auto const entry = m_objects.find(object);
    // Without an entry the object is ignored, or about to be: its children do not reach the modules.
    bool const isOpen = entry != m_objects.end();
    bool content = isOpen && entry->second;
    if (isIgnored || !isOpen) {
        content = false;
        for (QvExtension const* owner = object; owner && !content; owner = owner->getOwner()) {
            content = isContent(owner);
        }
    }
    if (insideIgnored) {
        QvContentRegistry::ignoreExtension(child);
    }
    // Whoever heard of the mark may have taken the object out.
    if (m_stays.contains(object)) {
        _notifyAdd(child, false, isOpen && (!isIgnored || insideIgnored), content);
    }
}

// Modules

void QvContentDispatcher::_addExtensionToModules(QvExtension* extension, Modules const& modules) const
{
    m_moduleRounds.finish(extension);
    Qv::QvInputOutputContainer& fields = *extension->getFieldsContainer();
    bool const wasManaged = fields.getManageCount() != 0;
    Modules const told = modules;
    m_moduleRounds.run(extension, [&](std::size_t step) {
        if (step < told.size()) {
            told[step]->addExtension(extension);
        } else if (step == told.size() && !wasManaged && fields.getManageCount() > 0) {
            // The implementation hears that it is active once all modules know it.
            fields._activate();
        }
        return step < told.size() + 1;
    });
}

void QvContentDispatcher::_removeExtensionFromModules(QvExtension* extension, Modules const& modules) const
{
    m_moduleRounds.finish(extension);
    Qv::QvInputOutputContainer& fields = *extension->getFieldsContainer();
    Modules const told = modules;
    m_moduleRounds.run(extension, [&](std::size_t step) {
        if (step > told.size()) {
            return false;
        }
        if (step > 0) {
            told[step - 1]->removeExtension(extension);
            return true;
        }
        std::int32_t const count = fields.getManageCount();
        if (count > 0 && count == std::count_if(told.begin(), told.end(),
                                      [&](auto const& module) { return module->hasManagedExtension(extension); })) {
            fields._deactivate();
        }
        return true;
    });
}

void QvContentDispatcher::registerModule(QvSmartInterface<ISimulatorModule> const& module)
{
    Qv::QvSmartPtr<QvSimulatorModule> const proxy(module ? module->getModuleProxy() : nullptr);
    if (!proxy || std::find(m_modules.begin(), m_modules.end(), proxy) != m_modules.end()) {
        return;
    }
    m_modules.push_back(proxy);
    for (auto const& [extension, offer] : collectOffers(false)) {
        // The module may move content about. What is offered from now on reaches it as it reaches the others.
        if (offerOf(extension.get()) == offer) {
            _addExtensionToModules(extension.get(), {proxy});
        }
    }
}

void QvContentDispatcher::unRegisterModule(QvSmartInterface<ISimulatorModule> const& module)
{
    Qv::QvSmartPtr<QvSimulatorModule> const proxy(module ? module->getModuleProxy() : nullptr);
    // Nothing new reaches it, whatever it does while it lets the content go.
    if (!proxy || !m_modules.eraseOnce(proxy)) {
        return;
    }
    for (auto const& [extension, offer] : collectOffers(true)) {
        _removeExtensionFromModules(extension.get(), {proxy});
    }
}

std::uint64_t QvContentDispatcher::offerOf(QvExtension const* extension) const
{
    auto const stay = m_stays.find(extension);
    return stay != m_stays.end() ? stay->second.offer : 0;
}

/// What the modules have, in the stored order: the children behind their object, or before it.
QvContentDispatcher::Offers QvContentDispatcher::collectOffers(bool childrenFirst) const
{
    Offers offers;
    std::function<void(QvExtension*)> const collect = [&](QvExtension* extension) {
        std::uint64_t const offer = offerOf(extension);
        if (!offer) {
            return;
        }
        if (!childrenFirst) {
            offers.emplace_back(extension, offer);
        }
        QvObject const* const object = extension->toObject();
        for (std::size_t i = 0; object && i < object->getExtensionCount(); ++i) {
            collect(object->getExtension(i));
        }
        if (childrenFirst) {
            offers.emplace_back(extension, offer);
        }
    };
    m_topLevelExtensions.forEach([&](auto const& extension) { collect(extension.get()); });
    return offers;
}

// Ignores

unsigned QvContentDispatcher::getIgnoreCount(QvExtension const* extension) const
{
    auto const entry = m_ignores.find(extension);
    return entry != m_ignores.end() && entry->second.extension.valid() ? entry->second.count : 0;
}

bool QvContentDispatcher::isCovered(QvExtension const* extension) const
{
    if (m_ignores.empty()) {
        return false;
    }
    while (extension && getIgnoreCount(extension) == 0) {
        extension = extension->getOwner();
    }
    return extension != nullptr;
}

/// True when the registry has marked the extension, as it marks all that is below an ignored one.
bool QvContentDispatcher::isMarked(QvExtension const* extension) const
{
    for (; extension && !m_ignores.empty(); extension = extension->getOwner()) {
        auto const stay = m_stays.find(extension);
        if (stay != m_stays.end() && stay->second.isIgnored) {
            return true;
        }
    }
    return false;
}

/// An extension that is listed takes part in the ignore that covers it.
bool QvContentDispatcher::joinsAccumulation(QvExtension const* extension) const
{
    if (getIgnoreCount(extension) > 0) {
        return m_ignores.at(extension).accumulate;
    }
    return isCovered(extension->getOwner()) &&
           extension->getOwner()->getFieldsContainer()->_isExtensionAccumulatingNotifications();
}

unsigned QvContentDispatcher::ignoreExtension(QvExtension* extension, bool accumulate) const
{
    if (!extension) {
        return 0;
    }
    bool const isShown = _contains(extension) && !isCovered(extension);
    Ignore& ignore = m_ignores[extension];
    if (!ignore.extension.valid()) {
        ignore = {0, accumulate, extension};
    }
    unsigned const count = ++ignore.count;
    if (count == 1 && _contains(extension)) {
        visitExtensions(extension, [&](QvExtension* ignored) {
            ignored->getFieldsContainer()->_setExtensionIsAccumulatingNotifications(accumulate);
        });
    }
    if (isShown) {
        _notifyRemove(extension, true, false);
        // A hook may have ended the ignore, or taken the extension out. If that is back, it came as an ignored one.
        auto const stay = m_stays.find(extension);
        if (stay != m_stays.end() && !stay->second.isIgnored && getIgnoreCount(extension) > 0) {
            stay->second.isIgnored = true;
            QvContentRegistry::ignoreExtension(extension);
        }
    }
    return count;
}

unsigned QvContentDispatcher::unignoreExtension(QvExtension* extension) const
{
    unsigned const count = extension ? getIgnoreCount(extension) : 0;
    if (count == 0) {
        return 0;
    }
    if (count > 1) {
        return m_ignores[extension].count = count - 1;
    }
    m_ignores.erase(extension);
    if (_contains(extension) && !isCovered(extension)) {
        auto const stay = m_stays.find(extension);
        if (stay != m_stays.end() && std::exchange(stay->second.isIgnored, false)) {
            QvContentRegistry::unignoreExtension(extension);
        }
        _notifyAdd(extension, true, true, true);
        visitChildren(
            extension,
            [&](QvExtension* offered) {
                bool const isOffered = getIgnoreCount(offered) == 0;
                if (isOffered) {
                    offered->getFieldsContainer()->_setExtensionIsAccumulatingNotifications(false);
                }
                return isOffered;
            },
            true);
    }
    return 0;
}

// Listeners

void QvContentDispatcher::registerListener(Listener* listener) const
{
    Qv::QvSmartPtr<Listener> const added(listener);
    if (!added || std::find(m_listeners.begin(), m_listeners.end(), added) != m_listeners.end()) {
        return;
    }
    m_listeners.push_back(added);
    std::lock_guard const lock(m_lock);
    m_allExtensions.forEach([&](QvExtension* extension) { listener->onExtensionAdded(extension); });
}

void QvContentDispatcher::unregisterListener(Listener* listener) const
{
    Qv::QvSmartPtr<Listener> const removed(listener);
    if (!removed || !m_listeners.eraseOnce(removed)) {
        return;
    }
    std::lock_guard const lock(m_lock);
    m_allExtensions.forEach([&](QvExtension* extension) { listener->onExtensionRemoved(extension); });
}

} // namespace QvSim
