/*
 * Gives tests an extension type and an object type without loading a plug-in. The implementations
 * bind their fields to containers of their proxy, and create joins the two. The make functions
 * register the types before they ask the factory for one by key, then name the result and return
 * it in a smart pointer; pumpOf leads back from such a proxy to the implementation and its public
 * fields.
 */
#pragma once

#include "QvData/ExtensionField.h"
#include "QvData/Field.h"
#include "extensions/QvExtensionFactory.h"
#include "extensions/QvSmartInterface.h"
#include "objects/IObject.h"

#include <istream>
#include <ostream>
#include <string>

/// Content that a plug-in would provide: a pump and a box that holds anything.
namespace TestContent {

class Pump : public QvSim::IExtension
{
public:
    static inline QvSim::QvFactoryKey const kKey{
        QvSim::QvUuid("0a4c62a1-0d4b-4e54-8f3c-5b3a1e1f7a01"), "Test", "Pump", ""};

    explicit Pump(QvSim::QvExtension* proxy)
        : IExtension(proxy, 3)
        , speed("speed", 0.0, proxy->getInputContainer())
        , target("target", proxy->getInputContainer())
        , flow("flow", 0.0, proxy->getOutputContainer())
        , size("size", 0.0, proxy->getParameterContainer())
    {
    }

    ~Pump() override = default;

    // The temperature is in no field, so it travels through the two stream hooks and
    // onSynchronized instead.
    void onStateSave(std::ostream& stream) override { stream << temperature; }

    void onStateRestore(std::istream& stream) override { stream >> temperature; }

    void onSynchronized(IExtension const& other) override
    {
        // A cast to a reference throws std::bad_cast when the other implementation is not a Pump.
        temperature = dynamic_cast<Pump const&>(other).temperature;
    }

    QvData::Field<double> speed;
    QvData::Field<QvSim::QvExtension*> target;
    QvData::Field<double> flow;
    QvData::Field<double> size;
    int temperature = 20;
};

class Box : public QvSim::IObject
{
public:
    static inline QvSim::QvFactoryKey const kKey{
        QvSim::QvUuid("0a4c62a1-0d4b-4e54-8f3c-5b3a1e1f7a02"), "Test", "Box", ""};

    explicit Box(QvSim::QvObject* proxy)
        : IObject(proxy, 1)
        , lid("lid", false, proxy->getInputContainer())
    {
    }

    ~Box() override = default;

    bool isCompatible(QvSim::QvExtension*) const override { return true; }

    QvData::Field<bool> lid;
};

template <class Implementation, class Node>
QvSim::QvExtension* create(QvSim::QvFactoryKey const& key)
{
    auto* const node = new Node;
    new Implementation(node);
    node->_setCreationKey(key);
    return node;
}

inline void registerTypes()
{
    using QvSim::QvExtensionFactory;
    // The check of one key stands for both types, as they are registered together; it lets the
    // make functions call this repeatedly.
    if (!QvExtensionFactory::isValid(Pump::kKey)) {
        QvExtensionFactory::_registerType(
            Pump::kKey, &create<Pump, QvSim::QvExtension>, nullptr, QvExtensionFactory::kExtension, typeid(Pump));
        QvExtensionFactory::_registerType(
            Box::kKey, &create<Box, QvSim::QvObject>, nullptr, QvExtensionFactory::kObject, typeid(Box));
    }
}

inline Qv::QvSmartPtr<QvSim::QvExtension> makePump(char const* name)
{
    registerTypes();
    auto pump = QvSim::QvExtensionFactory::create(Pump::kKey);
    pump->setName(name);
    return pump;
}

inline Qv::QvSmartPtr<QvSim::QvObject> makeBox(char const* name)
{
    registerTypes();
    auto const made = QvSim::QvExtensionFactory::create(Box::kKey);
    // The new smart pointer must take hold of the object before made lets go of it at the end of
    // the function.
    Qv::QvSmartPtr<QvSim::QvObject> box(made->toObject());
    box->setName(name);
    return box;
}

inline Pump& pumpOf(QvSim::QvExtension* extension)
{
    // The extension must carry a Pump, because the lookup result is dereferenced directly.
    return *QvSim::implementationAs<Pump>(extension);
}

} // namespace TestContent
