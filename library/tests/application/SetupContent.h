/*
 * Supplies small extension types and the helpers that build them for tests of setups. Each type
 * carries a fixed factory key, and its constructor takes the proxy whose containers receive its
 * fields. The helpers obtain objects from the extension factory by key and name them; make() also
 * registers the type first if its key is still unknown. The resulting names can then be collected
 * into a plain list for comparison.
 */
#pragma once

#include "../events/InMemoryNetwork.h"
#include "QvData/ExtensionField.h"
#include "application/ApplicationConfig.h"
#include "application/QvSimulatorModule.h"
#include "extensions/ISimulatorModule.h"
#include "extensions/RegisterType.h"
#include "stations/IDevice.h"
#include "stations/QvSeat.h"

#include <stdexcept>
#include <string>
#include <type_traits>
#include <vector>

/// What plug-ins provide for setups: modules, a network, a device and content that points at other content. The setups
/// and seats come from the foundation plug-in.
namespace SetupContent {

using Names = std::vector<std::string>;

// The number is not used in the body; it only yields distinct types, so that each can have its own
// key.
template <int Number>
class Module : public QvSim::ISimulatorModule
{
public:
    // Has no general definition: a further number needs its own specialization below before its
    // key can be used.
    static QvSim::QvFactoryKey const kKey;

    explicit Module(QvSim::QvSimulatorModule* proxy)
        : ISimulatorModule(proxy, 0)
        , gain("Gain", 1.0, proxy->getParameterContainer())
        , offset("Offset", 0.0, proxy->getParameterContainer())
    {
    }

    ~Module() override = default;

    QvData::Field<double> gain;
    QvData::Field<double> offset;
};

using Engine = Module<0>;
using Graphics = Module<1>;
using Sound = Module<2>;

// The specializations are inline because a full specialization in a header would otherwise be
// defined once per including source file and clash at link time.
template <>
inline QvSim::QvFactoryKey const Engine::kKey{
    QvSim::QvUuid("3a6c7474-6a01-5f06-ac36-c3a0d7cad4bf"), "Dynamics", "Engine", ""};
template <>
inline QvSim::QvFactoryKey const Graphics::kKey{
    QvSim::QvUuid("bf5b2902-675c-5b1d-b7f7-88d16c78db5a"), "Graphics", "Graphics Module", ""};
template <>
inline QvSim::QvFactoryKey const Sound::kKey{
    QvSim::QvUuid("3c5f0b7e-61d2-4b8a-9f07-2a9d54c1e8f1"), "Test", "Sound", ""};

class Network : public InMemoryNetworkConfiguration
{
public:
    static inline QvSim::QvFactoryKey const kKey{
        QvSim::QvUuid("3c5f0b7e-61d2-4b8a-9f07-2a9d54c1e8f2"), "Test", "Network", ""};

    using InMemoryNetworkConfiguration::InMemoryNetworkConfiguration;
};

// Both bases receive the same proxy, so extension and device refer to one node.
class Joystick : public QvSim::IExtension, public QvSim::IDevice
{
public:
    static inline QvSim::QvFactoryKey const kKey{
        QvSim::QvUuid("3c5f0b7e-61d2-4b8a-9f07-2a9d54c1e8f3"), "Test", "Joystick", ""};

    explicit Joystick(QvSim::QvExtension* proxy)
        : IExtension(proxy, 0)
        , IDevice(proxy)
        , axis("Axis", 0.0, proxy->getOutputContainer())
    {
    }

    ~Joystick() override = default;

    // Sits among the outputs, whereas the modules above keep their fields among the parameters.
    QvData::Field<double> axis;
};

class Pointer : public QvSim::IExtension
{
public:
    static inline QvSim::QvFactoryKey const kKey{
        QvSim::QvUuid("3c5f0b7e-61d2-4b8a-9f07-2a9d54c1e8f4"), "Test", "Pointer", ""};

    explicit Pointer(QvSim::QvExtension* proxy)
        : IExtension(proxy, 0)
        , target("Target", proxy->getInputContainer())
    {
    }

    ~Pointer() override = default;

    // Takes another extension as its input value, which is how content comes to point at other
    // content.
    QvData::Field<QvSim::QvExtension*> target;
};

/// Makes an extension of the type and names it.
template <class T>
Qv::QvSmartPtr<QvSim::QvExtension> make(char const* name)
{
    using Node =
        std::conditional_t<std::is_base_of_v<QvSim::ISimulatorModule, T>, QvSim::QvSimulatorModule, QvSim::QvExtension>;
    // Repeated calls for one type register it only once. Types derived from ISimulatorModule are
    // paired with a QvSimulatorModule node, since their constructor demands that proxy type; the
    // others get a plain QvExtension.
    if (!QvSim::QvExtensionFactory::isValid(T::kKey)) {
        QvSim::registerType<Node, T>(T::kKey);
    }
    auto extension = QvSim::QvExtensionFactory::create(T::kKey);
    extension->setName(name);
    return extension;
}

inline QvSim::ApplicationConfig::Handle makeSetup(char const* name = "Setup")
{
    QvSim::ApplicationConfig::Handle setup(QvSim::QvExtensionFactory::create(QvSim::ApplicationConfig::kFactoryKey));
    // An empty handle means the factory could not supply a setup. Throwing here gives a readable
    // reason instead of a null access at setName().
    if (!setup) {
        throw std::runtime_error("QvFoundationPlugin.qvp does not lie beside the tests");
    }
    setup->setName(name);
    return setup;
}

inline QvSim::ApplicationConfig::Seat makeSeat(char const* name)
{
    QvSim::ApplicationConfig::Seat seat(QvSim::QvExtensionFactory::create(QvSim::QvSeat::kFactoryKey));
    seat->setName(name);
    return seat;
}

// Keeps order and duplicates, and gives an empty result for an empty list. Items are dereferenced
// unchecked, so none may be null.
template <class List>
Names namesOf(List const& list)
{
    Names names;
    for (auto const& item : list) {
        names.push_back(item->getName());
    }
    return names;
}

} // namespace SetupContent
