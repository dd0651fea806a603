/*
 * Keeps the list of metrics, passes requests to the metrics plug-in as events, and adds scoring
 * objects and rules to the application and its broadcaster. The setters for session and collection
 * only send: the getters change when a status event arrives. An update event names extensions by
 * their content ids, the input fields of these become the new list, and then the count listeners
 * are told. The mutex guards the list alone. Scoring content can be added and removed only between
 * onAddToApplication() and onRemoveFromApplication(), while the broadcaster exists.
 */
#include "monitoring/MetricsManagerImplementation.h"

#include "QvData/FieldInternal.h"
#include "application/ApplicationContext.h"
#include "application/CreateInternal.h"
#include "application/QvApplication.h"
#include "events/EventManagerInternal.h"
#include "extensions/QvInputOutputContainer.h"
#include "extensions/TypeUuids.h"
#include "objects/QvContentRegistry.h"
#include "objects/QvObject.h"

#include <iterator>
#include <mutex>

namespace QvSim {

QvFactoryKey const MetricsManagerImplementation::kInternalFactoryKey{
    QvUuid("{3BEAB8D4-3318-46DD-8554-943B6C8327C7}"), "Application", "Metrics Manager", ""};

EventId const MetricsManagerImplementation::kMetricsStatus =
    EventManagerInternal::createInternalEventId("Metrics: Status updated");
EventId const MetricsManagerImplementation::kMetricsModuleUpdated =
    EventManagerInternal::createInternalEventId("Metrics: Internal Metrics updated");
EventId const MetricsManagerImplementation::kMetricsSetSessionId =
    EventManagerInternal::createInternalEventId("Metrics: Set Session Id");
EventId const MetricsManagerImplementation::kMetricsEnableCollection =
    EventManagerInternal::createInternalEventId("Metrics: Enable Collection");

namespace {

/// The extensions of the plug-in whose inputs are the metrics.
QvFactoryKey const kMetricsKey{QvUuid(TypeUuids::kMetrics), "Simulation", "Metrics", "QvSimMetrics"};

EventId const kMetricsCountChanged = EventManagerInternal::createInternalEventId("Metrics: Metrics count changed");

// Metadata of a metric's field.
Qv::QvID const kInterval("Interval");
Qv::QvID const kOnChanged("OnChanged");

// Leaves `value` as it is when the metadata has no such field, so the caller's default stays.
template <class T>
void read(QvData::FieldInternal const& metadata, Qv::QvID const& id, T& value)
{
    QvData::FieldBase const& field = metadata.getField(id);
    if (field.isValid()) {
        value = field.getValue<T>();
    }
}

// Adds the field at the first write and uses it again afterwards. `type` has to fit T, because the
// field is created with the one and set with the other.
template <class T>
void write(QvData::FieldInternal& metadata, Qv::QvID const& id, QvData::Types::DataTypeEnum type, T value)
{
    QvData::FieldBase& field = metadata.getField(id);
    (field.isValid() ? field : *metadata.addField(id, type)).setValue(value);
}

// Outside an application the request is dropped without notice.
void sendRequest(ApplicationContext const& context, EventId event, EventData const& data)
{
    if (context.isInApplication()) {
        context.getEventManager()->sendEvent(event, data);
    }
}

} // namespace

QvSmartInterface<MetricsManagerImplementation> MetricsManagerImplementation::create()
{
    return createInternal<MetricsManagerImplementation>();
}

MetricsManagerImplementation::MetricsManagerImplementation(QvSimulatorModule* proxy)
    : ISimulatorModule(proxy, 0)
{
}

MetricsManagerImplementation::~MetricsManagerImplementation() = default;

void MetricsManagerImplementation::onAddToApplication(QvApplication* application)
{
    EventManager* const events = application->getApplicationContext().getEventManager();
    m_statusListener = events->registerListener(kMetricsStatus, this, &MetricsManagerImplementation::_onMetricsStatus);
    m_updateListener =
        events->registerListener(kMetricsModuleUpdated, this, &MetricsManagerImplementation::_onMetricsUpdated);
    // Also serves as the sign that the module is in an application: the methods for scoring
    // content do nothing without it.
    m_broadcaster.emplace(application);
}

void MetricsManagerImplementation::onRemoveFromApplication(QvApplication*)
{
    m_broadcaster.reset();
    // The listeners go before the list is cleared, as a later update event would fill it again.
    m_statusListener.unregister();
    m_updateListener.unregister();
    std::lock_guard const lock(m_mutex);
    m_metrics.clear();
}

// Requests to the plug-in, and its status

void MetricsManagerImplementation::setSessionId(QvUuid id)
{
    sendRequest(getApplicationContext(), kMetricsSetSessionId, EventData() << id);
}

QvUuid MetricsManagerImplementation::getSessionId() const
{
    return m_sessionId;
}

void MetricsManagerImplementation::enableMetricsCollection(bool enable)
{
    sendRequest(getApplicationContext(), kMetricsEnableCollection, EventData() << enable);
}

bool MetricsManagerImplementation::metricsCollectionEnabled() const
{
    return m_collectionEnabled;
}

// The order is part of the event's format: first the flag, then the session id.
void MetricsManagerImplementation::_onMetricsStatus(EventData const& data)
{
    data >> m_collectionEnabled >> m_sessionId;
}

// The list of metrics

std::vector<MetricData> MetricsManagerImplementation::getMetrics() const
{
    std::lock_guard const lock(m_mutex);
    return m_metrics;
}

// Outside an application the returned listener is empty, and the callback is not registered later
// either. The callback gets no data and has to fetch the list with getMetrics().
EventListener MetricsManagerImplementation::registerMetricsCountListener(std::function<void()> callback)
{
    ApplicationContext const context = getApplicationContext();
    if (!context.isInApplication()) {
        return {};
    }
    return context.getEventManager()->registerListener(
        kMetricsCountChanged, [callback = std::move(callback)](EventData const&) { callback(); });
}

void MetricsManagerImplementation::_onMetricsUpdated(EventData const& data)
{
    std::uint64_t count = 0;
    data >> count;
    std::vector<MetricData> metrics;
    std::uint64_t words[2];
    // The count alone is not relied on. If it says 3 but 40 bytes remain, two ids of 16 bytes each
    // are read and the loop ends with 8 bytes left over.
    for (std::uint64_t i = 0; i < count && data._getRemainingSize() >= sizeof words; ++i) {
        data >> words[0] >> words[1];
        QvExtension* const extension =
            QvContentRegistry::getExtension(QvContentID::createFromWords(words[0], words[1]));
        // An id that is unknown in this process, or whose extension is outside an application,
        // adds no metrics.
        if (extension && extension->getApplicationContext().isInApplication()) {
            auto added = getMetricsData(extension);
            metrics.insert(metrics.end(), std::move_iterator(added.begin()), std::move_iterator(added.end()));
        }
    }
    {
        // Only the swap needs the lock. The former list is destroyed after the lock is released,
        // and so is the event sent: a listener that is called at once can use getMetrics(), which
        // locks the same mutex.
        std::lock_guard const lock(m_mutex);
        m_metrics.swap(metrics);
    }
    // Goes out after each update, even if the number of metrics is the same as before.
    getApplicationContext().getEventManager()->sendEvent(kMetricsCountChanged, EventData());
}

// Gives one metric for each input field of an extension that was created with the uuid of the
// metrics plug-in, and an empty list for null or another extension.
std::vector<MetricData> MetricsManagerImplementation::getMetricsData(QvExtension* extension)
{
    std::vector<MetricData> metrics;
    if (!extension || extension->getCreationKey().uuid != kMetricsKey.uuid) {
        return metrics;
    }
    for (QvData::FieldBase const* const field : extension->getInputContainer()->getChildren()) {
        MetricData& metric = metrics.emplace_back();
        metric.field = field;
        // Without metadata the metric keeps the interval and the flag that MetricData starts with.
        if (field->hasInternal()) {
            read(*field->getInternal(), kInterval, metric.interval);
            read(*field->getInternal(), kOnChanged, metric.onChanged);
        }
    }
    return metrics;
}

// Scoring content

bool MetricsManagerImplementation::addObject(QvObject* object)
{
    // The application is asked last, so nothing is added to it when there is no broadcaster to
    // push the object.
    if (!m_broadcaster || !object || !getApplication()->add(object)) {
        return false;
    }
    pushLater(object);
    return true;
}

bool MetricsManagerImplementation::removeObject(QvObject* object)
{
    if (!m_broadcaster || !object) {
        return false;
    }
    // Undoes addObject() in reverse order. The result of the removal is not looked at: true does
    // not prove that the object was in the application.
    m_broadcaster->popExtension(object);
    getApplication()->remove(object);
    return true;
}

bool MetricsManagerImplementation::addScoringRule(QvObject* object, QvExtension* rule)
{
    if (!m_broadcaster || !object || !rule || !object->add(rule)) {
        return false;
    }
    pushLater(rule);
    return true;
}

void MetricsManagerImplementation::removeScoringRule(QvObject* object, QvExtension* rule)
{
    if (m_broadcaster && object && rule) {
        m_broadcaster->popExtension(rule);
        object->remove(rule);
    }
}

// Call this only while m_broadcaster has a value, since it is dereferenced unchecked. The task
// holds its own copy of the broadcaster and a reference to the extension, so it can still run
// after onRemoveFromApplication() has reset the member or the caller has let go of the extension.
void MetricsManagerImplementation::pushLater(QvExtension* extension) const
{
    // The broadcaster refuses an extension that was removed before its turn.
    getApplicationContext().executeLater(
        [broadcaster = *m_broadcaster, held = Qv::QvSmartPtr<QvExtension>(extension)]() mutable {
            broadcaster.pushExtension(held.get());
        });
}

// One metric

void MetricsManagerImplementation::updateMetricField(MetricData const& metric)
{
    if (QvData::FieldBase const* const field = metric.field.get()) {
        write(*field->getInternal(), kInterval, QvData::Types::kUnsignedIntegerType, metric.interval);
        write(*field->getInternal(), kOnChanged, QvData::Types::kBooleanType, metric.onChanged);
    }
}

// Joins the names from the outside in and skips levels that do not exist: object "Car", extension
// "Timing", container "Inputs" and field "Speed" give "Car.Timing.Inputs.Speed". Null gives an
// empty string.
std::string MetricsManagerImplementation::getUniqueNameForMetric(QvData::FieldBase const* field)
{
    std::string name;
    if (!field) {
        return name;
    }
    if (QvExtension const* const extension = field->getOwnerExtension()) {
        if (QvObject const* const owner = extension->getOwner()) {
            name += owner->getName() + ".";
        }
        name += extension->getName() + ".";
    }
    if (QvData::Container const* const parent = field->getParent()) {
        name += std::string(parent->getID().str()) + ".";
    }
    return name + field->getID().str();
}

} // namespace QvSim
