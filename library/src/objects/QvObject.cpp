#include "objects/QvObject.h"

#include "Qv/AllSteps.h"
#include "Qv/HoldIfOwned.h"
#include "QvData/WholeWork.h"
#include "QvPlatform/Log.h"
#include "QvPlatform/QvThread.h"
#include "QvPlatform/UniqueNamesCollection.h"
#include "WaitingChanges.h"
#include "application/ApplicationContext.h"
#include "extensions/CallPlugin.h"
#include "extensions/ISimulatorModule.h"
#include "extensions/QvInputOutputContainer.h"
#include "extensions/QvSmartInterface.h"
#include "objects/DerivedIDs.h"
#include "objects/ExtensionTree.h"
#include "objects/HeldInApplication.h"
#include "objects/IAcceptSimulatorModule.h"
#include "objects/IObject.h"
#include "objects/QvContentDispatcher.h"
#include "objects/QvContentRegistry.h"
#include "training/QvQHLInterface.h"

#include <algorithm>
#include <mutex>

namespace QvSim {
namespace {

/// The children or, when `recursive` is true, all that is below the object.
template <class Visit>
void visitBelow(QvObject const& object, bool recursive, Visit const& visit)
{
    for (std::size_t i = 0; i < object.getExtensionCount(); ++i) {
        if (recursive) {
            visitExtensions(object.getExtension(i), visit);
        } else {
            visit(object.getExtension(i));
        }
    }
}

/// An object whose plug-in is missing may be one that holds modules: it keeps what a file has in it.
bool acceptsModules(QvObject const& object)
{
    bool const isMissing = !object.hasImplementation() && !object.getCreationKey().uuid.isNull();
    return isMissing || implementationAs<IAcceptSimulatorModule>(&object);
}

/// Stands in for a missing plug-in.
class UnknownObject : public IObject
{
public:
    explicit UnknownObject(QvObject* proxy)
        : IObject(proxy, kUnknownVersion)
    {
    }

    ~UnknownObject() override = default;
};

} // namespace

QvObject::Listener::~Listener() = default;

QvObject::QvObject()
    : m_childNames(std::make_unique<StringUtils::UniqueNamesCollection>(1))
{
}

QvObject::~QvObject()
{
    m_isDying = true;
    removeAllChildren();
    _unregisterForDestruction();
    getFieldsContainer()->_clearObservers();
    // An object's implementation may use the children's bookkeeping until it is gone.
    _setIExtension(nullptr);
}

void QvObject::removeAllChildren() noexcept
{
    while (!m_children.empty()) {
        Qv::QvSmartPtr<QvExtension> const child = m_children.front().extension;
        try {
            _removeExtension(child.get());
        } catch (...) {
            // A listener failed after the child had gone. The other children must go too.
            Qv::LogErrorNoThrow("QvObject: a listener of '%s' failed when '%s' was removed.\n", getName().c_str(),
                child->getName().c_str());
        }
        if (!m_children.empty() && m_children.front().extension == child) {
            m_children.pop_front();
        }
    }
}

char const* QvObject::getClassName() const
{
    return "QvObject";
}

QvObject* QvObject::toObject()
{
    return this;
}

QvObject const* QvObject::toObject() const
{
    return this;
}

void QvObject::_createUnknownImplementation()
{
    if (!getIExtension()) {
        new UnknownObject(this); // attaches itself
    }
}

IObject* QvObject::getIObject() const
{
    return implementationAs<IObject>(this);
}

// Places of the children

QvObject::Children::const_iterator QvObject::findChild(QvExtension const* extension) const
{
    auto const place = m_places.find(extension);
    if (place == m_places.end() || place->second.stay == Stay::kFormer) {
        return m_children.end();
    }
    return std::lower_bound(m_children.begin(), m_children.end(), place->second.ordinal,
        [](Child const& child, std::uint64_t ordinal) { return child.ordinal < ordinal; });
}

/// The ordinal of a new child: its former one when it returns, else one behind all others.
std::uint64_t QvObject::takePlace(QvExtension const* extension)
{
    auto const [entry, isNew] = m_places.try_emplace(extension);
    Place& place = entry->second;
    if (isNew || !place.former.get()) {
        place.ordinal = m_nextOrdinal++;
    }
    place.stay = Stay::kNew;
    place.former = {};
    return place.ordinal;
}

void QvObject::leavePlace(QvExtension* extension)
{
    Place& place = m_places.at(extension);
    place.stay = Stay::kFormer;
    place.former = Qv::LivePointer(extension);
    // Places of extensions that died since go whenever the list has doubled.
    if (m_places.size() > m_placesBeforeCleanUp) {
        std::erase_if(m_places,
            [](auto const& entry) { return entry.second.stay == Stay::kFormer && !entry.second.former.get(); });
        m_placesBeforeCleanUp = std::max<std::size_t>(16, 2 * m_places.size());
    }
}

// Adding and removing

/// The application whose simulation thread has to make changes of the children; none when they can be made at once.
std::optional<ApplicationContext> QvObject::findBusyApplication() const
{
    // Read once: the simulation thread may take the object out of its application meanwhile.
    ApplicationContext const context = getFieldsContainer()->_getApplicationContextOnAnyThread();
    bool const isBusy = context.isInApplication() &&
                        (context.isProcessingUpdate() || context.getSimulationThreadID() != Qv::QvThreadGetID());
    return isBusy ? std::optional(context) : std::nullopt;
}

bool QvObject::_isBusy() const
{
    return findBusyApplication().has_value();
}

/// Where a change of the child has to wait; none when it can be made at once.
std::optional<ApplicationContext> QvObject::findQueue(QvExtension const& child) const
{
    if (auto const application = findBusyApplication()) {
        return application;
    }
    if (auto const earlier = WaitingChanges::findEarlier(*this, child)) {
        return earlier;
    }
    // The simulation thread may just have made the last of the earlier changes, which took the object into its
    // application.
    return findBusyApplication();
}

bool QvObject::_hasToWait(QvExtension const* child) const
{
    return findQueue(*child).has_value();
}

/// Nothing has two owners, and nothing can lie inside itself.
bool QvObject::isFree(QvExtension const* extension) const
{
    return !extension->getOwner() && !isAtOrBelow(this, extension);
}

bool QvObject::_isCompatible(QvExtension* extension)
{
    if (!isFree(extension)) {
        return false;
    }
    if (!hasImplementation() || !extension->hasImplementation()) {
        return true;
    }
    static constexpr PluginFault kFault{Qv::LogWarn,
        "QvObject: fatal error in '%s' isCompatible while adding '%s'. [%s]\n",
        "QvObject: unhandled exception in '%s' isCompatible while adding '%s'.\n"};
    bool isCompatible = false;
    callPlugin(
        kFault, [&] { isCompatible = getIObject()->isCompatible(extension); }, *this, *extension);
    // The implementation may have added the extension to another object.
    return isCompatible && isFree(extension);
}

bool QvObject::add(QvExtension* extension)
{
    // Hooks that answer a removal with an addition would keep the destructor busy for ever.
    if (!extension || m_isDying) {
        return false;
    }
    if (implementationAs<ISimulatorModule>(extension) && !acceptsModules(*this)) {
        Qv::LogDebug(
            "QvObject: Cannot add a ISimulatorModule '%s' to '%s'.\n", extension->getName().c_str(), getName().c_str());
        return false;
    }
    if (auto const queue = findQueue(*extension)) {
        // Held until then: once it has left its former object, the extension may have no other owner.
        WaitingChanges::queue(*queue, *this, *extension,
            [weakThis = Qv::QvWeakPtr<QvObject>(this), added = Qv::QvSmartPtr<QvExtension>(extension)] {
                if (auto const object = weakThis.lock(); object && added) {
                    object->_addExtension(added.get());
                }
            });
        return true;
    }
    if (QvObject const* const owner = extension->getOwner()) {
        if (owner == this) {
            Qv::LogDebug("QvObject: '%s' already in '%s'\n", extension->getName().c_str(), getName().c_str());
        } else {
            Qv::LogDebug("QvObject: Can't add '%s' to '%s' because it already in '%s'\n", extension->getName().c_str(),
                getName().c_str(), owner->getName().c_str());
        }
        return false;
    }
    if (!_isCompatible(extension)) {
        return false;
    }
    _addExtension(extension);
    return true;
}

bool QvObject::add(QvSmartInterface<IExtension> const& extension)
{
    return add(extension.getExtension());
}

void QvObject::_addExtension(QvExtension* extension)
{
    if (extension->getOwner() == this) {
        return;
    }
    if (!_isCompatible(extension)) {
        Qv::LogWarn("QvObject: Adding '%s' to '%s' has failed.\n", extension->getName().c_str(), getName().c_str());
        return;
    }
    ApplicationContext const context = getApplicationContext();
    auto const enter = [&](QvExtension* entering) {
        Qv::QvInputOutputContainer& fields = *entering->getFieldsContainer();
        // An extension with HeldInApplication handles keeps its former application until the last handle ends; so does
        // all that is below it.
        bool const enters = context.isInApplication() || fields.mHoldCount == 0;
        if (enters) {
            fields._setApplicationContext(context);
        }
        return enters;
    };
    if (enter(extension)) {
        visitChildren(extension, enter, false);
    }
    _addExtensionToList(extension);
}

std::string QvObject::_takeName(QvExtension* child, std::string const& name)
{
    std::string const taken = m_childNames->add(name);
    m_childrenByName[taken] = child;
    return taken;
}

void QvObject::_releaseName(std::string const& name)
{
    m_childNames->remove(name);
    m_childrenByName.erase(name);
}

/// False when the extension cannot be added after all: an observer of its name may add it to another object, or replace
/// every name that is free here.
bool QvObject::nameNewChild(QvExtension* extension)
{
    constexpr int kAttempts = 10;
    for (int i = 0; i < kAttempts && isFree(extension); ++i) {
        std::string const name = _takeName(extension, extension->getName());
        extension->setName(name.c_str());
        // An observer may have changed the name at once.
        if (extension->getName() == name && isFree(extension)) {
            return true;
        }
        _releaseName(name);
    }
    return false;
}

/// A listener may remove the child, or add it again, while it is called. The interrupted notification is then finished
/// first, so that all listeners are told the same in the same order.
void QvObject::tellListeners(QvExtension* child, bool comes, Qv::AllSteps& steps)
{
    for (Round* round = m_round; round; round = round->outer) {
        if (round->child == child) {
            finish(*round);
        }
    }
    Round round{child, comes, steps, {}, 0, m_round};
    {
        std::lock_guard const lock(m_listenerLock);
        round.listeners = m_listeners;
    }
    m_round = &round;
    finish(round);
    m_round = round.outer;
}

/// All listeners are called, even when one throws: a listener that misses a removal would go on using an extension that
/// may be gone.
void QvObject::finish(Round& round)
{
    QvData::WholeWork work;
    while (round.next < round.listeners.size()) {
        Listener* const listener = round.listeners[round.next++];
        if (!isRegistered(listener)) {
            continue;
        }
        round.steps.run([&] {
            if (!round.comes) {
                listener->onExtensionRemoved(this, round.child);
                return;
            }
            QvObject* const followed = listener->recursive ? round.child->toObject() : nullptr;
            listener->onExtensionAdded(this, round.child);
            if (followed && followed->getOwner() == this && isRegistered(listener)) {
                followed->registerListener(listener);
            }
        });
    }
    round.steps.run([&] { work.finish(); });
}

void QvObject::_addExtensionToList(QvExtension* extension)
{
    // The implementation or a listener may remove the extension, which may have no other owner, or release this object.
    HeldInApplication const held(extension);
    auto const self = Qv::holdIfOwned(this);
    QvData::WholeWork work;
    if (!nameNewChild(extension)) {
        return;
    }
    {
        std::lock_guard const lock(m_childrenLock);
        std::uint64_t const ordinal = takePlace(extension);
        auto const position = std::upper_bound(m_children.begin(), m_children.end(), ordinal,
            [](std::uint64_t newOrdinal, Child const& child) { return newOrdinal < child.ordinal; });
        m_children.insert(position, Child{ordinal, extension});
    }
    extension->_setOwner(this);
    Qv::AllSteps steps;
    steps.run([&] { noteLeaving(*extension); });
    steps.run([&] { makeDistinct(*extension); });
    steps.run([&] { QvContentRegistry::_updateOwner(extension, nullptr); });

    // A hook may have removed the child, or even added it again. Then `stay` is no longer kNew, and the listeners were
    // told of that already.
    Place& place = m_places.at(extension);
    if (place.stay == Stay::kNew && hasImplementation()) {
        static constexpr PluginFault kFault{Qv::LogDebug,
            "QvObject: fatal error in '%s' onExtensionAdded while adding '%s'. [%s]\n",
            "QvObject: unhandled exception in '%s' onExtensionAdded while adding '%s'.\n"};
        callPlugin(
            kFault, [&] { getIObject()->onExtensionAdded(extension); }, *this, *extension);
    }
    if (place.stay == Stay::kNew) {
        place.stay = Stay::kChild;
        tellListeners(extension, true, steps);
    }
    steps.finish();
    work.finish();
}

void QvObject::remove(QvExtension* extension)
{
    if (!extension) {
        return;
    }
    if (auto const queue = findQueue(*extension)) {
        // The extension need not be a child yet: its addition may be waiting.
        WaitingChanges::queue(*queue, *this, *extension,
            [weakThis = Qv::QvWeakPtr<QvObject>(this), weakExtension = Qv::QvWeakPtr<QvExtension>(extension)] {
                auto const object = weakThis.lock();
                auto const removed = weakExtension.lock();
                if (object && removed) {
                    object->_removeExtension(removed.get());
                }
            });
    } else if (extension->getOwner() == this) {
        _removeExtension(extension);
    }
}

void QvObject::remove(QvSmartInterface<IExtension> const& extension)
{
    remove(extension.getExtension());
}

void QvObject::_removeExtension(QvExtension* extension)
{
    HeldInApplication const held(extension);
    auto const self = Qv::holdIfOwned(this);
    auto const place = m_places.find(extension);
    // A hook that is called for a removal may remove the same child again.
    if (place == m_places.end() || place->second.stay == Stay::kFormer || place->second.stay == Stay::kLeaving) {
        return;
    }
    place->second.stay = Stay::kLeaving;
    if (hasImplementation()) {
        static constexpr PluginFault kFault{Qv::LogDebug,
            "QvObject: fatal error in '%s' onExtensionRemoved while removing '%s'. [%s]\n",
            "QvObject: unhandled exception in '%s' onExtensionRemoved while removing '%s'.\n"};
        callPlugin(
            kFault, [&] { getIObject()->onExtensionRemoved(extension); }, *this, *extension);
    }
    extension->_setOwner(nullptr);
    _releaseName(extension->getName());
    {
        std::lock_guard const lock(m_childrenLock);
        m_children.erase(findChild(extension));
        leavePlace(extension);
    }
    Qv::AllSteps steps;
    steps.run([&] { QvContentRegistry::_updateOwner(extension, this); });
    if (QvObject* const object = extension->toObject()) {
        // Before the listeners are told: one that is destroyed in such a call would stay registered with the removed
        // object.
        std::lock_guard const lock(m_listenerLock);
        for (Listener* const listener : m_listeners) {
            if (listener->recursive) {
                object->unregisterListener(listener);
            }
        }
    }
    tellListeners(extension, false, steps);
    steps.finish();
}

// Listeners

bool QvObject::isRegistered(Listener const* listener) const
{
    std::lock_guard const lock(m_listenerLock);
    return std::find(m_listeners.begin(), m_listeners.end(), listener) != m_listeners.end();
}

void QvObject::registerListener(Listener* listener)
{
    std::lock_guard const lock(m_listenerLock);
    if (isRegistered(listener)) {
        return;
    }
    // The dispatcher offers new content to the modules before other listeners work with it.
    bool const isFirst = dynamic_cast<QvContentDispatcher*>(listener) != nullptr;
    m_listeners.insert(isFirst ? m_listeners.begin() : m_listeners.end(), listener);
    if (listener->recursive) {
        for (std::size_t i = 0; i < getExtensionCount(); ++i) {
            if (QvObject* const object = getExtension(i)->toObject()) {
                object->registerListener(listener);
            }
        }
    }
}

void QvObject::unregisterListener(Listener* listener)
{
    if (listener->recursive) {
        for (std::size_t i = 0; i < getExtensionCount(); ++i) {
            if (QvObject* const object = getExtension(i)->toObject()) {
                object->unregisterListener(listener);
            }
        }
    }
    std::lock_guard const lock(m_listenerLock);
    std::erase(m_listeners, listener);
}

// Searches

QvExtension* QvObject::findExtensionByName(std::string const& name, bool recursive) const
{
    auto const hasName = [&](QvExtension const* extension) { return extension->getName() == name; };
    if (!recursive) {
        auto const entry = m_childrenByName.find(name);
        if (entry != m_childrenByName.end() && findChild(entry->second) != m_children.end() && hasName(entry->second)) {
            return entry->second;
        }
    }
    for (std::size_t i = 0; i < getExtensionCount(); ++i) {
        QvExtension* const child = getExtension(i);
        if (recursive) {
            if (QvExtension* const found = findExtension(child, hasName)) {
                return found;
            }
        } else if (hasName(child)) {
            return child;
        }
    }
    return nullptr;
}

Qv::QvArray<QvExtension*> QvObject::findExtensionsByKey(QvFactoryKey const& key, bool recursive) const
{
    Qv::QvArray<QvExtension*> found;
    visitBelow(*this, recursive, [&](QvExtension* extension) {
        if (extension->getCreationKey() == key) {
            found.push_back(extension);
        }
    });
    return found;
}

Qv::QvArray<QvExtension*> QvObject::getAllQHLInterfaces() const
{
    Qv::QvArray<QvExtension*> interfaces;
    visitBelow(*this, false, [&](QvExtension* child) {
        if (implementationAs<QvQHLInterface>(child)) {
            interfaces.push_back(child);
        }
    });
    return interfaces;
}

std::size_t QvObject::getQHLInterfaceCount() const
{
    return getAllQHLInterfaces().size();
}

QvExtension* QvObject::getQHLInterface(std::size_t index) const
{
    auto const interfaces = getAllQHLInterfaces();
    return index < interfaces.size() ? interfaces[index] : nullptr;
}

QvExtension* QvObject::findInterface(std::string const& name) const
{
    for (QvExtension* const extension : getAllQHLInterfaces()) {
        if (extension->getName() == name) {
            return extension;
        }
    }
    Qv::LogDebug("QvObject::findInterface did not find '%s' in '%s'\n", name.c_str(), getName().c_str());
    return nullptr;
}

// Errors and information texts

bool QvObject::hasError(bool recursive) const
{
    if (QvExtension::hasError(false)) {
        return true;
    }
    std::lock_guard const lock(m_childrenLock);
    return recursive && std::any_of(m_children.begin(), m_children.end(),
                            [](Child const& child) { return child.extension->hasError(true); });
}

bool QvObject::hasInfo(bool recursive) const
{
    if (QvExtension::hasInfo(false)) {
        return true;
    }
    std::lock_guard const lock(m_childrenLock);
    return recursive && std::any_of(m_children.begin(), m_children.end(),
                            [](Child const& child) { return child.extension->hasInfo(true); });
}

std::string QvObject::getAllErrors(bool recursive) const
{
    std::string errors = QvExtension::hasError(false) ? QvExtension::getAllErrors(false) : std::string();
    if (recursive) {
        std::lock_guard const lock(m_childrenLock);
        for (Child const& child : m_children) {
            if (child.extension->hasError(true)) {
                errors += child.extension->getAllErrors(true);
            }
        }
    }
    return errors;
}

std::string QvObject::getAllInfos(bool recursive) const
{
    std::string infos = QvExtension::hasInfo(false) ? QvExtension::getAllInfos(false) : std::string();
    if (recursive) {
        std::lock_guard const lock(m_childrenLock);
        for (Child const& child : m_children) {
            if (child.extension->hasInfo(true)) {
                infos += child.extension->getAllInfos(true);
            }
        }
    }
    return infos;
}

} // namespace QvSim
