#pragma once

#include "state/QvSimulationState.h"
#include "state/QvSimulationStateSerializer.h"

#include <gtest/gtest.h>

#include <sstream>

/// The state of the extensions, saved to a file and loaded again. Files do not hold the priorities by which
/// QvSimulationState finds configurations, so this state can be restored also when other configurations are active.
inline Qv::QvSmartPtr<QvSim::QvSimulationState> captureStoredState(Qv::QvArray<QvSim::QvExtension*> const& extensions)
{
    Qv::QvSmartPtr<QvSim::QvSimulationState> const state(new QvSim::QvSimulationState);
    state->add(extensions);
    std::stringstream file;
    EXPECT_TRUE(QvSim::QvSimulationStateSerializer(state.get()).save(file, "", 0));
    QvSim::QvSimulationStateSerializer stored;
    EXPECT_TRUE(stored.load(file, "", 0));
    return stored.getSimulationState();
}
