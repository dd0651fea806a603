#pragma once

namespace QvSim {

/// Which optional groups of features are installed. Asked once; the answers stay for the life of the process. The first
/// question belongs to the thread that makes the application.
class FeatureSet
{
public:
    static bool areInternalFeaturesAvailable();
    static bool areNotReadyFeaturesAvailable();
};

} // namespace QvSim
