/*
 * Defines the key under which the factory knows a Scenario, and marks the input and output
 * containers of its proxy as instance data as soon as one is constructed.
 */
#include "training/Scenario.h"

#include "QvData/Container.h"
#include "extensions/QvExtension.h"
#include "extensions/TypeUuids.h"
#include "objects/QvObject.h"

namespace QvContent {

QvSim::QvFactoryKey const Scenario::kFactoryKey{
    QvSim::QvUuid(QvSim::TypeUuids::kScenario), "Content", "Scenario", "QvFoundationPlugin"};

Scenario::Scenario(QvSim::QvObject* proxy, int version)
    : IObject(proxy, version)
{
    QvSim::QvObject::setInstanceData(*proxy->getInputContainer());
    QvSim::QvObject::setInstanceData(*proxy->getOutputContainer());
}

Scenario::~Scenario() = default;

} // namespace QvContent
