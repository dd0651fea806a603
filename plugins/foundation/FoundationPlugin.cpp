/*
 * Registers the library's own content types when the plug-in is loaded, so that they can be made
 * by key. Each line pairs the kind of node a type extends with the class that implements it, and
 * the key comes from that class. A new type needs its header above, a kFactoryKey and a line in
 * the list.
 */
#include "QvPlatform/QvPlugin.h"
#include "application/ApplicationConfigImplementation.h"
#include "application/Simulator.h"
#include "application/SimulatorApplication.h"
#include "connections/ConnectionContainerExtension.h"
#include "extensions/RegisterType.h"
#include "modules/Configuration.h"
#include "stations/ControlInterfaceImplementation.h"
#include "stations/ControlPresetImplementation.h"
#include "stations/DeviceMappingImplementation.h"
#include "stations/QvRole.h"
#include "stations/QvSeat.h"
#include "training/ContentLoader.h"
#include "training/Equipment.h"
#include "training/QvQHLInterface.h"

namespace {

// Node must be named because it cannot be deduced; Implementation supplies the key, so a class
// without kFactoryKey does not compile and no key is written twice.
template <class Node, class Implementation>
void add()
{
    QvSim::registerType<Node, Implementation>(Implementation::kFactoryKey);
}

} // namespace

/// The content types that the library itself defines, a line each: their keys name this plug-in.
QV_PLUGIN_INITIALIZE()
{
    // The first argument is the node class under which the type is registered, here QvExtension or
    // QvObject, and has to suit the implementation's base.
    add<QvSim::QvExtension, QvContent::ConnectionContainerExtension>();
    add<QvSim::QvExtension, QvContent::Configuration>();
    add<QvSim::QvObject, QvContent::ControlInterfaceImplementation>();
    add<QvSim::QvExtension, QvContent::ContentLoader>();
    add<QvSim::QvObject, QvContent::Equipment>();
    add<QvSim::QvExtension, QvContent::Exercise>();
    add<QvSim::QvObject, QvContent::ExerciseList>();
    add<QvSim::QvExtension, QvContent::SubEquipment>();
    add<QvSim::QvObject, QvContent::SubEquipmentType>();
    add<QvSim::QvObject, QvSim::ControlPresetImplementation>();
    add<QvSim::QvExtension, QvSim::DeviceMappingImplementation>();
    add<QvSim::QvExtension, QvSim::QvQHLInterface>();
    add<QvSim::QvObject, QvSim::ApplicationConfigImplementation>();
    add<QvSim::QvObject, QvSim::Simulator>();
    add<QvSim::QvExtension, QvSim::SimulatorApplication>();
    add<QvSim::QvExtension, QvSim::QvRole>();
    add<QvSim::QvExtension, QvSim::QvSeat>();
}
