#include "training/Scene.h"

#include "QvData/Container.h"
#include "extensions/QvExtension.h"
#include "objects/QvObject.h"

namespace QvContent {

QvSim::QvFactoryKey const Scene::kFactoryKey{
    QvSim::QvUuid("CB0B453A-390E-4BBD-A6BE-69563841E94A"), "Content", "Scene", "QvFoundationPlugin"};

Scene::Scene(QvSim::QvObject* proxy, int version)
    : IObject(proxy, version)
{
    QvSim::QvObject::setInstanceData(*proxy->getInputContainer());
    QvSim::QvObject::setInstanceData(*proxy->getOutputContainer());
}

Scene::~Scene() = default;

} // namespace QvContent
