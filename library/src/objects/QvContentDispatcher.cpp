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

/// Content leaves in the opposite order of its coming: what is searched stands near the end.
void eraseLast(Qv::QvArray<QvExtension*>& list, QvExtension const* extension)
{
    for (std::size_t i = list.size(); i > 0; --i) {
        if (list[i - 1] == extension) {
            list.erase(list.begin() + i - 1);
            return;
        }
    }
}

void setAccumulating(QvExtension* root, bool accumulating)
{
    visitExtensions(root, [&](QvExtension* extension) {
        extension->getFieldsContainer()->_setExtensionIsAccumulatingNotifications(accumulating);
    });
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
    if (!extension || isTopLevel(extension) || implementationAs<ISimulatorModule>(extension)) {
        return;
    }
    if (_contains(extension)) {
        Qv::LogError("QvContentDispatcher::addExtension: Invalid content. Extension '%s' is already in the content.\n",
            extension->getName().c_str());
    }
    m_topLevelExtensions.emplace_back(extension);
    _notifyAdd(extension, false, true, isContent(extension));
}

void QvContentDispatcher::removeExtension(QvExtension* extension)
{
    if (!extension || !isTopLevel(extension)) {
        return;
    }
    Qv::QvSmartPtr<QvExtension> const removed(extension);
    m_topLevelExtensions.eraseOnce(removed);
    _notifyRemove(extension, false, true, isContent(extension));
}

void QvContentDispatcher::removeAllExtensions()
{
    while (!m_topLevelExtensions.empty()) {
        removeExtension(m_topLevelExtensions.back().get());
    }
}

bool QvContentDispatcher::isTopLevel(QvExtension const* extension) const
{
    return std::any_of(m_topLevelExtensions.begin(), m_topLevelExtensions.end(),
        [&](auto const& entry) { return entry.get() == extension; });
}

Qv::QvArray<QvExtension*> const& QvContentDispatcher::getAllExtensions() const
{
    std::lock_guard const lock(m_lock);
    return m_allExtensions;
}

bool QvContentDispatcher::_contains(QvExtension* extension) const
{
    std::lock_guard const lock(m_lock);
    return std::find(m_allExtensions.begin(), m_allExtensions.end(), extension) != m_allExtensions.end();
}

bool QvContentDispatcher::_contains(QvObject* object) const
{
    return m_objects.contains(object);
}

void QvContentDispatcher::fillSimulationState(Qv::QvSmartPtr<QvSimulationState> state)
{
    state->add(m_contentExtensions);
}

void QvContentDispatcher::tellListeners(void (Listener::*hook)(QvExtension*), QvExtension* extension) const
{
    for (auto const& listener : m_listeners) {
        (listener.get()->*hook)(extension);
    }
}

void QvContentDispatcher::_notifyAdd(QvExtension* extension, bool offerAgain, bool modules, bool content) const
{
    if (!offerAgain) {
        tellListeners(&Listener::onExtensionAdded, extension);
        std::lock_guard const lock(m_lock);
        m_allExtensions.push_back(extension);
        if (content) {
            m_contentExtensions.push_back(extension);
        }
    }

    if (getIgnoreCount(extension) > 0) {
        QvContentRegistry::ignoreExtension(extension);
        tellListeners(&Listener::onExtensionIgnored, extension);
        modules = false;
    } else if (modules) {
        _addExtensionToModules(extension, m_modules);
        if (offerAgain) {
            tellListeners(&Listener::onExtensionUnignored, extension);
        }
    }

    QvObject* const object = extension->toObject();
    if (!object) {
        return;
    }
    if (!offerAgain) {
        object->registerListener(const_cast<QvContentDispatcher*>(this));
    }
    m_objects[object] = content;
    for (auto const& child : childrenInOrder(*object)) {
        _notifyAdd(child.get(), offerAgain, modules, content);
    }
}

void QvContentDispatcher::_notifyRemove(QvExtension* extension, bool ignore, bool modules, bool content) const
{
    if (getIgnoreCount(extension) > 0) {
        modules = false;
        QvContentRegistry::unignoreExtension(extension);
        tellListeners(&Listener::onExtensionUnignored, extension);
    }

    QvObject* const object = extension->toObject();
    if (object) {
        m_objects.erase(object);
        Children const children = childrenInOrder(*object);
        for (auto child = children.rbegin(); child != children.rend(); ++child) {
            _notifyRemove(child->get(), ignore, modules, content);
        }
    }

    if (ignore) {
        tellListeners(&Listener::onExtensionIgnored, extension);
    } else {
        {
            // An ignore may have made content of what was none: it leaves whatever it came as.
            std::lock_guard const lock(m_lock);
            eraseLast(m_contentExtensions, extension);
            eraseLast(m_allExtensions, extension);
        }
        tellListeners(&Listener::onExtensionRemoved, extension);
        if (object) {
            object->unregisterListener(const_cast<QvContentDispatcher*>(this));
        }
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
    bool const isIgnored = QvContentRegistry::isIgnored(object);
    bool content = false;
    if (isIgnored) {
        for (QvExtension const* owner = object; owner && !content; owner = owner->getOwner()) {
            content = isContent(owner);
        }
    } else {
        auto const entry = m_objects.find(object);
        content = entry != m_objects.end() && entry->second;
    }
    if (added) {
        _notifyAdd(child, false, !isIgnored, content);
    } else {
        _notifyRemove(child, false, !isIgnored, content);
    }
}

// Modules

void QvContentDispatcher::_addExtensionToModules(QvExtension* extension, Modules const& modules) const
{
    Qv::QvInputOutputContainer& fields = *extension->getFieldsContainer();
    bool const wasManaged = fields.getManageCount() != 0;
    for (auto const& module : modules) {
        module->addExtension(extension);
    }
    // The implementation hears that it is active once all modules know it.
    if (!wasManaged && fields.getManageCount() > 0) {
        fields._activate();
    }
}

void QvContentDispatcher::_removeExtensionFromModules(QvExtension* extension, Modules const& modules) const
{
    Qv::QvInputOutputContainer& fields = *extension->getFieldsContainer();
    std::int32_t const count = fields.getManageCount();
    auto const leaving = std::count_if(
        modules.begin(), modules.end(), [&](auto const& module) { return module->hasManagedExtension(extension); });
    if (count > 0 && count == leaving) {
        fields._deactivate();
    }
    for (auto const& module : modules) {
        module->removeExtension(extension);
    }
}

void QvContentDispatcher::registerModule(QvSmartInterface<ISimulatorModule> const& module)
{
    Qv::QvSmartPtr<QvSimulatorModule> const proxy(module ? module->getModuleProxy() : nullptr);
    if (!proxy || std::find(m_modules.begin(), m_modules.end(), proxy) != m_modules.end()) {
        return;
    }
    m_modules.push_back(proxy);
    for (auto const& extension : m_topLevelExtensions) {
        _notifyAddExtensionRecursive(extension.get(), {proxy});
    }
}

void QvContentDispatcher::unRegisterModule(QvSmartInterface<ISimulatorModule> const& module)
{
    Qv::QvSmartPtr<QvSimulatorModule> const proxy(module ? module->getModuleProxy() : nullptr);
    if (!proxy || std::find(m_modules.begin(), m_modules.end(), proxy) == m_modules.end()) {
        return;
    }
    for (auto const& extension : m_topLevelExtensions) {
        _notifyRemoveExtensionRecursive(extension.get(), {proxy});
    }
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

unsigned QvContentDispatcher::getIgnoreCount(QvExtension* extension) const
{
    auto const entry = m_ignores.find(extension);
    return entry != m_ignores.end() && entry->second.extension.valid() ? entry->second.count : 0;
}

unsigned QvContentDispatcher::ignoreExtension(QvExtension* extension, bool accumulate) const
{
    if (!extension) {
        return 0;
    }
    unsigned const count = getIgnoreCount(extension) + 1;
    if (count == 1 && _contains(extension)) {
        setAccumulating(extension, accumulate);
        _notifyRemove(extension, true, true, true);
        QvContentRegistry::ignoreExtension(extension);
    }
    Ignore& ignore = m_ignores[extension];
    ignore.count = count;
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
    if (_contains(extension)) {
        QvContentRegistry::unignoreExtension(extension);
        _notifyAdd(extension, true, true, true);
        setAccumulating(extension, false);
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
    for (std::size_t i = 0; i < m_allExtensions.size(); ++i) {
        listener->onExtensionAdded(m_allExtensions[i]);
    }
}

void QvContentDispatcher::unregisterListener(Listener* listener) const
{
    Qv::QvSmartPtr<Listener> const removed(listener);
    if (!removed || !m_listeners.eraseOnce(removed)) {
        return;
    }
    std::lock_guard const lock(m_lock);
    for (std::size_t i = 0; i < m_allExtensions.size(); ++i) {
        listener->onExtensionRemoved(m_allExtensions[i]);
    }
}

} // namespace QvSim
