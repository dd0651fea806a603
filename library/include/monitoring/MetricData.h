#pragma once

#include "QvData/Reference.h"

#include <cstdint>

namespace QvSim {

/// One metric: the field that is recorded, and when.
struct MetricData
{
    QvData::Reference<QvData::FieldBase const> field;
    std::uint32_t interval = 0;
    bool onChanged = false;
};

} // namespace QvSim
