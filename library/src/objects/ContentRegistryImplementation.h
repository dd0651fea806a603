#pragma once

#include "Qv/CallsUnderWay.h"
#include "Qv/QvSmartPtr.h"
#include "QvPlatform/Mutex.h"
#include "extensions/QvExtensionHashMap.h"
#include "objects/QvContentRegistry.h"

#include <cstddef>
#include <cstdint>
#include <memory>
#include <mutex>
#include <set>
#include <unordered_map>
#include <unordered_set>

namespace QvSim {

class QvContentReference;

/// The one instance behind QvContentRegistry, which tells what its operations do. Made on first use and never
/// destroyed: extensions in static variables leave it while the process ends.
///
/// The lock guards the tables here and what the content references know. It is open while a listener or a callback
/// runs.
class ContentRegistryImplementation
{
public:
    using Listener = QvContentRegistry::Listener;
    /// The two words of a runtime id or a raw id. As a key it saves copies of content ids, which carry their ancestors.
    using Words = std::pair<std::uint64_t, std::uint64_t>;

    static ContentRegistryImplementation& instance();

    bool registerExtension(QvExtension* extension);
    void unregisterExtension(QvExtension* extension);
    bool updateExtensionId(QvExtension* extension, QvContentID const& previousID);
    void replaceExtension(QvExtension* replaced, QvExtension* replacing);
    /// Adds to the count of the extension, which covers all that is below it.
    void ignoreExtension(QvExtension* extension, std::int32_t change);
    void updateOwner(QvExtension* extension, QvObject const* formerOwner);
    bool isIgnored(QvExtension* extension);
    QvExtension* getExtension(QvContentID const& id);
    std::vector<QvExtension*> getExtensionsFromRawID(Words const& rawID);
    /// Those that have an owner and are not dying, also when other threads drop them meanwhile.
    std::vector<Qv::QvSmartPtr<QvExtension>> holdExtensionsFromRawID(Words const& rawID);
    void addListener(Listener* listener, QvContentID const& id);
    void removeListener(Listener* listener, QvContentID const& id);
    /// No content has this id. Listeners to it are told of all that gets the raw id together with another runtime id.
    static Words awaitedByRawID(Words const& rawID);
    /// Content has left its document: for those who look for it, the two ids mean the same from now on.
    void noteMove(QvContentID const& former, QvContentID const& present);
    /// Other content is about to get an id that moved content had: from then on that is no longer found by it.
    void noteSuccessor(QvContentID const& former);
    /// True for both ids of each move.
    bool isOfMovedContent(QvContentID const& id) const;
    /// True when the same content had both ids, one after the other.
    bool isSameMovedContent(QvContentID const& one, QvContentID const& other) const;
    /// The same content has one of the raw ids now, and had the other one before or gets it later.
    void noteRawIDs(Words const& one, Words const& other);
    /// See QvContentRegistry.
    Words getOtherRawID(Words const& rawID) const;
    /// See SharedReference.h.
    std::shared_ptr<QvContentReference> getSharedReference(QvExtension& extension);
    std::unique_lock<QvPlatform::Mutex> lock() { return std::unique_lock(m_mutex); }

    /// Returns when no other thread tells the listener of anything, and lets none do so while the lock is held.
    void waitForOthers(std::unique_lock<QvPlatform::Mutex>& lock, Listener const* listener)
    {
        m_calls.waitForOthers(lock, listener);
    }

    /// Calls the function with the lock open. Others that want to tell the listener of something wait for its end.
    template <class Function>
    void call(std::unique_lock<QvPlatform::Mutex>& lock, Listener const* listener, Function const& function)
    {
        m_calls.call(lock, listener, function);
    }

private:
    struct ExtensionInfo
    {
        QvExtension* extension;
        Words rawID;
        /// No listener before connectSharedReference(): key frames refer to all content, and most of it never changes.
        std::weak_ptr<QvContentReference> sharedReference = {};
    };

    struct RuntimeIDHasher
    {
        std::size_t operator()(Words const& id) const noexcept { return id.second; }
    };

    ContentRegistryImplementation();

    bool _registerRecursive(QvExtension* extension);
    /// False when another extension has the id.
    bool enter(QvExtension* extension);
    /// False when the extension was not registered.
    bool leave(QvExtension* extension);
    void _unregisterRecursive(QvExtension* extension);
    void _ignoreImplementation(QvExtension* extension, std::int32_t change);
    void _registerRawID(Words const& rawID, QvExtension* extension);
    void _unregisterRawID(Words const& rawID, QvExtension* extension);

    /// One thread at a time calls a listener. Listeners that are removed meanwhile are not called any more.
    template <class Call>
    void _notifyListeners(Words id, Call const& notify);
    std::vector<Listener*> getListeners(Words const& id) const;
    bool isListening(Listener* listener, Words const& id) const;
    ExtensionInfo* findInfo(QvExtension const* extension);
    static std::shared_ptr<QvContentReference> connectSharedReference(ExtensionInfo const& info);
    std::int32_t countIgnores(QvExtension const* extension) const;

    mutable QvPlatform::Mutex m_mutex;
    /// Most ids have one listener, for which a hash table would take more memory. Some have thousands.
    std::unordered_map<Words, std::set<Listener*>, RuntimeIDHasher> m_listeners;
    Qv::CallsUnderWay<Listener> m_calls;
    std::unordered_map<Words, ExtensionInfo, RuntimeIDHasher> m_extensions;
    std::unordered_multimap<Words, QvExtension*, ExtensionHashHasher> m_rawIDs;
    /// Extensions that were refused because another one has their id. They are registered when they get another id.
    std::unordered_set<QvExtension const*> m_refused;
    /// Each id that moved content has had, with the number of that content.
    std::unordered_map<Words, std::size_t, RuntimeIDHasher> m_movedIDs;
    std::size_t m_movedContentCount = 0;
    std::unordered_map<Words, Words, ExtensionHashHasher> m_otherRawIDs;
    /// How often each extension was ignored itself; countIgnores() adds the counts of the objects above it.
    std::unordered_map<QvExtension const*, std::int32_t> m_ignores;
};

} // namespace QvSim
