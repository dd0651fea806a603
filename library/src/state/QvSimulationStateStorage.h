#pragma once

#include "archives/ClassVersion.h"
#include "state/QvSimulationState.h"

#include <boost/serialization/export.hpp>

/// For every source file that stores simulation states.

QV_CLASS_VERSION(QvSim::QvSimulationState, 620190903)
BOOST_CLASS_EXPORT_KEY2(QvSim::QvSimulationState, "QvSim::QvSimulationState")
