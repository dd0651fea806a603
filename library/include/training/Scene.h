#pragma once

#include "extensions/QvFactoryKey.h"
#include "objects/IObject.h"

namespace QvContent {

/// The world of an exercise. A plug-in derives the class that holds it; instances keep their own inputs and outputs
/// when they follow their definition.
class Scene : public QvSim::IObject
{
public:
    static QvSim::QvFactoryKey const kFactoryKey;

    ~Scene() override = 0;

protected:
    Scene(QvSim::QvObject* proxy, int version);
};

} // namespace QvContent
