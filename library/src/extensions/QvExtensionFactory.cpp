#include "extensions/QvExtensionFactory.h"

#include "PluginTable.h"
#include "Qv/LivePointer.h"
#include "Qv/QvEnumTable.h"
#include "Qv/YieldingLock.h"
#include "QvPlatform/Log.h"
#include "QvPlatform/Mutex.h"
#include "QvPlatform/QvPluginManager.h"
#include "extensions/CallPlugin.h"
#include "extensions/QvExtension.h"
#include "monitoring/QvProfiler.h"

#include <algorithm>
#include <map>
#include <mutex>
#include <optional>
#include <vector>

namespace QvSim {
namespace {

struct Registration
{
    QvFactoryKey key;
    QvExtensionFactory::eType kind;
    std::type_info const* typeInfo;
    QvExtensionFactory::CreateFunction create;
    QvExtensionFactory::InitFunction init;
};

/// The registered types, by category, type and uuid.
struct Registry
{
    /// Held while a type's function runs, so that one runs at a time and its type stays registered. While the function
    /// waits for a call that another thread makes, that call may make content. A thread that loads a plug-in registers
    /// types without this lock: the function may be waiting for that very plug-in. Taken before `mutex`.
    QvPlatform::Mutex callMutex;
    /// Guards the registrations. No foreign code runs under it.
    QvPlatform::Mutex mutex;
    std::vector<Registration> registrations;

    /// Null when there is none. The caller holds the mutex.
    template <class Condition>
    Registration const* find(Condition condition) const
    {
        auto const found = std::find_if(registrations.begin(), registrations.end(), condition);
        return found != registrations.end() ? &*found : nullptr;
    }

    template <class Condition>
    std::optional<Registration> findCopy(Condition condition)
    {
        std::lock_guard const lock(mutex);
        Registration const* const found = find(condition);
        return found ? std::optional(*found) : std::nullopt;
    }
};

Registry& registry()
{
    static auto& theRegistry = *new Registry;
    return theRegistry;
}

auto hasUuid(QvUuid const& uuid)
{
    return [&uuid](Registration const& registration) { return registration.key.uuid == uuid; };
}

auto hasNames(QvFactoryKey const& key)
{
    return [&key](Registration const& registration) {
        return registration.key.category == key.category && registration.key.type == key.type;
    };
}

/// The extensions that the factory made, by the uuid of their type and in the order of their creation. Takes no
/// references: one may be the last by the time it is dropped, and the extension would end on the wrong thread.
///
/// Where both mutexes are held, the registry's is taken first.
class Instances
{
public:
    void add(QvUuid const& uuid, QvExtension* extension)
    {
        std::lock_guard const lock(m_mutex);
        List& list = m_lists[uuid];
        if (!isKnown(list, extension)) {
            if (list.entries.size() >= list.nextPurge) {
                dropDead(list);
            }
            list.entries.emplace_back(extension);
        }
    }

    Qv::QvArray<QvExtension*> get(QvUuid const& uuid)
    {
        Qv::QvArray<QvExtension*> extensions;
        std::lock_guard const lock(m_mutex);
        if (auto const found = m_lists.find(uuid); found != m_lists.end()) {
            dropDead(found->second);
            for (Entry const& entry : found->second.entries) {
                extensions.push_back(entry.getAddress());
            }
        }
        return extensions;
    }

private:
    using Entry = Qv::LivePointer<QvExtension>;

    struct List
    {
        std::vector<Entry> entries;
        /// Content of many thousand extensions is made one by one: dead entries are looked for when the list has
        /// doubled.
        std::size_t nextPurge = 16;
    };

    /// True for an extension that its type's function has returned before. Such an extension has other owners, so that
    /// a new one needs no search.
    static bool isKnown(List const& list, QvExtension const* extension)
    {
        return extension->_getRefCountData()->getRefCount() > 1 &&
               std::ranges::find(list.entries, extension, &Entry::get) != list.entries.end();
    }

    static void dropDead(List& list)
    {
        std::erase_if(list.entries, [](Entry const& entry) { return !entry.get(); });
        list.nextPurge = std::max<std::size_t>(16, 2 * list.entries.size());
    }

    QvPlatform::Mutex m_mutex;
    std::map<QvUuid, List> m_lists;
};

Instances& instances()
{
    static auto& theInstances = *new Instances;
    return theInstances;
}

template <class Condition>
QvExtension* createBy(Condition condition, QvFactoryKey* registeredKey)
{
    Qv::YieldingLock const lock(registry().callMutex);
    auto const registration = registry().findCopy(condition);
    if (!registration) {
        return nullptr;
    }
    *registeredKey = registration->key;
    return registration->create(registration->key);
}

template <class Condition>
bool initializeBy(Condition condition, QvExtension* extension)
{
    Qv::YieldingLock const lock(registry().callMutex);
    auto const registration = registry().findCopy(condition);
    if (registration) {
        registration->init(extension, registration->key);
    }
    return registration.has_value();
}

void loadPlugin(QvFactoryKey const& key)
{
    // The name may come from outside: the plug-in manager takes plain names only.
    std::string const name = findPluginName(key);
    if (!name.empty()) {
        QvPluginSystem::QvPluginManager::instance().load(name);
    }
}

QvExtension* createFromDerivedUuid(QvFactoryKey const& key, QvFactoryKey* registeredKey)
{
    QvFactoryKey derived = key;
    derived.uuid = deriveKeyUuid(key.category, key.type);
    if (QvExtension* const extension = QvExtensionFactory::_create(derived, registeredKey)) {
        return extension;
    }
    derived.uuid = deriveModuleKeyUuid(key.category, key.type);
    return QvExtensionFactory::_create(derived, registeredKey);
}

/// The extension has no owner yet; null when no plug-in provides the type.
QvExtension* make(QvFactoryKey const& key, QvFactoryKey* registeredKey)
{
    QvExtension* extension = key.uuid.isNull() ? nullptr : QvExtensionFactory::_create(key, registeredKey);
    if (!extension) {
        loadPlugin(key);
        extension = key.uuid.isNull() ? createFromDerivedUuid(key, registeredKey)
                                      : QvExtensionFactory::_create(key, registeredKey);
    }
    if (!extension && !key.category.empty() && !key.type.empty()) {
        extension = QvExtensionFactory::_createFromName(key, registeredKey);
    }
    return extension;
}

void warnUnableToCreate(QvFactoryKey const& key)
{
    if (key.type == "Folder" || key.type == "HierarchyView") {
        return; // Editors put them into content; no simulation has them.
    }
    if (key.pluginName.empty()) {
        Qv::LogWarn("QvExtensionFactory: Unable to create %s, extension is not registered.\n", key.toString().c_str());
    } else {
        Qv::LogWarn("QvExtensionFactory: Unable to create %s, '%s'.qvp does not contain the extension.\n",
            key.toString().c_str(), key.pluginName.c_str());
    }
}

void registerProfilingCategory(std::string const& category)
{
    if (QvProfiler::registerCategory(category)) {
        QvProfiler::registerSection("%EXTENSION NAME%", category, "Time taken to call a specific extension Update");
    }
}

} // namespace

Qv::QvSmartPtr<QvExtension> QvExtensionFactory::create(QvFactoryKey const& key)
{
    QvFactoryKey registeredKey;
    Qv::QvSmartPtr<QvExtension> const extension(make(key, &registeredKey));
    if (extension) {
        instances().add(registeredKey.uuid, extension.get());
    } else {
        warnUnableToCreate(key);
    }
    return extension;
}

Qv::QvSmartPtr<QvExtension> QvExtensionFactory::tryCreate(QvFactoryKey const& key)
{
    Qv::QvSmartPtr<QvExtension> extension;
    callPlugin([&] { extension = create(key); },
        [&](char const* exceptionText) {
            std::string const name = key.toString();
            if (exceptionText) {
                Qv::LogErrorNoThrow(
                    "QvExtensionFactory: fatal error in the constructor of %s [%s]\n", name.c_str(), exceptionText);
            } else {
                Qv::LogErrorNoThrow("QvExtensionFactory: unhandled exception in the constructor of %s\n", name.c_str());
            }
        });
    return extension;
}

bool QvExtensionFactory::_registerType(
    QvFactoryKey const& key, CreateFunction create, InitFunction init, eType type, std::type_info const& typeInfo)
{
    QvFactoryKey completed = key;
    completeKeyUuid(completed);
    if (!completed.isComplete()) {
        Qv::LogWarn("QvExtensionFactory: The factory key for '%s' is incomplete. Cannot register the type to the "
                    "factory.\n",
            Qv::getTypeName(typeInfo));
        return false;
    }
    {
        std::lock_guard const lock(registry().mutex);
        if (Registration const* const present = registry().find(hasUuid(completed.uuid))) {
            Qv::LogWarn("QvExtensionFactory: {%s} already registered for %s.%s. Cannot register again with the same "
                        "uuid (%s.%s).\n",
                completed.uuid.toString().c_str(), present->key.category.c_str(), present->key.type.c_str(),
                completed.category.c_str(), completed.type.c_str());
            return false;
        }
        auto& registrations = registry().registrations;
        auto const place = std::upper_bound(registrations.begin(), registrations.end(), completed,
            [](QvFactoryKey const& left, Registration const& right) { return left < right.key; });
        registrations.insert(place, Registration{completed, type, &typeInfo, create, init});
        Qv::LogTrace("QvExtensionFactory: Registering %s.\n", completed.toString().c_str());
    }
    registerProfilingCategory(completed.category);
    return true;
}

bool QvExtensionFactory::unregisterType(QvFactoryKey const& key)
{
    QvFactoryKey completed = key;
    completeKeyUuid(completed);
    Qv::YieldingLock const callLock(registry().callMutex);
    std::lock_guard const registryLock(registry().mutex);
    Registration const* const registration = registry().find(hasUuid(completed.uuid));
    if (!registration) {
        return true;
    }
    QvFactoryKey const registered = registration->key;
    if (auto const count = instances().get(registered.uuid).size(); count != 0) {
        Qv::LogWarn("QvExtensionFactory: %d objects still exist. Cannot unregister %s.\n", static_cast<int>(count),
            registered.toString().c_str());
        return false;
    }
    std::erase_if(registry().registrations, hasUuid(registered.uuid));
    Qv::LogTrace("QvExtensionFactory: %s.%s is unregistered {%s}.\n", registered.category.c_str(),
        registered.type.c_str(), registered.uuid.toString().c_str());
    return true;
}

bool QvExtensionFactory::isValid(QvFactoryKey const& key)
{
    std::lock_guard const lock(registry().mutex);
    return registry().find(hasUuid(key.uuid)) != nullptr;
}

Qv::QvArray<QvFactoryKey> QvExtensionFactory::getAvailableTypes(eType type)
{
    std::lock_guard const lock(registry().mutex);
    Qv::QvArray<QvFactoryKey> keys;
    for (Registration const& registration : registry().registrations) {
        if (registration.kind == type) {
            keys.push_back(registration.key);
        }
    }
    return keys;
}

Qv::QvArray<QvExtension*> QvExtensionFactory::getInstances(QvFactoryKey const& key)
{
    return instances().get(key.uuid);
}

QvExtension* QvExtensionFactory::_create(QvFactoryKey const& key, QvFactoryKey* registeredKey)
{
    return createBy(hasUuid(key.uuid), registeredKey);
}

QvExtension* QvExtensionFactory::_createFromName(QvFactoryKey const& key, QvFactoryKey* registeredKey)
{
    return createBy(hasNames(key), registeredKey);
}

bool QvExtensionFactory::_pluginInit(QvExtension* extension, QvFactoryKey const& key)
{
    return initializeBy(hasUuid(key.uuid), extension);
}

bool QvExtensionFactory::_pluginInitFromName(QvExtension* extension, QvFactoryKey const& key)
{
    return initializeBy(hasNames(key), extension);
}

} // namespace QvSim
