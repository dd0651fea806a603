#pragma once

#include "QvPlatform/QvUuid.h"
#include "events/EventListener.h"
#include "monitoring/MetricData.h"

#include <functional>
#include <vector>

namespace QvSim {

/// The metrics that the plug-in QvSimMetrics collects: the inputs of its extensions of the type TypeUuids::kMetrics.
/// The application's context answers it. Requests take effect when the plug-in reports its new status; without the
/// plug-in they do nothing. Belongs to the simulation thread; any thread may call getMetrics().
class MetricsManager
{
public:
    virtual ~MetricsManager() = default;

    virtual void setSessionId(QvUuid id) = 0;
    virtual QvUuid getSessionId() const = 0;
    virtual void enableMetricsCollection(bool enable) = 0;
    virtual bool metricsCollectionEnabled() const = 0;
    virtual std::vector<MetricData> getMetrics() const = 0;
    virtual EventListener registerMetricsCountListener(std::function<void()> callback) = 0;
};

} // namespace QvSim
