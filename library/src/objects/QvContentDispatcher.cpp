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
    Children children;
    children.reserve(object.getExtensionCount());
    for (std::size_t i = 0; i < object.getExtensionCount(); ++i) {
        children.emplace_back(object.getExtension(i));
    }
    std::stable_sort(children.begin(), children.end(),
        [](auto const& left, auto const& right) { return groupOf(*left) < groupOf(*right); });
    return children;
}

bool isContent(QvExtension const* extension)
{
    return implementationAs<IContent>(extension) != nullptr;
}

/// Calls the entries of a list that the calls may change. Ends early when a call answers false.
template <class Entry, class Call>
void callEach(Qv::QvArray<Qv::QvSmartPtr<Entry>> const& entries, Call const& call)
{
    for (std::size_t i = 0; i < entries.size();) {
        // Whoever unregisters himself in his own hook may have no other owner.
        Qv::QvSmartPtr<Entry> const entry = entries[i];
        if (!call(*entry)) {
            return;
        }
        if (i >= entries.size() || entries[i] != entry) {
            auto const* const place = std::find(entries.begin(), entries.end(), entry);
            i = place != entries.end() ? static_cast<std::size_t>(place - entries.begin()) : i - 1;
        }
        ++i;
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
    _notifyRemove(extension, false, true, isContent(extension));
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
    // Who was told of a removal must not be told of the addition afterwards.
    QvObject const* const owner = extension->getOwner();
    bool const isAddition = hook == &Listener::onExtensionAdded;
    callEach(m_listeners, [&](Listener& listener) {
        (listener.*hook)(extension);
        return !isAddition || extension->getOwner() == owner;
    });
}

void QvContentDispatcher::_notifyAdd(
    QvExtension* extension, bool offerAgain, bool modules, bool content, bool insideIgnored) const
{
    // A hook may take the extension out of its object: it has left this content by then, or has come back another way.
    QvObject const* const owner = extension->getOwner();
    auto const hasLeft = [&] { return extension->getOwner() != owner; };
    QvObject* const object = extension->toObject();
    Children children;
    if (!offerAgain) {
        tellListeners(&Listener::onExtensionAdded, extension);
        if (hasLeft()) {
            return;
        }
        std::lock_guard const lock(m_lock);
        m_allExtensions.add(extension);
        if (content) {
            m_contentExtensions.add(extension);
        }
        if (joinsAccumulation(extension, insideIgnored)) {
            extension->getFieldsContainer()->_setExtensionIsAccumulatingNotifications(true);
        }
    } else if (object) {
        // The dispatcher listens to the object: what hooks add from here on comes by itself.
        children = childrenInOrder(*object);
    }

    if (getIgnoreCount(extension) > 0) {
        if (!insideIgnored) {
            QvContentRegistry::ignoreExtension(extension);
        }
        insideIgnored = true;
        tellListeners(&Listener::onExtensionIgnored, extension);
        modules = false;
    } else if (modules) {
        _addExtensionToModules(extension, m_modules);
        if (offerAgain && !hasLeft()) {
            tellListeners(&Listener::onExtensionUnignored, extension);
        }
    }

    if (!object || hasLeft()) {
        return;
    }
    if (!offerAgain) {
        object->registerListener(const_cast<QvContentDispatcher*>(this));
        children = childrenInOrder(*object);
    }
    m_objects[object] = content;
    for (auto const& child : children) {
        if (child->getOwner() == object) {
            _notifyAdd(child.get(), offerAgain, modules, content, insideIgnored);
        }
    }
}

void QvContentDispatcher::_notifyRemove(
    QvExtension* extension, bool ignore, bool modules, bool content, bool insideIgnored) const
{
    if (getIgnoreCount(extension) > 0) {
        modules = false;
        if (!insideIgnored) {
            QvContentRegistry::unignoreExtension(extension);
        }
        insideIgnored = true;
        tellListeners(&Listener::onExtensionUnignored, extension);
    }

    if (QvObject* const object = extension->toObject()) {
        m_objects.erase(object);
        Children const children = childrenInOrder(*object);
        if (!ignore) {
            // Before the hooks: a child that they add now is no content any more.
            object->unregisterListener(const_cast<QvContentDispatcher*>(this));
        }
        for (auto child = children.rbegin(); child != children.rend(); ++child) {
            _notifyRemove(child->get(), ignore, modules, content, insideIgnored);
        }
    }

    if (ignore) {
        tellListeners(&Listener::onExtensionIgnored, extension);
    } else {
        {
            // An ignore may have made content of what was none: it leaves whatever it came as.
            std::lock_guard const lock(m_lock);
            m_contentExtensions.remove(extension);
            m_allExtensions.remove(extension);
        }
        if (insideIgnored) {
            extension->getFieldsContainer()->_setExtensionIsAccumulatingNotifications(false);
        }
        tellListeners(&Listener::onExtensionRemoved, extension);
    }
    if (modules) {
        _removeExtensionFromModules(extension, m_modules);
    }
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
    bool const insideIgnored = isCovered(object);
    // Another content may ignore the object, too.
    bool const isIgnored = insideIgnored || QvContentRegistry::isIgnored(object);
    bool content = false;
    if (isIgnored) {
        for (QvExtension const* owner = object; owner && !content; owner = owner->getOwner()) {
            content = isContent(owner);
        }
    } else {
        auto const entry = m_objects.find(object);
        content = entry != m_objects.end() && entry->second;
    }

    // The registry marked what was below the ignored extension when the ignore began.
    if (added) {
        if (insideIgnored) {
            QvContentRegistry::ignoreExtension(child);
        }
        _notifyAdd(child, false, !isIgnored, content, insideIgnored);
    } else {
        if (insideIgnored) {
            QvContentRegistry::unignoreExtension(child);
        }
        _notifyRemove(child, false, !isIgnored, content, insideIgnored);
    }
}

// Modules

void QvContentDispatcher::_addExtensionToModules(QvExtension* extension, Modules const& modules) const
{
    Qv::QvInputOutputContainer& fields = *extension->getFieldsContainer();
    bool const wasManaged = fields.getManageCount() != 0;
    QvObject const* const owner = extension->getOwner();
    callEach(modules, [&](QvSimulatorModule& module) {
        module.addExtension(extension);
        // A module may have taken the extension away again, from all modules.
        return extension->getOwner() == owner;
    });
    // The implementation hears that it is active once all modules know it.
    if (!wasManaged && fields.getManageCount() > 0) {
        fields._activate();
    }
}

void QvContentDispatcher::_removeExtensionFromModules(QvExtension* extension, Modules const& modules) const
{
    Qv::QvInputOutputContainer& fields = *extension->getFieldsContainer();
    std::int32_t const count = fields.getManageCount();
    if (count > 0 && count == std::count_if(modules.begin(), modules.end(),
                                  [&](auto const& module) { return module->hasManagedExtension(extension); })) {
        fields._deactivate();
    }
    callEach(modules, [&](QvSimulatorModule& module) {
        module.removeExtension(extension);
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
    m_topLevelExtensions.forEach(
        [&](auto const& extension) { _notifyAddExtensionRecursive(extension.get(), {proxy}); });
}

void QvContentDispatcher::unRegisterModule(QvSmartInterface<ISimulatorModule> const& module)
{
    Qv::QvSmartPtr<QvSimulatorModule> const proxy(module ? module->getModuleProxy() : nullptr);
    if (!proxy || std::find(m_modules.begin(), m_modules.end(), proxy) == m_modules.end()) {
        return;
    }
    m_topLevelExtensions.forEach(
        [&](auto const& extension) { _notifyRemoveExtensionRecursive(extension.get(), {proxy}); });
    m_modules.eraseOnce(proxy);
}

void QvContentDispatcher::_notifyAddExtensionRecursive(QvExtension* extension, Modules const& modules)
{
    if (getIgnoreCount(extension) > 0) {
        return;
    }
    _addExtensionToModules(extension, modules);
    // A module may add children and remove them.
    Qv::QvSmartPtr<QvObject> const object(extension->toObject());
    for (std::size_t i = 0; object && i < object->getExtensionCount(); ++i) {
        _notifyAddExtensionRecursive(object->getExtension(i), modules);
    }
}

void QvContentDispatcher::_notifyRemoveExtensionRecursive(QvExtension* extension, Modules const& modules)
{
    if (getIgnoreCount(extension) > 0) {
        return;
    }
    Qv::QvSmartPtr<QvObject> const object(extension->toObject());
    for (std::size_t i = 0; object && i < object->getExtensionCount(); ++i) {
        _notifyRemoveExtensionRecursive(object->getExtension(i), modules);
    }
    _removeExtensionFromModules(extension, modules);
}

// Ignores

unsigned QvContentDispatcher::getIgnoreCount(QvExtension const* extension) const
{
    auto const entry = m_ignores.find(extension);
    return entry != m_ignores.end() && entry->second.extension.valid() ? entry->second.count : 0;
}

bool QvContentDispatcher::isCovered(QvExtension const* extension) const
{
    while (extension && getIgnoreCount(extension) == 0) {
        extension = extension->getOwner();
    }
    return extension != nullptr;
}

/// An extension that is listed takes part in the ignore that covers it.
bool QvContentDispatcher::joinsAccumulation(QvExtension const* extension, bool insideIgnored) const
{
    if (getIgnoreCount(extension) > 0) {
        return m_ignores.at(extension).accumulate;
    }
    return insideIgnored && extension->getOwner()->getFieldsContainer()->_isExtensionAccumulatingNotifications();
}

unsigned QvContentDispatcher::ignoreExtension(QvExtension* extension, bool accumulate) const
{
    if (!extension) {
        return 0;
    }
    unsigned const count = getIgnoreCount(extension) + 1;
    if (count == 1 && _contains(extension)) {
        visitExtensions(extension, [&](QvExtension* ignored) {
            ignored->getFieldsContainer()->_setExtensionIsAccumulatingNotifications(accumulate);
        });
        if (!isCovered(extension)) {
            _notifyRemove(extension, true, true, true);
            QvContentRegistry::ignoreExtension(extension);
        }
    }
    Ignore& ignore = m_ignores[extension];
    ignore.count = count;
    ignore.accumulate = count == 1 ? accumulate : ignore.accumulate;
    ignore.extension = extension;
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
        QvContentRegistry::unignoreExtension(extension);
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
