#pragma once

#include "archives/ClassVersion.h"
#include "files/ExtensionData.h"

/// For every source file that stores snapshots.

QV_CLASS_VERSION(QvSim::ExtensionData, 620180808)
QV_CLASS_VERSION(QvSim::QvObject::InstanceDataItem, 620190618)
