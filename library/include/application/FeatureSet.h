#pragma once

namespace QvSim {

/// Which optional groups of features are installed. Determined by the first call, which has to come from the thread
/// that makes the application, for the life of the process.
class FeatureSet
{
public:
    static bool areInternalFeaturesAvailable();
    static bool areNotReadyFeaturesAvailable();
};

} // namespace QvSim
