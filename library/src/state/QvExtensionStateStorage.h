#pragma once

#include "archives/ContentIDStorage.h"
#include "state/QvExtensionState.h"

/// For every source file that stores the states of extensions.

QV_CLASS_VERSION(QvSim::QvExtensionState, 620150414)
