/*
 * Measures how long a changed device value takes to pass through a device mapping and a control
 * interface to the inputs of a machine. passValue sets up the mapping lines and links once, and
 * then times nothing but assignments to the axis of a Stick, which set off the whole chain.
 */
#include "QvData/Proxy.h"
#include "extensions/QvExtension.h"
#include "objects/QvObject.h"
#include "stations/ControlInterfaceImplementation.h"
#include "stations/DeviceMappingImplementation.h"

#include <benchmark/benchmark.h>

#include <memory>

using namespace QvSim;
using QvContent::ControlInterfaceImplementation;

namespace {

// A device reduced to two output fields: axis carries the value, and shift serves as the modifier
// of some lines.
class Stick : public IExtension, public IDevice
{
public:
    explicit Stick(QvExtension* proxy)
        : IExtension(proxy, 0)
        , IDevice(proxy)
        , axis("axis", 0.0, proxy->getOutputContainer())
        , shift("shift", false, proxy->getOutputContainer())
    {
    }

    ~Stick() override = default;

    QvData::Field<double> axis;
    QvData::Field<bool> shift;
};

template <class T, class Node>
QvSmartInterface<T> make()
{
    Qv::QvSmartPtr<Node> const node(new Node);
    // The result is built from the raw pointer before the local node is released, so the node is
    // still held while the interface takes over.
    return new T(node.get());
}

/// From the device through the control interface into the machine, on several lines of which every other one has a
/// modifier.
void passValue(benchmark::State& state)
{
    auto const stick = make<Stick, QvExtension>();
    auto const levers = make<ControlInterfaceImplementation, QvObject>();
    Qv::QvSmartPtr<QvExtension> const machine(new QvExtension);
    auto const mapping = make<DeviceMappingImplementation, QvExtension>();
    std::unique_ptr<TransferFunctionData> const function(
        TransferFunctionData::createPiecewiseLinearFunction(0, 0.1, -1, 1, 0, -10, 10));
    for (int i = 0; i < state.range(0); ++i) {
        std::string const name = "input " + std::to_string(i);
        levers->addInput(name, QvData::Types::kDoubleType, QvExtension::kLastIndex);
        static_cast<QvData::Proxy*>(levers->getInput(name))
            ->addLink(machine->addInput(name, QvData::Types::kDoubleType, QvExtension::kLastIndex));
        // Lines with an odd index get the modifier: none for one line, one for two and five for
        // ten. shift stays false throughout.
        int const line = mapping->add(&stick->axis, levers->getInput(name), i % 2 ? &stick->shift : nullptr);
        // Each line receives a copy of the values, so one function object serves all of them.
        mapping->m_data[line].m_transferFunctionData.copyValue(*function);
    }
    mapping->update(levers, stick);
    // Within the range of the function: every destination changes.
    bool isFar = false;
    for (auto _ : state) {
        // Alternates between 0.75 and 0.5, so an assignment never repeats the value already there.
        isFar = !isFar;
        stick->axis = isFar ? 0.75 : 0.5;
    }
}

} // namespace

BENCHMARK(passValue)->Arg(1)->Arg(2)->Arg(10);
