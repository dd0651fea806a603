#pragma once

#include "QvPlatform/Mutex.h"
#include "extensions/QvExtensionHashMap.h"
#include "objects/QvContentRegistry.h"

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <unordered_map>
#include <unordered_set>

namespace QvSim {

class QvContentReference;

/// The one instance behind QvContentRegistry, which tells what its operations do. Made on first use and never
/// destroyed: extensions in static variables leave it while the process ends.
///
/// Every public operation holds the lock from start to end, calls of listeners included. So only the thread that
/// notifies can ask for changes of the listeners meanwhile; they wait until the outermost notification has ended.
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
    void addListener(Listener* listener, QvContentID const& id);
    void removeListener(Listener* listener, QvContentID const& id);
    /// See SharedReference.h.
    std::shared_ptr<QvContentReference> getSharedReference(QvExtension& extension);
    std::unique_lock<QvPlatform::Mutex> lock() { return std::unique_lock(m_mutex); }

private:
    struct ExtensionInfo
    {
        QvExtension* extension;
        Words rawID;
        std::weak_ptr<QvContentReference> sharedReference = {};
    };

    /// A listener and the id to which it listens.
    struct Registration
    {
        Words id;
        Listener* listener;

        bool operator==(Registration const&) const = default;
    };

    struct RuntimeIDHasher
    {
        std::size_t operator()(Words const& id) const noexcept { return id.second; }
    };

    struct RegistrationHasher
    {
        std::size_t operator()(Registration const& registration) const noexcept
        {
            return registration.id.second ^ std::hash<Listener*>()(registration.listener);
        }
    };

    /// Has changes of the listeners wait as long as it lives, and the outermost one make them.
    class DelayListeners;

    bool _registerRecursive(QvExtension* extension);
    void _unregisterRecursive(QvExtension* extension);
    void _ignoreImplementation(QvExtension* extension, std::int32_t change);
    void _beginDelayListeners();
    void _endDelayListeners();
    void _registerRawID(Words const& rawID, QvExtension* extension);
    void _unregisterRawID(Words const& rawID, QvExtension* extension);

    template <class Call>
    void _notifyListeners(Words id, Call call);
    void changeListener(Listener* listener, QvContentID const& id, bool add);
    void applyChange(Registration const& registration, bool add);
    bool isWithdrawn(Registration const& registration) const;
    ExtensionInfo* findInfo(QvExtension const* extension);
    std::int32_t countIgnores(QvExtension const* extension) const;

    QvPlatform::Mutex m_mutex;
    std::unordered_map<Words, std::unordered_set<Listener*>, RuntimeIDHasher> m_listeners;
    std::uint32_t m_delayDepth = 0;
    /// What becomes of a registration when the notifications have ended: true when it stands, false when it goes.
    std::unordered_map<Registration, bool, RegistrationHasher> m_delayed;
    std::unordered_map<Words, ExtensionInfo, RuntimeIDHasher> m_extensions;
    std::unordered_multimap<Words, QvExtension*, ExtensionHashHasher> m_rawIDs;
    /// Extensions whose id another one has. They come in with their next id.
    std::unordered_set<QvExtension const*> m_refused;
    /// How often each extension was ignored itself. So whatever comes into an ignored object, or leaves it, is counted
    /// right.
    std::unordered_map<QvExtension const*, std::int32_t> m_ignores;
};

} // namespace QvSim
