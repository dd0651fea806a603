/*
 * Defines the factory key by which createDefaultControlPreset creates a preset; the constructor
 * only passes its arguments to the base.
 */
#include "stations/ControlPreset.h"

#include "extensions/TypeUuids.h"

namespace QvSim {

QvFactoryKey const ControlPreset::kFactoryKey{
    QvUuid(TypeUuids::kControlPreset), "Application", "ControlPreset", "QvFoundationPlugin"};

ControlPreset::ControlPreset(QvObject* proxy, int version)
    : IObject(proxy, version)
{
}

ControlPreset::~ControlPreset() = default;

} // namespace QvSim
