#include "training/Scenario.h"

#include "QvData/Container.h"
#include "extensions/QvExtension.h"
#include "objects/QvObject.h"

namespace QvContent {

QvSim::QvFactoryKey const Scenario::kFactoryKey{
    QvSim::QvUuid("{28CDBBF7-477A-4AD9-888B-9AEC816049C9}"), "Content", "Scenario", "QvFoundationPlugin"};

Scenario::Scenario(QvSim::QvObject* proxy, int version)
    : IObject(proxy, version)
{
    QvSim::QvObject::setInstanceData(*proxy->getInputContainer());
    QvSim::QvObject::setInstanceData(*proxy->getOutputContainer());
}

Scenario::~Scenario() = default;

} // namespace QvContent
