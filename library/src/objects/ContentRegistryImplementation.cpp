#include "ContentRegistryImplementation.h"

#include "QvPlatform/Log.h"
#include "objects/ContentRegistryLock.h"
#include "objects/ExtensionTree.h"
#include "objects/QvContentReference.h"
#include "objects/QvObject.h"
#include "objects/SharedReference.h"

namespace QvSim {

class ContentRegistryImplementation::DelayListeners
{
public:
    explicit DelayListeners(ContentRegistryImplementation& registry)
        : m_registry(registry)
    {
        m_registry._beginDelayListeners();
    }

    DelayListeners(DelayListeners const&) = delete;
    DelayListeners& operator=(DelayListeners const&) = delete;

    ~DelayListeners() { m_registry._endDelayListeners(); }

private:
    ContentRegistryImplementation& m_registry;
};

ContentRegistryImplementation& ContentRegistryImplementation::instance()
{
    static auto& registry = *new ContentRegistryImplementation;
    return registry;
}

ContentRegistryLock::ContentRegistryLock()
    : m_lock(ContentRegistryImplementation::instance().lock())
{
}

// Listeners

void ContentRegistryImplementation::addListener(Listener* listener, QvContentID const& id)
{
    changeListener(listener, id, true);
}

void ContentRegistryImplementation::removeListener(Listener* listener, QvContentID const& id)
{
    changeListener(listener, id, false);
}

void ContentRegistryImplementation::changeListener(Listener* listener, QvContentID const& id, bool add)
{
    if (id.isNull()) {
        return;
    }
    std::lock_guard const lock(m_mutex);
    Registration const registration{id.getRuntimeIDAsWords(), listener};
    if (m_delayDepth > 0) {
        m_delayed[registration] = add;
    } else {
        applyChange(registration, add);
    }
}

void ContentRegistryImplementation::applyChange(Registration const& registration, bool add)
{
    if (add) {
        m_listeners[registration.id].insert(registration.listener);
        return;
    }
    auto const entry = m_listeners.find(registration.id);
    if (entry != m_listeners.end() && entry->second.erase(registration.listener) && entry->second.empty()) {
        m_listeners.erase(entry);
    }
}

void ContentRegistryImplementation::_beginDelayListeners()
{
    ++m_delayDepth;
}

void ContentRegistryImplementation::_endDelayListeners()
{
    if (--m_delayDepth > 0) {
        return;
    }
    for (auto const& [registration, add] : m_delayed) {
        applyChange(registration, add);
    }
    m_delayed.clear();
}

/// The listener has left during the notifications that run, and may be gone.
bool ContentRegistryImplementation::isWithdrawn(Registration const& registration) const
{
    auto const change = m_delayed.find(registration);
    return change != m_delayed.end() && !change->second;
}

template <class Call>
void ContentRegistryImplementation::_notifyListeners(Words id, Call call)
{
    DelayListeners const delay(*this);
    auto const entry = m_listeners.find(id);
    if (entry == m_listeners.end()) {
        return;
    }
    for (Listener* const listener : entry->second) {
        if (!isWithdrawn({id, listener})) {
            call(*listener);
        }
    }
}

// Registration

ContentRegistryImplementation::ExtensionInfo* ContentRegistryImplementation::findInfo(QvExtension const* extension)
{
    auto const entry = m_extensions.find(extension->getContentID().getRuntimeIDAsWords());
    return entry != m_extensions.end() && entry->second.extension == extension ? &entry->second : nullptr;
}

void ContentRegistryImplementation::_registerRawID(Words const& rawID, QvExtension* extension)
{
    auto const [first, last] = m_rawIDs.equal_range(rawID);
    for (auto entry = first; entry != last; ++entry) {
        if (entry->second == extension) {
            return;
        }
    }
    m_rawIDs.emplace(rawID, extension);
}

void ContentRegistryImplementation::_unregisterRawID(Words const& rawID, QvExtension* extension)
{
    auto const [first, last] = m_rawIDs.equal_range(rawID);
    for (auto entry = first; entry != last; ++entry) {
        if (entry->second == extension) {
            m_rawIDs.erase(entry);
            return;
        }
    }
}

bool ContentRegistryImplementation::registerExtension(QvExtension* extension)
{
    if (!extension) {
        return false;
    }
    std::lock_guard const lock(m_mutex);
    return _registerRecursive(extension);
}

bool ContentRegistryImplementation::_registerRecursive(QvExtension* extension)
{
    Words const id = extension->getContentID().getRuntimeIDAsWords();
    Words const rawID = extension->getContentID().getRawIDAsWords();
    auto const [entry, isNew] = m_extensions.try_emplace(id, ExtensionInfo{extension, rawID});
    bool isRegistered = true;
    if (isNew) {
        m_refused.erase(extension);
        _registerRawID(rawID, extension);
        _notifyListeners(id, [&](Listener& listener) { listener.onExtensionRegistered(extension); });
    } else if (QvExtension const* const holder = entry->second.extension; holder != extension) {
        Qv::LogDebug("QvContentRegistry::registerExtension: trying to register '%s', but the ID is already taken by "
                     "'%s'.\n",
            extension->getName().c_str(), holder->getName().c_str());
        m_refused.insert(extension);
        isRegistered = false;
    }
    QvObject const* const object = extension->toObject();
    for (std::size_t i = 0; object && i < object->getExtensionCount(); ++i) {
        isRegistered = _registerRecursive(object->getExtension(i)) && isRegistered;
    }
    return isRegistered;
}

void ContentRegistryImplementation::unregisterExtension(QvExtension* extension)
{
    if (!extension) {
        return;
    }
    std::lock_guard const lock(m_mutex);
    if (QvObject const* const owner = extension->getOwner()) {
        Qv::LogError("QvContentRegistry::unregisterExtension: Trying to unregister extension %s which still is a "
                     "children of %s.\n",
            extension->getName().c_str(), owner->getName().c_str());
    }
    _unregisterRecursive(extension);
}

void ContentRegistryImplementation::_unregisterRecursive(QvExtension* extension)
{
    if (!extension) {
        return;
    }
    if (QvObject const* const object = extension->toObject()) {
        for (std::size_t i = object->getExtensionCount(); i-- > 0;) {
            _unregisterRecursive(object->getExtension(i));
        }
    }
    m_ignores.erase(extension);
    m_refused.erase(extension);
    ExtensionInfo const* const info = findInfo(extension);
    if (!info) {
        return;
    }
    Words const id = extension->getContentID().getRuntimeIDAsWords();
    _unregisterRawID(info->rawID, extension);
    m_extensions.erase(id);
    _notifyListeners(id, [&](Listener& listener) { listener.onExtensionUnregistered(extension); });
}

bool ContentRegistryImplementation::updateExtensionId(QvExtension* extension, QvContentID const& previousID)
{
    if (!extension || previousID == extension->getContentID()) {
        return false;
    }
    std::lock_guard const lock(m_mutex);
    Words const id = extension->getContentID().getRuntimeIDAsWords();
    Words const previous = previousID.getRuntimeIDAsWords();
    auto const entry = m_extensions.find(previous);
    if (entry == m_extensions.end()) {
        return m_refused.contains(extension) && _registerRecursive(extension);
    }
    // The entry may be that of another extension, in whose place this one stands from now on.
    ExtensionInfo const former = entry->second;
    m_extensions.erase(entry);
    _unregisterRawID(former.rawID, former.extension);

    Words const rawID = extension->getContentID().getRawIDAsWords();
    auto const [current, isNew] = m_extensions.try_emplace(id, ExtensionInfo{extension, rawID});
    if (QvExtension const* const holder = current->second.extension; holder != extension) {
        Qv::LogDebug("QvContentRegistry::updateExtensionId: trying to update ID for extension %s, already registered "
                     "for %s.\n",
            extension->getName().c_str(), holder->getName().c_str());
        m_refused.insert(extension);
        return false;
    }
    _registerRawID(rawID, extension);

    DelayListeners const delay(*this);
    auto const tell = [&](Listener& listener) { listener.onExtensionIDChanged(extension, previousID); };
    _notifyListeners(id, tell);
    _notifyListeners(previous, tell);
    return isNew;
}

void ContentRegistryImplementation::replaceExtension(QvExtension* replaced, QvExtension* replacing)
{
    if (!replaced || !replacing || replaced == replacing) {
        return;
    }
    std::lock_guard const lock(m_mutex);
    Words const id = replaced->getContentID().getRuntimeIDAsWords();
    auto const entry = m_extensions.find(id);
    if (entry != m_extensions.end()) {
        entry->second.sharedReference.reset(); // It goes over to the other extension.
        _notifyListeners(id, [&](Listener& listener) { listener.onExtensionReplaced(replaced, replacing); });
    }
}

// Ignoring

std::int32_t ContentRegistryImplementation::countIgnores(QvExtension const* extension) const
{
    std::int32_t count = 0;
    for (; extension && !m_ignores.empty(); extension = extension->getOwner()) {
        auto const own = m_ignores.find(extension);
        count += own != m_ignores.end() ? own->second : 0;
    }
    return count;
}

void ContentRegistryImplementation::ignoreExtension(QvExtension* extension, std::int32_t change)
{
    if (!extension) {
        return;
    }
    std::lock_guard const lock(m_mutex);
    if ((m_ignores[extension] += change) == 0) {
        m_ignores.erase(extension);
    }
    _ignoreImplementation(extension, change);
}

void ContentRegistryImplementation::updateOwner(QvExtension* extension, QvObject const* formerOwner)
{
    std::lock_guard const lock(m_mutex);
    std::int32_t const change = countIgnores(extension->getOwner()) - countIgnores(formerOwner);
    if (change != 0) {
        _ignoreImplementation(extension, change);
    }
}

/// Tells of the extension, and of all that is below it, what a change of their counts has made of them.
void ContentRegistryImplementation::_ignoreImplementation(QvExtension* extension, std::int32_t change)
{
    std::int32_t const count = countIgnores(extension);
    bool const ignored = count > 0;
    QvObject const* const object = extension->toObject();
    auto const children = object ? holdChildren(*object) : std::vector<Qv::QvSmartPtr<QvExtension>>();
    if (ignored != (count - change > 0) && findInfo(extension)) {
        _notifyListeners(extension->getContentID().getRuntimeIDAsWords(),
            [&](Listener& listener) { listener.onIgnoreChanged(extension, ignored); });
    }
    for (auto const& child : children) {
        _ignoreImplementation(child.get(), change);
    }
}

bool ContentRegistryImplementation::isIgnored(QvExtension* extension)
{
    if (!extension) {
        return false;
    }
    std::lock_guard const lock(m_mutex);
    return countIgnores(extension) > 0 && findInfo(extension);
}

// Lookups

QvExtension* ContentRegistryImplementation::getExtension(QvContentID const& id)
{
    std::lock_guard const lock(m_mutex);
    auto const entry = m_extensions.find(id.getRuntimeIDAsWords());
    return entry == m_extensions.end() ? nullptr : entry->second.extension;
}

std::shared_ptr<QvContentReference> ContentRegistryImplementation::getSharedReference(QvExtension& extension)
{
    std::lock_guard const lock(m_mutex);
    ExtensionInfo* const info = findInfo(&extension);
    if (auto const shared = info ? info->sharedReference.lock() : nullptr) {
        return shared;
    }
    // Not made in one block with its counts, which stay here as long as the extension.
    std::shared_ptr<QvContentReference> const reference(new QvContentReference);
    reference->enableStrongReference(true);
    *reference = extension.getContentID();
    if (info) {
        info->sharedReference = reference;
    }
    return reference;
}

std::shared_ptr<QvContentReference> getSharedReference(QvExtension& extension)
{
    return ContentRegistryImplementation::instance().getSharedReference(extension);
}

std::vector<QvExtension*> ContentRegistryImplementation::getExtensionsFromRawID(Words const& rawID)
{
    std::lock_guard const lock(m_mutex);
    std::vector<QvExtension*> extensions;
    auto const [first, last] = m_rawIDs.equal_range(rawID);
    for (auto entry = first; entry != last; ++entry) {
        extensions.push_back(entry->second);
    }
    return extensions;
}

} // namespace QvSim
