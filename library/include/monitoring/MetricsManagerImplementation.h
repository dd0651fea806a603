#pragma once

#include "QvPlatform/Mutex.h"
#include "distribution/ExtensionBroadcaster.h"
#include "events/EventId.h"
#include "extensions/IApplicationInternal.h"
#include "extensions/ISimulatorModule.h"
#include "extensions/QvFactoryKey.h"
#include "extensions/QvSmartInterface.h"
#include "monitoring/MetricsManager.h"

#include <optional>
#include <string>
#include <vector>

namespace QvSim {

class EventData;
class QvExtension;
class QvObject;

/// Connects the application with a metrics plug-in: lists the metrics that it offers, passes requests on to it by
/// events and keeps the status that it reports. One of the application's own modules.
///
/// Belongs to the simulation thread; any thread may call getMetrics().
class MetricsManagerImplementation : public ISimulatorModule, public IApplicationInternal, public MetricsManager
{
public:
    static QvFactoryKey const kInternalFactoryKey;
    static EventId const kMetricsStatus;
    static EventId const kMetricsModuleUpdated;
    static EventId const kMetricsSetSessionId;
    static EventId const kMetricsEnableCollection;

    static QvSmartInterface<MetricsManagerImplementation> create();

    explicit MetricsManagerImplementation(QvSimulatorModule* proxy);
    ~MetricsManagerImplementation() override;

    void onAddToApplication(QvApplication* application) override;
    void onRemoveFromApplication(QvApplication* application) override;

    void setSessionId(QvUuid id) override;
    QvUuid getSessionId() const override;
    void enableMetricsCollection(bool enable) override;
    bool metricsCollectionEnabled() const override;
    std::vector<MetricData> getMetrics() const override;
    EventListener registerMetricsCountListener(std::function<void()> callback) override;

    // Content that scores the metrics, on all processes. False when it is refused, and while the manager is in no
    // application.
    bool addObject(QvObject* object);
    bool removeObject(QvObject* object);
    bool addScoringRule(QvObject* object, QvExtension* rule);
    void removeScoringRule(QvObject* object, QvExtension* rule);

    /// Stores the metric's interval and onChanged as metadata of its field. The value of the field stays.
    void updateMetricField(MetricData const& metric);
    /// "Truck.Engine.Outputs.Rpm"
    std::string getUniqueNameForMetric(QvData::FieldBase const* field);
    std::vector<MetricData> getMetricsData(QvExtension* extension);

private:
    void _onMetricsStatus(EventData const& data);
    void _onMetricsUpdated(EventData const& data);
    void pushLater(QvExtension* extension) const;

    QvUuid m_sessionId = QvUuid::NullUuid();
    bool m_collectionEnabled = false;
    std::vector<MetricData> m_metrics;
    mutable QvPlatform::Mutex m_mutex;
    EventListener m_statusListener;
    EventListener m_updateListener;
    std::optional<ExtensionBroadcaster> m_broadcaster;
};

} // namespace QvSim
