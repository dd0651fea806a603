#pragma once

#include "Qv/QvArray.h"
#include "Qv/QvBase.h"
#include "Qv/QvNamePathBaseInterface.h"

#include <string>
#include <typeinfo>

namespace Qv {

/// Knows which QvNamePathBaseInterface tells parent and children of an object. Filled while libraries load (use a
/// static Registration); there is no lock.
class QvNamePathBaseInterfaceRegistry
{
public:
    using Factory = QvNamePathBaseInterface* (*)();
    using UsabilityTest = bool (*)(QvBase*);

    struct InterfaceInfo
    {
        Factory factory;
        UsabilityTest isUsable;
    };

    template <class T, class I>
    class Registration;

    static QvNamePathBaseInterfaceRegistry& instance();

    /// The last registration for a type answers first. False, and no change, when the factory answers null.
    bool registerInterface(std::type_info const& type, Factory factory, UsabilityTest isUsable);

    /// Removes the first registration of the type with this factory.
    bool unregisterInterface(std::type_info const& type, Factory factory, UsabilityTest isUsable);

    /// The interface of the object's own class, else of a class that it derives from, or null.
    QvNamePathBaseInterface* _find(QvBase* object) const;

private:
    struct Entry
    {
        std::string typeName;
        InterfaceInfo info;
    };

    QvArray<Entry> m_entries;
};

/// Registers the interface I for objects of type T for as long as it lives.
template <class T, class I>
class QvNamePathBaseInterfaceRegistry::Registration
{
public:
    Registration() { instance().registerInterface(typeid(T), &getInterface, &isUsable); }

    Registration(Registration const&) = delete;
    Registration& operator=(Registration const&) = delete;

    ~Registration() { instance().unregisterInterface(typeid(T), &getInterface, &isUsable); }

private:
    static QvNamePathBaseInterface* getInterface()
    {
        static I interface;
        return &interface;
    }

    static bool isUsable(QvBase* object) { return dynamic_cast<T*>(object) != nullptr; }
};

} // namespace Qv
