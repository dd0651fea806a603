/*
 * Maps runtime ids to the extensions that hold them and tells listeners when the holder of an
 * awaited id comes, leaves, changes its id, is replaced or is ignored. One mutex guards the
 * tables; methods change them under the lock, release it, and then call listeners through
 * _notifyListeners(). Registering and unregistering walk the whole tree below an extension. Beside
 * the main table stand others for raw ids, refused extensions, ignore counts and moved content,
 * and each main entry knows weakly of one shared reference to its extension.
 */
#include "ContentRegistryImplementation.h"

#include "Qv/HoldIfOwned.h"
#include "QvData/WholeWork.h"
#include "QvPlatform/Log.h"
#include "objects/ContentRegistryLock.h"
#include "objects/ExtensionTree.h"
#include "objects/QvContentReference.h"
#include "objects/QvObject.h"
#include "objects/SharedReference.h"

namespace QvSim {

// The registry is created at the first call and never deleted, so objects destroyed late at
// program end can still unregister.
ContentRegistryImplementation& ContentRegistryImplementation::instance()
{
    static auto& registry = *new ContentRegistryImplementation;
    return registry;
}

ContentRegistryImplementation::ContentRegistryImplementation()
{
    // Most searches are for ids that are not there. In sparse tables they end without a look at other entries, each of
    // which lies elsewhere in memory.
    constexpr float kSparse = 0.25F;
    // With 0.25 a table has at least four buckets for each entry, for instance 400 or more for 100
    // entries.
    m_listeners.max_load_factor(kSparse);
    m_extensions.max_load_factor(kSparse);
    m_rawIDs.max_load_factor(kSparse);
}

ContentRegistryLock::ContentRegistryLock()
    : m_lock(ContentRegistryImplementation::instance().lock())
{
}

// Listeners

void ContentRegistryImplementation::addListener(Listener* listener, QvContentID const& id)
{
    // A null id stands for no content, so nothing is stored for it, and removeListener() has
    // nothing to undo.
    if (!id.isNull()) {
        std::lock_guard const lock(m_mutex);
        m_listeners[id.getRuntimeIDAsWords()].insert(listener);
    }
}

void ContentRegistryImplementation::removeListener(Listener* listener, QvContentID const& id)
{
    if (id.isNull()) {
        return;
    }
    std::unique_lock lock(m_mutex);
    // Wait first: a call on another thread may add the listener again.
    waitForOthers(lock, listener);
    auto const entry = m_listeners.find(id.getRuntimeIDAsWords());
    // The entry goes with its last listener. Empty entries would otherwise pile up and fill the
    // sparse table.
    if (entry != m_listeners.end() && entry->second.erase(listener) && entry->second.empty()) {
        m_listeners.erase(entry);
    }
}

// Gives the key under which listeners for a raw id are found. It is a hash of the raw id, because
// the raw id itself as a key would reach those who wait for an extension with that runtime id.
ContentRegistryImplementation::Words ContentRegistryImplementation::awaitedByRawID(Words const& rawID)
{
    auto const [first, second] = QvContentID::Identifier::hash(&rawID, sizeof rawID);
    return {first, second};
}

// Reads the table without locking, so the caller must hold the mutex.
bool ContentRegistryImplementation::isListening(Listener* listener, Words const& id) const
{
    auto const entry = m_listeners.find(id);
    return entry != m_listeners.end() && entry->second.contains(listener);
}

// Returns a copy, so that _notifyListeners() can go through it while the mutex is open and
// listeners come and go.
std::vector<QvContentRegistry::Listener*> ContentRegistryImplementation::getListeners(Words const& id) const
{
    std::lock_guard const lock(m_mutex);
    auto const entry = m_listeners.find(id);
    return entry == m_listeners.end() ? std::vector<Listener*>()
                                      : std::vector<Listener*>(entry->second.begin(), entry->second.end());
}

// Call this with the mutex released: it locks for each listener in turn. A listener added during
// the round is not in the copied list and is not called in this round.
template <class Call>
void ContentRegistryImplementation::_notifyListeners(Words id, Call const& notify)
{
    // All references follow their content, also when an observer of one of them fails.
    QvData::WholeWork const work;
    for (Listener* const listener : getListeners(id)) {
        std::unique_lock lock(m_mutex);
        waitForOthers(lock, listener);
        // The list is a copy, and an earlier listener or another thread may have removed this one
        // since. It is called only if it still waits for the id.
        if (isListening(listener, id)) {
            call(lock, listener, [&] { QvData::WholeWork::callObserver([&] { notify(*listener); }); });
        }
    }
}

// Registration

ContentRegistryImplementation::ExtensionInfo* ContentRegistryImplementation::findInfo(QvExtension const* extension)
{
    auto const entry = m_extensions.find(extension->getContentID().getRuntimeIDAsWords());
    // An entry with the same id is not enough. A refused extension shares its id with the holder
    // and must not pass for registered. The caller holds the mutex.
    return entry != m_extensions.end() && entry->second.extension == extension ? &entry->second : nullptr;
}

// Several extensions may share a raw id, but each pair is stored once. updateExtensionId() can
// come here for an extension that already holds its new id, and a second pair would outlive the
// single removal in _unregisterRawID().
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

// Removes the one pair of this extension; others with the same raw id stay. The loop must end
// after the erasure, which invalidates the iterator.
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

// The answer is true only if the extension and everything below it are registered. After a false,
// part of the tree may still be registered.
bool ContentRegistryImplementation::registerExtension(QvExtension* extension)
{
    return extension && _registerRecursive(extension);
}

bool ContentRegistryImplementation::_registerRecursive(QvExtension* extension)
{
    // Listeners run during the registration and may drop the last other reference to the
    // extension.
    auto const held = Qv::holdIfOwned(extension);
    bool isRegistered = enter(extension);
    QvObject const* const object = extension->toObject();
    // The number of children is read again in each round, since listeners may change it.
    for (std::size_t i = 0; object && i < object->getExtensionCount(); ++i) {
        // The call stands left of the && so that the remaining children are registered even after
        // one has failed.
        isRegistered = _registerRecursive(object->getExtension(i)) && isRegistered;
    }
    return isRegistered;
}

// There are three outcomes: a free id is taken and listeners are told; an id already held by this
// same extension gives true without a call; an id held by another gives false and leaves the
// holder in place.
bool ContentRegistryImplementation::enter(QvExtension* extension)
{
    Words const id = extension->getContentID().getRuntimeIDAsWords();
    Words const rawID = extension->getContentID().getRawIDAsWords();
    std::unique_lock lock(m_mutex);
    auto const [entry, isNew] = m_extensions.try_emplace(id, ExtensionInfo{extension, rawID});
    if (isNew) {
        m_refused.erase(extension);
        _registerRawID(rawID, extension);
        lock.unlock();
        auto const tell = [&](Listener& listener) { listener.onExtensionRegistered(extension); };
        _notifyListeners(id, tell);
        // Those who wait for the raw id are told as well. If it equals the runtime id, this second
        // round is left out.
        if (rawID != id) {
            _notifyListeners(awaitedByRawID(rawID), tell);
        }
        return true;
    }
    QvExtension const* const holder = entry->second.extension;
    if (holder == extension) {
        return true;
    }
    // Remembered so that updateExtensionId() can register the extension once it has another id.
    m_refused.insert(extension);
    // The name is copied under the lock, because the holder may leave and be destroyed once the
    // mutex is open.
    std::string const holderName = holder->getName();
    lock.unlock();
    Qv::LogDebug("QvContentRegistry::registerExtension: trying to register '%s', but the ID is already taken by "
                 "'%s'.\n",
        extension->getName().c_str(), holderName.c_str());
    return false;
}

void ContentRegistryImplementation::unregisterExtension(QvExtension* extension)
{
    if (!extension) {
        return;
    }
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
    auto const held = Qv::holdIfOwned(extension);
    if (QvObject const* const object = extension->toObject()) {
        // Children leave before their owner and from last to first, the reverse of registration.
        // With three children i takes the values 2, 1 and 0; with none the loop ends at once,
        // before the unsigned index could wrap.
        for (std::size_t i = object->getExtensionCount(); i-- > 0;) {
            _unregisterRecursive(object->getExtension(i));
        }
    }
    // A refused extension leaves silently: the id belongs to another one, whose listeners must not
    // hear of an end.
    if (leave(extension)) {
        _notifyListeners(extension->getContentID().getRuntimeIDAsWords(),
            [&](Listener& listener) { listener.onExtensionUnregistered(extension); });
    }
}

bool ContentRegistryImplementation::leave(QvExtension* extension)
{
    // Declared before the lock and therefore destroyed after it, so the reference ends with the
    // mutex open.
    std::shared_ptr<QvContentReference> heldUntilUnlocked;
    std::lock_guard const lock(m_mutex);
    m_ignores.erase(extension);
    m_refused.erase(extension);
    ExtensionInfo const* const info = findInfo(extension);
    if (info) {
        heldUntilUnlocked = connectSharedReference(*info);
        _unregisterRawID(info->rawID, extension);
        m_extensions.erase(extension->getContentID().getRuntimeIDAsWords());
    }
    // The entry is erased by now, so the pointer may only be tested for null.
    return info;
}

bool ContentRegistryImplementation::updateExtensionId(QvExtension* extension, QvContentID const& previousID)
{
    // The raw id may change alone: a preset from a copied file gets its runtime id as the raw one.
    if (!extension || (previousID == extension->getContentID() && previousID.isRawIDSame(extension->getContentID()))) {
        return false;
    }
    Words const id = extension->getContentID().getRuntimeIDAsWords();
    Words const previous = previousID.getRuntimeIDAsWords();
    std::shared_ptr<QvContentReference> heldUntilUnlocked;
    std::unique_lock lock(m_mutex);
    auto const entry = m_extensions.find(previous);
    // Example: X was refused because Y held id A, and Y has left since. When X changes from A to
    // B, there is no entry for A, but X is among the refused and is now registered under B with
    // its children. An extension that was never refused stays unregistered.
    if (entry == m_extensions.end()) {
        bool const wasRefused = m_refused.contains(extension);
        lock.unlock();
        return wasRefused && _registerRecursive(extension);
    }
    // The entry may belong to another extension (see QvObject::Pool::removeOutdatedChildren()). This extension replaces
    // it, and the other one is no longer registered.
    ExtensionInfo const former = entry->second;
    heldUntilUnlocked = connectSharedReference(former);
    m_extensions.erase(entry);
    _unregisterRawID(former.rawID, former.extension);

    Words const rawID = extension->getContentID().getRawIDAsWords();
    auto const [current, isNew] = m_extensions.try_emplace(id, ExtensionInfo{extension, rawID});
    // If the new id is taken, the former entry is already gone. The extension then has no entry
    // and waits among the refused.
    if (QvExtension const* const holder = current->second.extension; holder != extension) {
        m_refused.insert(extension);
        std::string const holderName = holder->getName();
        lock.unlock();
        Qv::LogDebug("QvContentRegistry::updateExtensionId: trying to update ID for extension %s, already registered "
                     "for %s.\n",
            extension->getName().c_str(), holderName.c_str());
        return false;
    }
    _registerRawID(rawID, extension);
    lock.unlock();

    auto const held = Qv::holdIfOwned(extension);
    auto const tell = [&](Listener& listener) { listener.onExtensionIDChanged(extension, previousID); };
    // Up to three groups hear of the change: those who wait for the new id, for the former one and
    // for the raw id. If only the raw id has changed, previous equals id and the second round is
    // left out.
    _notifyListeners(id, tell);
    if (previous != id) {
        _notifyListeners(previous, tell);
    }
    if (rawID != id) {
        _notifyListeners(awaitedByRawID(rawID), tell);
    }
    // False if the extension already held an entry under the new id; its listeners were told all
    // the same.
    return isNew;
}

// Leaves the table entry with the replaced extension and only tells the listeners. Registering the
// new extension and unregistering the old one is up to the callers.
void ContentRegistryImplementation::replaceExtension(QvExtension* replaced, QvExtension* replacing)
{
    if (!replaced || !replacing || replaced == replacing) {
        return;
    }
    Words const id = replaced->getContentID().getRuntimeIDAsWords();
    std::shared_ptr<QvContentReference> heldUntilUnlocked;
    {
        std::lock_guard const lock(m_mutex);
        auto const entry = m_extensions.find(id);
        if (entry == m_extensions.end()) {
            return;
        }
        heldUntilUnlocked = connectSharedReference(entry->second);
        // Without the reset, a later getSharedReference() for the replaced extension would return
        // a reference that now points elsewhere.
        entry->second.sharedReference.reset(); // The reference follows the replacing extension.
    }
    _notifyListeners(id, [&](Listener& listener) { listener.onExtensionReplaced(replaced, replacing); });
}

// Ignoring

std::int32_t ContentRegistryImplementation::countIgnores(QvExtension const* extension) const
{
    std::int32_t count = 0;
    // Adds the counts of the extension and all its owners: 1 of its own and 2 on its owner make 3.
    // An empty table ends the walk before it starts. The caller holds the mutex.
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
    {
        std::lock_guard const lock(m_mutex);
        // A new entry starts at zero, so a change of 1 makes it 1 and a later -1 removes it.
        // Removing it keeps the table empty in the usual case, which countIgnores() relies on for
        // its early end.
        if ((m_ignores[extension] += change) == 0) {
            m_ignores.erase(extension);
        }
    }
    _ignoreImplementation(extension, change);
}

// Call this after the extension has its new owner. Moving from an owner with a total of 0 to one
// with 1 gives a change of 1 for the whole subtree; equal totals need no notice. A null owner
// counts as 0.
void ContentRegistryImplementation::updateOwner(QvExtension* extension, QvObject const* formerOwner)
{
    std::unique_lock lock(m_mutex);
    std::int32_t const change = countIgnores(extension->getOwner()) - countIgnores(formerOwner);
    lock.unlock();
    if (change != 0) {
        _ignoreImplementation(extension, change);
    }
}

/// Tells the listeners of the extension, and of each one below it, that is ignored or no longer ignored after the
/// counts have changed by `change`.
void ContentRegistryImplementation::_ignoreImplementation(QvExtension* extension, std::int32_t change)
{
    QvObject const* const object = extension->toObject();
    // The children are held before any listener runs, since a listener may alter the tree.
    auto const children = object ? holdChildren(*object) : std::vector<Qv::QvSmartPtr<QvExtension>>();
    std::unique_lock lock(m_mutex);
    std::int32_t const count = countIgnores(extension);
    bool const ignored = count > 0;
    // Only a step between zero and above is news. A count of 1 after a change of 1 was 0 before,
    // so listeners are told; a count of 2 after the same change was 1 before, so they are not.
    bool const isNews = ignored != (count - change > 0) && findInfo(extension);
    lock.unlock();
    if (isNews) {
        _notifyListeners(extension->getContentID().getRuntimeIDAsWords(),
            [&](Listener& listener) { listener.onIgnoreChanged(extension, ignored); });
    }
    // The same change applies to each child, because its total includes the counts of its owners.
    for (auto const& child : children) {
        _ignoreImplementation(child.get(), change);
    }
}

// An extension without an entry is not reported as ignored, even if it or an owner has a count.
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

// Moved content

void ContentRegistryImplementation::noteMove(QvContentID const& former, QvContentID const& present)
{
    std::lock_guard const lock(m_mutex);
    // Ids of the same content share a number. With the counter at 0, a move from A to B gives both
    // 0 and raises the counter to 1; a move from B to C then finds B and gives C the same 0.
    auto const [entry, isNew] = m_movedIDs.try_emplace(former.getRuntimeIDAsWords(), m_movedContentCount);
    m_movedContentCount += isNew;
    std::size_t const content = entry->second;
    m_movedIDs.insert_or_assign(present.getRuntimeIDAsWords(), content);
}

// Parts the id from the others of its content by a fresh number. If A, B and C have 0 and the
// counter is 1, A gets 1 and the counter becomes 2. The id still counts as moved content; an
// unknown id is left alone.
void ContentRegistryImplementation::noteSuccessor(QvContentID const& former)
{
    std::lock_guard const lock(m_mutex);
    auto const entry = m_movedIDs.find(former.getRuntimeIDAsWords());
    if (entry != m_movedIDs.end()) {
        entry->second = m_movedContentCount++;
    }
}

bool ContentRegistryImplementation::isOfMovedContent(QvContentID const& id) const
{
    std::lock_guard const lock(m_mutex);
    return m_movedIDs.contains(id.getRuntimeIDAsWords());
}

// Ids that were never noted are not the same content, not even an id compared with itself.
bool ContentRegistryImplementation::isSameMovedContent(QvContentID const& one, QvContentID const& other) const
{
    std::lock_guard const lock(m_mutex);
    auto const first = m_movedIDs.find(one.getRuntimeIDAsWords());
    auto const second = m_movedIDs.find(other.getRuntimeIDAsWords());
    return first != m_movedIDs.end() && second != m_movedIDs.end() && first->second == second->second;
}

void ContentRegistryImplementation::noteRawIDs(Words const& one, Words const& other)
{
    std::lock_guard const lock(m_mutex);
    // Stored in both directions, so either id finds the other. A later note for the same id
    // overwrites its partner.
    m_otherRawIDs.insert_or_assign(one, other);
    m_otherRawIDs.insert_or_assign(other, one);
}

// Without a noted partner the given id comes back, so callers need no separate test.
ContentRegistryImplementation::Words ContentRegistryImplementation::getOtherRawID(Words const& rawID) const
{
    std::lock_guard const lock(m_mutex);
    auto const other = m_otherRawIDs.find(rawID);
    return other == m_otherRawIDs.end() ? rawID : other->second;
}

// Shared references

/// Before the extension leaves, gets another id or is replaced: lets its shared reference hear of that. The caller
/// drops the answer when the lock is open, because the end of a reference waits for calls to it.
std::shared_ptr<QvContentReference> ContentRegistryImplementation::connectSharedReference(ExtensionInfo const& info)
{
    // Null if nobody holds the reference any more; then there is nothing to connect.
    auto reference = info.sharedReference.lock();
    if (reference) {
        reference->_connectToRegistry();
    }
    return reference;
}

// The entry keeps only a weak pointer, so callers share one reference while any of them holds it,
// and the next call after that makes a new one.
std::shared_ptr<QvContentReference> ContentRegistryImplementation::getSharedReference(QvExtension& extension)
{
    std::lock_guard const lock(m_mutex);
    ExtensionInfo* const info = findInfo(&extension);
    if (!info) { // Not registered: the reference waits for that.
        // This reference is stored nowhere, so each call for an unregistered extension makes its
        // own.
        auto waiting = std::make_shared<QvContentReference>();
        waiting->enableStrongReference(true);
        *waiting = extension.getContentID();
        return waiting;
    }
    auto reference = info->sharedReference.lock();
    if (!reference) {
        // It starts unconnected. Every method that erases or replaces the entry must therefore
        // call connectSharedReference() first, or the reference would miss the change.
        info->sharedReference = reference = QvContentReference::_makeUnconnected(extension);
    }
    return reference;
}

std::shared_ptr<QvContentReference> getSharedReference(QvExtension& extension)
{
    return ContentRegistryImplementation::instance().getSharedReference(extension);
}

// The pointers do not keep the extensions alive. Use holdExtensionsFromRawID() where one may be
// destroyed meanwhile.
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

std::vector<Qv::QvSmartPtr<QvExtension>> ContentRegistryImplementation::holdExtensionsFromRawID(Words const& rawID)
{
    std::vector<Qv::QvSmartPtr<QvExtension>> extensions;
    std::lock_guard const lock(m_mutex); // An extension leaves the registry before its memory goes.
    auto const [first, last] = m_rawIDs.equal_range(rawID);
    for (auto entry = first; entry != last; ++entry) {
        // Extensions that cannot be held are left out, so the result may be shorter than that of
        // getExtensionsFromRawID().
        if (auto held = Qv::holdIfOwned(entry->second)) {
            extensions.push_back(std::move(held));
        }
    }
    return extensions;
}

} // namespace QvSim
