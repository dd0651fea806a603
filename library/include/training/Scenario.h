#pragma once

#include "extensions/QvFactoryKey.h"
#include "objects/IObject.h"

namespace QvContent {

/// A course of events in a scene. A plug-in derives the class that plays it; instances keep their own inputs and
/// outputs when they follow their definition.
class Scenario : public QvSim::IObject
{
public:
    static QvSim::QvFactoryKey const kFactoryKey;

    ~Scenario() override = 0;

protected:
    Scenario(QvSim::QvObject* proxy, int version);
};

} // namespace QvContent
