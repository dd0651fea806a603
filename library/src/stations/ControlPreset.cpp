#include "stations/ControlPreset.h"

namespace QvSim {

QvFactoryKey const ControlPreset::kFactoryKey{
    QvUuid("01669740-B1F5-468A-B321-2860A58D539B"), "Application", "ControlPreset", "QvFoundationPlugin"};

ControlPreset::ControlPreset(QvObject* proxy, int version)
    : IObject(proxy, version)
{
}

ControlPreset::~ControlPreset() = default;

} // namespace QvSim
