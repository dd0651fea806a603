/*
 * Gives an object a number, a name, subscribers to its events and, while tracking is on, an entry
 * in a set of live instances. The number is drawn from an atomic counter at construction, and a
 * default name is made from it when getName() first finds none. Adding, removing and looking up
 * subscribers takes the object's own mutex; the set of instances has a global one.
 */
#include "Qv/QvBase.h"

#include "objects/QvRestrictedCharacters.h"

#include <algorithm>
#include <cstring>
#include <mutex>
#include <typeinfo>
#include <unordered_set>

namespace Qv {
namespace {

bool sTrackingEnabled = false;

struct LiveInstances
{
    QvPlatform::Mutex mutex;
    std::unordered_set<QvBase*> objects{10};
};

LiveInstances& liveInstances()
{
    // Left allocated on purpose, so that objects destroyed during static destruction still find
    // the mutex and the set.
    static auto& instances = *new LiveInstances;
    return instances;
}

} // namespace

// Constant initialization makes both ready before dynamic initializers construct their first
// objects.
constinit std::atomic<std::uint32_t> QvBase::s_defaultQvBaseCounter{0};
constinit QvBase::Subscriber* QvBase::sConstructorSubscriber = nullptr;

QvBase::QvBase()
    : m_instanceNumber(s_defaultQvBaseCounter++)
{
    if (sTrackingEnabled) {
        _addQvBaseInstance(this);
    }
    if (sConstructorSubscriber) {
        // Derived parts do not exist yet, so a subscriber that calls virtual methods here gets
        // those of QvBase.
        sConstructorSubscriber->notify(eConstructed, this);
    }
}

QvBase::~QvBase()
{
    m_subscribers.notify(eDestroyed, this);
    // Not tied to sTrackingEnabled: tracking may have been switched off after the object was
    // entered, and erasing an absent one does nothing.
    _removeQvBaseInstance(this);
}

bool QvBase::isOfClassType(int type) const
{
    return isOfExactClassType(type);
}

bool QvBase::isOfExactClassType(int type) const
{
    return type == getStaticClassType();
}

int QvBase::getExactClassType() const
{
    return getStaticClassType();
}

QvArray<int>& QvBase::getIDVector()
{
    static auto& ids = *new QvArray<int>{getStaticClassType()};
    return ids;
}

void QvBase::setName(char const* name)
{
    setNameBase(name);
}

void QvBase::setNameBase(char const* name)
{
    // Null empties the name, after which getName() makes a default one again.
    m_name = name ? QvSim::replaceRestrictedCharacters(name, '_') : std::string();
}

std::string const& QvBase::getName() const
{
    // While only this base exists, in its constructor and destructor, there is no class name to make a name of.
    if (m_name.empty() && typeid(*this) != typeid(QvBase)) {
        // The name is made on demand and kept, so this const method writes m_name on its first
        // call.
        const_cast<QvBase*>(this)->setCombinedName("default", getClassName(), kInstanceNumber);
    }
    return m_name;
}

// The prefix "default", the middle "Scene" and the number 7 give "default_Scene_7". A prefix of
// 197 characters and its underscore leave 50 for the middle; the second underscore then brings the
// length to 249, leaving five of the 254 for the number.
void QvBase::setCombinedName(char const* prefix, char const* middle, unsigned long number)
{
    constexpr std::size_t kMaxPrefix = 197;
    constexpr std::size_t kMaxTexts = 248;
    constexpr std::size_t kMaxName = 254;

    std::string name(prefix, strnlen(prefix, kMaxPrefix));
    name += '_';
    name.append(middle, strnlen(middle, kMaxTexts - name.size()));
    name += '_';
    name += std::to_string(number == kInstanceNumber ? m_instanceNumber : number);
    name.resize(std::min(name.size(), kMaxName));
    setName(name.c_str());
}

void QvBase::resetQvBaseCounter()
{
    // Numbers repeat from here on, so default names can repeat too.
    s_defaultQvBaseCounter = 0;
}

void QvBase::addSubscriber(Event event, Subscriber* subscriber)
{
    std::lock_guard const lock(m_mutex);
    m_subscribers.add(event, subscriber);
}

void QvBase::addSubscriber(Subscriber* subscriber)
{
    std::lock_guard const lock(m_mutex);
    m_subscribers.add(subscriber);
}

void QvBase::removeSubscriber(Event event, Subscriber* subscriber)
{
    std::lock_guard const lock(m_mutex);
    m_subscribers.remove(event, subscriber);
}

void QvBase::removeSubscriber(Subscriber* subscriber)
{
    std::lock_guard const lock(m_mutex);
    m_subscribers.remove(subscriber);
}

bool QvBase::isSubscribed(Event event, Subscriber* subscriber) const
{
    std::lock_guard const lock(m_mutex);
    return m_subscribers.contains(event, subscriber);
}

bool QvBase::isSubscribed(Subscriber* subscriber) const
{
    std::lock_guard const lock(m_mutex);
    return m_subscribers.contains(subscriber);
}

void QvBase::setEnableMemoryTracking(bool enable)
{
    sTrackingEnabled = enable;
}

bool QvBase::getEnableMemoryTracking()
{
    return sTrackingEnabled;
}

// Compares addresses without touching the object, so a dangling pointer may be asked about.
// Objects constructed while tracking was off count as not valid.
bool QvBase::isQvBaseValid(QvBase* object)
{
    LiveInstances& instances = liveInstances();
    std::lock_guard const lock(instances.mutex);
    return instances.objects.contains(object);
}

// The one list is refilled on each call, so a reference kept from an earlier call shows the new
// contents.
QvArray<QvBase*> const& QvBase::getQvBaseList()
{
    static auto& list = *new QvArray<QvBase*>;
    LiveInstances& instances = liveInstances();
    std::lock_guard const lock(instances.mutex);
    list.clear();
    list.reserve(instances.objects.size());
    list.insert(list.end(), instances.objects.begin(), instances.objects.end());
    return list;
}

void QvBase::_addQvBaseInstance(QvBase* object)
{
    LiveInstances& instances = liveInstances();
    std::lock_guard const lock(instances.mutex);
    instances.objects.insert(object);
}

void QvBase::_removeQvBaseInstance(QvBase* object)
{
    LiveInstances& instances = liveInstances();
    std::lock_guard const lock(instances.mutex);
    instances.objects.erase(object);
}

} // namespace Qv
