#pragma once

#include "Qv/QvArray.h"
#include "Qv/QvSubscriberCollection.h"
#include "QvPlatform/Mutex.h"

#include <atomic>
#include <cstdint>
#include <string>

namespace Qv {

/// Root of the named objects: connections, extensions, files and their sections. Each has a number, a name that is made
/// up when nobody gave one, and subscribers that hear of its destruction. Objects are not counted here (see
/// QvRefCount).
///
/// Any thread may subscribe; nobody may use an object while it is destroyed.
class QvBase
{
public:
    enum Event
    {
        eDestroyed = 0,
        eConstructed = 1
    };

    class Subscriber
    {
    public:
        virtual ~Subscriber() = default;
        /// The object is only half there: its derived parts are gone, or not yet made.
        virtual void notify(int event, QvBase* object) = 0;
    };

    QvBase();
    QvBase(QvBase const&) = delete;
    QvBase& operator=(QvBase const&) = delete;

    virtual bool isOfClassType(int type) const;
    virtual bool isOfExactClassType(int type) const;
    virtual int getExactClassType() const;
    virtual ~QvBase();
    virtual char const* getClassName() const = 0;
    virtual void setName(char const* name);

    /// An unnamed object is first given the name "default_<class name>_<instance number>".
    std::string const& getName() const;

    /// False until the object is named or asked for its name.
    bool hasName() const { return !m_name.empty(); }

    /// Restricted characters become underscores; null gives the empty name.
    void setNameBase(char const* name);

    static constexpr unsigned long kInstanceNumber = ~0ul;

    /// Names the object "<prefix>_<middle>_<number>", cut to 254 bytes. kInstanceNumber stands for the object's own.
    void setCombinedName(char const* prefix, char const* middle, unsigned long number);

    static int getStaticClassType() { return 257; }

    static QvArray<int>& getIDVector();

    /// Later objects number from 0 again.
    static void resetQvBaseCounter();

    /// A subscriber that is added twice is told twice and has to be removed twice.
    void addSubscriber(Event event, Subscriber* subscriber);
    void addSubscriber(Subscriber* subscriber);
    void removeSubscriber(Event event, Subscriber* subscriber);
    /// Ends one registration for all events and one for each single event.
    void removeSubscriber(Subscriber* subscriber);
    bool isSubscribed(Event event, Subscriber* subscriber) const;
    bool isSubscribed(Subscriber* subscriber) const;

    /// While tracking is on, new objects are entered in a list of all that live. Switch it on before making objects.
    static void setEnableMemoryTracking(bool enable);
    static bool getEnableMemoryTracking();

    /// Whether the pointer names a living object that the list knows.
    static bool isQvBaseValid(QvBase* object);

    /// One list, filled anew by every call.
    static QvArray<QvBase*> const& getQvBaseList();

    /// Stores the name; defined with the archives.
    template <class Archive>
    void serialize(Archive& archive, unsigned int version);

    static void _addQvBaseInstance(QvBase* object);
    static void _removeQvBaseInstance(QvBase* object);

    /// The number of the next object.
    static std::atomic<std::uint32_t> s_defaultQvBaseCounter;

    /// Hears of every construction. Set by the host before other threads make objects; not owned.
    static Subscriber* sConstructorSubscriber;

private:
    QvSubscriberCollection<Event, Subscriber, 2> m_subscribers;
    std::uint32_t m_instanceNumber;
    std::string m_name;
    mutable QvPlatform::Mutex m_mutex;
};

} // namespace Qv
