/*
 * Defines the factory key of a Scene, and has its constructor mark the input and output containers
 * of the proxy as instance data, leaving the parameter container alone.
 */
#include "training/Scene.h"

#include "QvData/Container.h"
#include "extensions/QvExtension.h"
#include "extensions/TypeUuids.h"
#include "objects/QvObject.h"

namespace QvContent {

QvSim::QvFactoryKey const Scene::kFactoryKey{
    QvSim::QvUuid(QvSim::TypeUuids::kScene), "Content", "Scene", "QvFoundationPlugin"};

Scene::Scene(QvSim::QvObject* proxy, int version)
    : IObject(proxy, version)
{
    QvSim::QvObject::setInstanceData(*proxy->getInputContainer());
    QvSim::QvObject::setInstanceData(*proxy->getOutputContainer());
}

Scene::~Scene() = default;

} // namespace QvContent
