/*
 * Tells whether optional groups of features are available by loading a detector plug-in on the
 * first query and keeping that result for later ones.
 */
#include "application/FeatureSet.h"

#include "QvPlatform/QvPluginManager.h"

namespace QvSim {

bool FeatureSet::areInternalFeaturesAvailable()
{
    static bool const available = QvPluginSystem::QvPluginManager::instance().load("InternalDetector");
    return available;
}

bool FeatureSet::areNotReadyFeaturesAvailable()
{
    static bool const available = QvPluginSystem::QvPluginManager::instance().load("NotReadyDetector");
    return available;
}

} // namespace QvSim
